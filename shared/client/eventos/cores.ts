import type { Evento } from '../../protocolo/registros.ts';

export const CORES = { cor: '#7c5cff', cor2: '#ff4fa3' } as const;

/** Veste um elemento com as duas cores de um evento, ou com as de sempre. */
export function colorir({ style }: HTMLElement, evento: Pick<Evento, 'cor' | 'cor2'> | null): void {
  style.setProperty('--evento-cor', evento?.cor || CORES.cor);
  style.setProperty('--evento-cor2', evento?.cor2 || CORES.cor2);
}
