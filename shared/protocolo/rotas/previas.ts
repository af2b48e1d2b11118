/*
 * Declares the route that takes a `url` and answers with its preview or null.
 */
import { texto } from '../campos.ts';
import type { Previa } from '../registros.ts';
import { le } from './rota.ts';

export const previas = {
  'GET /previa': le({ url: texto }).responde<{ previa: Previa | null }>(),
};
