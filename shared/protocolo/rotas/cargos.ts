/*
 * Declares the routes that create, edit, delete and move roles, and those that set a member's role
 * or nickname. Creating and editing share one field table, so a field added to it is read by both.
 */
import { comoVeio, id, texto } from '../campos.ts';
import type { LinhaDeCargo } from '../registros.ts';
import { type Feito, le, responde } from './rota.ts';

/** O serviço confere cada campo: um ausente fica como está, um nulo é um valor. */
const dados = { nome: comoVeio, cor: comoVeio, separar: comoVeio, permissoes: comoVeio };

export const cargos = {
  'POST /salas/:salaId/cargos': le(dados).responde<{ cargo: LinhaDeCargo }>(),
  'PATCH /cargos/:cargoId': le(dados).responde<{ cargo: LinhaDeCargo }>(),
  'DELETE /cargos/:cargoId': responde<Feito>(),
  'POST /cargos/:cargoId/mover': le({ direcao: texto }).responde<Feito>(),

  'POST /salas/:salaId/membros/:alvoId/cargos': le({ cargoId: id, sim: comoVeio }).responde<Feito>(),
  'POST /salas/:salaId/membros/:alvoId/apelido': le({ apelido: texto }).responde<{
    ok: true;
    /**
     * The type allows null, so callers must handle a reply without a nickname.
     */
    apelido: string | null;
  }>(),
};
