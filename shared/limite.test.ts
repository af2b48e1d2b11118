/*
 * Checks the token bucket with a clock moved by hand: spending, refilling, refusing, and which
 * idle keys the sweep forgets.
 */
import { expect, test } from 'vitest';
import { TokenBucket } from './limite.ts';

test('uma chave gasta o que tem, e volta no instante prometido', () => {
  let agora = 0;
  const balde = new TokenBucket({ capacity: 2, refillPerSec: 0.3, now: () => agora });
  const pegar = () => balde.take('a');
  // Each missing token takes 1 / 0.3 s, or 3333.3 ms, rounded up to 3334.
  expect([pegar().allowed, pegar().allowed, pegar()]).toEqual([true, true, { allowed: false, retryAfterMs: 3334 }]);
  // Pedidos recusados não gastam, e muitas somas pequenas não atrasam a volta.
  for (; agora < 3334; agora += 7) pegar();
  agora = 3334;
  // Key b starts full with 2, still short of a cost of 3.
  expect([pegar().allowed, pegar().allowed, balde.take('b', 3).allowed]).toEqual([true, false, false]);
  agora = -10_000;
  expect(pegar().allowed).toBe(false);
});

test('a limpeza só esquece quem já estaria cheio', () => {
  let agora = 0;
  const opcoes = { capacity: 1, ttlMs: 1000, now: () => agora };
  const volta = new TokenBucket({ ...opcoes, refillPerSec: 1 });
  const nunca = new TokenBucket({ ...opcoes, refillPerSec: 0 });
  for (const balde of [volta, nunca]) balde.take('a');
  agora = 1000;
  volta.sweep();
  // Idle for exactly ttlMs is not yet over it; one millisecond later it is.
  expect(volta.size).toBe(1);
  agora = 1001;
  for (const balde of [volta, nunca]) balde.sweep();
  expect([volta.size, nunca.size, nunca.take('a').allowed]).toEqual([0, 1, false]);
});
