/*
 * Checks the cleaning of each format at byte level, without a browser. Small builders assemble
 * files around the same `LUGAR` text, and the table pairs each file with its expected pixel count
 * and the pieces that must survive. Every case goes through `limparArquivo` on disk and
 * `limparConteudo` in memory, which must agree byte for byte. The last two tests cover files built
 * to be expensive to read.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { blocoPng, EXIF, jpeg, LUGAR, png, segmento } from '../../testes/fotos.ts';
import { limparArquivo, limparConteudo } from './index.ts';

/**
 * Shared by the tests here: created before the first, deleted with its contents after the last.
 */
let pasta = '';
beforeAll(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-formatos-'));
});
afterAll(() => rmSync(pasta, { recursive: true }));

/**
 * Latin1 maps each character to one byte, so string lengths can serve as byte lengths in the
 * builders. A character above 0xff would break that.
 */
const latim = (...partes: string[]) => Buffer.from(partes.join(''), 'latin1');
const doMaior = (valor: number, bytes = 4) => valor.toString(16).padStart(2 * bytes, '0');
/**
 * Big-endian, as in HEIC and film boxes: `numero(300, 2)` gives 01 2c, where `doMenor(300, 2)`
 * gives 2c 01.
 */
const numero = (valor: number, bytes = 4) => Buffer.from(doMaior(valor, bytes), 'hex').toString('latin1');
const doMenor = (valor: number, bytes = 4) => Buffer.from(doMaior(valor, bytes), 'hex').reverse().toString('latin1');

/**
 * The declared length leaves out the padding byte: five bytes of content declare 5 and occupy 6.
 */
const pedaco = (nome: string, conteudo: string) =>
  `${nome}${doMenor(conteudo.length)}${conteudo}${'\0'.repeat(conteudo.length % 2)}`;
const webp = (...pedacos: string[]) => `RIFF${doMenor(pedacos.join('').length + 4)}WEBP${pedacos.join('')}`;
/**
 * A box counts its own 8-byte header in its size, so `caixa('ftyp', …)` with 8 bytes inside
 * declares 16.
 */
const caixa = (nome: string, ...dentro: string[]) => `${numero(dentro.join('').length + 8)}${nome}${dentro.join('')}`;

const FOTO_HEIC = caixa('ftyp', 'heic\0\0\0\0');
/** O índice de uma foto HEIC com um item de anotações, em tantos trechos do arquivo. */
const indice = (...trechos: [de: number, bytes: number][]) =>
  caixa(
    'meta',
    '\0\0\0\0',
    caixa('iinf', '\0\0\0\0\0\x01', caixa('infe', '\x02\0\0\0\0\x07\0\0Exif\0')),
    caixa('iloc', '\0\0\0\0\x44\0\0\x01\0\x07\0\0', numero(trechos.length, 2), ...trechos.flat().map((n) => numero(n))),
  );

/** As anotações estão no fim do arquivo. */
function heic(): string {
  // The index has to name a position that lies after the index itself. Positions take a fixed four
  // bytes, so building it with 0 first gives the final length.
  const ate = (posicao: number) => FOTO_HEIC + indice([posicao, LUGAR.length]);
  // Skips the 8-byte header of `mdat` and the first `imagem`, landing on the first byte of
  // `LUGAR`. The same word on both sides shows whether the erasing spills over either edge.
  const inicio = ate(0).length + 8 + 'imagem'.length;
  return ate(inicio) + caixa('mdat', 'imagem', LUGAR, 'imagem');
}

/**
 * The GIF case stores this as one sub-block with a single length byte, so it must not exceed 255
 * bytes.
 */
const XMP = `<x:xmpmeta>${LUGAR}</x:xmpmeta>`;
/**
 * Placed 30 from the left and 10 wide, it reaches column 40 on a 20 × 20 canvas. With a height of
 * 20 that gives the 800 pixels the GIF case expects.
 */
const QUADRO_GIF = `,${doMenor(30, 2)}${doMenor(0, 2)}${doMenor(10, 2)}${doMenor(20, 2)}\0\x02\x01\x44\0`;

