import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

const codigo = `
  import { criarListaLonga } from './shared/client/ajustes/lista-longa.ts';
  import { el, porId } from './shared/client/dom.ts';
  const mostrar = criarListaLonga(porId('lista'), (n) => el('p', { tabindex: 0, 'data-id': n }, 'linha ' + n));
  window.por = (quantas, deNovo) => mostrar(Array.from({ length: quantas }, (_, n) => n), { deNovo });
  window.por(500);`;

test('uma lista de centenas se desenha conforme se rola, e mudar alguém não leva ninguém de volta ao alto', async ({
  page,
}) => {
  await abrirBancada(page, codigo, { corpo: '<div id="lista" style="height: 300px; overflow: auto"></div>' });
  const [lista, linhas] = [page.locator('#lista'), page.locator('p')];
  await expect(linhas).toHaveCount(40);
  const altura = () => lista.evaluate(({ scrollHeight }) => scrollHeight);
  const ultima = () => lista.evaluate((caixa) => caixa.querySelector('p:last-of-type')?.getBoundingClientRect().bottom);
  const aoFim = () => lista.evaluate((caixa) => caixa.scrollTo(0, caixa.scrollHeight));
  // O que vigia o fim não deixa um vazio embaixo da última linha.
  await aoFim();
  await expect(linhas).not.toHaveCount(40);
  await expect(async () => {
    await aoFim();
    await expect(linhas).toHaveCount(500, { timeout: 100 });
  }).toPass();
  await aoFim();
  expect(await ultima()).toBeGreaterThan(250);

  await linhas.nth(480).focus();
  const antes = [await altura(), await lista.evaluate(({ scrollTop }) => scrollTop)];
  await page.evaluate('window.por(500)');
  expect([await altura(), await lista.evaluate(({ scrollTop }) => scrollTop)]).toEqual(antes);
  await expect(linhas.nth(480)).toBeFocused();
  await page.evaluate('window.por(3, true)');
  await expect(linhas).toHaveCount(3);
  expect(await lista.evaluate((caixa) => caixa.scrollHeight <= caixa.clientHeight)).toBe(true);
});
