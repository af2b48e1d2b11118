/*
 * Declares the routes that hand out the push key and add or remove a subscription; removal needs
 * only its endpoint.
 */
import { comoVeio, texto } from '../campos.ts';
import { type Feito, le, responde } from './rota.ts';

export const push = {
  'GET /push/chave': responde<{ chave: string }>(),
  'POST /push/inscricao': le({ inscricao: comoVeio }).responde<Feito>(),
  'DELETE /push/inscricao': le({ endpoint: texto }).responde<Feito>(),
};
