/*
 * Exercises the wall of videos in a real page against a fake server link, so no media ever flows.
 * The fake accepts every request to watch unless the id was put in recusadas, and messages sent to
 * the server pile up in enviados. Each test runs snippets inside the page and then checks the DOM,
 * the returned values or that log.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada, pararRelogio } from '../../../testes/bancada.ts';

/**
 * This source runs in the page, not in the test process. The last line hangs its names on window
 * so that later snippets can use them bare. The fake perguntar calls aoResponder before it
 * returns, because the viewer takes the host's socket from that callback. Stopping and aoSair
 * write to the same list, which makes their order checkable.
 */
const codigo = `
  import { createMural } from './shared/client/transmissao/mural.ts';

  const enviados = [];
  const avisos = [];
  const recusadas = new Set();
  const nomes = { a: 'Ana' };
  const ligacao = {
    conectada: () => true,
    aoCair() {},
    contar: (nome, dados) => enviados.push(nome + ' ' + (dados.id ?? '')),
    async perguntar(nome, { id }, aoResponder) {
      const resposta = recusadas.has(id)
        ? { ok: false, erro: 'Transmissão não encontrada.' }
        : { ok: true, transmissao: { id }, hostSocket: 'h' };
      aoResponder(resposta);
      return resposta;
    },
  };
  const mural = createMural({
    ligacao,
    gradeEl: document.querySelector('.mural'),
    getRtcConfig: async () => ({ iceServers: [] }),
    nomeDe: (id) => nomes[id] ?? 'alguém',
    aviso: (texto) => avisos.push(texto),
    onMudou() {},
    porSaida() {},
    aoSair: () => enviados.push('som'),
  });
  const tela = (id, campos) => ({ id, tipo: 'tela', usuarioId: 'a', canalId: 'c', fonte: 'Tela ' + id, ...campos });
  const camera = (id, campos) => tela(id, { tipo: 'camera', ...campos });
  Object.assign(window, { mural, enviados, avisos, recusadas, nomes, tela, camera });`;

const corpo =
  '<main class="conversa"><div class="cena"><section class="palco aberto"><div class="mural"></div></section></div></main>';

test.beforeEach(async ({ page }) => {
  // Init scripts run before the page's own, so the value is already stored when the wall is
  // created.
  await page.addInitScript(() => localStorage.setItem('quorbel.palco.vol', '1.7'));
  await abrirBancada(page, codigo, { corpo });
});
/**
 * The async wrapper lets a snippet use await and return; the returned value must survive
 * serialization on its way back to the test.
 */
const fazer = <T>(page: import('@playwright/test').Page, texto: string): Promise<T> =>
  page.evaluate(`(async () => { ${texto} })()`);

test('cabem quatro janelas e a própria câmera; pedir de novo uma aberta a destaca', async ({ page }) => {
  const janelas = page.locator('.mural-item');
  for (const id of ['1', '2', '3', '4'])
    expect(await fazer(page, `return mural.abrir(tela('${id}'))`)).toEqual({ ok: true });
  expect(await fazer(page, "return mural.abrir(tela('5'))")).toEqual({
    ok: false,
    erro: 'Você já está assistindo a 4 transmissões. Feche uma para abrir outra.',
  });
  // The person's own camera stays outside the limit of four, hence five tiles.
  await fazer(page, "mural.abrirLocal(camera('minha'), new MediaStream())");
  await expect(janelas).toHaveCount(5);

  // Asking again for an open id adds no tile: it answers jaAberta and highlights the existing one.
  expect(await fazer(page, "return mural.abrir(tela('2'))")).toEqual({ ok: true, jaAberta: true });
  await expect(page.locator('.com-foco > .focado')).toContainText('Ana · Tela 2');
  await page.locator('.focado').hover();
  await page.getByRole('button', { name: 'Voltar ao tamanho da grade' }).click();
  await expect(page.locator('.com-foco')).toHaveCount(0);

  await fazer(page, 'mural.fecharTodas()');
  // A list with one pattern also demands exactly one tile, so this proves that closing them all
  // spares the own camera.
  await expect(janelas).toHaveText([/Ana · câmera.*você/]);
  // Each closed tile gives two entries, the stop and then "som", in opening order: eight in all.
  // The refused fifth leaves no trace.
  expect(await fazer(page, 'return enviados')).toEqual(
    ['1', '2', '3', '4'].flatMap((id) => [`stream:parar ${id}`, 'som']),
  );
});

test('uma janela só oferece o que o navegador tem', async ({ page }) => {
  // The controls may be hidden until the pointer is over the tile, so hidden ones must count too.
  const botoes = page.getByRole('button', { name: /^(Tela cheia|Picture-in-picture)$/, includeHidden: true });
  await fazer(page, "await mural.abrir(tela('1'))");
  await expect(botoes).toHaveCount(2);
  // A tile reads these flags while it is being built, so the change shows only in the one opened
  // afterwards.
  await page.evaluate(() => {
    for (const nome of ['fullscreenEnabled', 'pictureInPictureEnabled']) {
      Object.defineProperty(document, nome, { value: false });
    }
  });
  await fazer(page, "mural.fecharTodas(); await mural.abrir(tela('2'))");
  await expect(page.locator('.mural-item')).toContainText('Tela 2');
  await expect(botoes).toHaveCount(0);
});

