/*
 * Exercises the emoji panel in a browser, on a small page built by abrir. Picks are pushed to
 * window.escolhidos, and so is 'enviou' if the form is submitted, so comparing that array also
 * proves that Enter did not submit. Calling abrir again within a test starts the array afresh
 * while the stored recents remain, which shows what the device remembers.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

async function abrir(page: Page): Promise<void> {
  await abrirBancada(
    page,
    `import { criarPainelEmoji } from './shared/client/emoji/painel.ts';
     window.escolhidos = [];
     const formulario = document.createElement('form');
     formulario.onsubmit = () => window.escolhidos.push('enviou');
     formulario.append(criarPainelEmoji((emoji) => window.escolhidos.push(emoji)));
     document.body.append(formulario);`,
    // Na página, ele fica em cima da caixa de texto.
    { corpo: '<style>.emoji-painel { position: static }</style>' },
  );
  // Later steps need the panel drawn, so opening waits for one of its buttons.
  await expect(page.getByTitle('Bandeiras', { exact: true })).toBeVisible();
}

const recentes = (page: Page) => page.locator('.emoji-grade').first().locator('button');

test('procurar, escolher e mudar de tom; o aparelho lembra dos últimos, sem tom', async ({ page }) => {
  await abrir(page);
  await expect(recentes(page)).toHaveCount(16);
  const busca = page.getByLabel('Pesquisar emoji');
  await expect(busca).toBeFocused();
  // Capitals, the accent and stray spaces must not stop the match.
  await busca.fill('  MÃO  acenando ');
  await expect(page.getByTitle('Bandeiras', { exact: true })).toBeHidden();
  await page.getByTitle('mão acenando', { exact: true }).click();
  await page.getByTitle('Tom de pele').click();
  await page.getByRole('button', { name: '👋🏽' }).click();
  await page.getByTitle('mão acenando', { exact: true }).click();
  expect(await page.evaluate('escolhidos')).toEqual(['👋', '👋🏽']);
  await busca.fill('xyzzy');
  await expect(page.getByText('Nenhum emoji encontrado.')).toBeVisible();

  await abrir(page);
  // Two picks of the same emoji count as one recent, drawn in the tone chosen last.
  await expect(recentes(page)).toHaveText(['👋🏽']);
  await page.getByTitle('Tom de pele').click();
  await page.getByRole('button', { name: '👋', exact: true }).last().click();
  await expect(recentes(page)).toHaveText(['👋']);
});

test('num telefone, a busca não chama o teclado para cima dos emojis', async ({ browser }) => {
  const page = await browser.newPage({ hasTouch: true, isMobile: true });
  await abrir(page);
  // Without touch, the first test expects the search field to be focused; here the panel itself
  // takes the focus.
  await expect(page.locator('.emoji-painel')).toBeFocused();
  await page.close();
});

test('Enter na busca escolhe o primeiro que ela achou, escrito como todos o escrevem', async ({ page }) => {
  await abrir(page);
  // Como os aparelhos de antes o guardavam.
  await page.evaluate(() => localStorage.setItem('quorbel.emojis.recentes', JSON.stringify(['👍\uFE0F', '👍', '❤️'])));
  await abrir(page);
  // Three stored entries become two: the thumb with and without U+FE0F is the same emoji.
  await expect(recentes(page)).toHaveText(['👍', '❤️']);
  const busca = page.getByLabel('Pesquisar emoji');
  // Enter on an empty search picks nothing: the expected list has seven entries, one for each word
  // in the loop.
  await busca.press('Enter');
  // De "bolo" a "símbolos", a palavra inteira vem antes, e a que começa assim também.
  for (const procurado of ['polegar para cima', 'bolo', 'cão', 'festa', 'sono', 'son', 'beij']) {
    await busca.fill(procurado);
    await busca.press('Enter');
  }
  expect(await page.evaluate('escolhidos')).toEqual(['👍', '🥮', '🐕', '🥳', '😪', '😪', '😘']);
  // A match in the middle of a word is ranked lower, not dropped.
  await busca.fill('bolo');
  await expect(page.getByTitle('rosto com símbolos na boca')).toBeVisible();
});

test('as setas andam pela grade, numa parada só do Tab', async ({ page }) => {
  await abrir(page);
  const foco = () => page.evaluate('document.activeElement.textContent');
  const andou: unknown[] = [];
  for (const tecla of ['ArrowDown', 'ArrowRight', 'ArrowDown', 'ArrowUp', 'ArrowLeft']) {
    await page.keyboard.press(tecla);
    andou.push(await foco());
  }
  expect([andou[0], andou[1], andou[3], andou[4]]).toEqual(['😂', '😅', '😅', '😂']);
  // The emoji below is merely required to differ from 😅, while going back up must return to the
  // same one.
  expect(andou[2]).not.toBe('😅');
  await page.keyboard.press('Enter');
  expect(await page.evaluate('escolhidos')).toEqual(['😂']);
  // Walking moves the tabindex instead of adding another, so Tab still stops once.
  expect(await page.locator('.emoji-corpo [tabindex="0"]').count()).toBe(1);
});

test('o que a máquina não desenha fica de fora, provado uma vez por navegador', async ({ page }) => {
  // Has to be registered before abrir, so that the page's own scripts find the patched method.
  await page.addInitScript(() => {
    // Sem desenho para nenhum emoji novo: todos saem como a caixinha.
    const medir = OffscreenCanvasRenderingContext2D.prototype.fillText;
    OffscreenCanvasRenderingContext2D.prototype.fillText = function (_texto, x, y) {
      medir.call(this, '\u{10FFFD}', x, y);
    };
  });
  await abrir(page);
  await page.getByLabel('Pesquisar emoji').fill('coracao em chamas');
  await expect(page.getByText('Nenhum emoji encontrado.')).toBeVisible();
  await page.getByLabel('Pesquisar emoji').fill('rosto risonho');
  await expect(page.getByTitle('rosto risonho', { exact: true })).toBeVisible();
  // Polls because the verdict may reach storage after the list is already drawn.
  await expect.poll(() => page.evaluate("localStorage.getItem('quorbel.emojis.suporte')")).toContain('"❤️‍🔥":false');
});
