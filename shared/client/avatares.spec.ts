import { readFileSync } from 'node:fs';
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../testes/bancada.ts';

const FOTO = readFileSync('public/favicon.png');

/** Uma página com os pintores à mão em `window`, e as fotos de quem se chama "ana" ou "bia". */
async function abrir(page: Page): Promise<string[]> {
  const pedidos: string[] = [];
  await page.route('**/api/**', async (rota) => {
    const { pathname, search } = new URL(rota.request().url());
    const token = await rota.request().headerValue('authorization');
    pedidos.push([pathname + search, token].filter(Boolean).join(' '));
    if (!/ana|bia/.test(pathname)) return rota.fulfill({ status: 404 });
    // A primeira demora: quem veio depois já está pintado.
    if (search === '?v=lenta') await new Promise((pronto) => setTimeout(pronto, 300));
    return rota.fulfill({ contentType: 'image/png', body: FOTO });
  });
  await abrirBancada(
    page,
    `import * as avatares from './shared/client/avatares.ts';
     import { srcAutenticado } from './shared/client/imagens.ts';
     const urlDe = (id) => '/api/avatares/' + encodeURIComponent(id);
     const pessoa = (id, mais) => ({ id, usuario: id + ' maria souza', cor: '#336699', avatar: null, ...mais });
     Object.assign(window, avatares, { srcAutenticado, urlDe, pessoa });`,
  );
  return pedidos;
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
  await expect(avatar('ana').locator('img')).toHaveAttribute('src', '/api/avatares/ana?v=a%20b.webp');
  // A foto do Caio não existe no servidor.
  await expect(avatar('caio')).toHaveText('CM');
  await expect(avatar('caio')).not.toHaveClass(/com-foto/);
  await expect(avatar('duda')).toHaveText('DM');
  await expect(avatar('duda')).toHaveCSS('background-color', 'rgb(51, 102, 153)');

  // Um registro sem \`fundo\` não diz nada do fundo; com \`null\`, diz que não há.
  await page.evaluate(`atualizarAvataresDe(pessoa('ana'), urlDe)`);
  await expect(avatar('ana')).toHaveText('AM');
  await expect(avatar('ana')).toHaveClass('avatar com-fundo fundo-ouro');
  await page.evaluate(`atualizarAvataresDe(pessoa('ana', { avatar: 'nova', fundo: null }), urlDe)`);
  await expect(avatar('ana')).toHaveClass('avatar com-foto');
  await expect(avatar('ana').locator('> *')).toHaveCount(2);
  await expect(avatar('ana').locator('img + .status')).toHaveCount(1);
});

test('uma imagem que chega ou falha tarde não desfaz a pintura que veio depois', async ({ page }) => {
  await abrir(page);
  await page.evaluate(`
    const [avatar, bolha, foto, lenta] = ['div', 'div', 'img', 'img'].map((nome) => document.createElement(nome));
    document.body.append(avatar, bolha, foto, lenta);
    pintarAvatar(avatar, pessoa('zeca', { avatar: 'x' }), urlDe);
    pintarAvatar(avatar, pessoa('bia', { avatar: 'y' }), urlDe);
    pintarIconeSala(bolha, { nome: 'Sala Velha', cor: '', icone: 'x' }, '/api/salas/nada');
    pintarIconeSala(bolha, { nome: 'Sala Nova', cor: '', icone: 'y' }, '/api/salas/bia');
    srcAutenticado(foto, '/api/ana?v=lenta', 'segredo');
    srcAutenticado(foto, '/api/bia', 'segredo');
    srcAutenticado(lenta, '/api/ana?v=lenta', 'segredo');`);
  const [foto, lenta] = [page.locator('body > img').first(), page.locator('body > img').last()];
  await expect(foto).toHaveAttribute('src', /^blob:/);
  const daBia = await foto.getAttribute('src');
  await expect(lenta).toHaveAttribute('src', /^blob:/);
  expect(await foto.getAttribute('src')).toBe(daBia);
  await expect(page.locator('body > div')).toHaveText(['', '']);
  await expect(page.locator('body > div > img')).toHaveCount(2);
});

test('com um token, cada imagem é baixada uma vez só e depois aparece na hora', async ({ page }) => {
  const pedidos = await abrir(page);
  await page.evaluate(`
    window.ana = () => criarAvatar(pessoa('ana', { avatar: '1' }), 'avatar', urlDe, 'segredo');
    document.body.append(ana(), ana(), criarAvatar(pessoa('caio', { avatar: '1' }), 'avatar', urlDe, 'segredo'));`);
  await expect(page.locator('img[src^="blob:"]')).toHaveCount(2);
  await expect(page.locator('[data-uid=caio]')).toHaveText('CM');
  expect(await page.evaluate(`ana().querySelector('img').src`)).toMatch(/^blob:/);
  expect(pedidos).toEqual(['/api/avatares/ana?v=1 Bearer segredo', '/api/avatares/caio?v=1 Bearer segredo']);
});
