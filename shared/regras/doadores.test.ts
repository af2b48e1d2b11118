/*
 * Checks the donor rules with fixed inputs: level thresholds in centavos, money formatting and the
 * reading of typed amounts.
 */
import { expect, test } from 'vitest';
import { centavosDe, dataHora, nivelDoador, proximoNivel, reais } from './doadores.ts';

test('o total doado diz o nível e quanto falta para o próximo', () => {
  // NaN fails every `>=`, so `findLast` finds no row and the level falls back to 0.
  expect([0, 499, 500, 999, 2000, 2500, 1_000_000, Number.NaN].map(nivelDoador)).toEqual([0, 0, 1, 1, 4, 5, 5, 0]);
  expect([proximoNivel(0)?.faltam, proximoNivel(1200)?.faltam, proximoNivel(2500)]).toEqual([500, 300, null]);
  expect([reais(1), reais(250_000)]).toEqual(['R$\u00a00,01', 'R$\u00a02.500,00']);
});

test('um valor escrito por gente vira centavos, ou não é valor', () => {
  const casos: [string | null, number][] = [
    ['5', 500],
    ['12,50', 1250],
    [' r$\u00a05,5 ', 550],
    ['1 000.29', 100_029],
    ['0', 0],
    ['1.000,00', Number.NaN],
    ['5,555', Number.NaN],
    ['5,', Number.NaN],
    ['-5', Number.NaN],
    ['1e3', Number.NaN],
    [null, Number.NaN],
  ];
  // `toBe` compares with `Object.is`, so an expected NaN matches a NaN result.
  for (const [texto, centavos] of casos) expect(centavosDe(texto), String(texto)).toBe(centavos);
  expect(dataHora(new Date(2026, 2, 7, 9, 5).getTime())).toBe('07/03, 09:05');
});
