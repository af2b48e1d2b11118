import type { NivelDeDoador } from '../../regras/doadores.ts';
import { registro, texto, verdadeiro } from '../campos.ts';
import type { ContaPropria, ResumoDoDoador } from '../registros.ts';
import { type Feito, le, responde } from './rota.ts';

export type EstadoDaDoacao = 'pendente' | 'confirmada' | 'cancelada';

export interface DoacaoPedida {
  id: string;
  centavos: number;
  txid: string;
  estado: EstadoDaDoacao;
  /** Só num Pix que se confirma sozinho. */
  expiraEm?: number;
}

/** Como pagar uma doação. */
export interface PixDaDoacao {
  copiaECola: string;
  /** Uma imagem PNG num endereço `data:`; `null` quando não deu para desenhá-la. */
  qr: string | null;
  /** Confirma-se sozinho; sem isso, o fundador confere o extrato. */
  automatico: boolean;
  /** De quem recebe, só num Pix direto na chave. */
  chave?: string;
  nome?: string;
}

/** Uma doação na lista de quem doou. */
export interface MinhaDoacao {
  id: string;
  centavos: number;
  txid: string;
  estado: EstadoDaDoacao;
  criado_em: number;
  resolvido_em: number | null;
  /** Até quando um Pix que se confirma sozinho pode ser pago. */
  expira_em: number | null;
}

export interface DoacaoNoPainel extends MinhaDoacao {
  /** O fundador, o Mercado Pago, ou ninguém quando a própria pessoa desistiu. */
  resolvido_por: string | null;
  usuario_id: string;
  usuario: string;
  codigo: string | null;
  email: string;
}

export type PeriodoDoPlacar = 'mes' | 'geral';

export interface LinhaDoPlacar {
  posicao: number;
  /** "Doador anônimo" para quem esconde a tag. */
  usuario: string;
  cor: string | null;
  avatar: string | null;
  anonimo: boolean;
  nivel: number;
  centavos: number;
  doacoes: number;
}

export const doacoes = {
  'GET /doadores': responde<{ doadores: { usuario: string; desde: number }[] }>(),
  'GET /doadores/ranking': le({ periodo: texto }).responde<{
    periodo: PeriodoDoPlacar;
    niveis: readonly NivelDeDoador[];
    ranking: LinhaDoPlacar[];
  }>(),

  'POST /doacoes': le({ valor: texto }).responde<{ doacao: DoacaoPedida; pix: PixDaDoacao }>(),
  /** O aviso do Mercado Pago; o resto dele vem na pergunta do endereço. */
  'POST /doacoes/webhook': le({ type: texto, topic: texto, data: registro }).responde<Feito>(),
  'GET /doacoes/minhas': responde<{ doacoes: MinhaDoacao[]; resumo: ResumoDoDoador }>(),
  'GET /doacoes/:id': responde<{ doacao: DoacaoPedida }>(),
  'POST /doacoes/agradecidas': responde<Feito>(),
  'DELETE /doacoes/:id': responde<Feito>(),
  'POST /perfil/doador': le({ tag: verdadeiro }).responde<{ usuario: ContaPropria }>(),

  /** Uma parte da lista de cada vez: a seguinte começa na doação que vem depois de `depois`. */
  'GET /admin/doacoes': le({ estado: texto, depois: texto }).responde<{ doacoes: DoacaoNoPainel[] }>(),
  'POST /admin/doacoes/:id/confirmar': responde<Feito>(),
  'POST /admin/doacoes/:id/cancelar': responde<Feito>(),
};
