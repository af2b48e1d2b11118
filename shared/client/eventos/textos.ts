import type { ProgressoDoEvento } from '../../protocolo/registros.ts';
import { numero, XP_POR_MINUTO } from '../../regras/niveis.ts';

const MINUTO_MS = 60_000;
const QUANDO = new Intl.DateTimeFormat('pt-BR', {
  day: '2-digit',
  month: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

/** Dia e hora de quem lê, como "25/12, 00:00". */
export const quando = (ms: number): string => QUANDO.format(ms);

/** Quanto tempo ainda há, como "2 h 05 min". */
export function falta(ms: number): string {
  const minutos = Math.floor(ms / MINUTO_MS);
  if (minutos < 1) return 'menos de 1 min';
  if (minutos < 60) return `${minutos} min`;
  return `${Math.floor(minutos / 60)} h ${String(minutos % 60).padStart(2, '0')} min`;
}

const contar = (quantos: number, nome: string) => `${quantos} ${nome}${quantos === 1 ? '' : 's'}`;

/** A meta de um evento: em horas, se forem inteiras. */
export const meta = (minutos: number): string =>
  minutos % 60 === 0 ? contar(minutos / 60, 'hora') : contar(minutos, 'minuto');

/** O quanto da meta já foi feito, em porcentagem e em palavras. */
export function caminho(minutos: number, progresso: ProgressoDoEvento['progresso']): { pct: number; legenda: string } {
  const { segundos, concluido } = progresso ?? { segundos: 0, concluido: false };
  const total = minutos * XP_POR_MINUTO;
  const pct = Math.min(100, (segundos / (minutos * 60)) * 100);
  if (concluido) return { pct, legenda: `${numero(total)} / ${numero(total)} XP do evento · completo!` };
  const xp = Math.min(Math.floor((segundos / 60) * XP_POR_MINUTO), total);
  const resta = falta((minutos * 60 - segundos) * 1000);
  return { pct, legenda: `${numero(xp)} / ${numero(total)} XP do evento · faltam ~${resta} de call` };
}
