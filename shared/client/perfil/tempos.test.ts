/*
 * Pins the rounding edges: 23 h 29 min is still "há 23 h", one minute more is "ontem", and a time
 * in the future counts as just now.
 */
import { expect, test } from 'vitest';
import { haQuanto, tempoJogado } from './tempos.ts';

test('há quanto tempo se jogou, e por quanto', () => {
  const minutosAtras = [-5, 1, 2, 59, 90, 23 * 60 + 29, 23 * 60 + 30, 35 * 60 + 29, 35 * 60 + 30];
  expect(minutosAtras.map((minutos) => haQuanto(0, minutos * 60_000))).toEqual([
    ...['agora há pouco', 'agora há pouco', 'há 2 min', 'há 59 min', 'há 2 h', 'há 23 h', 'ontem', 'ontem'],
    'há 2 dias',
  ]);
  expect([0, 59, 95, 120].map(tempoJogado)).toEqual(['0 min', '59 min', '1 h 35 min', '2 h']);
});
