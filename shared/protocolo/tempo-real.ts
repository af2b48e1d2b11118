import * as campos from './campos.ts';
import type { AvisoDaComunidade, Publicacao } from './comunidade.ts';
import type {
  Canal,
  Cargo,
  Categoria,
  ContaPropria,
  DoacaoConfirmada,
  Figurinha,
  GrupoDeReacao,
  ItemDaLoja,
  LinhaDaSala,
  LinhaDeCanal,
  Mensagem,
  MusicaOuvindo,
  Participante,
  ParticipanteNaLista,
  PessoaPublica,
  PremioDoEvento,
  ResumoDeNotificacao,
  Som,
  StatusDePresenca,
  StatusEscolhido,
  Transmissao,
} from './registros.ts';
import type { Resultado } from './resultado.ts';
import type { MembroDaSala, Presenca } from './rotas.ts';

const { booleano, comoVeio, id, idExigido, linhaExigida, lista, numero, numeroDeLinha, registro, texto, verdadeiro } =
  campos;

/** Cada pedido das páginas pela conexão em tempo real, campo a campo. O tipo do pedido sai desta tabela. */
export const pedidos = {
  'sala:entrar': { salaId: idExigido },
  'sala:sair': { salaId: idExigido },
  'sala:atividade': { jogo: comoVeio },
  'sala:ouvindo': { musica: registro },

  'chat:enviar': {
    salaId: idExigido,
    texto,
    anexoId: id,
    canalId: id,
    respostaId: numeroDeLinha,
    enquete: registro,
    figurinhaId: id,
  },
  'chat:encaminhar': { salaId: idExigido, mensagemId: linhaExigida, destinos: lista, comentario: texto },
  'dm:enviar': { usuarioId: idExigido, texto },
  'chat:lido': { salaId: idExigido, canalId: id, mensagemId: linhaExigida },
  'chat:editar': { salaId: idExigido, mensagemId: linhaExigida, texto },
  'chat:apagar': { salaId: idExigido, mensagemId: linhaExigida },
  'chat:fixar': { salaId: idExigido, mensagemId: linhaExigida, fixar: verdadeiro },
  'chat:votar': { salaId: idExigido, mensagemId: linhaExigida, opcao: numero },
  'chat:reagir': { salaId: idExigido, mensagemId: linhaExigida, emoji: texto },
  'chat:digitando': { salaId: idExigido, canalId: id },

  'stream:iniciar': { salaId: idExigido, titulo: texto, fonte: texto, tipo: texto },
  'stream:retomar': { id: idExigido, tokenRetomada: texto },
  'stream:assistir': { id: idExigido },
  'stream:parar': { id: idExigido },
  'stream:encerrar': { id: idExigido },
  signal: { para: comoVeio, dados: comoVeio },

  'voz:entrar': { canalId: idExigido, retomar: verdadeiro, mudo: verdadeiro, surdo: verdadeiro },
  'voz:mover': { salaId: idExigido, usuarioId: idExigido, canalId: id },
  'voz:sair': {},
  'voz:estado': { mudo: booleano, surdo: booleano, afk: booleano },
  'voz:sinal': { para: comoVeio, dados: comoVeio },
  'dm:chamar': { salaId: idExigido },
  'dm:recusar': { salaId: idExigido, perdida: verdadeiro },
  'som:tocar': { somId: idExigido },

  'musica:sou-baixador': {},
  'musica:dados': { pedido: idExigido, dados: registro },
  'musica:falhou': { pedido: idExigido, erro: texto },
} as const satisfies Record<string, campos.Tabela>;

export type NomeDePedido = keyof typeof pedidos;

/** O pedido como o servidor o lê. */
export type Pedido<Nome extends NomeDePedido> = campos.Lido<(typeof pedidos)[Nome]>;

/** O pedido como a página o envia: só com o que interessa. */
export type PedidoEnviado<Nome extends NomeDePedido> = Partial<Pedido<Nome>>;

export interface EstadoDaSalaAberta {
  /** Igual à do detalhe da sala, nada mudou nela entre um e outro. */
  marca: string;
  presencas: Record<string, StatusDePresenca>;
  online: string[];
  transmissoes: Transmissao[];
  atividades: Record<string, string>;
  ouvindo: Record<string, MusicaOuvindo>;
}

