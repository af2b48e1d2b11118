/*
 * Checks the XP curve and the catalogue of backgrounds that depends on it. The level tests feed in
 * boundary and malformed values, while the catalogue tests read and rewrite `FUNDOS` and
 * `fundoPorId`, which the whole file shares, so they rely on the reset after each test.
 */
import { afterEach, expect, test } from 'vitest';
import {
  classesFundo,
  FUNDOS,
  fundoLiberado,
  fundoPorId,
  fundosNovos,
  itensAVenda,
  registrarItensLoja,
} from './fundos.ts';
import { duracao, faixaDe, nivelDe, progresso, tituloDe } from './niveis.ts';

afterEach(() => registrarItensLoja([]));

test('o nível é exato nas bordas e não se perde com números sem fim', () => {
  const casos: [unknown, number][] = [
    [0, 0],
    [99, 0],
    [100, 1],
    [299, 1],
    [300, 2],
    [1499, 4],
    [1500, 5],
    [127_499, 49],
    [127_500, 50],
    [-5, 0],
    ['x', 0],
    [undefined, 0],
    [Number.POSITIVE_INFINITY, 0],
  ];
  for (const [xp, nivel] of casos) expect(nivelDe(xp), String(xp)).toBe(nivel);
  // `4 * total` overflows here, so the level is Infinity; the early return above 2 ** 40 keeps it
  // away from the correction loops, where subtracting 1 from Infinity would never end.
  expect(nivelDe(Number.MAX_VALUE)).toBeGreaterThan(1e100);
  expect([0, 1, 2, 4, 15, 50, 99].map((nivel) => [tituloDe(nivel), faixaDe(nivel)]).at(-1)).toEqual(['Mestre', 7]);
});

test('o progresso fecha com o nível', () => {
  // Level 4 starts at 50 * 4 * 5 = 1000 XP, so 499 of 500 are done: 99.8% rounds to 100 although 1
  // XP is still missing.
  expect(progresso(1499)).toEqual({
    nivel: 4,
    titulo: 'Ferro',
    xp: 1499,
    noNivel: 499,
    tamanhoDoNivel: 500,
    faltam: 1,
    pct: 100,
    minutosParaSubir: 1,
  });
  expect(progresso(undefined)).toMatchObject({ xp: 0, faltam: 100, pct: 0, minutosParaSubir: 10 });
  expect([59, 3599, 3660, 1234 * 3600 + 1800].map(duracao)).toEqual([
    '0 min',
    '59 min',
    '1 h 01 min',
    '1.234 h 30 min',
  ]);
});

test('cada fundo se libera pelo seu caminho', () => {
  expect([fundoLiberado('ferro', 299), fundoLiberado('ferro', 300)]).toEqual([false, true]);
  expect([fundoLiberado('doador', 1e9), fundoLiberado('doador', 0, true)]).toEqual([false, true]);
  expect([fundoLiberado('dragao', 1e9, true), fundoLiberado('dragao', 0, false, ['dragao'])]).toEqual([false, true]);
  // The lookup is a Map, so an inherited name such as `constructor` finds nothing, even when
  // listed as owned.
  expect(fundoLiberado('constructor', 1e9, true, ['constructor'])).toBe(false);
  expect(fundosNovos(1, 5).map(({ id }) => id)).toEqual(['ferro', 'bronze']);
  expect(fundosNovos(0, 100)).toHaveLength(7);
});

test('a loja se junta ao catálogo sem duplicar, e a lista vazia o devolve como saiu de fábrica', () => {
  const guardado = fundoPorId.get('dragao');
  const lista = [
    { id: 'dragao', nome: 'Dragão Rubi', preco: 800, aVenda: true, cor: '#000000', arte: 'x.png' },
    { id: 'dragao-azul', nome: 'Dragão Azul', preco: 1, aVenda: false },
    { id: 'loja-1', nome: 'Vampiro', preco: 10, aVenda: true, cor: '#111111', arte: 'a b/c.webp' },
    { id: 'loja-2', nome: 'Sem arte', preco: 10, aVenda: true },
    { id: 'ouro', nome: 'Falso', preco: 10, aVenda: true, arte: 'x' },
  ];
  registrarItensLoja(lista, { base: '/api' });
  registrarItensLoja(lista, { base: '/api' });

  expect(guardado).toMatchObject({ nome: 'Dragão Rubi', nomePresente: 'Borda Animada de Dragão Rubi', preco: 800 });
  expect(guardado?.arte).toBeUndefined();
  // 14 from the factory plus `loja-1`: `loja-2` has no art and the id `ouro` is already taken, so
  // both are skipped.
  expect(FUNDOS).toHaveLength(15);
  expect(FUNDOS.at(-1)).toMatchObject({ nomePresente: 'Borda Animada Vampiro', arte: '/api/loja/arte/a%20b%2Fc.webp' });
  expect(itensAVenda().map(({ id }) => id)).not.toContain('dragao-azul');
  // 14 factory ids plus the single family class `fundo-fam-dragao`, the only one the shop item
  // uses.
  expect(classesFundo()).toHaveLength(15);

  registrarItensLoja([]);
  expect(guardado).toMatchObject({ nome: 'Dragão Vermelho', preco: 5000 });
  expect(itensAVenda()).toHaveLength(6);
});
