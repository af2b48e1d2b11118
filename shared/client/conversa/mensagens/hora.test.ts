/*
 * Checks horaDaMensagem against a fixed present, one case for each form of the text.
 */
import { expect, test } from 'vitest';
import { horaDaMensagem } from './hora.ts';

test('a hora diz também o dia quando a mensagem não é de hoje', () => {
  // Five minutes past midnight: 23:38 is only 27 minutes earlier, yet counts as yesterday, because
  // calendar days are compared.
  const agora = new Date(2026, 11, 24, 0, 5).getTime();
  const casos: [Date, string][] = [
    [new Date(2026, 11, 24, 0, 1), '00:01'],
    [new Date(2026, 11, 23, 23, 38), 'ontem 23:38'],
    [new Date(2026, 11, 23, 0, 0), 'ontem 00:00'],
    [new Date(2026, 11, 22, 23, 59), '22/12 23:59'],
    [new Date(2025, 11, 24, 14, 10), '24/12/2025 14:10'],
    // O servidor pode estar uns segundos adiante.
    [new Date(2026, 11, 25, 0, 0), '00:00'],
  ];
  expect(casos.map(([quando]) => horaDaMensagem(quando.getTime(), agora))).toEqual(casos.map(([, texto]) => texto));
});
