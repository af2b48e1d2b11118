export { Atividades } from './historico.ts';