/** O que cada pedido com resposta recebe de volta. Os que não estão aqui não têm resposta. */
export interface Respostas {
  'sala:entrar': Resultado<EstadoDaSalaAberta>;
  /** Um comando do bot de música não vira mensagem. */
  'chat:enviar': Resultado<{ mensagem?: Mensagem }>;
  'chat:encaminhar': Resultado<{ enviadas: number; erros: string[] }>;
  'dm:enviar': Resultado<{ salaId: string; mensagem: Mensagem }>;
  'chat:editar': Resultado<{ mensagem: Mensagem }>;
  'chat:apagar': Resultado;
  'chat:fixar': Resultado<{ mensagem: Mensagem }>;
  'chat:votar': Resultado;
  'chat:reagir': Resultado<{ reacoes: GrupoDeReacao[] }>;
  'stream:iniciar': Resultado<{ transmissao: Transmissao; tokenRetomada: string }>;
  'stream:retomar': Resultado<{ transmissao: Transmissao }>;
  'stream:assistir': Resultado<{ transmissao: Transmissao; hostSocket: string }>;
  'voz:entrar': Resultado<{ canal: LinhaDeCanal; participantes: Participante[]; eu: string }>;
  'voz:mover': Resultado;
  'dm:chamar': Resultado<{ jaEsta?: true }>;
  'som:tocar': Resultado;
}

export type Resposta<Nome extends NomeDePedido> = Nome extends keyof Respostas ? Respostas[Nome] : never;

/** O perfil público que acompanha uma mudança; quem convive com a pessoa o recebe. */
export type PerfilAtualizado = PessoaPublica;

/** Cada aviso do servidor às páginas, com o que carrega. */
export interface Anuncios {
  /**
   * O começo de cada conexão. A marca é a da lista de salas, se nada mudou nelas desde que foi lida; `conta`, a de quem
   * o servidor sabe que é a conexão. A versão anterior dele não a diz.
   */
  'servidor:versao': { versao: string; gitSha: string; marca: string; conta?: string };
  'servidor:trocando': undefined;
  /** O que outra instância anunciou por um tempo se perdeu: a página lê de novo o que tem aberto. */
  'servidor:avisos-perdidos': undefined;

  'sala:presenca': { salaId: string; presencas: Record<string, StatusDePresenca>; online: string[] };
  'sala:atividade': { salaId: string; usuarioId: string; jogo: string | null };
  'sala:ouvindo': { salaId: string; usuarioId: string; musica: MusicaOuvindo | null };
  'amigos:presenca': { usuarioId: string; status: StatusDePresenca; online: boolean };
  'amigos:atualizar': Record<string, never>;
  'perfil:status': { status: StatusEscolhido };
  'usuario:atualizado': { usuario: PerfilAtualizado };
  /** A pessoa mudou as listas dela noutra página: entrou numa sala, silenciou outra, fechou uma conversa. */
  'conta:salas': Record<string, never>;
  /** A conta acabou, ou foi banida: as páginas largam a sessão. */
  'conta:excluida': { banida?: true };

  'sala:atualizada': { salaId: string; sala: LinhaDaSala };
  'sala:excluida': { salaId: string };
  'sala:membros': { salaId: string; membros: MembroDaSala[] };
  /** Quem entrou ou mudou, como está agora, e quem saiu: a lista inteira de uma sala cheia pesa demais. */
  'sala:membros-mudaram': { salaId: string; membros: (MembroDaSala & Presenca)[]; sairam: string[] };
  'sala:canais': { salaId: string; canais: Canal[]; categorias: Categoria[]; excluido?: string };
  'sala:cargos': { salaId: string; cargos: Cargo[] };
  'sala:transmissoes': { salaId: string; transmissoes: Transmissao[] };
  'sala:figurinhas': { salaId: string; figurinhas: Figurinha[] };
  'sala:sons': { salaId: string; sons: Som[] };
  'sala:voz': { salaId: string; emVoz: number };

