/*
 * Drives the real app end to end with Playwright: Ana watches from an ordinary browser page while
 * Bia broadcasts from a page that has the desktop bridge. The tests share one server and one mesa,
 * and begin with abrirDupla, which leaves both people in the same call. From there Bia shares
 * something and the checks come from three sides: the text Bia sees, the captures the bridge
 * reports as open, and the picture and sound that reach Ana. Where a test ends the broadcast, the
 * list of captures must be empty again.
 */
import { type Browser, expect, type Page } from '@playwright/test';
import { entrarNaMesa, type Mesa, NAVEGADOR_DA_MESA, porMesa } from '../../testes/mesa.ts';
import { abrirPessoa, criarSala, test } from '../../testes/pessoas.ts';
import type { OpcoesDaPonte } from '../../testes/ponte.ts';
import { type ServidorDeTeste, subirServidor } from '../../testes/servidor.ts';
import {
  assistirA,
  compartilharTela,
  fonteDe,
  listarFontesDeProva,
  porTelaDeProva,
  separacaoDoSom,
  seVeNitida,
} from '../../testes/tela.ts';
import { entrarNaVoz } from '../../testes/voz.ts';

// The waits here are real time: the processor warning alone comes 8 s after someone starts
// watching, and the sound is measured on a live call.
test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
let mesa: Mesa;
// The order matters, because porMesa needs the address of a server that is already up.
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
  mesa = await porMesa(servidor.url);
});
test.afterAll(async () => {
  await servidor.parar();
  mesa.apagar();
});
test.use({ launchOptions: NAVEGADOR_DA_MESA });

/**
 * The process id planted in each test as the window's owner, the fullscreen program or the Linux
 * app. When capturas() equals [42], the sound was taken from that process and no other.
 */
const JOGO = 42;

/** Ana no navegador e Bia na janela, na mesma chamada. */
async function abrirDupla(browser: Browser, page: Page, opcoes: OpcoesDaPonte<'desktopStream'> = {}) {
  // Ana goes first because the room has to exist before Bia can be invited: the code of her room
  // becomes the pending invitation in Bia's bridge.
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  // Keeps what follows the last slash of the room's address, so "a/b/xyz" would give "xyz".
  const codigo = (await criarSala(ana, 'Jogo')).split('/').at(-1) ?? '';
  await porTelaDeProva(page, { altura: 1080 });
  // The answers are merged one by one after the other options, so a test can replace listSources
  // and still keep the invitation. A plain spread of opcoes placed last would drop the defaults.
  const casca = await mesa.abrir(page, {
    ...opcoes,
    respostas: { listSources: listarFontesDeProva, 'link.pendente': { tipo: 'convite', codigo }, ...opcoes.respostas },
  });
  await entrarNaMesa(page, 'Bia');
  await entrarNaVoz(ana, page);
  return { ana, casca };
}
const fonte = (page: Page) => page.locator('#live-fonte');

test('uma janela vai ao ar com o som só dela, muda de qualidade e acaba quando se fecha', {
  tag: '@tempo-real',
}, async ({ browser, page }) => {
  // Gives the window an owner. Without a pid the source would be treated as having no sound of its
  // own to isolate.
  const { ana, casca } = await abrirDupla(browser, page, { computador: { processos: { 'window:5:0': JOGO } } });
  await compartilharTela(page, 'Vale das Estrelas');
  await expect(page.getByText('Você está ao vivo na sala.')).toBeVisible();
  await expect(fonte(page)).toHaveAttribute('title', 'Vale das Estrelas — áudio isolado da janela');
  expect(await casca.capturas()).toEqual([JOGO]);
  await assistirA(ana, 'Bia');
  await seVeNitida(ana, 'Bia');
  await expect.poll(() => fonteDe(ana, 'Bia')).toBe('Vale das Estrelas');
  // 20 dB is a hundredfold in power. The same measure must fall below -20 in the next test, while
  // the computer's whole output is on air, so the sign tells which sound dominates.
  for (const decibeis of await separacaoDoSom(ana, 'Bia')) expect(decibeis).toBeGreaterThan(20);

  // The test screen is 1080 lines tall, so there is room to go up from 720. The sound is measured
  // again afterwards because changing the picture must not disturb it.
  await page.getByRole('button', { name: '720p · 30 FPS' }).click();
  await page.getByRole('button', { name: '1080p' }).click();
  await seVeNitida(ana, 'Bia', 1080);
  for (const decibeis of await separacaoDoSom(ana, 'Bia')) expect(decibeis).toBeGreaterThan(20);
  // Aqui não há placa de vídeo.
  await expect(page.getByText(/^A transmissão está sendo codificada pelo processador/)).toBeVisible({
    timeout: 15_000,
  });

  // Calling stop() on a track fires no "ended" event, so the event is dispatched by hand to act
  // out the shared window being closed.
  await page.evaluate("telaDeProva.getVideoTracks()[0].dispatchEvent(new Event('ended'))");
  await expect(page.getByText('Transmissão encerrada.')).toBeVisible();
  await expect(ana.locator('.mural-item')).toHaveCount(0);
  expect(await casca.capturas()).toEqual([]);
});

