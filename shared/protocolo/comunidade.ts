import type { GrupoDeReacao, PessoaPublica } from './registros.ts';

/** Uma pessoa como a comunidade a mostra ao lado do que ela faz. */
export type AutorDaComunidade = Omit<PessoaPublica, 'capa' | 'bio'>;

/** Uma publicação como uma pessoa a vê. */
export interface Publicacao {
  id: number;
  /** Vazio quando ela é só uma foto. */
  texto: string;
  /** O caminho da foto do mural. É também a versão dela, no endereço. */
  imagem: string | null;
  /** O caminho da foto em tamanho original. */
  original: string | null;
  criado_em: number;
  curtidas: number;
  /** Respostas incluídas. */
  comentarios: number;
  curti: boolean;
  autor: AutorDaComunidade;
  meu: boolean;
  /** Denúncias a tiraram do ar; só quem publicou ainda a recebe. */
  emAnalise: boolean;
  possoApagar: boolean;
  /** Os comentários mais novos, do mais antigo ao mais novo. */
  previa: { id: number; usuario: string; texto: string }[];
  reacoes: GrupoDeReacao[];
}

export interface Comentario {
  id: number;
  texto: string;
  criado_em: number;
  /** O comentário que abre a conversa de que este é resposta. */
  pai_id: number | null;
  autor: AutorDaComunidade;
  /** Quem publicou também apaga qualquer comentário: isso diz o `meu` da publicação. */
  possoApagar: boolean;
  reacoes: GrupoDeReacao[];
}

export type TipoDeAviso = 'curtida' | 'reacao' | 'comentario' | 'resposta';

/** O que alguém fez com uma publicação ou um comentário de quem recebe o aviso. */
export interface AvisoDaComunidade {
  id: number;
  tipo: TipoDeAviso;
  criado_em: number;
  lido: boolean;
  de: AutorDaComunidade;
  /** O começo do que foi escrito, ou do comentário que recebeu a reação. */
  comentario: string | null;
  noComentario: boolean;
  emoji: string | null;
  post: { id: number; texto: string; imagem: string | null };
}

export interface MotivoDeDenuncia {
  id: string;
  nome: string;
  grave?: true;
}

export type AcaoDeModeracao = 'manter' | 'remover' | 'suspender' | 'banir';

/** Até onde a suspensão de alguém vai: só a comunidade, ou a conta inteira. */
export type Banimento = 'comunidade' | 'conta';

/** Uma publicação denunciada, à espera de quem modera. */
export interface ItemDaModeracao {
  post: Pick<Publicacao, 'id' | 'texto' | 'imagem' | 'criado_em' | 'autor'> & { foraDoAr: boolean };
  /** Quantas outras publicações da mesma pessoa já foram removidas. */
  reincidencias: number;
  grave: boolean;
  denuncias: { motivo: string; motivoNome: string; detalhe: string | null; por: string; criado_em: number }[];
}

export interface PessoaBanida extends Pick<PessoaPublica, 'id' | 'usuario' | 'codigo' | 'cor' | 'avatar'> {
  banido: Banimento;
  banido_em: number;
  banido_motivo: string | null;
}

/** Uma sala que aceita quem quiser entrar. */
export interface SalaAberta {
  id: string;
  nome: string;
  cor: string;
  icone: string | null;
  descricao: string | null;
  criado_em: number;
  membros: number;
  souMembro: boolean;
}

export type TipoDeFeedback = 'feedback' | 'ideia';

/** Um feedback na caixa de quem fundou o lugar. */
export interface Feedback extends Pick<PessoaPublica, 'usuario' | 'codigo' | 'cor' | 'avatar' | 'parceiro'> {
  id: number;
  tipo: TipoDeFeedback;
  texto: string;
  criado_em: number;
  lido_em: number | null;
  gostei_em: number | null;
  usuario_id: string;
}
