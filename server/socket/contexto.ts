import type { Server } from 'socket.io';
import type { Amigos } from '../../shared/amigos/index.ts';
import type { Anexos } from '../../shared/anexos/index.ts';
import type { Canais } from '../../shared/canais/index.ts';
import type { Cargos } from '../../shared/cargos/index.ts';
import type { Configuracao } from '../../shared/config.ts';
import type { Contas } from '../../shared/contas/index.ts';
import type { Log } from '../../shared/log.ts';
import type { Salas } from '../../shared/salas/index.ts';
import type { Transmissoes } from '../../shared/streams.ts';
import type { Voz } from '../../shared/voz.ts';
import type { Conexoes } from './conexoes.ts';
import type { Envio } from './envio.ts';
import type { Funil } from './funil.ts';

export interface OpcoesDoTempoReal {
  io: Server;
  contas: Contas;
  salas: Salas;
  /** Sem eles, cada evento de um canal vai à sala inteira. */
  canais?: Canais | null;
  /** Sem eles ninguém move ninguém de canal. */
  cargos?: Cargos | null;
  amigos?: Amigos | null;
  anexos?: Anexos | null;
  voz: Voz;
  transmissoes: Transmissoes;
  /** A transmissão que a versão anterior do servidor deixou, se for desta conta. */
  herdarTransmissao?: (id: string, usuarioId: string) => unknown;
  config: Pick<Configuracao, 'limits' | 'version' | 'gitSha' | 'redisUrl'>;
  log: Log;
  agora?: () => number;
}

/** O que cada parte do tempo real usa das outras, na ordem em que são montadas. */
export type Base = Omit<OpcoesDoTempoReal, 'agora'> & Envio & Funil & { conexoes: Conexoes; agora: () => number };