  'chat:mensagem': { salaId: string; mensagem: Mensagem };
  'dm:mensagem': { salaId: string; mensagem: Mensagem };
  'notif:mensagem': ResumoDeNotificacao;
  'chat:editada': { salaId: string; mensagem: Mensagem };
  'chat:apagada': { salaId: string; canalId: string | null; mensagemId: number };
  'chat:reacoes': { salaId: string; canalId: string | null; mensagemId: number; reacoes: GrupoDeReacao[] };
  /** A pessoa leu o canal até esta mensagem. O que chegou depois dela continua por ler. */
  'chat:lido': { salaId: string; canalId: string; mensagemId: number };
  'chat:digitando': { salaId: string; canalId: string | null; usuario: { id: string; usuario: string } };

  'perfil:xp': { xp: number; vozSegundos: number; nivel: number };
  'nivel:subiu': { nivel: number; titulo: string; fundos: string[] };
  'evento:progresso': { eventoId: string; segundos: number; concluido: boolean };
  'evento:premio': PremioDoEvento;
  /** Algum evento foi salvo ou apagado: cada página pergunta de novo pelo seu. */
  'evento:mudou': Record<string, never>;

  'doacao:confirmada': DoacaoConfirmada & { usuario: ContaPropria };
  'loja:itens': { itens: ItemDaLoja[] };
  /** Um item chegou à vitrine pela primeira vez; vem depois do catálogo que o traz. */
  'loja:novidade': { id: string };
  'presente:recebido': { presente: { fundo: string; de: string }; usuario: ContaPropria };

  'voz:entrou': {
    canalId: string;
    participante: Pick<Participante, 'socketId' | 'usuarioId' | 'usuario' | 'cor' | 'avatar' | 'mudo' | 'surdo'> & {
      bot?: true;
    };
  };
  'voz:saiu': { canalId: string; socketId: string };
  'voz:estado': { salaId: string; canalId: string; participantes: ParticipanteNaLista[] };
  /** Sem motivo, o canal foi excluído. */
  'voz:fim': {
    canalId: string;
    motivo?: 'outro-aparelho' | 'desconectado' | 'sem-acesso' | 'fora-da-sala';
    por?: string;
  };
  'voz:mover': { canal: Pick<LinhaDeCanal, 'id' | 'nome' | 'sala_id' | 'tipo'>; por: string };
  'voz:sinal': { de: string; dados: unknown };
  'som:tocar': {
    somId: string;
    nome: string;
    emoji: string;
    canalId: string;
    socketId: string;
    usuarioId: string;
    usuario: string;
  };
  'som:entrada': { canalId: string; socketId: string; usuarioId: string; v: string };
  'dm:chamada': { salaId: string; canalId: string; de: PessoaPublica };
  'dm:chamada-fim': { salaId: string };
  'dm:recusada': { salaId: string; por: PessoaPublica; perdida: boolean };
  'dm:transmissao': { salaId: string; de: PessoaPublica };

  'stream:espectador-entrou': {
    id: string;
    socketEspectador: string;
    /** Só de quem acaba de chegar: quem já assistia antes de uma queda não é anunciado. */
    usuario?: { id: string; usuario: string; cor: string };
  };
  'stream:espectador-saiu': { id: string; socketEspectador: string };
  'stream:encerrada': { id: string };
  'stream:host-caiu': { id: string; gracaMs: number };
  'stream:host-voltou': { id: string; hostSocket: string };
  signal: { de: string; dados: unknown };

  /** A quem publicou: a publicação como ela ficou depois do que alguém fez. */
  'comunidade:post': { post: Publicacao };
  /** Sem aviso quando nada novo foi contado; o número vale sempre. */
  'comunidade:aviso': { naoLidos: number; aviso: AvisoDaComunidade | null };
  /** A quem modera: quantas publicações têm denúncias abertas. */
  'comunidade:denuncia': { pendentes: number };
  'feedback:novos': { novos: number };
  /** A quem ganhou ou perdeu a tag de Feedback Parceiro. */
  'feedback:parceiro': { usuario: ContaPropria };

  'musica:carregando': { salaId: string; canalId: string | null; texto: string | null };
  /** A um aplicativo: que busque isto, um link ou uma busca do yt-dlp, e mande o som. */
  'musica:baixar': { pedido: string; consulta: string };
  'musica:cancelar': { pedido: string };
}

export type NomeDeAnuncio = keyof Anuncios;
