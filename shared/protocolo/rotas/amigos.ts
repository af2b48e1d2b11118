import { id, texto } from '../campos.ts';
import type { PessoaPublica, StatusDePresenca } from '../registros.ts';
import { type Feito, le, responde } from './rota.ts';

export interface Presenca {
  status: StatusDePresenca;
  /** O mesmo que `status` diferente de "offline", para aplicativos antigos. */
  online: boolean;
}

export type PessoaComPresenca = PessoaPublica & Presenca;

/** Como quem pergunta vê a relação com a outra pessoa. */
export type Relacao = 'bloqueei' | 'bloqueado' | 'amigos' | 'enviado' | 'recebido' | null;

export interface ListaDeAmigos<Amigo = PessoaPublica> {
  amigos: Amigo[];
  recebidos: PessoaPublica[];
  enviados: PessoaPublica[];
  bloqueados: PessoaPublica[];
}

/** Como ficou um pedido de amizade: pedir a quem já tinha pedido é aceitar. */
interface Pedido<Estado> {
  estado: Estado;
  usuario: PessoaPublica;
}

export interface ConversaDireta {
  salaId: string;
  outro: PessoaComPresenca;
  ultimaEm: number;
  naoLidas: number;
}

export const amigos = {
  'GET /amigos': responde<ListaDeAmigos<PessoaComPresenca>>(),
  'POST /amigos/pedidos': le({ usuarioId: id, alvo: texto }).responde<Pedido<'enviado' | 'amigos'>>(),
  'POST /amigos/:id/aceitar': responde<Pedido<'amigos'>>(),
  'DELETE /amigos/:id': responde<Feito>(),
  'POST /amigos/:id/bloquear': responde<Feito>(),
  'DELETE /amigos/:id/bloqueio': responde<Feito>(),

  'GET /dms': responde<{ dms: ConversaDireta[] }>(),
  'POST /dms': le({ usuarioId: id }).responde<{ dm: { salaId: string; outro: PessoaComPresenca } }>(),
  'DELETE /dms/:salaId': responde<Feito>(),
};