test('uma transmissão que acaba diz isso antes de sair, e uma recusada não deixa janela', async ({ page }) => {
  // With the clock held, the farewell can be timed: the tile is still there at 1700 ms and gone by
  // 1900.
  await pararRelogio(page);
  await fazer(page, "await mural.abrir(tela('1', { usuarioId: 'b' })); recusadas.add('2')");
  const janela = page.locator('.mural-item');
  await expect(janela).toContainText('alguém · Tela 1');
  await fazer(page, "nomes.b = 'Bia'; mural.atualizarRotulos()");
  await expect(janela).toContainText('Bia · Tela 1');
  expect(await fazer(page, "return mural.abrir(tela('2'))")).toEqual({
    ok: false,
    erro: 'Transmissão não encontrada.',
  });
  await expect(janela).toHaveCount(1);

  await fazer(page, "mural.handleEncerrada('1')");
  await expect(janela).toContainText('a transmissão terminou');
  await page.clock.runFor(1700);
  await expect(janela).toHaveCount(1);
  await page.clock.runFor(200);
  await expect(janela).toHaveCount(0);
  // Neither the ended stream nor the refused one sends a stop: the server already knows about
  // both.
  expect(await fazer(page, 'return enviados')).toEqual([]);
});

test('só as câmeras do canal abrem sozinhas, e uma que se fechou não volta nem depois de se ver outra sala', async ({
  page,
}) => {
  // The awaited null gives pending microtasks a turn before the ids are read.
  const sincronizar = (canal: string | null, lista: string) =>
    fazer(page, `mural.sincronizarCameras([${lista}], ${JSON.stringify(canal)}, 'eu'); await null; return mural.ids()`);
  // Each entry but the second fails for one reason: 1 is a screen, 3 belongs to another channel
  // and 4 is the person's own.
  const lista = "tela('1'), camera('2'), camera('3', { canalId: 'outro' }), camera('4', { usuarioId: 'eu' })";
  expect(await sincronizar(null, lista)).toEqual([]);
  expect(await sincronizar('c', lista)).toEqual(['2']);
  await page.locator('.mural-item').hover();
  await page.getByRole('button', { name: 'Parar de assistir' }).click();
  expect(await sincronizar('c', lista)).toEqual([]);
  // Passing through no channel and an empty list must not erase the memory that 2 was closed by
  // hand.
  expect(await sincronizar(null, '')).toEqual([]);
  expect(await sincronizar('c', lista)).toEqual([]);
  // Acabou e começou outra vez: é outra.
  expect(await sincronizar('c', "camera('5')")).toEqual(['5']);
  await fazer(page, 'mural.fecharForaDe(null)');
  expect(await fazer(page, 'return mural.ids()')).toEqual([]);
});

test('o volume escolhido numa janela é o das próximas', async ({ page }) => {
  const volume = page.getByRole('slider', { name: 'Volume desta transmissão' });
  await fazer(page, "await mural.abrir(tela('1'))");
  // The 1.7 stored before loading is beyond the 1 a video accepts, and the tile is expected at
  // full volume.
  await expect(volume).toHaveValue('100');
  await page.locator('.mural-item').hover();
  await page.getByRole('button', { name: 'Silenciar esta transmissão' }).click();
  await expect(page.getByRole('button', { name: 'Ouvir esta transmissão' })).toHaveClass(/ativo-perigo/);
  // Filling fires the input event, which sets 0.3 and unmutes; the next tile must then start at
  // 30.
  await volume.fill('30');
  const som = page.getByRole('button', { name: 'Silenciar esta transmissão' });
  await expect(som).not.toHaveClass(/ativo-perigo/);
  await fazer(page, "mural.fechar('1'); await mural.abrir(tela('2'))");
  await expect(volume).toHaveValue('30');
});

test.describe('com o dedo', () => {
  test.use({ hasTouch: true, isMobile: true, viewport: { width: 390, height: 844 } });

  test('o toque que mostra os controles não aperta o que ainda não se via', async ({ page }) => {
    await fazer(page, "await mural.abrir(tela('1'))");
    const fechar = page.getByRole('button', { name: 'Parar de assistir' });
    // A button that is transparent still has a box, so its place can be found before it shows.
    // Both taps land on this same point.
    const { x = 0, y = 0 } = (await fechar.boundingBox()) ?? {};
    await page.touchscreen.tap(x + 10, y + 10);
    await expect(page.locator('.mural-barra')).toHaveCSS('opacity', '1');
    expect(await fazer(page, 'return mural.ids()')).toEqual(['1']);
    // The second tap waits until the button takes input; the first one may only reveal the bar, or
    // it would have closed the tile.
    await expect(fechar).toHaveCSS('pointer-events', 'auto');
    await page.touchscreen.tap(x + 10, y + 10);
    await expect(page.locator('.mural-item')).toHaveCount(0);
  });
});
