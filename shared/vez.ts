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
