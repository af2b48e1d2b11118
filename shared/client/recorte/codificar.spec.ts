/*
 * Runs three image preparers in a real page whose canvas can't write WebP, and checks only the
 * type of what comes out. The same noise image is fed to them twice, once opaque and once with
 * random alpha.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

test('de um navegador que não escreve WebP, uma foto sobe leve e o transparente continua transparente', async ({
  page,
}) => {
  // The patch swaps WebP for PNG without an error and lets other types through, so a JPEG retry
  // still works. In the pixel data each fourth byte, at 3, 7, 11 and so on, is alpha: 255 when
  // opaco, random otherwise.
  await abrirBancada(
    page,
    `import { prepararFoto } from './shared/client/comunidade/preparar-foto.ts';
     import { prepararArte } from './shared/client/recompensas/arte.ts';
     import { criarRecorte } from './shared/client/recorte/editor.ts';
     const { toBlob } = HTMLCanvasElement.prototype;
     HTMLCanvasElement.prototype.toBlob = function (pronta, tipo, qualidade) {
       toBlob.call(this, pronta, tipo === 'image/webp' ? 'image/png' : tipo, qualidade);
     };
     const recortar = async (arquivo) => {
       const imagem = new Image();
       imagem.src = URL.createObjectURL(arquivo);
       await imagem.decode();
       const saida = { largura: 300, altura: 300 };
       return criarRecorte({ imagem, saida, redondo: true, aoMudar() {} }).gerarBlob();
     };
     window.tipos = async (opaco) => {
       const tela = document.createElement('canvas');
       tela.width = tela.height = 300;
       const pincel = tela.getContext('2d');
       const pontos = pincel.createImageData(300, 300);
       pontos.data.forEach((_, qual) => { pontos.data[qual] = qual % 4 === 3 && opaco ? 255 : 255 * Math.random(); });
       pincel.putImageData(pontos, 0, 0);
       const arquivo = await new Promise((pronto) => tela.toBlob(pronto, 'image/png'));
       const prontas = await Promise.all([prepararFoto, prepararArte, recortar].map((preparar) => preparar(arquivo)));
       return prontas.map(({ type }) => type);
     };`,
  );
  // Noise compresses badly as PNG, so the JPEG wins the size comparison in codificar. The crop
  // qualifies although redondo is true, because the circle shapes only the veil and the corners
  // stay opaque.
  expect(await page.evaluate('tipos(true)')).toEqual(['image/jpeg', 'image/jpeg', 'image/jpeg']);
  expect(await page.evaluate('tipos(false)')).toEqual(['image/png', 'image/png', 'image/png']);
});
