import type { Server } from 'socket.io';
import type { Turnos } from '../../shared/turnos.ts';
import type { Servicos } from '../servicos.ts';

export interface OpcoesDoTempoReal extends Servicos {
  io: Server;
  /** Traz as transmissões que a versão anterior do servidor deixou. */
  receberPassagem: () => void;
  /** A mesma da API: uma pessoa tem uma vez só. */
  turnos: Turnos;
  agora?: () => number;
}
