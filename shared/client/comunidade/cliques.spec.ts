/*
 * Runs ligarCliques in a browser page and records each callback as a word in a window list. The
 * clock moves by exact steps between clicks, so each case sets the gap that decides the outcome.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada, pararRelogio } from '../../../testes/bancada.ts';

test('dois cliques seguidos curtem, e só um que ficou sozinho abre a foto', async ({ page }) => {
  await pararRelogio(page);
  await abrirBancada(
    page,
    `import { ligarCliques } from './shared/client/comunidade/cliques.ts';
     window.feito = [];
     const palco = document.querySelector('div');
     ligarCliques(palco, () => feito.push('curtir'), () => feito.push('abrir'));`,
    { corpo: '<div>foto <a href="#x">link</a></div>' },
  );
  const clicar = async (depoisDeMs: number, alvo = 'div') => {
    await page.clock.runFor(depoisDeMs);
    await page.locator(alvo).dispatchEvent('click');
  };
  const feito = async () => {
    // The 1000 ms outlast the 330 ms wait of a lone click, and splice empties the list for the
    // next case.
    await page.clock.runFor(1000);
    return page.evaluate('window.feito.splice(0)');
  };
  await clicar(0);
  await clicar(310);
  expect(await feito()).toEqual(['curtir']);
  await clicar(0);
  // At 325 ms the pair window of 320 has passed but the first click's 330 ms timer has not fired.
  // That timer then finds a newer click and stays silent, so the photo opens once.
  await clicar(325);
  expect(await feito()).toEqual(['abrir']);
  // O terceiro de uma vez é um primeiro de novo.
  for (const depois of [0, 100, 100]) await clicar(depois);
  expect(await feito()).toEqual(['curtir', 'abrir']);
  await clicar(0, 'a');
  expect(await feito()).toEqual([]);
});
