/*
 * Drives the overlay page in a browser and checks it through what a person would see or drag. Each
 * test opens the page with a bridge in place, pushes state through casca.avisar under the bridge's
 * event names, and reads the result back from the DOM as text lines or measured corners. Calls the
 * page makes in the other direction are counted with casca.pedidos. The mesa is shared by the
 * tests, but Playwright gives each one its own browser context, so a saved panel position does not
 * carry over.
 */
import { expect, type Page, test } from '@playwright/test';
import { pararRelogio } from '../../../testes/bancada.ts';
import { type Mesa, NAVEGADOR_DA_MESA, porMesa } from '../../../testes/mesa.ts';
import { porPonte } from '../../../testes/ponte.ts';
import type { EstadoDaSobreposicao, PessoaNaSobreposicao } from '../../ponte.ts';

let mesa: Mesa;
test.beforeAll(async () => {
  mesa = await porMesa('https://quorbel.test');
});
test.afterAll(() => mesa.apagar());
test.use({ launchOptions: NAVEGADOR_DA_MESA, viewport: { width: 1280, height: 720 } });

/** Uma página que barra um programa, um estilo ou uma foto só se queixa no console. */
async function abrir(page: Page) {
  const queixas: string[] = [];
  // Both listeners go in before the page loads, otherwise complaints raised during loading would
  // be missed.
  page.on('console', (linha) => queixas.push(linha.text()));
  page.on('pageerror', ({ message }) => queixas.push(message));
  const casca = await porPonte(page, { ponte: 'sobreposicao' });
  await page.goto(mesa.endereco('sobreposicao.html'));
  return { casca, queixas };
}

const FOTO = 'data:image/gif;base64,R0lGODlhAQABAIAAAP8AAP///yH5BAAAAAAALAAAAAABAAEAAAICRAEAOw==';
/**
 * The name doubles as sid, so using the same name in a later state means the same person to the
 * page.
 */
const pessoa = (nome: string, resto: Partial<PessoaNaSobreposicao> = {}): PessoaNaSobreposicao => ({
  sid: nome,
  nome,
  cor: '#cf3d72',
  avatar: null,
  falando: false,
  mudo: false,
  surdo: false,
  ...resto,
});
const estado = (
  pessoas: PessoaNaSobreposicao[],
  aparencia: Partial<EstadoDaSobreposicao['aparencia']> = {},
): EstadoDaSobreposicao => ({
  emVoz: true,
  canal: 'Lobby',
  pessoas,
  aparencia: { avatar: 'grande', nomes: 'sempre', pessoas: 'sempre', ...aparencia },
  config: { ligada: true, quando: 'jogo', atalho: 'Ctrl+Shift+F1', notificacoes: true },
});

/** Cada linha como se vê: quem fala, a foto ou as iniciais, e na placa o nome e o que a pessoa desligou. */
const linhas = (page: Page): Promise<string[]> =>
  page.locator('.painel:not([hidden]) .pessoa').evaluateAll((todas) =>
    todas.map((linha) => {
      const foto = linha.querySelector('.foto');
      const placa = linha.querySelector('.placa');
      // Icons have no text, so their number of child elements tells them apart. An icon redrawn
      // with another count would print "undefined" in the line.
      const desligou = { 0: '', 3: ' mudo', 4: ' surdo' }[placa?.querySelector('svg')?.childElementCount ?? 0];
      return [
        linha.matches('.falando') ? '*' : '',
        foto instanceof HTMLImageElement ? 'foto' : foto?.textContent,
        placa && ` [${placa.textContent}${desligou}]`,
      ].join('');
    }),
  );

