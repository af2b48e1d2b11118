import { Convites } from './convites.ts';
import { SalasComHistorico } from './historico.ts';
import { Membros } from './membros.ts';

export { LIMITES, PAPEIS } from './base.ts';
export type { ConviteDaSala } from './convites.ts';
export { type PedidoDeEnquete, PRAZOS_ENQUETE, validarEnquete } from './enquetes.ts';
export { emojiValido, limpar } from './texto.ts';

/**
 * O serviço de salas. Cada camada traz uma ideia sobre a anterior: quem participa, a sala, as mensagens, o que se faz
 * com elas, e o passado. Os membros e os convites são partes dele.
 */
export class Salas extends SalasComHistorico {
  readonly membros = new Membros(this);
  readonly convites = new Convites(this);
}
