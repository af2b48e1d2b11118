import { texto } from '../campos.ts';
import type { Feedback } from '../comunidade.ts';
import { type Feito, le, responde } from './rota.ts';

/** `novos` é sempre quantos ainda não foram lidos. */
export const feedback = {
  'POST /feedbacks': le({ tipo: texto, texto }).responde<Feito>(),

  /** Só para quem fundou o lugar; para os outros, nada disto existe. */
  'GET /admin/feedbacks': le({ filtro: texto }).responde<{ feedbacks: Feedback[]; novos: number }>(),
  'POST /admin/feedbacks/:id/lido': responde<Feito & { novos: number }>(),
  'POST /admin/feedbacks/:id/gostei': responde<Feito & { novo: boolean; novos: number }>(),
  'DELETE /admin/feedbacks/parceiros/:userId': responde<Feito>(),
  'DELETE /admin/feedbacks/:id': responde<Feito & { novos: number }>(),
};
