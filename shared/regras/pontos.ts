/** Os pontos de agradecimento de cada centavo doado: R$ 5 valem 5.000. */
export const PONTOS_POR_CENTAVO = 10;

export const pontosDaDoacao = (centavos: number): number =>
  Math.max(Math.round(Number(centavos) || 0), 0) * PONTOS_POR_CENTAVO;
