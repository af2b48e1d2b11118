/*
 * Checks the field readers against malformed input, first one by one, then through `ler` with a
 * whole table.
 */
import { expect, test } from 'vitest';
import { ID_DE_NINGUEM, id, ler, numeroDeLinha, texto } from './campos.ts';

test('um campo enviado errado nunca vira um campo ausente', () => {
  const casos: [unknown, unknown, unknown, unknown][] = [
    [undefined, undefined, undefined, undefined],
    [null, undefined, undefined, undefined],
    ['7', '7', '7', 7],
    [7, '7', '7', 7],
    [true, 'true', 'true', -1],
    [{ toString: 1 }, '', ID_DE_NINGUEM, -1],
    [[], '', ID_DE_NINGUEM, -1],
    [0, '0', '0', -1],
  ];
  for (const [valor, ...esperado] of casos) expect([texto(valor), id(valor), numeroDeLinha(valor)]).toEqual(esperado);
});

test('um pedido que não é objeto lê-se vazio, e campos herdados não contam', () => {
  // Every plain object inherits `constructor`, so without the own-property check `texto` would
  // receive a function and return an empty string.
  const tabela = { texto, constructor: texto };
  for (const pedido of [null, 'oi', [1], Object.create({ texto: 'x' })]) {
    expect(ler(tabela, pedido)).toEqual({ texto: undefined, constructor: undefined });
  }
});
