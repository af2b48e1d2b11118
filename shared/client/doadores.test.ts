/*
 * Pins the donor levels at their edges: 499 centavos is still level 0, 500 is level 1, and NaN
 * falls to 0.
 */
import { expect, test } from 'vitest';
import { nivelDoador, proximoNivel, reais } from './doadores.ts';

test('o total doado diz o nível e quanto falta para o próximo', () => {
  expect([0, 499, 500, 999, 2000, 2500, 1_000_000, Number.NaN].map(nivelDoador)).toEqual([0, 0, 1, 1, 4, 5, 5, 0]);
  expect([proximoNivel(0)?.faltam, proximoNivel(1200)?.faltam, proximoNivel(2500)]).toEqual([500, 300, null]);
  expect([reais(1), reais(250_000)]).toEqual(['R$\u00a00,01', 'R$\u00a02.500,00']);
});
