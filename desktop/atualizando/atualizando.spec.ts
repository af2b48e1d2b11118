/*
 * Takes the update window through searching, downloading and installing on a single page, so each
 * step starts from what the previous one left on screen. The bridge set up by porPonte stands in
 * for the shell, and casca.avisar fires the events the window listens to. Console messages and
 * page errors are collected along the way, and one of either fails the test.
 */
import { expect, test } from '@playwright/test';
import { type Mesa, NAVEGADOR_DA_MESA, porMesa } from '../../testes/mesa.ts';
import { porPonte } from '../../testes/ponte.ts';

let mesa: Mesa;
test.beforeAll(async () => {
  mesa = await porMesa('https://quorbel.test');
});
test.afterAll(() => mesa.apagar());
test.use({ launchOptions: NAVEGADOR_DA_MESA, viewport: { width: 420, height: 210 } });

test('a janela conta a atualização do começo ao fim', async ({ page }) => {
  const queixas: string[] = [];
  // Both listeners go in before goto, or complaints made while loading would be lost.
  page.on('console', (linha) => queixas.push(linha.text()));
  page.on('pageerror', ({ message }) => queixas.push(message));
  const casca = await porPonte(page, { ponte: 'atualizacao' });
  await page.goto(mesa.endereco('atualizando.html'));
  await expect(page).toHaveTitle('Atualizando o Quorbel');
  const situacao = page.getByRole('status');
  const barra = page.getByRole('progressbar');
  const rodape = page.locator('footer span');
  await expect(situacao).toHaveText('procurando a versão mais recente…');
  // A progress bar without a current value is indeterminate: nothing is known yet about the
  // amount.
  await expect(barra).not.toHaveAttribute('aria-valuenow');

  await casca.avisar('aoVersao', '');
  await expect(situacao).toHaveText('baixando a atualização…');
  await casca.avisar('aoVersao', '1.5.0');
  await expect(situacao).toHaveText('baixando a versão 1.5.0');

  // Sizes are divided by 1,048,576: 60,922,266 bytes show as 58.1 MB and 97,727,283 as 93.2 MB.
  // The bar keeps one decimal of 62.44, while the text and aria-valuenow round it to 62.
  const progresso = { percent: 62.44, transferred: 60_922_266, total: 97_727_283, bytesPerSecond: 6_606_028 };
  const textos = () => rodape.evaluateAll((partes) => partes.map(({ textContent }) => textContent));
  const largura = () => barra.locator('i').evaluate((faixa) => (faixa as HTMLElement).style.width);
  await casca.avisar('aoProgresso', progresso);
  expect([await largura(), ...(await textos())]).toEqual(['62.4%', '62%  ·  58.1 MB de 93.2 MB', '6.3 MB/s']);
  await expect(barra).toHaveAttribute('aria-valuenow', '62');
  // Percentages outside 0 to 100 are held at the nearest end, and a missing one counts as 0. The
  // cast lets undefined through the number type. Zero speed leaves the second footer text empty.
  for (const [percent, cheia] of [
    [130, '100%'],
    [-1, '0%'],
    [undefined, '0%'],
  ] as [number, string][]) {
    await casca.avisar('aoProgresso', { ...progresso, percent, bytesPerSecond: 0 });
    expect([await largura(), (await textos())[1]]).toEqual([cheia, '']);
  }

  await casca.avisar('aoInstalar');
  await expect(situacao).toHaveText('instalando — o app reabre em instantes');
  expect([await largura(), ...(await textos())]).toEqual(['100%', '', '']);
  // O ícone veio, e a política da página deixou tudo passar.
  expect(await page.locator('img').evaluate((icone) => (icone as HTMLImageElement).naturalWidth)).toBeGreaterThan(0);
  expect(queixas).toEqual([]);
});
