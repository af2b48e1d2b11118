import { AmigosComConversas } from './conversas.ts';

export { interpretarAlvo } from './alvo.ts';
export { LIMITES, NAO_ACHEI } from './amizades.ts';

/** Quem conhece quem: amizades, bloqueios e conversas diretas. */
export class Amigos extends AmigosComConversas {}
