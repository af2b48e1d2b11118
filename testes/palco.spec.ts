/*
 * Drives real browser pages through screen sharing: the sharer's own preview, the viewers' stage,
 * its limited windows and the narrow layout. One server, started before the first test and stopped
 * after the last, is shared by all the tests, and each opens its own people and room on it. Most
 * tests put people on pages and act through visible controls, while one adds participants who
 * exist only as sockets. What one side does is usually checked on the other, such as the viewer
 * count the sharer sees.
 */
import { chromium, expect, type Locator, type Page } from '@playwright/test';
import { criarSala, pedirComo, SENHA, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { assistirA, compartilharTela, porTelaDeProva } from './tela.ts';
import { abrirSocket, type Cliente, entrar } from './tempo-real.ts';
import { abrirTurma, entrarNaVoz } from './voz.ts';

test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
});
test.afterAll(() => servidor.parar());

/**
 * Rounded so that heights can be compared with exact integers. An element that isn't visible has
 * no box and counts as 0.
 */
const altura = async (elemento: Locator) => Math.round((await elemento.boundingBox())?.height ?? 0);

test('a própria tela tem prévia, qualidade e altura, e o Esc fecha só o que está aberto', async ({ browser }) => {
  const [ana] = await abrirTurma(browser, servidor.url, ['Ana'], { antesDeAbrir: ([dona]) => porTelaDeProva(dona) });
  await entrarNaVoz(ana);
  // De outra sala, os botões da chamada continuam sendo da chamada.
  const turma = ana.url();
  // Creating a room leaves Ana in it, so the share below starts away from the call. The URL check
  // then shows that sharing brought her back to the call's room.
  await criarSala(ana, 'Outra');
  await compartilharTela(ana);
  expect(ana.url()).toBe(turma);
  const minha = ana.getByRole('region', { name: 'Sua transmissão' });
  const previa = minha.locator('video');
  // A video reports height 0 until its first metadata arrives, hence the poll.
  await expect.poll(() => previa.evaluate((video: HTMLVideoElement) => video.videoHeight)).toBe(720);

  await minha.getByRole('button', { name: '720p · 30 FPS' }).click();
  const qualidade = ana.getByRole('group', { name: 'Qualidade da transmissão' });
  await qualidade.getByRole('button', { name: '60 FPS' }).click();
  await expect(minha.getByRole('button', { name: '720p · 60 FPS' })).toHaveAttribute('aria-expanded', 'true');
  // One Escape may close only the innermost thing: the quality group goes and the transmission
  // region has to stay.
  await ana.keyboard.press('Escape');
  await expect(qualidade).toHaveCount(0);
  await expect(minha).toBeVisible();

  // Quem assiste não perde nada por a própria pessoa não se ver.
  await minha.getByRole('button', { name: 'Esconder a prévia' }).click();
  // The heading and the sentence are adjacent pieces of text, so they are matched joined, with no
  // space between them.
  await expect(minha).toContainText('Prévia desligadaQuem assiste continua vendo normalmente.');
  await minha.getByRole('button', { name: 'Mostrar a prévia' }).click();

  const divisor = ana.getByRole('separator', { name: 'Altura da transmissão' });
  const padrao = await altura(previa);
  const lugar = await divisor.boundingBox();
  // The drag goes from y + 4 to y - 96, which is 100 pixels up, and the preview must lose exactly
  // those 100. The intermediate steps give the divider several move events, as a hand would.
  await ana.mouse.move((lugar?.x ?? 0) + 200, (lugar?.y ?? 0) + 4);
  await ana.mouse.down();
  await ana.mouse.move((lugar?.x ?? 0) + 200, (lugar?.y ?? 0) - 96, { steps: 4 });
  await ana.mouse.up();
  await expect.poll(() => altura(previa)).toBe(padrao - 100);
  // One key press gives back 16 pixels: 100 below the default becomes 84 below. The double click
  // afterwards restores the default itself.
  await divisor.press('ArrowDown');
  await expect.poll(() => altura(previa)).toBe(padrao - 84);
  await divisor.dblclick();
  await expect.poll(() => altura(previa)).toBe(padrao);

  // Fechar a aba agora derrubaria a transmissão.
  const pergunta = ana.waitForEvent('dialog');
  // Not awaited, because the page can't finish closing while its question is open. The listener
  // for the dialog is set up first so that the event can't be missed.
  ana.close({ runBeforeUnload: true }).catch(() => {});
  const dialogo = await pergunta;
  expect(dialogo.type()).toBe('beforeunload');
  // Dismissing means staying on the page, which the next click needs in order to stop the
  // transmission.
  await dialogo.dismiss();
  await minha.getByRole('button', { name: 'Parar transmissão' }).click();
  await expect(ana.getByText('Transmissão encerrada.')).toBeVisible();
  await expect(minha).toBeHidden();
});

