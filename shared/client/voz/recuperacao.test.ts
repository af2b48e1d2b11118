/*
 * Runs the pure retry functions over lists of attempt numbers and compares the whole sequence of
 * steps, for the side that made the offer and for the side that can only ask.
 */
import { expect, test } from 'vitest';
import { esperaAposPerda, proximoPasso } from './recuperacao.ts';

test('quem ofertou procura outro caminho duas vezes e depois refaz a conexão; o outro lado pede, até desistir', () => {
  const passos = (ofertante: boolean, tentativas: readonly number[], estavel = true) =>
    tentativas.map((tentativa) => proximoPasso({ tentativa, ofertante, estavel }));
  expect(passos(true, [1, 2, 3, 20, 21])).toEqual([
    { fazer: 'reiniciar', esperarMs: 5000 },
    { fazer: 'reiniciar', esperarMs: 10_000 },
    { fazer: 'recriar' },
    { fazer: 'recriar' },
    { fazer: 'desistir' },
  ]);
  // Uma oferta que ninguém respondeu não se reinicia.
  expect(passos(true, [1], false)).toEqual([{ fazer: 'recriar' }]);
  // The wait is 5000 ms per attempt up to 30 000: attempt 5 gives 25 000, attempts 6 and 20 both
  // 30 000.
  expect(passos(false, [1, 5, 6, 20])).toEqual(
    [5000, 25_000, 30_000, 30_000].map((esperarMs) => ({ fazer: 'pedir', esperarMs })),
  );
  expect(passos(false, [21])).toEqual([{ fazer: 'desistir' }]);
  expect([esperaAposPerda('failed', 0), esperaAposPerda('disconnected', 0), esperaAposPerda('failed', 3)]).toEqual([
    0, 4000, 15_000,
  ]);
});
