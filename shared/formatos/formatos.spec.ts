/*
 * Compares `limparConteudo` with what a real browser draws. The first test cleans annotated photos
 * and expects identical pixels before and after. The second feeds it hand-built files with
 * misleading sizes or frame markers and expects the same pixel count and animation flag that the
 * browser reports. The builders in between write each format as latin1 strings, where one
 * character stands for one byte.
 */
import { deflateSync } from 'node:zlib';
import { expect, test } from '@playwright/test';
import { blocoPng, EXIF, png, segmento } from '../../testes/fotos.ts';
import { limparConteudo } from './index.ts';

/** Depois da assinatura do JPEG, e do primeiro bloco do PNG. */
const [DO_JPEG, DO_PNG] = [2, 33];

test('limpa, uma foto se vê como antes: de pé, com as cores e a transparência dela', async ({ page }) => {
  // Draws on a 60 × 40 Display P3 canvas with an opaque area, a translucent one and an empty one.
  // A lost colour profile, lost transparency or a wrong rotation would each change the pixels read
  // back.
  const desenhar = (tipo: string) =>
    page.evaluate((pedido) => {
      const tela = document.createElement('canvas');
      Object.assign(tela, { width: 60, height: 40 });
      const pincel = tela.getContext('2d', { colorSpace: 'display-p3' });
      if (!pincel) throw new Error('sem canvas');
      pincel.fillStyle = 'color(display-p3 1 0 0)';
      pincel.fillRect(0, 0, 40, 20);
      pincel.fillStyle = 'color(display-p3 0 1 0 / 50%)';
      pincel.fillRect(20, 10, 40, 30);
      return tela.toDataURL(pedido);
    }, tipo);
  // Returns the size and all pixel values as the browser shows them, with the photo's orientation
  // already applied.
  const ver = (tipo: string, foto: Buffer) =>
    page.evaluate(
      async (endereco) => {
        const imagem = new Image();
        imagem.src = endereco;
        await imagem.decode();
        const { naturalWidth: width, naturalHeight: height } = imagem;
        const tela = Object.assign(document.createElement('canvas'), { width, height });
        const pincel = tela.getContext('2d', { colorSpace: 'display-p3' });
        pincel?.drawImage(imagem, 0, 0);
        return [width, height, pincel?.getImageData(0, 0, width, height).data.join()];
      },
      `data:${tipo};base64,${foto.toString('base64')}`,
    );

  // The annotations go in after byte 2 of the JPEG, and after byte 33 of the PNG: 8 of signature
  // plus 25 of IHDR (4 length, 4 name, 13 data, 4 checksum).
  const casos = [
    ['image/jpeg', DO_JPEG, segmento(0xe1, `Exif\0\0${EXIF}`)],
    ['image/png', DO_PNG, blocoPng('tEXt', `Local\0aqui`) + blocoPng('eXIf', EXIF)],
  ] as const;
  for (const [tipo, onde, anotacoes] of casos) {
    const foto = Buffer.from((await desenhar(tipo)).split(',')[1] ?? '', 'base64');
    const anotada = Buffer.concat([foto.subarray(0, onde), Buffer.from(anotacoes, 'latin1'), foto.subarray(onde)]);
    // Must be taken before cleaning, because `limparConteudo` rewrites `anotada` in place.
    const antes = await ver(tipo, anotada);
    // The canvas was 60 wide and 40 high; swapped sides prove that the browser obeyed the inserted
    // orientation, so the comparison below really tests it.
    expect(antes.slice(0, 2), tipo).toEqual([40, 60]);
    expect(limparConteudo(anotada).pixels).toBe(2400);
    expect(await ver(tipo, anotada), tipo).toEqual(antes);
  }
});

/** Uma cor só em 48 × 32, sem perda. A maior das imagens ocupa os mesmos oito bytes. */
const LISO = Buffer.from('2f2fc00700888808', 'hex').toString('latin1');
/**
 * Little-endian bytes as a string: `doMenor(47, 3)` gives 2f 00 00.
 */
const doMenor = (valor: number, bytes = 4) =>
  Buffer.from(valor.toString(16).padStart(2 * bytes, '0'), 'hex')
    .reverse()
    .toString('latin1');
/**
 * `ate` is the size the chunk declares, which may differ from what it holds; the padding to an
 * even length follows the real content.
 */
const pedaco = (nome: string, conteudo: string, ate = conteudo.length) =>
  `${nome}${doMenor(ate)}${conteudo}${'\0'.repeat(conteudo.length % 2)}`;
const webp = (...pedacos: string[]) => `RIFF${doMenor(pedacos.join('').length + 4)}WEBP${pedacos.join('')}`;
/**
 * The frame header takes 16 bytes and stores width and height minus one, hence 47 and 31. With the
 * 16-byte VP8L chunk and its own 8-byte chunk header, a frame occupies 40 bytes, so `mais = 40`
 * makes it claim exactly the next one.
 */
const quadroWebp = (mais = 0) => {
  const quadro = `${doMenor(0, 6)}${doMenor(47, 3)}${doMenor(31, 3)}${doMenor(100, 3)}\0${pedaco('VP8L', LISO)}`;
  return pedaco('ANMF', quadro, quadro.length + mais);
};
/**
 * The canvas is declared as 1 × 1 with a two-colour table, so any larger size has to come from the
 * frames.
 */