test('a qualidade de uma tela no ar também sobe, com a prévia à vista', async () => {
  // Uma captura de verdade, que é a da própria página: uma de mentira não muda de tamanho como ela.
  const { launchOptions } = test.info().project.use;
  // The flag that accepts the capture without a picker is a launch argument, so the shared browser
  // can't receive it. This one keeps the project's launch options and is closed by the test
  // itself, since the automatic cleanup covers only the shared browser's contexts.
  const navegador = await chromium.launch({ ...launchOptions, args: ['--auto-accept-this-tab-capture'] });
  const [ana] = await abrirTurma(navegador, servidor.url, ['Ana'], {
    antesDeAbrir: ([dona]) =>
      dona.addInitScript(() => {
        const { mediaDevices } = navigator;
        // Bound to its owner, because the browser refuses this method when it is called without
        // it.
        const abrir = mediaDevices.getDisplayMedia.bind(mediaDevices);
        const daPagina = { preferCurrentTab: true, selfBrowserSurface: 'include', audio: false };
        // The fixed options come last in the spread, so they win over what the application asked
        // for, while its other constraints, such as the size, still get through.
        mediaDevices.getDisplayMedia = (pedido) => abrir({ ...pedido, ...daPagina });
      }),
  });
  // The captured page is 900 pixels high, and this sets the ceiling: 720p scales it down to 720
  // lines, but 1080p can give only the 900 that exist.
  await ana.setViewportSize({ width: 1440, height: 900 });
  await entrarNaVoz(ana);
  await compartilharTela(ana);
  const linhas = () => ana.locator('#preview').evaluate((video: HTMLVideoElement) => video.videoHeight);
  await expect.poll(linhas).toBe(720);
  await ana.getByRole('button', { name: '720p · 30 FPS' }).click();
  await ana.getByRole('button', { name: '1080p' }).click();
  await expect.poll(linhas).toBe(900);
  await navegador.close();
});

test('o palco expande, recolhe com Esc, e espera na sala da chamada', async ({ browser }) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([dona]) => porTelaDeProva(dona),
  });
  // Quem clica numa transmissão entra no canal dela.
  await entrarNaVoz(ana);
  await compartilharTela(ana);
  await assistirA(bia, 'Ana');
  await expect(bia.locator('#voz-conta')).toHaveText('2 pessoas');

  const palco = bia.getByRole('region', { name: 'Transmissões' });
  await palco.getByRole('button', { name: 'Expandir na janela' }).click();
  // Filling the window means matching the viewport exactly, so this relies on the page being 1440
  // by 900.
  expect(await palco.boundingBox()).toEqual({ x: 0, y: 0, width: 1440, height: 900 });
  // O teclado não alcança o que está atrás.
  expect(await bia.evaluate(() => document.querySelector('#entrada')?.closest('[inert]') !== null)).toBe(true);
  // The first check shows that the stage shrank back, the second that Escape didn't also close it.
  await bia.keyboard.press('Escape');
  await expect(palco.getByRole('button', { name: 'Expandir na janela' })).toBeVisible();
  await expect(palco).toBeVisible();

  // No Início a transmissão continua, e volta como estava.
  await bia.getByRole('button', { name: 'Início' }).click();
  await expect(palco).toBeHidden();
  // Seen from Ana's side, Bia still counts as a viewer while her stage is hidden. Only closing the
  // windows, further down, brings the count to nobody.
  await expect(ana.getByTitle('1 pessoa assistindo')).toBeVisible();
  await bia.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: 'Turma' }).click();
  await expect(palco).toBeVisible();

  await bia.setViewportSize({ width: 390, height: 844 });
  await expect(bia.getByRole('button', { name: /^Ana está ao vivo/ })).toHaveClass(/assistindo/);
  await palco.getByRole('button', { name: 'Fechar todas' }).click();
  await expect(palco).toBeHidden();
  await expect(ana.getByTitle('Ninguém assistindo ainda')).toBeVisible();
});

