/*
 * Checks the pure rules behind the news panel: when a block is announced, how an icon is split
 * from a title, and which other blocks are offered.
 */
import { expect, test } from 'vitest';
import { type Bloco, outrosBlocos, separarIcone, temNova } from './blocos.ts';

/**
 * Newest first, as in the real table: b0 is the latest.
 */
const blocos = (quantos: number): Bloco[] =>
  Array.from({ length: quantos }, (_, i) => ({ id: `b${i}`, data: `mês ${i}`, titulo: `Bloco ${i}`, itens: [] }));

test('só um bloco novo no começo da tabela se anuncia', () => {
  expect(temNova([], null)).toBe(false);
  expect(temNova(blocos(2), null)).toBe(true);
  // Having seen b1 doesn't count, because just the first block's id is compared.
  expect(temNova(blocos(2), 'b1')).toBe(true);
  expect(temNova(blocos(2), 'b0')).toBe(false);
});

test('o ícone de um título é o emoji do começo', () => {
  // Joined emoji and skin tones stay whole, the space after the icon is optional, and ⌘ is not an
  // emoji, so it remains in the title.
  const casos: [string, string, string][] = [
    ['🎨 Uma cor', '🎨', 'Uma cor'],
    ['❤️‍🔥Paixão', '❤️‍🔥', 'Paixão'],
    ['👋🏽 Oi', '👋🏽', 'Oi'],
    ['Sem emoji 🎨', '✦', 'Sem emoji 🎨'],
    ['⌘K procura', '✦', '⌘K procura'],
  ];
  for (const [escrito, icone, titulo] of casos) expect(separarIcone(escrito)).toEqual({ icone, titulo });
});

test('de um bloco se vai aos outros, três à vista', () => {
  const ver = (quantos: number, atual: number, todos = false) => {
    const tabela = blocos(quantos);
    const { aVista, ...resto } = outrosBlocos(tabela, tabela[atual] as Bloco, todos);
    return { ...resto, textos: aVista.map(({ texto }) => texto) };
  };
  expect(ver(1, 0).textos).toEqual([]);
  expect(ver(4, 0)).toEqual({
    rotulo: 'Atualizações anteriores',
    textos: ['Bloco 1', 'Bloco 2', 'Bloco 3'],
    escondidos: 0,
  });
  // Of 20 blocks 19 are others; three are in view, so 16 are hidden.
  expect(ver(20, 5)).toEqual({
    rotulo: 'Outras atualizações',
    textos: ['✨ Mais recente', 'Bloco 1', 'Bloco 2'],
    escondidos: 16,
  });
  expect(ver(20, 0, true).textos).toHaveLength(19);
});
