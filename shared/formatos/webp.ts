import { soOrientacao } from './exif.ts';
import type { Medidas } from './medidas.ts';
import { apagar, type Percurso } from './percurso.ts';

const ANTES = 8;
/** O lugar, o tamanho e a duração de um quadro, antes dos pedaços que o desenham. */
const DO_QUADRO = 16;
const FICAM = new Set(['VP8 ', 'VP8L', 'VP8X', 'ALPH', 'ANIM', 'ICCP']);

/** A imagem pode vir em três formas, e cada uma diz o tamanho à sua maneira. */
function pixelsDe(nome: string, bloco: Buffer): number {
  // De uma cor só, sem perda, a maior das imagens cabe em poucos bytes.
  if (nome === 'VP8L' && bloco.length >= 13) {
    const medidas = bloco.readUInt32LE(9);
    return (1 + (medidas & 0x3fff)) * (1 + ((medidas >>> 14) & 0x3fff));
  }
  if (bloco.length < 18) return 0;
  if (nome === 'VP8X') return (1 + bloco.readUIntLE(12, 3)) * (1 + bloco.readUIntLE(15, 3));
  return nome === 'VP8 ' ? (bloco.readUInt16LE(14) & 0x3fff) * (bloco.readUInt16LE(16) & 0x3fff) : 0;
}

export function* limparWebp(): Percurso<Medidas> {
  const cabeca = yield { de: 0, minimo: 12 };
  const fim = ANTES + cabeca.readUInt32LE(4);
  let pixels = 0;
  let quadros = 0;
  for (let em = 12; em < fim; ) {
    const bloco = yield { de: em, minimo: 18 };
    if (bloco.length < ANTES) break;
    const nome = bloco.toString('latin1', 0, 4);
    const tamanho = bloco.readUInt32LE(4);
    const [de, ate] = [em + ANTES, em + ANTES + tamanho];
    pixels = Math.max(pixels, pixelsDe(nome, bloco));
    if (nome === 'ANMF') {
      quadros++;
      // Os navegadores passam aos pedaços de dentro, e não olham quanto o quadro diz que ocupa.
      em = de + DO_QUADRO;
      continue;
    }
    if (nome === 'EXIF') yield* soOrientacao(de, ate);
    else if (!FICAM.has(nome)) yield* apagar(de, ate);
    em = ate + (tamanho % 2);
  }
  if (pixels > 0) yield* apagar(fim + (fim % 2));
  return { pixels, mexe: quadros > 1 };
}
