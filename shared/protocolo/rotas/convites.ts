/*
 * Describes room invites from both ends: the room lists and creates them or invites a friend
 * directly, and whoever holds a code previews the room and accepts. The preview has its own
 * smaller type, without the use counts or the expiry.
 */
import { comoVeio, id, texto } from '../campos.ts';
import type { LinhaDaSala } from '../registros.ts';
import type { PessoaComPresenca } from './amigos.ts';
import { type Feito, le, responde } from './rota.ts';

export interface Convite {
  codigo: string;
  criado_em: number;
  /**
   * Null has to be handled before any date arithmetic.
   */
  expira_em: number | null;
  /**
   * Test for null before comparing: in JavaScript `0 >= null` is true, so a bare `usos >=
   * usos_max` would hold even for an unused invite.
   */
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

export const convites = {
  'GET /salas/:salaId/convites': responde<{ convites: Convite[] }>(),
  'POST /salas/:salaId/convites': le({ expiraEmMs: comoVeio, usosMax: comoVeio }).responde<{ convite: Convite }>(),
  'GET /salas/:salaId/convidaveis': responde<{ amigos: AmigoConvidavel[] }>(),
  'POST /salas/:salaId/convidar': le({ usuarioId: id }).responde<Feito>(),

  'GET /convites/:codigo': responde<{ convite: PreviaDoConvite }>(),
  'GET /convites/:codigo/icone': le({ v: texto }).mandaMidia(),
  'POST /convites/:codigo/aceitar': responde<{ sala: LinhaDaSala; jaEra: boolean }>(),
  'DELETE /convites/:codigo': responde<Feito>(),
};