const gif = (...blocos: string[]) =>
  `GIF89a${doMenor(1, 2)}${doMenor(1, 2)}\x80\0\0\0\0\0\xff\xff\xff${blocos.join('')}`;
const quadroGif = (largura: number, altura: number) =>
  `!\xf9\x04\0\x0a\0\0\0,\0\0\0\0${doMenor(largura, 2)}${doMenor(altura, 2)}\0\x02\x02\x44\x01\0`;
/**
 * Seven bytes for each of the 32 rows: one for the filter and six that hold 48 pixels at one bit
 * each.
 */
const pontosPng = deflateSync(Buffer.alloc(32 * 7)).toString('latin1');
/**
 * `ordem` is the sequence number that fcTL and fdAT share, which is why the animated case counts
 * 0, 1, 2 across both. The sizes are 0x30 = 48 and 0x20 = 32.
 */
const controlePng = (ordem: string) =>
  blocoPng('fcTL', `${ordem}\0\0\0\x30\0\0\0\x20${'\0'.repeat(8)}\0\x01\0\x0a\0\0`);

/** Cada uma já se fez passar por menor, ou por mais parada, do que os navegadores a desenham. */
const DISFARCADAS: [nome: string, tipo: string, conteudo: string][] = [
  ['JPEG com um comentário de tamanho 0', 'image/jpeg', '\xff\xfe\0\0'],
  ['JPEG com anotações de tamanho 1', 'image/jpeg', '\xff\xe1\0\x01'],
  ['WebP de 28 bytes', 'image/webp', webp(pedaco('VP8L', LISO))],
  [
    'WebP em que um quadro diz ocupar também o seguinte',
    'image/webp',
    webp(
      pedaco('VP8X', `\x02\0\0\0${doMenor(47, 3)}${doMenor(31, 3)}`),
      pedaco('ANIM', '\0'.repeat(6)),
      quadroWebp(40),
      quadroWebp(),
    ),
  ],
  ['GIF com quadros maiores que ele', 'image/gif', gif(quadroGif(48, 32), quadroGif(48, 32), ';')],
  ['GIF com um comentário que passa do fim', 'image/gif', gif(quadroGif(48, 32), '!\xfe\xffoi')],
  [
    'PNG animado',
    'image/png',
    png(
      48,
      32,
      blocoPng('acTL', '\0\0\0\x02\0\0\0\0') +
        controlePng('\0\0\0\0') +
        blocoPng('IDAT', pontosPng) +
        controlePng('\0\0\0\x01') +
        blocoPng('fdAT', `\0\0\0\x02${pontosPng}`),
    ).toString('latin1'),
  ],
  [
    'PNG parado que fala de quadros',
    'image/png',
    png(48, 32, blocoPng('tEXt', 'a\0acTL ANMF !\xf9\x04 !\xf9\x04') + blocoPng('IDAT', pontosPng)).toString('latin1'),
  ],
];

test('nenhuma imagem diz ter menos pixels, nem menos quadros, do que os navegadores desenham', async ({ page }) => {
  // Só uma página segura conta os quadros.
  await page.route('https://x.test/', (rota) => rota.fulfill({ contentType: 'text/html', body: '' }));
  await page.goto('https://x.test/');
  const desenhada = (tipo: string, foto: Buffer) =>
    page.evaluate(
      async (endereco) => {
        const imagem = new Image();
        imagem.src = endereco;
        // An error also resolves the wait, so an image the browser rejects yields 0 pixels and
        // fails the comparison instead of hanging the test.
        await new Promise((pronto) => Object.assign(imagem, { onload: pronto, onerror: pronto }));
        const resposta = await fetch(endereco);
        const type = resposta.headers.get('content-type') ?? '';
        const leitor = new ImageDecoder({ type, data: await resposta.arrayBuffer() });
        // `frameCount` can still grow while data is being parsed, so it is read after both
        // promises settle.
        await Promise.all([leitor.completed, leitor.tracks.ready]);
        const { frameCount = 0 } = leitor.tracks.selectedTrack ?? {};
        return { pixels: imagem.naturalWidth * imagem.naturalHeight, mexe: frameCount > 1 };
      },
      `data:${tipo};base64,${foto.toString('base64')}`,
    );
  const comum = await page.evaluate(() => {
    const tela = Object.assign(document.createElement('canvas'), { width: 48, height: 32 });
    tela.getContext('2d')?.fillRect(0, 0, 9, 9);
    return tela.toDataURL('image/jpeg');
  });
  const JPEG = Buffer.from(comum.split(',')[1] ?? '', 'base64');
  for (const [nome, tipo, conteudo] of DISFARCADAS) {
    const escrito = Buffer.from(conteudo, 'latin1');
    // The JPEG cases hold just the odd segment, which is slipped in right after the two opening
    // bytes of an ordinary photo.
    const foto =
      tipo === 'image/jpeg' ? Buffer.concat([JPEG.subarray(0, DO_JPEG), escrito, JPEG.subarray(DO_JPEG)]) : escrito;
    // Cleaning comes first and edits `foto` in place, so the browser below judges the cleaned
    // bytes.
    const lida = limparConteudo(foto);
    expect(lida.pixels, nome).toBe(48 * 32);
    expect(await desenhada(tipo, foto), nome).toEqual(lida);
  }
});
