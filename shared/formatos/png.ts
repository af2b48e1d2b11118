import { crc32 } from 'node:zlib';
import { soOrientacao } from './exif.ts';
import type { Medidas } from './medidas.ts';
import { apagar, type Percurso } from './percurso.ts';

const ASSINATURA = 8;
/** O tamanho e o nome, antes do que o bloco traz; a conferência vem depois. */
const [ANTES, DEPOIS] = [8, 4];
/** Dos blocos de que uma imagem não precisa, os que mudam como ela se mostra. */
const FICAM = new Set(
  'tRNS cHRM gAMA iCCP sBIT sRGB cICP mDCV mDCv cLLI cLLi bKGD hIST pHYs sPLT acTL fcTL fdAT'.split(' '),
);
/** O nome de um bloco que ninguém lê: um texto apagado já não é um texto, e há quem recuse a imagem por isso. */
const NADA = 'naDa';

/** Quem mexe num bloco refaz a conferência dele, do nome até o fim. */
function* conferirDeNovo(de: number, ate: number): Percurso {
  let conferencia = 0;
  for (let em = de; em < ate; ) {
    const bytes = (yield { de: em, minimo: 1 }).subarray(0, ate - em);
    if (bytes.length === 0) return;
    conferencia = crc32(bytes, conferencia);
    em += bytes.length;
  }
  const guardada = yield { de: ate, minimo: DEPOIS, muda: true };
  if (guardada.length >= DEPOIS) guardada.writeUInt32BE(conferencia);
}

export function* limparPng(): Percurso<Medidas> {
  let pixels = 0;
  let mexe = false;
  for (let em = ASSINATURA; ; ) {
    const bloco = yield { de: em, minimo: 16 };
    if (bloco.length < ANTES + DEPOIS) return { pixels, mexe };
    const nome = bloco.toString('latin1', 4, ANTES);
    const [de, ate] = [em + ANTES, em + ANTES + bloco.readUInt32BE(0)];
    em = ate + DEPOIS;
    if (nome === 'IHDR' && bloco.length >= 16)
      pixels = Math.max(pixels, bloco.readUInt32BE(8) * bloco.readUInt32BE(12));
    if (nome === 'acTL') mexe ||= bloco.readUInt32BE(ANTES) > 1;
    if (nome === 'IEND') {
      // Há quem recorte uma imagem e deixe aqui o que cortou.
      yield* apagar(em);
      return { pixels, mexe };
    }
    // Uma inicial minúscula diz que a imagem se mostra sem o bloco.
    if (!/^[a-z]/.test(nome) || FICAM.has(nome)) continue;
    if (nome === 'eXIf') yield* soOrientacao(de, ate);
    else {
      (yield { de: de - 4, minimo: 4, muda: true }).write(NADA, 'latin1');
      yield* apagar(de, ate);
    }
    yield* conferirDeNovo(de - 4, ate);
  }
}
