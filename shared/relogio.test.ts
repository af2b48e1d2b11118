/*
 * Drives `vigiarPrazos` with two fake clocks, so that wall time can jump while uptime advances
 * normally.
 */
import { expect, test } from 'vitest';
import { vigiarPrazos } from './relogio.ts';

const MINUTO = 60_000;
const DIA = 24 * 60 * MINUTO;

test('depois de um salto do relógio, para a frente ou para trás, nada vence por uma hora', () => {
  let agora = 1_000_000_000_000;
  let dePe = 0;
  const saltos: unknown[] = [];
  const prazosValem = vigiarPrazos({
    log: (_nivel, _msg, extra) => saltos.push(extra?.horas),
    agora: () => agora,
    dePe: () => dePe,
  });
  const passos: [passou: number, saltou: number, valem: boolean][] = [
    [0, 0, true],
    // Dias sem uma pergunta não são um salto, nem um relógio que se acerta aos poucos.
    [3 * DIA, 0, true],
    [DIA, 50 * MINUTO, true],
    [DIA, 50 * MINUTO, true],
    [1000, 40 * DIA, false],
    [17_000, -40 * DIA, false],
    [59 * MINUTO, 0, false],
    [MINUTO, 0, true],
  ];
  // Each call compares only with the previous one, so two drifts of 50 minutes pass. The backward
  // jump restarts the hour: 59 minutes later is still too soon, 60 is enough.
  for (const [n, [passou, saltou, valem]] of passos.entries()) {
    agora += passou + saltou;
    dePe += passou;
    expect(prazosValem(), `passo ${n}`).toBe(valem);
  }
  expect(saltos).toEqual([960, -960]);
});
