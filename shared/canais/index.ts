import { CanaisComEstrutura } from './estrutura.ts';

export type { SalasDosCanais } from './base.ts';
export { LIMITES, normalizarNome, TIPOS } from './nomes.ts';

/**
 * O serviço dos canais. Cada camada traz uma ideia sobre a anterior: achar, acessar, mudar as regras, categorias e,
 * por último, a própria estrutura.
 */
export class Canais extends CanaisComEstrutura {}
