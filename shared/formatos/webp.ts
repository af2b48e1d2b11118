import { soOrientacao } from './exif.ts';
import { apagar, type Percurso } from './percurso.ts';

const ANTES = 8;
const FICAM = new Set(['VP8 ', 'VP8L', 'VP8X', 'ALPH', 'ANIM', 'ANMF', 'ICCP']);

/** A imagem pode vir em três formas, e cada uma diz o tamanho à sua maneira. */
function pixelsDe(nome: string, bloco: Buffer): number {
  if (bloco.length < 18) return 0;
  if (nome === 'VP8X') return (1 + bloco.readUIntLE(12, 3)) * (1 + bloco.readUIntLE(15, 3));
  if (nome === 'VP8 ') return (bloco.readUInt16LE(14) & 0x3fff) * (bloco.readUInt16LE(16) & 0x3fff);
  if (nome !== 'VP8L') return 0;
  const medidas = bloco.readUInt32LE(9);
  return (1 + (medidas & 0x3fff)) * (1 + ((medidas >>> 14) & 0x3fff));
}

/** Responde quantos pixels a imagem tem. */
export function* limparWebp(): Percurso<number> {
  const cabeca = yield { de: 0, minimo: 12 };
  const fim = ANTES + cabeca.readUInt32LE(4);
  let pixels = 0;
  for (let em = 12; em < fim; ) {
    const bloco = yield { de: em, minimo: 18 };
    if (bloco.length < ANTES) return pixels;
    const nome = bloco.toString('latin1', 0, 4);
    const tamanho = bloco.readUInt32LE(4);
    const [de, ate] = [em + ANTES, em + ANTES + tamanho];
    pixels = Math.max(pixels, pixelsDe(nome, bloco));
    if (nome === 'EXIF') yield* soOrientacao(de, ate);
    else if (!FICAM.has(nome)) yield* apagar(de, ate);
    em = ate + (tamanho % 2);
  }
  if (pixels > 0) yield* apagar(fim + (fim % 2));
  return pixels;
}
