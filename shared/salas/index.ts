import { Convites } from './convites.ts';
import { SalasComHistorico } from './historico.ts';

export { LIMITES, PAPEIS } from './base.ts';
export type { ConviteDaSala } from './convites.ts';
export { type PedidoDeEnquete, PRAZOS_ENQUETE, validarEnquete } from './enquetes.ts';
export { emojiValido, limpar } from './texto.ts';

/**
 * O serviço de salas. Cada camada traz uma ideia sobre a anterior: quem participa, a sala, os membros, as
 * mensagens, o que se faz com elas, e o passado. Os convites são uma parte dele.
 */
export class Salas extends SalasComHistorico {
  readonly convites = new Convites(this);
}
