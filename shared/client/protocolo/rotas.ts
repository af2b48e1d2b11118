import type {
  Canal,
  Cargo,
  Categoria,
  LinhaDaSala,
  Membro,
  Mensagem,
  Papel,
  ParticipanteNaLista,
  PessoaPublica,
  Sala,
  StatusDePresenca,
  Transmissao,
} from './registros.ts';

/** As respostas da API JSON que têm forma própria; as demais embrulham um registro. */

export interface Presenca {
  status: StatusDePresenca;
  /** O mesmo que `status` diferente de "offline", para aplicativos antigos. */
  online: boolean;
}

export type PessoaComPresenca = PessoaPublica & Presenca;

/** Um membro com a altura dele na hierarquia da sala. */
export type MembroDaSala = Membro & { nivel: number };

/** Uma sala na trilha. */
export interface SalaNaTrilha extends Sala {
  /** Canal → mensagens não lidas, só os que têm alguma; cada conta para em 100. */
  naoLidas: Record<string, number>;
  transmissoes: number;
  emVoz: number;
}

/** Como quem pergunta vê a relação com a outra pessoa. */
export type Relacao = 'bloqueei' | 'bloqueado' | 'amigos' | 'enviado' | 'recebido' | null;

export interface EuNaSala {
  permissoes: number;
  nivel: number;
}

/** Tudo o que a tela de uma sala precisa, numa resposta. */
export interface DetalheDaSala {
  dm: { outro: PessoaComPresenca; relacao: Relacao; bloqueada: boolean } | null;
  sala: LinhaDaSala;
  papel: Papel;
  botMusica: boolean;
  podeFixar: boolean;
  membros: (MembroDaSala & Presenca)[];
  canais: Canal[];
  categorias: Categoria[];
  cargos: Cargo[];
  eu: EuNaSala;
  canalPadrao: string | null;
  lidaAte: number | null;
  mensagens: Mensagem[];
  vozes: Record<string, ParticipanteNaLista[]>;
  transmissoes: Transmissao[];
}

/** Quem está num canal de voz, para quem só olha de fora. */
export interface ParticipanteNaVoz {
  usuarioId: string;
  usuario: string;
  cor: string;
  avatar: string | null;
  mudo: boolean;
  surdo: boolean;
  aoVivo: boolean;
}

/** Sala → canais de voz com alguém. Salas sem ninguém na voz não aparecem. */
export type VozDasSalas = Record<string, { canalId: string; nome: string; participantes: ParticipanteNaVoz[] }[]>;

export interface TrechoDaConversa {
  mensagens: Mensagem[];
  lidaAte: number | null;
}

export interface Convite {
  codigo: string;
  criado_em: number;
  expira_em: number | null;
  usos_max: number | null;
  usos: number;
}

/** O que vê quem só tem o link. */
export interface PreviaDoConvite {
  codigo: string;
  salaNome: string;
  salaCor: string;
  salaIcone: string | null;
  membros: number;
}

/** Um amigo, para convidar para uma sala. */
export type AmigoConvidavel = PessoaComPresenca & { naSala: boolean };

export type DestinoDeEncaminhamento =
  | { tipo: 'canal'; salaId: string; canalId: string; nome: string; sala: string; cor: string; icone: boolean }
  | { tipo: 'dm'; salaId: string; nome: string; pessoa: PessoaPublica }
  | { tipo: 'dm'; usuarioId: string; nome: string; pessoa: PessoaPublica };

export type ResultadoDaBusca = Mensagem & {
  conversa: string;
  conversa_tipo: 'sala' | 'dm';
  canal_nome: string | null;
};

export interface ListaDeAmigos<Amigo = PessoaPublica> {
  amigos: Amigo[];
  recebidos: PessoaPublica[];
  enviados: PessoaPublica[];
  bloqueados: PessoaPublica[];
}

export interface ConversaDireta {
  salaId: string;
  outro: PessoaComPresenca;
  ultimaEm: number;
  naoLidas: number;
}
