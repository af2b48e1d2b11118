/*
 * Checks the edges of both formats: zero, under an hour, the 6000-minute cut, and codes that
 * aren't two capitals.
 */
import { expect, test } from 'vitest';
import { horas, pais } from './formatos.ts';

test('as horas jogadas e os países, como se escrevem no Brasil', () => {
  expect([0, 59, 90, 120, 754, 6000, 120_000].map(horas)).toEqual([
    ...['0 h', '59 min', '1,5 h', '2 h', '12,6 h', '100 h', '2.000 h'],
  ]);
  expect(['BR', 'br', 'BRA', '', null].map(pais)).toEqual(['Brasil', null, null, null, null]);
});
