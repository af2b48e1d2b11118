/*
 * Opens the real share dialog in a browser whose media devices are replaced, then checks which
 * sound comes preselected, what is asked of getDisplayMedia and what the person is told. abrir
 * installs the fakes, loads codigo and waits for the dialog; from there the tests act through its
 * controls. Results come back through globals on window: pedidos from the fakes, and ajustes,
 * avisos and fim from codigo.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/**
 * The dialog changes this same ajustes object when the person confirms, which lets a test read the
 * chosen quality from window. fim is set only once the capture and its sound have settled: null
 * when the sound is fine, a reason when it is missing, or desistiu without a capture.
 */
const codigo = `
  import { abrirDialogoDaTela } from './shared/client/transmissao/compartilhar.ts';
  import { presetDeQualidade } from './shared/client/transmissao/qualidade.ts';

  const ajustes = presetDeQualidade(720, 30);
  const avisos = [];
  Object.assign(window, {
    ajustes,
    avisos,
    abrir: () =>
      abrirDialogoDaTela(ajustes, {
        aviso: (texto) => avisos.push(texto),
        aoFechar() {},
        async aoEscolher({ captura, completarSom }) {
          const capturada = await captura;
          window.fim = capturada ? await completarSom(capturada) : 'desistiu';
        },
      }),
  });`;

interface Mesa {
  /** Os nomes dos microfones; antes da permissão eles vêm vazios. */
  entradas?: string[];
  /**
   * True unless given; when false, labels stay blank until the page calls getUserMedia.
   */
  permitido?: boolean;
  agente?: string;
  superficie?: string;
  /**
   * The name of the DOMException that getDisplayMedia throws.
   */
  recusa?: string;
  guardado?: string;
}

/** O diálogo aberto num navegador com estes aparelhos. */
async function abrir(page: Page, mesa: Mesa): Promise<void> {
  // Runs before the page's own scripts, so the dialog never sees the real devices. The function is
  // sent to the browser as text: it can use only what arrives in mesa, not variables from this
  // module.
  await page.addInitScript((mesa) => {
    const { entradas = [], agente, superficie = 'monitor', recusa, guardado } = mesa;
    let { permitido = true } = mesa;
    if (agente) Object.defineProperty(navigator, 'userAgent', { value: agente });
    // An init script runs again on each load, so a choice the page has already saved is left
    // alone.
    if (guardado && !localStorage.getItem('quorbel.somTransmissao')) {
      localStorage.setItem('quorbel.somTransmissao', guardado);
    }
    const trilha = { stop() {}, getSettings: () => ({ displaySurface: superficie }) };
    const pedidos: unknown[] = [];
    Object.assign(window, { pedidos });
    Object.defineProperty(navigator, 'mediaDevices', {
      value: {
        enumerateDevices: async () => [
          { kind: 'audioinput', deviceId: 'default', label: 'Padrão' },
          ...entradas.map((label, i) => ({ kind: 'audioinput', deviceId: `e${i}`, label: permitido ? label : '' })),
        ],
        async getUserMedia(pedido: unknown) {
          pedidos.push(pedido);
          // Asking for the microphone grants the permission, so the next enumerateDevices brings
          // the names.
          permitido = true;
          return { getTracks: () => [trilha], getAudioTracks: () => [trilha] };
        },
        async getDisplayMedia(pedido: object) {
          // Records whether the click's activation still held at the moment of the request.
          pedidos.push({ ...pedido, noClique: navigator.userActivation.isActive });
          if (recusa) throw new DOMException('ocupada', recusa);
          // The capture never has an audio track, so choosing the browser's sound leads to the
          // message about missing sound.
          return { getVideoTracks: () => [trilha], getAudioTracks: () => [], addTrack() {} };
        },
      },
    });
  }, mesa);
  await abrirBancada(page, codigo);
  await page.evaluate('abrir()');
  // Waits for the sound list to be usable before a test reads or changes it.
  await expect(page.getByLabel('Som da transmissão')).toBeEnabled();
}
const escolhida = (page: Page) => page.getByLabel('Som da transmissão').locator('option:checked');
const transmitir = (page: Page) => page.getByRole('button', { name: 'Transmitir ao vivo' }).click();

const WINDOWS = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/150.0.0.0 Safari/537.36';
const FIREFOX = 'Mozilla/5.0 (X11; Linux x86_64; rv:140.0) Gecko/20100101 Firefox/140.0';

