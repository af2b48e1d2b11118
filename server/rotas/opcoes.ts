/*
 * Adds the turn scheduler and the real-time hooks to the services that routes receive.
 */
import type { Turnos } from '../../shared/turnos.ts';
import type { GanchosDeTempoReal } from '../ganchos.ts';
import type { Servicos } from '../servicos.ts';

export interface OpcoesDasRotas extends Servicos {
  turnos: Turnos;
  ganchos: GanchosDeTempoReal;
}
