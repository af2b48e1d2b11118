/*
 * Checks how a stored permission set is read and how outside values are cut down to known bits.
 */
import { expect, test } from 'vitest';
import { limpar, type Permissao, TODAS, tem } from './permissoes.ts';

test('um conjunto dá só os seus bits, e o de administrador dá todos', () => {
  const casos: [unknown, string, boolean][] = [
    [1, 'expulsar', true],
    [1, 'não existe', true],
    [64, 'expulsar', false],
    [72, 'expulsar', true],
    ['64', 'gerenciar_mensagens', true],
    [undefined, 'expulsar', false],
    [126, 'constructor', false],
  ];
  for (const [bits, chave, esperado] of casos) expect(tem(bits, chave as Permissao), `${bits} ${chave}`).toBe(esperado);
});

test('o que vem de fora se reduz aos bits que existem', () => {
  // -1 has all its bits set, so the mask leaves 127; the object counts as 0 before `Number` could
  // trip over its `toString`.
  expect([255, 128, -1, undefined, '3', { toString: 1 }].map(limpar)).toEqual([127, 0, 127, 0, 3, 0]);
  expect(TODAS).toBe(127);
});
