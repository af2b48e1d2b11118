/*
 * Declares the routes that list, add, remove and serve a room's stickers.
 */
import type { Figurinha } from '../registros.ts';
import { type Feito, mandaMidia, responde } from './rota.ts';

export interface FigurinhasDaSala {
  figurinhas: Figurinha[];
  podeGerenciar: boolean;
  /**
   * Comes with the list, so a page learns the limits without a second request.
   */
  limites: { tamanho: number; nome: number; porSala: number };
}

/** O corpo do envio é a imagem em si. */
export const figurinhas = {
  'GET /salas/:salaId/figurinhas': responde<FigurinhasDaSala>(),
  'POST /salas/:salaId/figurinhas': responde<{ figurinha: Figurinha }>(),
  'DELETE /salas/:salaId/figurinhas/:figId': responde<Feito>(),
  'GET /figurinhas/:id': mandaMidia(),
};
