/*
 * Paints avatars and room icons in a real browser page and checks the DOM they leave behind. Each
 * test opens the bench, which puts the painters and two helpers on `window`, then paints through
 * `page.evaluate`. Image replies depend only on the URL path, so the id in it decides whether a
 * photo loads or fails.
 */
import { readFileSync } from 'node:fs';
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../testes/bancada.ts';

const FOTO = readFileSync('public/favicon.png');

/** Uma página com os pintores à mão em `window`, e as fotos de quem se chama "ana" ou "bia". */
async function abrir(page: Page): Promise<void> {
  await page.route('**/api/**', (rota) =>
    /ana|bia/.test(new URL(rota.request().url()).pathname)
      ? rota.fulfill({ contentType: 'image/png', body: FOTO })
      : rota.fulfill({ status: 404 }),
  );
  await abrirBancada(
    page,
    `import * as avatares from './shared/client/avatares.ts';
     const urlDe = (id) => '/api/avatares/' + encodeURIComponent(id);
     const pessoa = (id, mais) => ({ id, usuario: id + ' maria souza', cor: '#336699', avatar: null, ...mais });
     Object.assign(window, avatares, { urlDe, pessoa });`,
  );
}

test('um avatar mostra a foto ou as iniciais, e repintado guarda o que tem pendurado', async ({ page }) => {
  await abrir(page);
  await page.evaluate(`
    for (const [id, mais] of [['ana', { avatar: 'a b.webp', fundo: 'ouro' }], ['caio', { avatar: 'x' }], ['duda', {}]]) {
      const avatar = criarAvatar(pessoa(id, mais), 'avatar', urlDe);
      avatar.append(Object.assign(document.createElement('i'), { className: 'status' }));
      document.body.append(avatar);
    }`);
  const avatar = (id: string) => page.locator(`[data-uid=${id}]`);
  // The file name becomes the version in the query, encoded: the space in "a b.webp" turns into
  // %20.
  await expect(avatar('ana').locator('img')).toHaveAttribute('src', '/api/avatares/ana?v=a%20b.webp');
  // A foto do Caio não existe no servidor.
  await expect(avatar('caio')).toHaveText('CM');
  await expect(avatar('caio')).not.toHaveClass(/com-foto/);
  await expect(avatar('duda')).toHaveText('DM');
  // Without a photo, '#336699' fills the background: 33, 66 and 99 in hex are 51, 102 and 153.
  await expect(avatar('duda')).toHaveCSS('background-color', 'rgb(51, 102, 153)');

  // Um registro sem \`fundo\` não diz nada do fundo; com \`null\`, diz que não há.
  await page.evaluate(`atualizarAvataresDe(pessoa('ana'), urlDe)`);
  await expect(avatar('ana')).toHaveText('AM');
  await expect(avatar('ana')).toHaveClass('avatar com-fundo fundo-ouro');
  await page.evaluate(`atualizarAvataresDe(pessoa('ana', { avatar: 'nova', fundo: null }), urlDe)`);
  await expect(avatar('ana')).toHaveClass('avatar com-foto');
  // The new image and the status mark: the old initials are gone, and the mark was put back after
  // the image.
  await expect(avatar('ana').locator('> *')).toHaveCount(2);
  await expect(avatar('ana').locator('img + .status')).toHaveCount(1);
});

test('uma imagem que falha tarde não desfaz a pintura que veio depois', async ({ page }) => {
  await abrir(page);
  // Both elements are repainted before the first image can fail. Its error handler then finds the
  // image detached and returns; otherwise initials would land beside the new photo.
  await page.evaluate(`
    const [avatar, bolha] = ['div', 'div'].map((nome) => document.createElement(nome));
    document.body.append(avatar, bolha);
    pintarAvatar(avatar, pessoa('zeca', { avatar: 'x' }), urlDe);
    pintarAvatar(avatar, pessoa('bia', { avatar: 'y' }), urlDe);
    pintarIconeSala(bolha, { nome: 'Sala Velha', cor: '', icone: 'x' }, '/api/salas/nada');
    pintarIconeSala(bolha, { nome: 'Sala Nova', cor: '', icone: 'y' }, '/api/salas/bia');`);
  // Checked too early, the assertions below could pass before a late failure had run.
  await page.waitForLoadState('networkidle');
  await expect(page.locator('body > div')).toHaveText(['', '']);
  await expect(page.locator('body > div > img')).toHaveCount(2);
});
