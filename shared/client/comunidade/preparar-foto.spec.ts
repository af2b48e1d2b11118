/*
 * Runs prepararFoto in a real browser page and compares what it gives back for seven inputs. The
 * script in the page draws its own pictures, turns each outcome into one string and publishes them
 * together in window.vistas, which the test polls.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

// The large picture is 4000 by 3000: 1440 / 4000 is 0.36, which gives 1440 by 1080, and the turned
// one gives 1080 by 1440. The 1000 by 800 one fits already and keeps its size.
test('a versão do mural de uma foto só encolhe, fica de pé e não perde a animação', async ({ page }) => {
  await abrirBancada(
    page,
    `import { prepararFoto } from './shared/client/comunidade/preparar-foto.ts';

     const desenhar = (largura, altura, tipo) => {
       const tela = document.createElement('canvas');
       Object.assign(tela, { width: largura, height: altura });
       tela.getContext('2d').fillRect(0, 0, largura, altura);
       return new Promise((pronta) => tela.toBlob(pronta, tipo));
     };
     // Como uma câmera deitada grava: os pontos na ordem do sensor, e a nota de que a foto se vê virada.
     const virada = async (foto) => {
       const nota = [0xff, 0xe1, 0, 34, 0x45, 0x78, 0x69, 0x66, 0, 0, 0x4d, 0x4d, 0, 42, 0, 0, 0, 8,
         0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0, 0, 0, 0, 0];
       const bytes = new Uint8Array(await foto.arrayBuffer());
       return new Blob([bytes.slice(0, 2), new Uint8Array(nota), bytes.slice(2)], { type: foto.type });
     };
     const ver = async (arquivo) => {
       try {
         const pronta = await prepararFoto(arquivo);
         const { width, height } = await createImageBitmap(pronta).catch(() => ({}));
         return [pronta.type, width, height, pronta === arquivo].join(' ');
       } catch (erro) {
         return erro.message;
       }
     };
     const grande = await desenhar(4000, 3000, 'image/jpeg');
     const gif = new Blob(['GIF89a'], { type: 'image/gif' });
     window.vistas = await Promise.all([
       ver(grande), ver(await virada(grande)), ver(await desenhar(1000, 800, 'image/png')), ver(gif),
       ver(new Blob(['BM'], { type: 'image/bmp' })), ver(new Blob(['nada'], { type: 'image/png' })), ver(null),
     ]);`,
  );
  // Each string holds type, width, height and whether the same object came back. The GIF is a bare
  // signature that cannot be decoded, so its measures are empty and three spaces remain.
  await expect
    .poll(() => page.evaluate('window.vistas'), { timeout: 60_000 })
    .toEqual([
      'image/webp 1440 1080 false',
      'image/webp 1080 1440 false',
      'image/webp 1000 800 false',
      'image/gif   true',
      'Escolha uma imagem PNG, JPEG, WebP ou GIF.',
      'Não consegui abrir a imagem.',
      'Escolha uma imagem PNG, JPEG, WebP ou GIF.',
    ]);
});
