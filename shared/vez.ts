import { setImmediate as proximaVolta } from 'node:timers/promises';

/**
 * Para um trabalho longo dividido em passos: antes de cada um os outros são atendidos, e os passos de vários trabalhos
 * que usam a mesma vez não se juntam numa volta só.
 */
export function criarVez(): () => Promise<void> {
  let vez = Promise.resolve();
  return () => {
    vez = vez.then(() => proximaVolta());
    return vez;
  };
}

const FOLEGO_MS = 5;

/** A mesma vez, pedida só depois de alguns milésimos de segundo de trabalho: o que é curto acaba sem esperar ninguém. */
export function criarFolego(proximaVez: () => Promise<void>): () => Promise<void> {
  let desde = performance.now();
  return async () => {
    if (performance.now() - desde < FOLEGO_MS) return;
    await proximaVez();
    desde = performance.now();
  };
}

/** Quantos trabalhos de cada chave andam ao mesmo tempo. Os outros esperam, na ordem em que chegaram. */
export function criarLugares(quantos: number): <T>(trabalho: () => Promise<T>, chave?: string) => Promise<T> {
  const filas = new Map<string, { ocupados: number; espera: (() => void)[] }>();
  return async (trabalho, chave = '') => {
    const fila = filas.get(chave) ?? { ocupados: 0, espera: [] };
    filas.set(chave, fila);
    if (fila.ocupados < quantos) fila.ocupados++;
    else await new Promise<void>((vez) => fila.espera.push(vez));
    try {
      return await trabalho();
    } finally {
      const proximo = fila.espera.shift();
      if (proximo) proximo();
      else if (--fila.ocupados === 0) filas.delete(chave);
    }
  };
}
