/*
 * Checks `medirArte` against frames drawn in memory. `quadro` fills only the alpha byte, wherever
 * a function of radius and turn says there is ink, and `anel` supplies the rings. Shapes use the
 * same unit as the measurement, so the expected numbers can be read straight off them.
 */
import { expect, test } from 'vitest';
import { medirArte } from './medida.ts';

const LADO = 160;

/** Um quadro em que `desenhado` diz, pelo raio em frações da metade do lado e pelo ângulo em voltas, onde há tinta. */
function quadro(desenhado: (raio: number, volta: number) => boolean, alfa = 255): Uint8Array {
  const pixels = new Uint8Array(LADO * LADO * 4);
  const centro = (LADO - 1) / 2;
  for (let y = 0; y < LADO; y++) {
    for (let x = 0; x < LADO; x++) {
      // `atan2` runs from -π to π; the added turn and the remainder bring it to 0 up to 1, so
      // straight up goes from -0.25 to 0.75.
      const volta = (Math.atan2(y - centro, x - centro) / (2 * Math.PI) + 1) % 1;
      const raio = Math.hypot(x - centro, y - centro) / (LADO / 2);
      if (desenhado(raio, volta)) pixels[(y * LADO + x) * 4 + 3] = alfa;
    }
  }
  return pixels;
}

const anel = (de: number, ate: number) => (raio: number) => raio >= de && raio < ate;

test('a foto cabe no buraco do desenho, apesar do que o invade ou sobra nos cantos', () => {
  const casos: [string, (raio: number, volta: number) => boolean, number[]][] = [
    ['um anel', anel(0.5, 0.8), [0.5, 0.5, 0.8]],
    ['com uma cabeça', (r, volta) => anel(0.5, 0.8)(r) || (volta < 0.2 && anel(0.2, 0.95)(r)), [0.5, 0.5, 0.8]],
    // Onde o desenho fecha mais tarde, é a foto que se corta mais para fora.
    ['com falhas', (r, volta) => anel(volta < 0.3 ? 0.65 : 0.5, 0.8)(r), [0.5, 0.65, 0.8]],
  ];
  for (const [nome, desenhado, [buraco, recorte, fora]] of casos) {
    expect(medirArte(quadro(desenhado), LADO), nome).toEqual({
      buraco: expect.closeTo(buraco ?? 0, 1),
      recorte: expect.closeTo(recorte ?? 0, 1),
      fora: expect.closeTo(fora ?? 0, 1),
    });
  }
});

test('o que não é uma borda não tem medida', () => {
  // The first two leave no ray with ink, since alpha must exceed 40 to count. The disc starts at
  // 0, under the 0.15 minimum; the thin ring is about 0.08 thick, under 0.1; half a turn meets
  // about 45 of 90 rays, short of 60.
  const casos: [string, Uint8Array][] = [
    ['transparente', quadro(() => false)],
    ['quase transparente', quadro(anel(0.5, 0.8), 40)],
    ['disco sem buraco', quadro(anel(0, 0.8))],
    ['fina demais', quadro(anel(0.7, 0.78))],
    ['meia volta', quadro((raio, volta) => anel(0.5, 0.8)(raio) && volta < 0.5)],
  ];
  for (const [nome, pixels] of casos) expect(medirArte(pixels, LADO), nome).toBeNull();
});