// Both cases start with isolation refused. semSistema decides whether the system's sound is
// refused too, which changes the warning and the label shown until the game can be captured.
for (const { caso, semSistema, aviso, antes } of [
  {
    caso: 'o som do computador inteiro dá lugar ao do jogo',
    semSistema: false,
    aviso: 'Não consegui isolar o som: quem assiste ouve tudo o que toca neste computador.',
    antes: 'áudio do sistema (saída padrão)',
  },
  {
    caso: 'quem não tinha som nenhum ganha o do jogo',
    semSistema: true,
    aviso: 'Transmitindo sem som: não consegui capturar o do computador.',
    antes: 'sem áudio',
  },
]) {
  test(`numa tela, ${caso} assim que ele deixa`, { tag: '@tempo-real' }, async ({ browser, page }) => {
    const { ana, casca } = await abrirDupla(browser, page, {
      computador: { telaCheia: [{ pid: JOGO, title: 'Vale', monitor: { left: 0, top: 0, right: 1, bottom: 1 } }] },
    });
    await page.evaluate((semSistema) => {
      const { procAudio } = window.desktopStream ?? {};
      const { start } = procAudio ?? {};
      const recusar = () => {
        throw new Error('ocupado');
      };
      // Changes the bridge's own procAudio object instead of swapping it for another. The isolated
      // sound code looks up start at the moment of each call, so it meets the refusal now and the
      // original again after deixar().
      Object.assign(procAudio ?? {}, { start: recusar });
      Object.assign(window, { deixar: () => Object.assign(procAudio ?? {}, { start }) });
      const { mediaDevices } = navigator;
      const abrir = mediaDevices.getUserMedia;
      // Only requests that include audio are refused, so the picture still goes on air. Inside an
      // async function the throw becomes a rejected promise, as a real refusal would.
      if (semSistema) mediaDevices.getUserMedia = async (pedido) => (pedido?.audio ? recusar() : abrir(pedido));
    }, semSistema);
    await compartilharTela(page, 'Tela 1');
    await expect(page.getByText(aviso)).toBeVisible();
    await expect(fonte(page)).toHaveAttribute('title', `Tela 1 — ${antes}`);
    await assistirA(ana, 'Bia');
    await seVeNitida(ana, 'Bia');
    await expect.poll(() => fonteDe(ana, 'Bia')).toBe('Tela 1');
    // With semSistema there is no sound on air yet, hence nothing to measure.
    if (!semSistema) for (const decibeis of await separacaoDoSom(ana, 'Bia')) expect(decibeis).toBeLessThan(-20);

    // Nobody clicks anything after this: the change to the game's sound has to happen by itself.
    await page.evaluate('deixar()');
    await expect(fonte(page)).toHaveAttribute('title', 'Tela 1 — áudio isolado do jogo em tela cheia (Vale)');
    expect(await casca.capturas()).toEqual([JOGO]);
    // The label can change before the new sound reaches Ana, so the whole measurement repeats
    // until it passes.
    await expect(async () => {
      for (const decibeis of await separacaoDoSom(ana, 'Bia')) expect(decibeis).toBeGreaterThan(20);
    }).toPass();
    await seVeNitida(ana, 'Bia');
    await page.getByRole('button', { name: 'Parar transmissão' }).click();
    expect(await casca.capturas()).toEqual([]);
  });
}

