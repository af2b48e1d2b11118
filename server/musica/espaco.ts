import type { Faixa } from './faixas.ts';

/**
 * O que as músicas de todas as salas dividem: quantos downloads correm ao mesmo tempo, e quanto cabe no disco. Quando
 * falta, cedem as faixas que ainda demoram a tocar; a vez delas as baixa de novo.
 */
export class Espaco {
  /** As faixas que não tocam nem são as próximas, da que mais demora à que menos. Quem cuida das filas as diz. */
  demoradas: () => Iterable<Faixa> = () => [];
}
