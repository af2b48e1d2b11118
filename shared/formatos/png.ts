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

const TABELA = Int32Array.from({ length: 256 }, (_, byte) => {
  let resto = byte;
  for (let bit = 0; bit < 8; bit++) resto = resto & 1 ? (resto >>> 1) ^ 0xedb88320 : resto >>> 1;
  return resto;
});

/** Quem mexe num bloco refaz a conferência dele, do nome até o fim. */
function* conferirDeNovo(de: number, ate: number): Percurso {
  let resto = -1;
  for (let em = de; em < ate; ) {
    const bytes = (yield { de: em, minimo: 1 }).subarray(0, ate - em);
    if (bytes.length === 0) return;
    for (const byte of bytes) resto = (resto >>> 8) ^ (TABELA[(resto ^ byte) & 0xff] ?? 0);
    em += bytes.length;
  }
  const conferencia = yield { de: ate, minimo: DEPOIS, muda: true };
  if (conferencia.length >= DEPOIS) conferencia.writeInt32BE(~resto);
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