/** Cada formato: o arquivo, quantos pixels ele diz ter, e o que fica. O lugar aparece em tudo o que sai. */
const CASOS: Record<string, [Buffer, number, string[]]> = {
  'JPEG com muitas anotações e outra foto atrás': [
    Buffer.concat([
      jpeg(
        300,
        200,
        [
          segmento(0xe0, 'JFIF\0\x01\x02'),
          segmento(0xe1, `Exif\0\0${EXIF}`),
          segmento(0xe1, `http://ns.adobe.com/xap/1.0/\0${XMP.repeat(1500)}`),
          segmento(0xe2, 'ICC_PROFILE\0cores'),
          segmento(0xed, LUGAR),
          segmento(0xfe, `\0${LUGAR}`),
          segmento(0xee, 'Adobe\0d'),
        ].join(''),
      ),
      jpeg(900, 900),
    ]),
    60_000,
    ['JFIF\0\x01\x02', 'Exif\0\0MM', 'ICC_PROFILE\0cores', 'Adobe\0d', 'pontos\xff\0\xff\xd0pontos\xff\xd9'],
  ],
  'PNG recortado, com o que se cortou atrás': [
    Buffer.concat([
      png(
        300,
        200,
        [
          blocoPng('iCCP', 'cores'),
          blocoPng('eXIf', EXIF),
          blocoPng('acTL', 'quadros'),
          blocoPng('tEXt', `a\0${LUGAR}`),
          blocoPng('IDAT', 'pontos'),
          blocoPng('iTXt', XMP.repeat(3000)),
        ].join(''),
      ),
      latim(LUGAR),
    ]),
    60_000,
    ['iCCPcores', 'eXIfMM', 'acTLquadros', 'IDATpontos', 'IEND'],
  ],
  'WebP animado': [
    latim(
      webp(
        pedaco('VP8X', `\x1e\0\0\0${doMenor(299, 3)}${doMenor(199, 3)}`),
        pedaco('ICCP', 'cores'),
        pedaco('ANIM', 'voltas'),
        pedaco('ANMF', '\0'.repeat(16) + pedaco('ALPH', 'quadro')),
        pedaco('EXIF', EXIF),
        pedaco('XMP ', XMP),
      ),
      LUGAR,
    ),
    60_000,
    ['ICCP\x05\0\0\0cores', 'ANIM\x06\0\0\0voltas', 'ALPH\x06\0\0\0quadro', 'MM\0*'],
  ],
  'WebP com perda': [
    latim(webp(pedaco('VP8 ', `\0\0\0\x9d\x01\x2a${doMenor(300, 2)}${doMenor(200, 2)}`), pedaco('XMP ', XMP))),
    60_000,
    ['VP8 '],
  ],
  'WebP sem perda': [
    latim(webp(pedaco('VP8L', `\x2f${doMenor(299 + 199 * 2 ** 14)}pontos`), pedaco('XMP ', XMP))),
    60_000,
    ['pontos'],
  ],
  'GIF com um quadro maior que ele': [
    latim(
      `GIF89a${doMenor(20, 2)}${doMenor(20, 2)}\x80\0\0cores.`,
      `!\xff\x0bNETSCAPE2.0\x03\x01\0\0\0`,
      `!\xff\x0bXMP DataXMP${String.fromCharCode(XMP.length)}${XMP}\0`,
      `!\xfe${String.fromCharCode(LUGAR.length)}${LUGAR}\0`,
      QUADRO_GIF,
      `;${LUGAR}`,
    ),
    800,
    ['cores.', 'NETSCAPE2.0\x03\x01', QUADRO_GIF],
  ],
  'vídeo de celular': [
    latim(
      caixa('ftyp', 'qt  \0\0\0\0'),
      `\0\0\0\x01mdat${numero(0)}${numero(22)}pontos`,
      caixa(
        'moov',
        caixa('mvhd', 'duração'),
        caixa('trak', caixa('tkhd', 'de pé'), caixa('meta', XMP)),
        caixa('udta', caixa('\xa9xyz', LUGAR)),
      ),
      caixa('uuid', XMP),
    ),
    0,
    ['pontos', 'mvhdduração', 'tkhdde pé', 'free'],
  ],
  'foto HEIC': [latim(heic()), 0, ['imagem\0', '\0imagem', 'iloc']],
};

// Each case overwrites the same temporary file, which `limparArquivo` then cleans in place.
test.each(Object.entries(CASOS))('%s: sai o lugar, e a imagem fica', async (_nome, [antes, pixels, ficam]) => {
  const temporario = join(pasta, 'foto');
  writeFileSync(temporario, antes);
  expect(await limparArquivo(temporario)).toMatchObject({ bytes: antes.length, pixels });
  const depois = readFileSync(temporario);
  for (const trecho of ficam) expect(depois.includes(trecho, 0, 'latin1'), trecho).toBe(true);
  // The length must not change: annotations are overwritten where they stand, so positions stored
  // elsewhere in the file, such as those in `iloc`, still point to the right bytes.
  expect([depois.length, depois.includes(LUGAR)]).toEqual([antes.length, false]);

  // A copy, because cleaning in memory would otherwise alter the buffer of the shared table.
  const naMemoria = Buffer.from(antes);
  expect([limparConteudo(naMemoria).pixels, naMemoria.equals(depois)]).toEqual([pixels, true]);
  // Limpar de novo não tira mais nada, nem a orientação.
  expect([limparConteudo(naMemoria).pixels, naMemoria.equals(depois)]).toEqual([pixels, true]);
});

test('um arquivo feito para o servidor saltar de um lado ao outro dele não acaba de se ler', async () => {
  const temporario = join(pasta, 'saltos');
  // Eight thousand one-byte extents alternate between positions near 100,000 and near 900,000, so
  // following them in order means a long jump each time.
  const saltos = Array.from({ length: 8000 }, (_, i): [number, number] => [i % 2 ? 900_000 + i : 100_000 + i, 1]);
  // The extents take 64,000 bytes of index, and the filler adds a million, so both regions lie
  // after the index and inside the file.
  writeFileSync(temporario, latim(FOTO_HEIC, indice(...saltos), 'x'.repeat(1_000_000)));
  // Infinity is how the reader reports that it gave up: no exception is thrown, and the result
  // exceeds any finite pixel limit.
  expect(await limparArquivo(temporario)).toMatchObject({ pixels: Number.POSITIVE_INFINITY });
});

test('uma foto que passaria milhares de vezes pelos próprios pontos é grande demais', () => {
  // Repeats the start-of-scan segment (0xda). The dimensions stay at 300 × 200, so the number of
  // passes alone separates the two results: 20 keep the 60,000 pixels, 2000 give infinity.
  const passadas = (quantas: number) => jpeg(300, 200, segmento(0xda, '\x01\x01\0\0\x3f\0....').repeat(quantas));
  expect([20, 2000].map((quantas) => limparConteudo(passadas(quantas)).pixels)).toEqual([
    60_000,
    Number.POSITIVE_INFINITY,
  ]);
});
