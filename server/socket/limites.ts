import type { Configuracao } from '../../shared/config.ts';
import { TokenBucket } from '../../shared/limite.ts';
import type { Conexao } from './conexoes.ts';

const balde = (capacity: number, refillPerSec: number) => new TokenBucket({ capacity, refillPerSec });

/**
 * Quanto cada pessoa pode fazer seguido, por todas as conexões dela, e sem recomeçar quando uma acaba. Um pedido
 * recusado não muda nada, e o texto da recusa é de cada evento.
 */
export function criarLimites({ limits }: Pick<Configuracao, 'limits'>) {
  const baldes = {
    evento: balde(limits.eventosBurst, limits.eventosPerSec),
    // Nenhuma página nossa chega perto disto depois de ouvir que não.
    recusa: balde(1000, 20),
    chat: balde(limits.chatBurst, limits.chatPerSec),
    sinal: balde(limits.signalBurst, limits.signalPerSec),
    reacao: balde(20, 4),
    som: balde(3, 0.5),
    // Sinais atrasados são comuns quando alguém acaba de sair: o log conta um por minuto.
    sinalRecusado: balde(1, 1 / 60),
  };
  return {
    /** O que vale mais fichas do que cabem espera pelo balde cheio: de outro jeito não passaria nunca. */
    temFicha: (qual: keyof typeof baldes, { data }: Conexao, quantas = 1): boolean =>
      baldes[qual].take(data.conta.id, Math.min(quantas, baldes[qual].capacity)).allowed,
    varrer(): void {
      for (const cada of Object.values(baldes)) cada.sweep();
    },
  };
}

export type Limites = ReturnType<typeof criarLimites>;