test('mostra quem está na chamada do jeito que a pessoa escolheu', async ({ page }) => {
  const { casca, queixas } = await abrir(page);
  await expect(page).toHaveTitle('Sobreposição do Quorbel');
  const painel = page.locator('.painel');
  await expect(painel).toBeHidden();
  const ana = pessoa('ana maria lima', { falando: true });
  // The name must come out as literal text, not markup. With both flags set only the surdo icon is
  // drawn, since pintar tests it first.
  const bia = pessoa('<b>Bia</b>', { avatar: FOTO, mudo: true, surdo: true });
  // This avatar does not start with data:image/, so the initials take its place, and the colour
  // fails the hexadecimal pattern, so it is never assigned.
  const caio = pessoa('Caio', { mudo: true, avatar: 'https://fora.test/x.png', cor: 'url(https://fora.test)' });
  const todos = [ana, bia, caio, pessoa('👩‍🚀 Zé')];

  const casos: [Partial<EstadoDaSobreposicao['aparencia']>, string[]][] = [
    [{}, ['*AL [ana maria lima]', 'foto [<b>Bia</b> surdo]', 'C [Caio mudo]', '👩‍🚀Z [👩‍🚀 Zé]']],
    [{ nomes: 'falando' }, ['*AL [ana maria lima]', 'foto [ surdo]', 'C [ mudo]', '👩‍🚀Z']],
    [{ nomes: 'nunca', pessoas: 'falando' }, ['*AL']],
  ];
  for (const [aparencia, vistas] of casos) {
    await casca.avisar('aoEstado', estado(todos, aparencia));
    expect(await linhas(page), JSON.stringify(aparencia)).toEqual(vistas);
  }
  const foto = page.locator('.foto').first();
  const medida = () => foto.evaluate((um) => [um.clientWidth, getComputedStyle(um).backgroundColor]);
  // The default colour #cf3d72 is 207, 61, 114 in decimal.
  expect(await medida()).toEqual([32, 'rgb(207, 61, 114)']);
  await casca.avisar('aoEstado', estado([caio], { avatar: 'pequeno' }));
  // Caio's rejected colour leaves the stylesheet's background showing, and the small avatar
  // measures 24 pixels instead of 32.
  expect(await medida()).toEqual([24, 'rgb(124, 92, 255)']);

  // Travada, sem ninguém para mostrar não há painel; destravada, ele precisa estar lá para mudar de lugar.
  const calados = estado([{ ...ana, falando: false }], { pessoas: 'falando', nomes: 'nunca' });
  await casca.avisar('aoEstado', { ...calados, canal: '' });
  await expect(painel).toBeHidden();
  await casca.avisar('aoModo', { editando: true, atalho: 'Ctrl+Super+F5' });
  // Editing overrides both choices: a silent person is listed despite "falando", and the name
  // appears despite "nunca".
  expect(await linhas(page)).toEqual(['AL [ana maria lima]']);
  await expect(painel.getByText('Canal de voz')).toBeVisible();
  await expect(page.locator('.barra p')).toHaveText(
    'Arraste o painel de voz para onde quiser. Ctrl + Win + F5 volta para o jogo.',
  );
  // Out of voice the panel hides even while unlocked, because emVoz is tested apart from editing.
  await casca.avisar('aoEstado', { ...calados, emVoz: false });
  await expect(painel).toBeHidden();
  expect(queixas).toEqual([]);
});

test('uma sílaba não troca a foto de quem fala, que piscaria', async ({ page }) => {
  const { casca } = await abrir(page);
  await casca.avisar('aoEstado', estado([pessoa('Ana'), pessoa('Bia', { avatar: FOTO })]));
  // The handle holds this exact element, so the comparison below fails if an identical image is
  // built in its place.
  const foto = await page.locator('img').elementHandle();
  // Ana leaves, Bia moves up and starts talking, and Caio arrives, so reuse has to follow the sid
  // and not the position in the list.
  await casca.avisar('aoEstado', estado([pessoa('Bia', { avatar: FOTO, falando: true }), pessoa('Caio')]));
  expect(await linhas(page)).toEqual(['*foto [Bia]', 'C [Caio]']);
  expect(await foto?.evaluate((antes) => antes === document.querySelector('img'))).toBe(true);
});

