/*
 * Checks in a real browser that link cards drop an image with too many pixels but keep the card's
 * text. The route invents a square PNG whose side comes from its file name, and each size is tried
 * as a bare image and as a site card.
 */
import { deflateSync } from 'node:zlib';
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';
import { blocoPng, png } from '../../../testes/fotos.ts';

test('a imagem imensa de outro site não se mostra, e a página dela continua no cartão', async ({ page }) => {
  await page.route('**/*.png', (rota) => {
    const lado = Number(/(\d+)\.png$/.exec(rota.request().url())?.[1]);
    // Each row takes one filter byte plus one bit per pixel: side 800 gives 800 × 101 = 80,800
    // bytes before compression.
    const pontos = deflateSync(Buffer.alloc(lado * (1 + lado / 8))).toString('latin1');
    return rota.fulfill({ contentType: 'image/png', body: png(lado, lado, blocoPng('IDAT', pontos)) });
  });
  await abrirBancada(
    page,
    `import { cartaoPrevia } from './shared/client/previas/cartao.ts';
     for (const lado of [800, 4800]) {
       const previa = { url: 'http://site.test/', titulo: 'Página ' + lado, imagem: '/' + lado + '.png' };
       document.body.append(
         cartaoPrevia({ ...previa, tipo: 'imagem' }, { crescer: (fazer) => fazer() }),
         cartaoPrevia({ ...previa, tipo: 'site' }, { crescer: (fazer) => fazer() }),
       );
     }`,
  );
  // Only the site cards have a title, hence two titles for four cards.
  await expect(page.locator('.previa-titulo')).toHaveText(['Página 800', 'Página 4800']);
  await expect(page.locator('img[src="/4800.png"]')).toHaveCount(0);
  await expect(page.locator('img[src="/800.png"]')).toHaveCount(2);
});
