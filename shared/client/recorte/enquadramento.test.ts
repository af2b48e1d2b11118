/*
 * Checks the crop geometry with plain numbers, no canvas: the frame stays covered, zoom holds the
 * point under the pointer, and the output size respects the source.
 */
import { expect, test } from 'vitest';
import { criarEnquadramento } from './enquadramento.ts';

const FOTO = { largura: 512, altura: 512 };
const CAPA = { largura: 1500, altura: 600 };

test('a imagem começa no meio e cobre a moldura, por mais que se arraste e aproxime', () => {
  const quadro = criarEnquadramento({ largura: 600, altura: 1000 }, FOTO);
  const { y: sobra, ...resto } = quadro.recorte();
  // The frame is square, so the crop is 600 × 600 and leaves 400 px of height, 200 on each side.
  expect(sobra).toBeCloseTo(200);
  expect(resto).toMatchObject({ largura: 600, altura: 600 });
  // 0.2 and 99 fall outside the range and are pulled to 1 and 5.
  for (const zoom of [0.2, 1, 2.5, 99]) {
    quadro.aproximar(zoom, { x: 10, y: 200 });
    for (const [dx, dy] of [
      [9999, 9999],
      [-9999, -9999],
    ] as const) {
      quadro.mover(dx, dy);
      const { x, y, largura, altura } = quadro.recorte();
      // The smallest of the four gaps between crop and image edges; below zero, the frame would
      // show emptiness. The tolerance absorbs floating-point error.
      expect(Math.min(x, y, 600 - x - largura, 1000 - y - altura)).toBeGreaterThan(-1e-6);
    }
  }
  expect(quadro.zoom()).toBe(5);
  quadro.recomecar();
  expect(quadro.recorte().y).toBeCloseTo(200);
});

test('aproximar deixa no lugar o que está sob o ponteiro', () => {
  const quadro = criarEnquadramento({ largura: 2200, altura: 2200 }, FOTO);
  const ponto = { x: 60, y: 170 };
  // Converts the frame point to image px, 220 being the frame's side. It gives 600 and 1700 at
  // zoom 1, and the same at zoom 3.
  const sob = () => {
    const { x, largura, y, altura } = quadro.recorte();
    return [x + (ponto.x / 220) * largura, y + (ponto.y / 220) * altura].map(Math.round);
  };
  const antes = sob();
  quadro.aproximar(3, ponto);
  expect(sob()).toEqual(antes);
});

// In the last case the frame shows 18 px of the image, so the floor of a quarter of 1500 applies:
// 375 × 150.
test.each([
  [FOTO, 300, 300, 1, 300, 300],
  [FOTO, 300, 300, 5, 128, 128],
  [FOTO, 4000, 3000, 1, 512, 512],
  [CAPA, 4000, 3000, 1, 1500, 600],
  [CAPA, 90, 90, 5, 375, 150],
])('%o de uma imagem de %i × %i com zoom %i sai com %i × %i', (saida, largura, altura, zoom, ...final) => {
  const quadro = criarEnquadramento({ largura, altura }, saida);
  quadro.aproximar(zoom);
  const tamanho = quadro.tamanhoDaSaida();
  expect([tamanho.largura, tamanho.altura]).toEqual(final);
});