test('no Linux vai o som do programa escolhido, e a fonte pode ser escolhida pelo sistema', {
  tag: '@tempo-real',
}, async ({ browser, page }) => {
  // The pid also forms the key and the serial: app('Firefox', 7) gives "pid:7" and [7].
  const app = (nome: string, pid: number) => ({ chave: `pid:${pid}`, nome, pid, serials: [pid] });
  // An empty list stands for a person who closed the system's window without choosing.
  const { ana, casca } = await abrirDupla(browser, page, {
    computador: { linux: true, wayland: true },
    respostas: { listSources: [], 'audioLinux.listar': [app('Firefox', 7), app('Vale das Estrelas', JOGO)] },
  });
  const compartilhar = page
    .getByRole('region', { name: 'Chamada' })
    .getByRole('button', { name: /^Compartilhar tela/ });
  // O que se fecha ainda some devagar quando o seguinte se abre.
  const dialogo = page.locator('.modal-fundo').getByRole('dialog', { name: 'Compartilhar tela' });
  const som = dialogo.getByLabel('Som da transmissão');
  const transmitir = dialogo.getByRole('button', { name: 'Transmitir ao vivo' });

  // Quem desiste na janela do sistema não ouve nada sobre isso.
  await compartilhar.click();
  // Firefox comes first in the list, yet the game is already selected without a click.
  await expect(som).toHaveValue('🔊 Vale das Estrelas');
  await transmitir.click();
  await expect(dialogo).toBeHidden();
  // Exactly one request, for both kinds at once and without thumbnails, since the system's window
  // does the showing.
  await expect.poll(() => casca.pedidos('listSources')).toEqual([[{ tipos: ['screen', 'window'], miniaturas: false }]]);
  await expect(page.locator('.torrada')).toHaveCount(0);

  // Uma janela do sistema que não veio devolve tudo, e nada vai ao ar sem escolha.
  casca.responder('listSources', listarFontesDeProva);
  // This time several sources come back, which cannot be one person's choice, so the dialog opens
  // again with its own grid.
  await compartilhar.click();
  await transmitir.click();
  await expect(
    page.getByText('O sistema não abriu o seletor de tela: escolha a tela ou a janela por aqui.'),
  ).toBeVisible();
  await dialogo.getByRole('button', { name: 'Janelas' }).click();
  await expect(transmitir).toBeDisabled();
  await som.selectOption('🔊 Firefox');
  // The first click of the pair marks the window, which moves the sound from Firefox back to the
  // app of the same name; only then does the double click go live.
  await dialogo.getByRole('button', { name: /Vale das Estrelas/ }).dblclick();
  await expect(fonte(page)).toHaveAttribute('title', 'Vale das Estrelas — som de Vale das Estrelas');
  expect(await casca.capturas()).toEqual([JOGO]);
  await assistirA(ana, 'Bia');
  await expect.poll(() => fonteDe(ana, 'Bia')).toBe('Vale das Estrelas');
  for (const decibeis of await separacaoDoSom(ana, 'Bia')) expect(decibeis).toBeGreaterThan(20);

  // Outra captura perguntaria de novo à pessoa: a de agora se levanta.
  const linhas = () => ana.locator('.mural-item video').evaluate((video: HTMLVideoElement) => video.videoHeight);
  await expect.poll(linhas).toBe(720);
  // From here a new capture would fail, so 1080 lines can only come from the track already in use.
  await page.evaluate('navigator.mediaDevices.getUserMedia = null');
  await page.getByRole('button', { name: '720p · 30 FPS' }).click();
  await page.getByRole('button', { name: '1080p' }).click();
  await expect.poll(linhas, { timeout: 30_000 }).toBe(1080);
  await page.getByRole('button', { name: 'Parar transmissão' }).click();
  expect(await casca.capturas()).toEqual([]);
});
