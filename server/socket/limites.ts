import type { Configuracao } from '../../shared/config.ts';
import { TokenBucket } from '../../shared/limite.ts';

const balde = (capacity: number, refillPerSec: number) => new TokenBucket({ capacity, refillPerSec });

/** Quanto cada conexão pode fazer seguido. Um pedido recusado não muda nada, e o texto da recusa é de cada evento. */
export function criarLimites({ limits }: Pick<Configuracao, 'limits'>) {
  const baldes = {
    chat: balde(limits.chatBurst, limits.chatPerSec),
    sinal: balde(limits.signalBurst, limits.signalPerSec),
    reacao: balde(20, 4),
  };
  return {
    temFicha: (qual: keyof typeof baldes, chave: string): boolean => baldes[qual].take(chave).allowed,
    esquecer(chave: string): void {
      for (const cada of Object.values(baldes)) cada.forget(chave);
    },
    varrer(): void {
      for (const cada of Object.values(baldes)) cada.sweep();
    },
  };
}

export type Limites = ReturnType<typeof criarLimites>;
