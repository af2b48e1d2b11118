/*
 * Browser tests of the landing page, run against one server that starts before the first test and
 * stops after the last. Tests that depend on statistics intercept that single request and answer
 * it from a fixed base object plus overrides, while the rest of the page still comes from the
 * server. Between them they cover figures that come late, empty or not at all, a layout that must
 * not shift, and the page without an installer or without scripts.
 */
import { expect, type Page } from '@playwright/test';
import type { ResumoDeEstatisticas } from '../shared/protocolo/registros.ts';
import { test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

const HORA_MS = 3_600_000;

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor();
});
test.afterAll(() => servidor.parar());

const AGORA = Date.now();
/**
 * The assertions below are tied to these values. contasPorDia runs from oldest to newest, so index
 * 1 is yesterday with 0 accounts, and ultimas24h becomes 120 people twelve hours ago and 60 people
 * six hours ago.
 */
const NUMEROS: ResumoDeEstatisticas = {
  online: 347,
  emVoz: 128,
  transmissoes: 19,
  usuarios: 8412,
  contasUltimos30Dias: 3,
  contasPorDia: [2, 0, 1],
  downloads: 5127,
  mensagens24h: 21_874,
  horasDeCall: 96_310,
  picoOnline: 612,
  picoOnlineEm: null,
  pico24h: 382,
  ultimas24h: [12, 6].map((horas) => [AGORA - horas * HORA_MS, horas * 10]),
  semana: Array.from({ length: 12 }, (_, hora) => [AGORA - hora * HORA_MS, 5]),
  atualizadoEm: AGORA,
};
/**
 * Playwright tries the newest matching route first, so a second call on the same page takes over
 * from the earlier answer without unrouting it. The merge is shallow: an array passed here
 * replaces the whole base array.
 */
const responder = (page: Page, numeros: Partial<ResumoDeEstatisticas>) =>
  page.route('**/api/estatisticas', (rota) => rota.fulfill({ json: { ...NUMEROS, ...numeros } }));

test('os números só aparecem quando vêm, e contam do que estava na tela', async ({ page }) => {
  // The fake clock has to be in place before the page loads, so that the page's timers are created
  // on it and runFor can fire them.
  await page.clock.install();
  await page.route('**/api/estatisticas', (rota) => rota.fulfill({ status: 503 }));
  await page.goto(servidor.url);
  const secao = page.locator('#numeros');
  // toBeHidden also passes for an element that does not exist yet, so the five steps are awaited
  // first as a sign that the page has rendered.
  await expect(page.locator('.doacao-degrau')).toHaveCount(5);
  await expect(secao).toBeHidden();

  await responder(page, {});
  // The page is not reloaded: the new figures can only come from a request it makes by itself
  // within these 31 simulated seconds.
  await page.clock.runFor(31_000);
  await expect(secao.locator('.numero-grande')).toHaveText('347');
  await expect(secao).toContainText('pessoas ao mesmo tempo');
  await expect(secao.getByRole('img', { name: /^Pico de pessoas online por hora/ })).toBeVisible();
  await expect(secao.locator('#contas > i').nth(1)).toHaveAttribute('title', '0 contas novas ontem');
  // Five pixels from the left edge is the oldest end of the chart, hence the point worth 120.
  await secao.getByRole('img', { name: 'Pessoas online nas últimas 24 horas' }).hover({ position: { x: 5, y: 50 } });
  await expect(secao.locator('.numero-dica').first()).toContainText('120 pessoas');

  await responder(page, { online: 1000, ultimas24h: [], semana: [] });
  await page.clock.runFor(31_000);
  await expect(secao.locator('.numero-grande')).toHaveText('1.000');
  await expect(secao.locator('#grafico')).toBeHidden();
  await expect(secao.locator('#semana')).toBeHidden();
});

test('o que vem depois dos números não sai do lugar quando eles chegam', async ({ page }) => {
  const semana = Array.from({ length: 168 }, (_, hora) => [AGORA - hora * HORA_MS, hora % 24] as [number, number]);
  for (const width of [1440, 900, 390]) {
    let soltar = () => {};
    const espera = new Promise<void>((pronto) => {
      soltar = pronto;
    });
    await page.setViewportSize({ width, height: 900 });
    // The answer stays pending until soltar runs, which gives time to measure the page before the
    // figures exist. Each width gets its own promise, because a resolved one would no longer hold
    // anything back.
    await page.route('**/api/estatisticas', async (rota) => {
      await espera;
      await rota.fulfill({ json: { ...NUMEROS, semana } });
    });
    await page.goto(servidor.url);
    // A página anima o que entra, e o lugar é o mesmo.
    const lugar = () => page.locator('#recursos').evaluate((secao) => (secao as HTMLElement).offsetTop);
    await expect(page.locator('.doacao-degrau')).toHaveCount(5);
    const antes = await lugar();
    soltar();
    await expect(page.locator('.numero-grande')).toHaveText('347');
    expect(await lugar(), `${width} px`).toBe(antes);
    await page.unrouteAll();
  }
});

test('um site novo não se gaba de zeros, nem guarda lugar para quem ainda não doou', async ({ page }) => {
  await responder(page, { downloads: 0, contasUltimos30Dias: 1, ultimas24h: [], semana: [] });
  await page.goto(servidor.url);
  await expect(page.getByText('1 nova em 30 dias')).toBeVisible();
  // The optional "s" rules out both singular and plural. The check comes after the accounts text
  // is visible, otherwise it would pass simply because no figures had arrived.
  await expect(page.getByText(/downloads? do app/)).toHaveCount(0);
  const ninguem = page.getByText('Ninguém doou este mês ainda');
  await expect(ninguem).toBeVisible();
  const altura = async (classe: string) =>
    (await page
      .locator(classe)
      .first()
      .evaluate((parte) => parte.getBoundingClientRect().height)) ?? 0;
  expect(await altura('.doacao-placar > ol')).toBeLessThan(160);
  expect(await altura('.numero-online')).toBeLessThan(200);
});

test('sem instalador publicado, o caminho é o navegador', async ({ page }) => {
  await page.goto(servidor.url);
  const paraBaixar = page.locator('a[href^="baixar"], a[href="#baixar"]');
  for (const link of await paraBaixar.all()) await expect(link).toBeHidden();
  await page.getByRole('link', { name: 'Abrir no navegador' }).click();
  await expect(page).toHaveURL(`${servidor.url}/cadastrar`);
});

test('sem scripts a página aparece inteira, e num telefone o menu se abre e se fecha', async ({ browser, page }) => {
  const semScripts = await browser.newPage({ javaScriptEnabled: false });
  await semScripts.goto(servidor.url);
  // Playwright counts an element with zero opacity as visible, so the opacity itself has to be
  // checked.
  for (const bloco of ['.entra', '.revela']) {
    await expect(semScripts.locator(`main ${bloco}:visible`).last()).toHaveCSS('opacity', '1');
  }
  await semScripts.close();

  await page.setViewportSize({ width: 390, height: 844 });
  await page.goto(servidor.url);
  const menu = page.getByRole('navigation', { name: 'Nesta página' });
  await expect(menu).toBeHidden();
  await page.getByRole('button', { name: 'Abrir menu' }).click();
  await expect(menu).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(menu).toBeHidden();
  // The menu is opened a second time because following a link must close it too, not just Escape.
  await page.getByRole('button', { name: 'Abrir menu' }).click();
  await menu.getByRole('link', { name: 'Apoiar' }).click();
  await expect(menu).toBeHidden();
  await expect(page.getByRole('link', { name: '💜 Quero doar' })).toBeInViewport();
});
