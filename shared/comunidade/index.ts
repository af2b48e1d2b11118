import { ComunidadeComPessoas } from './pessoas.ts';

export { LIMITES } from './base.ts';
export { ACOES, MOTIVOS } from './moderacao.ts';

/** A praça: o único lugar público fora das salas. Cada camada traz uma ideia sobre a anterior. */
export class Comunidade extends ComunidadeComPessoas {}
