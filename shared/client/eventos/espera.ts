/** O maior prazo de um relógio do navegador: um maior dispararia na hora. */
export const MAX_ESPERA = 2 ** 31 - 1;
/** Quem pergunta na hora exata ainda acha o servidor um instante antes. */
const FOLGA_MS = 1500;
const MINIMA_MS = 1000;
const MINIMA_MAX_MS = 60_000;

/**
 * Quanto esperar até perguntar pelo evento de novo. Num aparelho de relógio adiantado a hora já passou e o servidor
 * ainda responde o mesmo: cada pergunta em vão dobra a espera.
 */
export function criarEspera(): (alvo: number, agora: number) => number {
  let [anterior, minima] = [Number.NaN, MINIMA_MS];
  return (alvo, agora) => {
    const resta = alvo - agora + FOLGA_MS;
    minima = alvo === anterior && resta < minima ? Math.min(minima * 2, MINIMA_MAX_MS) : MINIMA_MS;
    anterior = alvo;
    return Math.min(MAX_ESPERA, Math.max(minima, resta));
  };
}
