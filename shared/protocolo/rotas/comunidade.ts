import { booleano, id, naoFalso, numero, numeroDeLinha, soTexto, texto, verdadeiro } from '../campos.ts';
import type {
  AutorDaComunidade,
  AvisoDaComunidade,
  Comentario,
  ItemDaModeracao,
  MotivoDeDenuncia,
  PessoaBanida,
  Publicacao,
  SalaAberta,
} from '../comunidade.ts';
import type { GrupoDeReacao, LinhaDaSala } from '../registros.ts';
import { type Feito, le, mandaMidia, responde } from './rota.ts';

/** O que quem abre a comunidade precisa saber de si. */
export interface ResumoDaComunidade {
  /** Não publica nem comenta. */
  suspenso: boolean;
  moderador: boolean;
  /** Publicações com denúncias abertas; 0 para quem não modera. */
  denuncias: number;
  /** Avisos não lidos. */
  avisos: number;
}

export interface PaginaDePublicacoes {
  posts: Publicacao[];
  temMais: boolean;
}

export interface PaginaDoAutor extends PaginaDePublicacoes {
  /** Sobre tudo o que a pessoa publicou, e não só sobre esta página. */
  resumo: { publicacoes: number; curtidas: number; comentarios: number };
}

interface UmaPublicacao {
  post: Publicacao;
}

/** Uma parte diz quanto já chegou; a última responde pela foto inteira. */
type ParteDaFoto = { envio: string; recebido: number } | UmaPublicacao;

export const comunidade = {
  /** A mesma semente continua a mesma ordem; `pular` é quantas publicações a página já tem. */
  'GET /comunidade/posts': le({ semente: numero, pular: numero }).responde<PaginaDePublicacoes & ResumoDaComunidade>(),
  'GET /comunidade/resumo': responde<ResumoDaComunidade>(),
  'GET /comunidade/usuarios/:id/posts': le({ antesDe: numero }).responde<PaginaDoAutor>(),

  'GET /comunidade/avisos': responde<{ avisos: AvisoDaComunidade[]; naoLidos: number }>(),
  'POST /comunidade/avisos/lidos': responde<Feito>(),

  'GET /comunidade/posts/:id': responde<UmaPublicacao>(),
  'POST /comunidade/posts': le({ texto, comFoto: verdadeiro }).responde<UmaPublicacao>(),
  'DELETE /comunidade/posts/:id': responde<Feito>(),

  /** O corpo destes envios é a foto em si: primeiro a do mural, que põe a publicação no ar, depois a original. */
  'POST /comunidade/posts/:id/foto': responde<UmaPublicacao>(),
  'POST /comunidade/posts/:id/foto/partes': responde<ParteDaFoto>(),
  'POST /comunidade/posts/:id/original': responde<UmaPublicacao>(),
  'POST /comunidade/posts/:id/original/partes': responde<ParteDaFoto>(),
  'GET /comunidade/posts/:id/foto': le({ original: texto, v: texto }).mandaMidia(),

  'POST /comunidade/posts/:id/curtir': le({ sim: naoFalso }).responde<UmaPublicacao>(),
  'POST /comunidade/posts/:id/reagir': le({ emoji: texto }).responde<UmaPublicacao>(),
  'GET /comunidade/posts/:id/comentarios': responde<{ comentarios: Comentario[] }>(),
  'POST /comunidade/posts/:id/comentarios': le({ texto, respostaA: numeroDeLinha }).responde<
    UmaPublicacao & { comentario: Comentario }
  >(),
  'POST /comunidade/comentarios/:id/reagir': le({ emoji: texto }).responde<{ reacoes: GrupoDeReacao[] }>(),
  /** Nenhuma publicação quando quem apagou já não a vê. */
  'DELETE /comunidade/comentarios/:id': responde<{ post: Publicacao | null }>(),
  'POST /comunidade/posts/:id/compartilhar': le({ salaId: id, canalId: id }).responde<Feito>(),

  'GET /comunidade/motivos': responde<{ motivos: readonly MotivoDeDenuncia[] }>(),
  'POST /comunidade/posts/:id/denunciar': le({ motivo: texto, detalhe: texto }).responde<Feito>(),
  'GET /comunidade/ocultos': responde<{ pessoas: AutorDaComunidade[] }>(),
  'POST /comunidade/ocultos/:autorId': le({ sim: naoFalso }).responde<Feito>(),

  /** Para quem não modera, nada disto existe. */
  'GET /comunidade/moderacao': responde<{ fila: ItemDaModeracao[]; banidos: PessoaBanida[] }>(),
  'GET /comunidade/moderacao/posts/:id/foto': mandaMidia(),
  'POST /comunidade/moderacao/posts/:id': le({ acao: texto, motivo: texto }).responde<Feito & { pendentes: number }>(),
  'POST /comunidade/moderacao/usuarios/:id/desbanir': responde<Feito>(),

  'GET /comunidade/salas': le({ q: texto }).responde<{ salas: (SalaAberta & { emVoz: number })[] }>(),
  'GET /comunidade/salas/:salaId/icone': le({ t: texto }).mandaMidia(),
  'POST /comunidade/salas/:salaId/entrar': responde<{ sala: LinhaDaSala; jaEra: boolean }>(),
  'POST /salas/:salaId/vitrine': le({ publica: booleano, descricao: soTexto }).responde<{ sala: LinhaDaSala }>(),
};
