export { Capas } from './capas.ts';
export type { Buscar } from './de-fora.ts';
export { Atividades } from './historico.ts';
export { Steam } from './steam/index.ts';
