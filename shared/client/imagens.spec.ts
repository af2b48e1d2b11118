/*
 * Checks in a browser how images of four sizes fit the 260-pixel-high place kept for them, with
 * canvases as the source of the pictures.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../testes/bancada.ts';

test('no lugar marcado para ela, só uma imagem bem menor fica do tamanho que tem', async ({ page }) => {
  await abrirBancada(
    page,
    `import { el } from './shared/client/dom.ts';
     import { comEsqueleto } from './shared/client/imagens.ts';
     const corpo = el('div', { class: 'msg-corpo' });
     document.body.append(corpo);
     for (const [width, height] of [[48, 48], [400, 240], [1600, 900], [900, 60]]) {
       const tela = Object.assign(document.createElement('canvas'), { width, height });
       const imagem = el('img', { class: 'anexo-imagem', alt: width + ' por ' + height });
       corpo.append(comEsqueleto(imagem));
       imagem.src = tela.toDataURL();
     }`,
  );
  const imagens = page.getByRole('img');
  // The fit is chosen on load, so measuring waits until no place is still marked as loading.
  await expect(page.locator('.carregando')).toHaveCount(0);
  const lugares = await imagens.evaluateAll((todas) =>
    todas.map((imagem) => [imagem.clientHeight, getComputedStyle(imagem).objectFit]),
  );
  // By height, 48 would stretch 5.4 times and 60 would stretch 4.3, both over the 1.5 limit, so
  // they keep their size; 240 needs only 1.08.
  expect(lugares).toEqual([
    [260, 'scale-down'],
    [260, 'cover'],
    [260, 'cover'],
    [260, 'scale-down'],
  ]);
});