/** Alguém sem página, já na voz da sala da dona, que diz ao servidor que transmite. */
async function transmitirSemPagina(dona: Page, nome: string, tipo: 'tela' | 'camera'): Promise<Cliente> {
  // The room comes from the owner's address, so her page must already be in the room when this is
  // called.
  const salaId = new URL(dona.url()).searchParams.get('sala') ?? '';
  const { canais } = await pedirComo<{ canais: { id: string; tipo: string }[] }>(dona, 'GET', `/salas/${salaId}`);
  const { convite } = await pedirComo<{ convite: { codigo: string } }>(dona, 'POST', `/salas/${salaId}/convites`, {});
  // These requests leave from Node, with no browser cookies, so the session travels as a bearer
  // token. Signing up has none yet, and spreading undefined adds no header.
  const pedir = async (caminho: string, dados: object, token?: string) => {
    const resposta = await fetch(`${servidor.url}/api${caminho}`, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        'X-Quorbel': '1',
        ...(token && { authorization: `Bearer ${token}` }),
      },
      body: JSON.stringify(dados),
    });
    expect(resposta.ok).toBe(true);
    return resposta.json();
  };
  const { token } = await pedir('/auth/cadastrar', {
    usuario: nome,
    email: `${nome.toLowerCase()}-${Date.now()}@x.test`,
    senha: SENHA,
    nomeCompleto: `${nome} Lima`,
    nascimento: '1995-03-10',
    aceite: true,
  });
  // The order matters: join the room by invite, connect, enter its voice channel, and only then
  // announce a stream. The returned client stays connected, and whoever called must close it.
  await pedir(`/convites/${convite.codigo}/aceitar`, {}, token);
  const cliente = await entrar(abrirSocket(servidor.url, { token }));
  const canalId = canais.find((canal) => canal.tipo === 'voz')?.id ?? '';
  expect(await cliente.pedir('voz:entrar', { canalId, mudo: true, surdo: false })).toMatchObject({ ok: true });
  const iniciada = await cliente.pedir('stream:iniciar', { salaId, titulo: nome, fonte: 'Xadrez', tipo });
  expect(iniciada).toMatchObject({ ok: true });
  return cliente;
}

test('a tela que se escolhe tem lugar antes das câmeras, e a que não coube abre quando vaga um', async ({
  browser,
}) => {
  const [ana] = await abrirTurma(browser, servidor.url, ['Ana']);
  const cameras: Cliente[] = [];
  // One at a time, so that the cameras start in a known order, which the expected titles below
  // depend on.
  for (const nome of ['Caio', 'Duda', 'Edu', 'Fabi']) cameras.push(await transmitirSemPagina(ana, nome, 'camera'));
  const gil = await transmitirSemPagina(ana, 'Gil', 'tela');

  await assistirA(ana, 'Gil');
  const janelas = ana.locator('.mural-titulo');
  // Five streams compete for four windows. Gil started last but was chosen, so he comes first, and
  // Fabi is left out. The list checks the count and the order as well as the texts.
  await expect(janelas).toHaveText(['Gil · Xadrez', 'Caio · câmera', 'Duda · câmera', 'Edu · câmera']);
  // Duda's connection drops, while Edu leaves the voice channel explicitly. The list expected next
  // still has Duda, and it is Edu's place that Fabi takes.
  cameras[1]?.socket.close();
  cameras[2]?.socket.emit('voz:sair');
  await expect(janelas).toHaveText(['Gil · Xadrez', 'Caio · câmera', 'Duda · câmera', 'Fabi · câmera']);

  // Um aviso do sistema leva ao Início também de uma tela cheia.
  const tela = ana.locator('.mural-item', { hasText: 'Gil' });
  await tela.locator('video').dblclick();
  await expect.poll(() => ana.evaluate(() => document.fullscreenElement !== null)).toBe(true);
  // The fullscreen element covers the button, so a real click couldn't reach it. The event is sent
  // straight to the button instead.
  await ana.getByRole('button', { name: 'Início' }).dispatchEvent('click');
  await expect.poll(() => ana.evaluate(() => document.fullscreenElement)).toBeNull();
  // These sockets belong to the test process, so closing the browser pages wouldn't end them.
  for (const cliente of [...cameras, gil]) cliente.socket.close();
});

test('na gaveta de um celular, tocar em "AO VIVO" mostra a transmissão, e o Esc dali fecha a gaveta', async ({
  browser,
}) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([dona]) => porTelaDeProva(dona),
  });
  await entrarNaVoz(ana, bia);
  await compartilharTela(ana);
  // At this width the side panel is a drawer opened by the menu button.
  await bia.setViewportSize({ width: 390, height: 844 });
  const menu = bia.getByRole('button', { name: 'Menu', exact: true });
  await menu.click();
  const selo = bia.getByRole('button', { name: 'Ana está transmitindo — clique para assistir' });
  // The key is pressed with the focus inside the drawer. Closing must return the focus to the
  // button that opened it, and the drawer has to be reopened before the click.
  await selo.press('Escape');
  await expect(menu).toBeFocused();
  await menu.click();
  await selo.click();
  await expect(bia.locator('.lateral')).toBeHidden();
  await expect(bia.locator('.mural-item', { hasText: 'Ana' })).toBeInViewport();
});