test('destravado, o painel fica onde a pessoa o solta, também num jogo de outro tamanho', async ({ page }) => {
  const { casca } = await abrir(page);
  const painel = page.locator('.painel');
  const canto = () => painel.evaluate((um: HTMLElement) => [um.offsetLeft, um.offsetTop]);
  // Leaves the button pressed, so the caller decides what happens before mouse.up. The pointer
  // holds the panel 20 pixels across and 45 down, and the same offsets in the last move put the
  // corner exactly at x, y.
  const arrastar = async (x: number, y: number) => {
    const [left = 0, top = 0] = await canto();
    // Pela foto, que o navegador, quando se começa devagar, também arrasta.
    await page.mouse.move(left + 20, top + 45);
    await page.mouse.down();
    await page.mouse.move(left + 28, top + 45, { steps: 8 });
    await page.mouse.move(x + 20, y + 45);
  };
  await casca.avisar('aoEstado', estado([pessoa('Ana', { avatar: FOTO })]));
  const destravar = (editando: boolean) => casca.avisar('aoModo', { editando, atalho: 'Ctrl+Shift+F1' });
  await destravar(true);
  await arrastar(640, 360);
  // Quem fala no meio do arrasto faz a página se desenhar.
  await casca.avisar('aoEstado', estado([pessoa('Ana', { avatar: FOTO, falando: true })]));
  // The redraw calls lugar.aplicar, which must use the position of the drag in progress and not
  // the last one saved.
  expect(await canto()).toEqual([640, 360]);
  // O atalho trava no meio: o mouse volta para o jogo sem soltar o painel, que já não se move.
  await destravar(false);
  await page.mouse.move(100, 100);
  await page.mouse.up();
  // While locked, pointerdown returns before recording a grip, so this whole drag changes nothing.
  await arrastar(50, 50);
  await page.mouse.up();
  expect(await canto()).toEqual([640, 360]);

  await page.reload();
  await casca.avisar('aoEstado', estado([pessoa('Ana')]));
  // The position now comes from local storage, saved as fractions: 640 / 1280 and 360 / 720 are
  // both 0.5.
  expect(await canto()).toEqual([640, 360]);
  await page.setViewportSize({ width: 800, height: 600 });
  // Half of 800 by 600 is 400, 300. Polling allows for the resize event arriving after the
  // viewport call returns.
  await expect.poll(canto).toEqual([400, 300]);

  await destravar(true);
  await arrastar(5000, -50);
  await page.mouse.up();
  const naBeira = () => painel.evaluate((um: HTMLElement) => [um.offsetLeft + um.offsetWidth, um.offsetTop]);
  // Both axes are clamped: the left edge stops at 800 minus the panel's width, and -50 becomes 0.
  expect(await naBeira()).toEqual([800, 0]);
  await casca.avisar('aoEstado', estado([pessoa('Um nome que não cabia')]));
  // The longer name widens the panel, so the saved fraction would push it past the edge; aplicar
  // clamps again with the new width.
  expect(await naBeira()).toEqual([800, 0]);

  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Concluir' }).click();
  // One request comes from Escape and one from the button. The count stays at two below, because
  // Escape does nothing once the panel is locked.
  expect(casca.pedidos('concluir')).toHaveLength(2);
  await destravar(false);
  await page.keyboard.press('Escape');
  expect(casca.pedidos('concluir')).toHaveLength(2);
});

test('um recado toma o lugar do anterior, e fica o tempo dele inteiro', async ({ page }) => {
  await pararRelogio(page);
  const { casca } = await abrir(page);
  const recado = page.getByRole('status');
  await casca.avisar('aoBoasVindas', { atalho: 'Ctrl+Shift+F1' });
  await expect(recado).toHaveText('🎮Sobreposição do QuorbelPressione Ctrl + Shift + F1 para destravar.');
  await page.clock.runFor(4000);
  await casca.avisar('aoNotificacao', { titulo: 'Ana · <i>Jogo</i>', corpo: 'cadê você? <img src=x>' });
  await expect(recado).toHaveText('💬Ana · <i>Jogo</i>cadê você? <img src=x>');
  // The default 5000 ms count from this notice's own arrival: at 4900 it is still whole, at 5100
  // it is leaving, and 260 more cover the exit.
  await page.clock.runFor(4900);
  await expect(recado).not.toHaveClass(/saindo/);
  await page.clock.runFor(200);
  await expect(recado).toHaveClass(/saindo/);
  await page.clock.runFor(260);
  await expect(recado).toHaveCount(0);
});
