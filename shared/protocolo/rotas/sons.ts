/*
 * Declares the routes for a room's sounds and for a person's entry sound. A room sound is removed
 * under its room but fetched by its own id. An entry sound has no id in these paths: it is fetched
 * by the user's id.
 */
import { texto } from '../campos.ts';
import type { ContaPropria, Som } from '../registros.ts';
import { type Feito, le, mandaMidia, responde } from './rota.ts';

export interface SonsDaSala {
  sons: Som[];
  podeGerenciar: boolean;
  limites: { tamanho: number; nome: number; porSala: number };
}

/** O corpo dos envios é o áudio em si. */
export const sons = {
  'GET /salas/:salaId/sons': responde<SonsDaSala>(),
  'POST /salas/:salaId/sons': responde<{ som: Som }>(),
  'DELETE /salas/:salaId/sons/:somId': responde<Feito>(),
  'GET /sons/:id': mandaMidia(),

  'POST /perfil/som-entrada': responde<{ usuario: ContaPropria }>(),
  'DELETE /perfil/som-entrada': responde<{ usuario: ContaPropria }>(),
  'GET /sons-entrada/:userId': le({ v: texto }).mandaMidia(),
};
