import { type Feito, responde } from './rota.ts';

export const musica = {
  /** O corpo é um pedaço do áudio. */
  'POST /musica/pedidos/:pedido': responde<Feito | { recebido: number }>(),
};