// A case without agente keeps the test browser's own user agent. In the last one the stored name
// is empty and the device's label is still blank: comparing the two would match and pick Mixagem,
// so the browser's sound must win.
for (const { caso, mesa, escolha, dica } of [
  { caso: 'no Windows, vai o som da janela', mesa: { agente: WINDOWS }, escolha: /Som da janela/, dica: /sem a call/ },
  { caso: 'em outros, só o de uma guia', mesa: {}, escolha: /Som da janela/, dica: /^Só uma guia/ },
  {
    caso: 'sem som do navegador, o dispositivo que parece levar o do computador',
    mesa: { agente: FIREFOX, entradas: ['Microfone', 'CABLE Output'] },
    escolha: /CABLE Output/,
    dica: /^Vai o que esse dispositivo captura/,
  },
  { caso: 'sem nada, sem som', mesa: { agente: FIREFOX }, escolha: /Sem som/, dica: /^Este navegador não envia/ },
  {
    caso: 'o dispositivo guardado se acha pelo nome',
    mesa: { entradas: ['Mixagem', 'Mesa'], guardado: 'disp:Mesa' },
    escolha: /Mesa/,
    dica: /^Vai o que/,
  },
  {
    caso: 'um guardado sem nome não é qualquer um',
    mesa: { entradas: ['Mixagem'], permitido: false, guardado: 'disp:' },
    escolha: /Som da janela/,
    dica: /guia/,
  },
] satisfies { caso: string; mesa: Mesa; escolha: RegExp; dica: RegExp }[]) {
  test(`o som que já vem escolhido: ${caso}`, async ({ page }) => {
    await abrir(page, mesa);
    await expect(escolhida(page)).toHaveText(escolha);
    await expect(page.locator('#som-da-tela-dica')).toHaveText(dica);
  });
}

test('procurar de novo pede a permissão e parte da última escolha', async ({ page }) => {
  await abrir(page, { entradas: ['Mesa', 'Fone'], permitido: false });
  const som = page.getByLabel('Som da transmissão');
  await expect(som.locator('option')).toHaveText([
    /Som da janela/,
    /Entrada de áudio 1/,
    /Entrada de áudio 2/,
    /Sem som/,
  ]);
  // The empty value is the option for no sound. It differs from the preselected one, so the last
  // check can tell a kept choice from a return to the default.
  await som.selectOption('');
  await page.getByRole('button', { name: 'Procurar de novo' }).click();
  // Position 0 is the browser's sound, so 1 is the first device, whose numbered placeholder has
  // now become its name.
  await expect(som.locator('option').nth(1)).toHaveText(/Mesa/);
  await expect(escolhida(page)).toHaveText(/Sem som/);
});

test('a tela se pede dentro do clique, na qualidade escolhida, e o que falta de som se diz', async ({ page }) => {
  await abrir(page, { agente: WINDOWS, superficie: 'window' });
  await page.getByRole('button', { name: '1080p' }).click();
  await page.getByRole('button', { name: '60 FPS' }).click();
  await transmitir(page);
  await expect
    .poll(() => page.evaluate('fim'))
    .toMatch(/^Transmitindo sem som: o "Compartilhar áudio" ficou desligado/);
  // The exact list also proves that nothing else was requested: with the browser's sound chosen,
  // getUserMedia is not called.
  expect(await page.evaluate('pedidos')).toEqual([
    {
      video: { width: { max: 4320 }, height: { max: 1080 }, frameRate: { ideal: 60, max: 60 } },
      audio: { autoGainControl: false, echoCancellation: false, noiseSuppression: false, restrictOwnAudio: true },
      systemAudio: 'include',
      windowAudio: 'window',
      surfaceSwitching: 'include',
      selfBrowserSurface: 'exclude',
      noClique: true,
    },
  ]);
  expect(await page.evaluate('ajustes.maxBitrate')).toBe(12_000);
});

// Both refusals give a null capture, so fim is desistiu either way; only the notice differs.
// NotAllowedError is how a browser reports a closed picker, so it stays silent.
for (const { recusa, avisos } of [
  { recusa: 'NotAllowedError', avisos: [] },
  { recusa: 'NotReadableError', avisos: ['Não consegui capturar a tela: ocupada'] },
]) {
  test(`a tela recusada com ${recusa} ${avisos.length > 0 ? 'diz por quê' : 'é a pessoa que desistiu'}`, async ({
    page,
  }) => {
    await abrir(page, { recusa });
    await transmitir(page);
    // The notice is given before the capture resolves to null, so once fim is set avisos is
    // complete and an empty list can be trusted.
    await expect.poll(() => page.evaluate('fim')).toBe('desistiu');
    expect(await page.evaluate('avisos')).toEqual(avisos);
  });
}
