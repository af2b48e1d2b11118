import type { Log } from '../shared/log.ts';
import type { Salas } from '../shared/salas/index.ts';
import { juntarPorChave, SALA_PEQUENA } from './juntar.ts';

const INTERVALO_MS = 1000;

/**
 * O que uma pessoa muda vinte vezes por segundo iria vinte vezes a cada uma das quinhentas. Numa sala cheia, cada coisa
 * dela sai no máximo uma vez por segundo, como estiver na hora; numa pequena, a cada mudança. Responde se já saiu.
 */
export function juntarNaSala(
  { salas, log }: { salas: Salas; log: Log },
  onde: string,
  contar: (salaId: string, oQue: string) => void,
): (salaId: string, oQue?: string) => boolean {
  const separar = (chave: string) => chave.split(' ') as [string, string];
  const intervalo = (chave: string) => (ehCheia(salas, separar(chave)[0]) ? INTERVALO_MS : 0);
  const pedir = juntarPorChave({ onde, log, intervalo }, (chave) => contar(...separar(chave)));
  return (salaId, oQue = '') => pedir(`${salaId} ${oQue}`);
}

export const ehCheia = (salas: Salas, salaId: string): boolean => salas.idsDosMembros(salaId).length > SALA_PEQUENA;
