/** O dia e o mês do serviço são os de Brasília, que não tem mais horário de verão, onde quer que o servidor esteja. */
export const BRASILIA_MS = -3 * 60 * 60 * 1000;
