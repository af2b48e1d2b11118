/*
 * Checks which files `arteAnimada` treats as animated, using hand-built WebP headers of at most 30
 * bytes.
 */
import { expect, test } from 'vitest';
import { arteAnimada } from './arte.ts';

/** O começo de um WebP com este primeiro bloco e estas marcas. */
function webp(bloco: string, marcas: number, tamanho = 30): Blob {
  const bytes = Buffer.alloc(30);
  bytes.write('RIFF____WEBP', 'latin1');
  bytes.write(bloco, 12, 'latin1');
  // Byte 20 holds the flags, and only bit 0x02 means animation: 0x12 has it, 0x10 does not. Cut to
  // 20 bytes, the blob ends at index 19 and the flags are gone.
  bytes[20] = marcas;
  return new Blob([bytes.subarray(0, tamanho)], { type: 'image/webp' });
}

test('só a arte que se mexe sobe como está', async () => {
  const casos: [string, Blob, boolean][] = [
    ['GIF', new Blob([], { type: 'image/gif' }), true],
    ['PNG', new Blob(['RIFF____WEBPVP8X'], { type: 'image/png' }), false],
    ['WebP simples', webp('VP8 ', 0xff), false],
    ['WebP estendido e parado', webp('VP8X', 0x10), false],
    ['WebP animado', webp('VP8X', 0x12), true],
    ['WebP cortado', webp('VP8X', 0x12, 20), false],
  ];
  for (const [nome, blob, animada] of casos) expect(await arteAnimada(blob), nome).toBe(animada);
});
