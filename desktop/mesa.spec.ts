/*
 * Drives the desktop pages in a browser against a real test server, with the shell played by the
 * `casca` that `mesa.abrir` returns. `responder` and `respostas` set what a bridge call answers,
 * `avisar` sends the page an event from the shell, and `pedidos` lists the arguments of the calls
 * the page made. An answer therefore has to be set before the action that asks for it. Other
 * people, such as Ana, come from `abrirPessoa` and show what reaches the other side. The tests
 * share one server and one `mesa`, so their data stays on the server from one test to the next.
 */
import { join } from 'node:path';
import { expect, type Page } from '@playwright/test';
import { entrarNaMesa, type Mesa, NAVEGADOR_DA_MESA, porMesa } from '../testes/mesa.ts';
import { abrirPessoa, criarSala, escrever, pedirComo, SENHA, test } from '../testes/pessoas.ts';
import { type ServidorDeTeste, subirServidor } from '../testes/servidor.ts';
import { compartilharTela, irAoVivo, listarFontesDeProva, porTelaDeProva } from '../testes/tela.ts';
import { entrarNaVoz } from '../testes/voz.ts';

let servidor: ServidorDeTeste;
let mesa: Mesa;
// The server comes first because `porMesa` needs its address. Its burst settings are raised for a
// server shared by tests that create several accounts and write many messages, twelve in a row in
// one of them.
test.beforeAll(async () => {
  const MUSICA_YTDLP = join(import.meta.dirname, '..', 'testes', 'yt-dlp.mjs');
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500', MUSICA_YTDLP });
  mesa = await porMesa(servidor.url);
});
test.afterAll(async () => {
  await servidor.parar();
  mesa.apagar();
});
test.use({ launchOptions: NAVEGADOR_DA_MESA });

/**
 * The code is whatever follows the last slash, so `a/b/xyz` gives `xyz`. `ligarLinks` ignores a
 * target whose type is not `convite` or whose code is empty.
 */
const conviteDe = (link: string) => ({ tipo: 'convite' as const, codigo: link.split('/').at(-1) ?? '' });
const situacao = (page: Page) => page.locator('#conexao > span');
/**
 * Null when the key is gone, which is how the tests tell that the page forgot the session.
 */
const sessaoDe = (page: Page) => page.evaluate("localStorage.getItem('quorbel.token')");

/** Uma foto verde, com as laterais vermelhas: é o meio dela que cabe num quadrado. */
const foto = (page: Page): Promise<string> =>
  page.evaluate(() => {
    const tela = Object.assign(document.createElement('canvas'), { width: 300, height: 200 });
    const pincel = tela.getContext('2d') as CanvasRenderingContext2D;
    pincel.fillStyle = '#f00';
    pincel.fillRect(0, 0, 300, 200);
    // The centred square of a 300×200 picture starts at (300 - 200) / 2 = 50 and is 200 wide,
    // exactly the green part. Red in the result means the cut was made elsewhere.
    pincel.fillStyle = '#0f0';
    pincel.fillRect(50, 0, 200, 200);
    // A data URL has its header before the comma; only the base64 after it can be decoded by
    // `Buffer.from`.
    return tela.toDataURL().split(',')[1] ?? '';
  });

/** Os controles da barra do topo em que um clique arrastaria a janela: a casca soma as regiões na ordem da página. */
const presosNaBarra = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    // Elements without a region are dropped, and the others keep their document order, on which
    // the search below depends.
    const regioes = [...document.querySelectorAll('*')].flatMap((elemento) => {
      const regiao = getComputedStyle(elemento).getPropertyValue('-webkit-app-region');
      return regiao === 'none' ? [] : [{ regiao, caixa: elemento.getBoundingClientRect() }];
    });
    // The last region containing the point wins, so a `no-drag` button that comes after the `drag`
    // strip makes its own area clickable. Right and bottom edges are left out, so a point between
    // two touching boxes belongs to one of them.
    const arrasta = (x: number, y: number) =>
      regioes.findLast(({ caixa: { left, right, top, bottom } }) => left <= x && x < right && top <= y && y < bottom)
        ?.regiao === 'drag';
    // Without this check a page that had lost its drag strip would return an empty list, which the
    // tests read as success.
    if (!arrasta(innerWidth / 2, 2)) return ['a barra não arrasta a janela'];
    return [...document.querySelectorAll<HTMLElement>('button, a')]
      .filter((controle) => controle.checkVisibility({ visibilityProperty: true }))
      .filter((controle) => {
        // A control counts only if its centre is in the top 48 pixels, would drag the window, and
        // really shows that control or something inside it. The names returned tell which one
        // failed.
        const { left, right, top, bottom } = controle.getBoundingClientRect();
        const meio = [(left + right) / 2, (top + bottom) / 2] as const;
        // O que rolou para fora de um diálogo não está ali.
        return top < 48 && arrasta(...meio) && controle.contains(document.elementFromPoint(...meio));
      })
      .map(({ ariaLabel, textContent }) => ariaLabel ?? textContent ?? '');
  });

/** As cores de um desenho no canto, na beira e no meio. */
const coresDe = (page: Page, desenho: string | null | undefined): Promise<string[]> =>
  page.evaluate(async (fonte) => {
    const imagem = Object.assign(new Image(), { src: fonte ?? '' });
    // Drawing before the image is decoded could leave the canvas blank, and the colours would then
    // say nothing about the icon.
    await imagem.decode();
    const pincel = new OffscreenCanvas(128, 128).getContext('2d') as OffscreenCanvasRenderingContext2D;
    pincel.drawImage(imagem, 0, 0);
    // The image is drawn unscaled, so these points suit a 128-pixel icon: (1, 1) is the corner,
    // (3, 64) the left edge and (64, 64) the middle. A round photo leaves the first transparent
    // and paints the other two.
    return [
      [1, 1],
      [3, 64],
      [64, 64],
    ].map(([x = 0, y = 0]) => pincel.getImageData(x, y, 1, 1).data.join());
  }, desenho);

test('entra por um convite, conversa, e da bandeja avisa com a foto de quem escreveu', async ({ browser, page }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, 'Duas janelas');
  await ana.request.post(`${servidor.url}/api/perfil/avatar`, {
    headers: { 'X-Quorbel': '1', 'Content-Type': 'image/png' },
    data: Buffer.from(await foto(ana), 'base64'),
  });
  // The invite is already pending when the login page opens, so `ligarLinks` can only store it and
  // show the notice expected next.
  const casca = await mesa.abrir(page, { respostas: { 'link.pendente': conviteDe(link) } });
  await expect(page.getByText('Entre na sua conta para aceitar o convite.')).toBeVisible();
  // From here the shell has no link to give. The room can open after login only if the stored
  // invite survived the change of page.
  casca.responder('link.pendente', null);
  await entrarNaMesa(page, 'Bia');
  await expect(page.getByText('Bem-vindo à sala!')).toBeVisible();
  await escrever(page, 'da janela');
  await expect(ana.getByText('da janela')).toBeVisible();
  await page.getByRole('button', { name: 'Emojis' }).click();
  await page.getByLabel('Pesquisar emoji').fill('coração vermelho');
  await page.locator('.emoji-grade .emoji-item').first().click();
  await expect(page.getByLabel('Mensagem', { exact: true })).toHaveValue('❤️');
  await page.getByLabel('Mensagem', { exact: true }).clear();

  // Escondida, a janela não está lendo nada, nem a conversa aberta.
  await casca.avisar('notificacoes.aoMudarFoco', false);
  // A function, so that each poll reads the list again; the notice is the first argument of each
  // call.
  const avisos = () => casca.pedidos('notificacoes.mostrar').map(([aviso]) => aviso);
  // Uma foto que não vem não segura o aviso: vão as iniciais, só dessa vez.
  const fotos = '**/api/avatares/**';
  // Returning without answering leaves the request hanging, which is how a photo that never
  // arrives is imitated. Only `fetch` is held, the way `baixarFoto` asks for it; images loaded by
  // elements go through.
  await page.route(fotos, (rota) => (rota.request().resourceType() === 'fetch' ? undefined : rota.fallback()));
  await escrever(ana, 'alguém?');
  await expect.poll(avisos).toHaveLength(1);
  await page.unroute(fotos);
  await escrever(ana, 'voltou?');
  await expect.poll(avisos).toHaveLength(2);
  // Recording starts after the second notice, so the download made for that one is not counted.
  // The third must add none.
  const baixadas: string[] = [];
  page.on('request', (pedido) => baixadas.push(pedido.url()));
  await escrever(ana, 'oi?');
  await expect.poll(avisos).toHaveLength(3);
  const [semFoto, primeiro, segundo] = avisos();
  // The first notice was sent while the photo hung, so its edge must not have the photo's green.
  expect((await coresDe(page, semFoto?.icone))[1]).not.toBe('0,255,0,255');
  expect(primeiro).toMatchObject({ titulo: 'Ana · Duas janelas #geral', corpo: 'voltou?' });
  // Corner transparent, edge and middle green: the icon is round and was cut from the centre.
  // Squeezing the whole width in would have put red at the edge.
  expect(await coresDe(page, primeiro?.icone)).toEqual(['0,0,0,0', '0,255,0,255', '0,255,0,255']);
  expect(segundo?.icone).toBe(primeiro?.icone);
  expect(baixadas.filter((url) => url.includes('/avatares/'))).toEqual([]);

  await casca.avisar('notificacoes.aoMudarFoco', true);
  // The bar is checked at three widths, since controls may move or hide as it narrows. The width
  // is the message, so a failure says which one broke.
  for (const width of [640, 900, 1280]) {
    await page.setViewportSize({ width, height: 640 });
    expect(await presosNaBarra(page), `${width}`).toEqual([]);
  }
  await page.getByRole('button', { name: 'Início' }).click();
  await escrever(ana, 'e agora?');
  // The count may be sent more than once, so only the latest call matters; `[1]` is its argument
  // list, not the number alone.
  await expect.poll(() => casca.pedidos('notificacoes.naoLidas').at(-1)).toEqual([1]);
  // The target of an earlier notice is handed back as the shell would on a click. It has to reopen
  // the room, which then brings the unread count to zero.
  await casca.avisar('notificacoes.aoClicar', primeiro?.alvo ?? null);
  await expect(page.getByText('e agora?')).toBeVisible();
  await expect.poll(() => casca.pedidos('notificacoes.naoLidas').at(-1)).toEqual([0]);

  await page.getByRole('button', { name: 'Sair da conta' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Sair' }).click();
  await expect(page.getByRole('heading', { name: 'Entrar no Quorbel' })).toBeVisible();
  expect(await sessaoDe(page)).toBeNull();
});

test('quem já entrou por esta janela volta a entrar enquanto outros erram a senha dele', async ({ page }) => {
  await mesa.abrir(page);
  await entrarNaMesa(page, 'Davi');
  // The token lives in the page's storage, so a request made outside the page's own code has to
  // carry it by hand. The e-mail is read this way because the login form will need it later.
  const headers = { Authorization: `Bearer ${await sessaoDe(page)}` };
  const { email } = (await (await page.request.get(`${servidor.url}/api/auth/eu`, { headers })).json()).usuario;
  await page.getByRole('button', { name: 'Sair da conta' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Sair' }).click();
  await expect(page.getByRole('heading', { name: 'Entrar no Quorbel' })).toBeVisible();

  // Each attempt declares a different address, so a limit counted by address alone would not
  // explain the refusal below.
  const deFora = (senha: string, n: number) =>
    page.request.post(`${servidor.url}/api/auth/entrar`, {
      headers: { 'X-Forwarded-For': `10.0.0.${n}` },
      data: { email, senha },
    });
  // `n` runs from 0 to 40, which makes 41 wrong passwords. Then the right one, from the unused
  // address 99, still gets 429: for outsiders the account itself is being held back.
  await Promise.all(Array.from({ length: 41 }, (_, n) => deFora('errada', n)));
  expect((await deFora(SENHA, 99)).status()).toBe(429);
  await page.getByLabel('E-mail').fill(email);
  await page.getByLabel('Senha').fill(SENHA);
  // The same e-mail and password just refused from outside must work in this window, where Davi
  // had already entered.
  await page.getByRole('button', { name: 'Entrar', exact: true }).click();
  await expect(page.locator('#eu-nome')).toHaveText('Davi');
});

test('uma imagem copiada noutro programa se cola, se copia de volta e se escolhe do disco', async ({
  browser,
  page,
}) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, 'Fotos');
  const imagem = { tipo: 'image/png', dados: new Uint8Array(Buffer.from(await foto(ana), 'base64')) };
  // With `copiarImagem` answering false, the page has to fall back to `copiarImagemNaTela`,
  // checked further down.
  const casca = await mesa.abrir(page, {
    respostas: {
      'areaDeTransferencia.imagem': imagem,
      'areaDeTransferencia.copiarImagem': false,
    },
  });
  await entrarNaMesa(page, 'Bia');
  await casca.avisar('link.aoReceber', conviteDe(link));
  await expect(page.getByText('Bem-vindo à sala!')).toBeVisible();
  // The event carries an empty `DataTransfer`, so the picture can only come from the answer set
  // for `areaDeTransferencia.imagem`.
  await page.locator('.chat').evaluate((chat) => {
    chat.dispatchEvent(new ClipboardEvent('paste', { clipboardData: new DataTransfer(), bubbles: true }));
  });
  await expect(page.getByText(/^pronto ·/)).toBeVisible();
  await escrever(page, 'olha só');
  const enviada = page.getByRole('button', { name: /^Abrir print / });
  await enviada.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Copiar imagem' }).click();
  await expect(page.getByText('Imagem copiada.')).toBeVisible();
  // A casca não entendeu os bytes: copia o que está desenhado naquele ponto.
  const [[copiada] = []] = casca.pedidos('areaDeTransferencia.copiarImagem');
  // The shell was first offered the picture at its original size in bytes, before the fallback.
  expect(copiada?.length).toBe(imagem.dados.length);
  const { x = 0, y = 0, width = 0, height = 0 } = (await enviada.boundingBox()) ?? {};
  const [[emX = 0, emY = 0] = []] = casca.pedidos('areaDeTransferencia.copiarImagemNaTela');
  // The point sent to the shell must fall strictly inside the picture on screen. A point outside
  // its box would copy something else.
  expect([x < emX && emX < x + width, y < emY && emY < y + height]).toEqual([true, true]);

  // The first choice fails and the second answers with a file: the same button has to work again
  // after the error.
  casca.responder('escolherImagem', () => {
    throw new Error('sem permissão de leitura');
  });
  await page.getByRole('button', { name: 'Foto de perfil e status' }).click();
  await page.getByRole('button', { name: 'Foto de perfil', exact: true }).click();
  const escolher = page.getByRole('button', { name: 'Escolher imagem' });
  await escolher.click();
  await expect(page.getByText('Não consegui abrir a imagem.')).toBeVisible();
  casca.responder('escolherImagem', { ...imagem, nome: 'eu.png' });
  await escolher.click();
  await expect(page.getByRole('img', { name: /^Recorte da imagem/ })).toBeFocused();
});

test('antes da rede espera por ela sem perder a conta; perdida a sessão, volta ao login', async ({ context, page }) => {
  await mesa.abrir(page);
  await entrarNaMesa(page, 'Gabi');
  await expect(situacao(page)).toHaveText('Conectado');
  // The reload happens with no network, so the account cannot be confirmed. That must not count as
  // a lost session: Gabi comes back further down without logging in again.
  await context.setOffline(true);
  await page.reload();
  await expect(page.getByText('Falha ao carregar: Não consegui falar com o servidor.')).toBeVisible();
  await expect(situacao(page)).toHaveText('Conectando…');
  // A rede de um hotel ou de uma empresa responde no lugar do servidor, até a pessoa entrar nela.
  const conta = `${servidor.url}/api/auth/eu`;
  // An HTML 403 is somebody else's page, not a refusal from the server, so it must show as a
  // loading failure and leave the session alone.
  await page.route(conta, (pedido) => pedido.fulfill({ status: 403, contentType: 'text/html', body: 'Proibido' }));
  await context.setOffline(false);
  await expect(page.getByText('Falha ao carregar: Erro 403')).toBeVisible();
  // Nobody clicks or reloads after this, so the page has to try again by itself to reach Gabi's
  // name.
  await page.unroute(conta);
  await expect(page.locator('#eu-nome')).toHaveText('Gabi');
  await expect(situacao(page)).toHaveText('Conectado');

  servidor.gravar("UPDATE usuarios SET banido = 'conta' WHERE usuario = 'Gabi'");
  // A conexão é recusada antes de a página saber por quê.
  await page.route(conta, async (pedido) => {
    // One second is enough for the refused connection to arrive before the account's answer. The
    // login page must still end up showing the reason, and not just the heading.
    await new Promise((pronto) => setTimeout(pronto, 1000));
    await pedido.continue();
  });
  await page.reload();
  await expect(page.getByRole('heading', { name: 'Entrar no Quorbel' })).toBeVisible();
  await expect(page.getByRole('alert')).toContainText('banida');
  await page.unroute(conta);
  expect(await sessaoDe(page)).toBeNull();

  await entrarNaMesa(page, 'Caio');
  // The session is ended on the server with the page's own token, behind the page's back. It finds
  // out only on the reload.
  await page.request.post(`${servidor.url}/api/auth/sair`, {
    headers: { Authorization: `Bearer ${await sessaoDe(page)}`, 'X-Quorbel': '1' },
  });
  await page.reload();
  await expect(page.getByRole('heading', { name: 'Entrar no Quorbel' })).toBeVisible();
});

test('os botões da janela respondem também com as configurações abertas, que dizem por que algo falta', async ({
  page,
}) => {
  // The window starts maximized, so its button begins as `Restaurar`. The error given by
  // `atalhos.pausar` is an old one that must not replace what `atalhos.aplicar` answers later.
  const casca = await mesa.abrir(page, {
    respostas: { 'janela.maximizada': true, 'atalhos.pausar': { registrados: {}, erros: { mic: 'O mapa de antes.' } } },
  });
  // No login o computador já é este, e a versão nova também chega.
  casca.responder('instalarAtualizacao', false);
  await casca.avisar('aoAtualizacaoPronta', { versao: '1.5.0' });
  await page.getByRole('button', { name: 'Reiniciar' }).click();
  await expect(page.getByText(/^Não consegui reiniciar agora/)).toBeVisible();
  const ocupado = 'Outro programa (ou o próprio Windows) já está usando essa combinação.';
  // Set before the settings open, because the error has to be there already when they appear.
  casca.responder('atalhos.aplicar', { registrados: {}, erros: { surdo: ocupado } });
  await page.getByRole('button', { name: 'Configurações do app' }).click();
  await expect(page.locator('#erro-atalho-surdo')).toHaveText(ocupado);
  const abrir = page.getByRole('switch', { name: 'Abrir o Quorbel quando o Windows iniciar' });
  const minimizado = page.getByRole('switch', { name: 'Começar minimizado, nos ícones ocultos' });
  // Starting minimized means nothing until the app starts with the system, so the second switch
  // waits for the first.
  await expect(minimizado).toBeDisabled();
  await abrir.click();
  await minimizado.click();
  // Both values go in each call. Turning the first switch on sends `minimizado: true` with it, and
  // the next click changes only that one.
  expect(casca.pedidos('inicio.definir')).toEqual([
    [{ ligado: true, minimizado: true }],
    [{ ligado: true, minimizado: false }],
  ]);
  // The system refuses the change by throwing. The page must say so and leave the switch disabled.
  casca.responder('inicio.definir', () => {
    throw new Error('o registro recusou');
  });
  await abrir.click();
  await expect(page.getByText('Não consegui mudar essa opção no sistema.')).toBeVisible();
  await expect(abrir).toBeDisabled();

  const mic = page.getByRole('button', { name: /^Ligar\/desligar o microfone:/ });
  const erro = page.locator('#erro-atalho-mic');
  await mic.click();
  // Recording suspends the global shortcuts, so the keys being pressed reach the page and don't
  // trigger an action.
  expect(casca.pedidos('atalhos.pausar')).toEqual([[true]]);
  // A lone letter is rejected because it would be taken from normal typing. The recording goes on,
  // and it is the loss of focus that ends it.
  await page.keyboard.press('a');
  await expect(erro).toContainText('"A" sozinha travaria essa tecla');
  // Quem vai a outro programa no meio da gravação leva os atalhos de antes.
  await casca.avisar('notificacoes.aoMudarFoco', false);
  await expect(mic).toHaveText('sem atalho');
  // One `true` and one `false`: leaving halfway resumes the shortcuts exactly once.
  expect(casca.pedidos('atalhos.pausar')).toEqual([[true], [false]]);
  await casca.avisar('notificacoes.aoMudarFoco', true);
  await mic.click();
  casca.responder('atalhos.aplicar', { registrados: {}, erros: { mic: ocupado } });
  await page.keyboard.press('Control+Shift+m');
  await expect(mic).toHaveText('Ctrl + Shift + M');
  // Soltar os de antes e mandar os novos são dois pedidos; só vale o que se diz do último.
  await expect(erro).toHaveText(ocupado);
  // The shell receives the compact form, `Ctrl+Shift+M`, while the button shows it with spaces.
  expect(casca.pedidos('atalhos.aplicar').at(-1)).toEqual([{ mic: 'Ctrl+Shift+M' }]);
  // During a recording Escape cancels only the recording and keeps the combination. The dialog
  // stays open until the Escape at the end.
  await mic.click();
  await page.keyboard.press('Escape');
  await expect(mic).toHaveText('Ctrl + Shift + M');

  expect(await presosNaBarra(page)).toEqual([]);
  await page.getByRole('button', { name: 'Minimizar' }).click();
  // The click asks for `maximizar` under either name, and the name changes only when the shell
  // reports the new state.
  await page.getByRole('button', { name: 'Restaurar' }).click();
  await casca.avisar('janela.aoMudarEstado', false);
  await expect(page.getByRole('button', { name: 'Maximizar' })).toBeVisible();
  await page.getByRole('button', { name: /^Fechar \(/ }).click();
  // Each button made exactly one call without arguments, hence `[[]]`; the cast is there because
  // the path is built from a string.
  expect(
    ['minimizar', 'maximizar', 'fechar'].map((qual) => casca.pedidos(`janela.${qual}` as 'janela.fechar')),
  ).toEqual([[[]], [[]], [[]]]);
  await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toBeHidden();
});

test('reiniciar pergunta pelo que se perde, e o que se escrevia espera pela mesma conta', async ({ browser, page }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, 'Bilhetes');
  const casca = await mesa.abrir(page);
  await entrarNaMesa(page, 'Bia');
  await casca.avisar('link.aoReceber', conviteDe(link));
  await expect(page.getByText('Bem-vindo à sala!')).toBeVisible();
  const caixa = page.getByLabel('Mensagem', { exact: true });
  await caixa.fill('ainda não acabei');
  await entrarNaVoz(page);
  await casca.avisar('aoAtualizacaoPronta', { versao: '1.5.0' });
  // The newer version has to replace the notice of the older one, so a single title is expected,
  // with 1.5.1.
  await casca.avisar('aoAtualizacaoPronta', { versao: '1.5.1' });
  await expect(page.getByText(/^Quorbel .* pronto$/)).toHaveText(['Quorbel 1.5.1 pronto']);
  await page.getByRole('button', { name: 'Reiniciar', exact: true }).click();
  const pergunta = page.getByRole('dialog', { name: 'Reiniciar agora?' });
  await expect(pergunta).toContainText('Você está numa chamada: reiniciar tira você dela até entrar de novo.');
  await pergunta.getByRole('button', { name: 'Cancelar' }).click();
  await expect(pergunta).toBeHidden();
  // Cancelling must stop at the page: the shell has not been asked to install anything.
  expect(casca.pedidos('instalarAtualizacao')).toEqual([]);
  await page.getByRole('button', { name: 'Reiniciar', exact: true }).click();
  await pergunta.getByRole('button', { name: 'Reiniciar mesmo assim' }).click();
  await expect.poll(() => casca.pedidos('instalarAtualizacao')).toHaveLength(1);

  // A janela que volta só tem o que ficou no disco.
  await page.addInitScript('sessionStorage.clear()');
  await page.reload();
  await page.getByRole('button', { name: 'Bilhetes' }).first().click();
  await expect(caixa).toHaveValue('ainda não acabei');
  const guardados = () => page.evaluate('Object.keys(localStorage).filter((chave) => chave.includes("rascunho"))');
  // One key shows that the draft was kept in `localStorage`, where it outlives the window.
  expect(await guardados()).toHaveLength(1);
  // With the session ended on the server, the reload must also erase the draft, so the next person
  // to log in here does not find it.
  await page.request.post(`${servidor.url}/api/auth/sair`, {
    headers: { Authorization: `Bearer ${await sessaoDe(page)}`, 'X-Quorbel': '1' },
  });
  await page.reload();
  await expect(page.getByRole('heading', { name: 'Entrar no Quorbel' })).toBeVisible();
  expect(await guardados()).toEqual([]);
});

test('uma chamada toca por cima de tudo, menos dos botões da janela', async ({ browser, page }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const casca = await mesa.abrir(page);
  await entrarNaMesa(page, 'Bia');
  // The text of `#eu-codigo` is joined directly to the name, which gives the target of the friend
  // request.
  const codigo = await page.locator('#eu-codigo').textContent();
  await pedirComo(ana, 'POST', '/amigos/pedidos', { alvo: `Bia${codigo}` });
  await page.getByRole('button', { name: /^Pendente/ }).click();
  await page.getByRole('button', { name: /^Aceitar/ }).click();
  await ana.getByRole('button', { name: /^Ligar/ }).click();

  const chamada = page.getByRole('alertdialog', { name: 'Chamada recebida' });
  await expect(chamada).toBeVisible();
  // While the call's dialog is modal, the page behind it does not respond. The button does because
  // `porNaFrente` moved the group into the dialog; the click after accepting checks that it came
  // back out.
  await page.getByRole('button', { name: 'Minimizar' }).click();
  expect(casca.pedidos('janela.minimizar')).toHaveLength(1);
  await chamada.getByRole('button', { name: 'Aceitar' }).click();
  await expect(ana.getByRole('region', { name: 'Chamada com' })).toContainText('Em chamada');
  await page.getByRole('button', { name: 'Minimizar' }).click();
  expect(casca.pedidos('janela.minimizar')).toHaveLength(2);
});

test('com outro programa na frente, os atalhos mexem na chamada; ao vivo, nada fecha sem perguntar', {
  tag: '@tempo-real',
}, async ({ browser, page }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, 'Jogo');
  // The test screen is put in place before the page opens, so it is already there when the page
  // asks for sources.
  await porTelaDeProva(page);
  const casca = await mesa.abrir(page, { respostas: { listSources: listarFontesDeProva } });
  // Written on the login page, before entering: the page loaded after login must read these
  // shortcuts and send them to the shell.
  await page.evaluate(`localStorage.setItem('quorbel.atalhos', '{"mic":"F5","transmitir":"F9"}')`);
  // The warning counts the errors the shell returned, which are two, though only `mic` is among
  // the shortcuts saved above.
  const recusados = { surdo: 'em uso', mic: 'em uso' };
  casca.responder('atalhos.aplicar', () => ({ registrados: {}, erros: recusados }));
  await entrarNaMesa(page, 'Bia');
  await expect(page.getByText(/^2 atalhos não puderam ser registrados/)).toBeVisible();
  expect(casca.pedidos('atalhos.aplicar').at(-1)).toEqual([{ mic: 'F5', transmitir: 'F9' }]);

  // Imitates a global key: the shell sends only the action, whatever window is in front.
  const acionar = (acao: 'mic' | 'surdo' | 'transmitir' | 'sair-voz') => casca.avisar('atalhos.aoAcionar', { acao });
  await acionar('mic');
  await expect(page.getByText('Entre num canal de voz primeiro.')).toBeVisible();
  await casca.avisar('link.aoReceber', conviteDe(link));
  await expect(page.getByText('Bem-vindo à sala!')).toBeVisible();
  await entrarNaVoz(ana, page);
  const chamada = page.getByRole('region', { name: 'Chamada' });
  const microfone = chamada.getByRole('button', { name: 'Microfone (F5)' });
  await acionar('mic');
  await expect(page.getByText('Microfone mudo.')).toBeVisible();
  await expect(microfone).toHaveAttribute('aria-pressed', 'false');
  await acionar('surdo');
  await expect(page.getByText('Som desligado (surdo).')).toBeVisible();

  // With the page in full screen, `transmitir` still has to bring the window forward and show the
  // choice of source.
  await page.evaluate("document.querySelector('main').requestFullscreen()");
  await acionar('transmitir');
  expect(casca.pedidos('janela.mostrar')).toEqual([[]]);
  // Na menor janela, o aviso do atalho anterior não fica por cima do botão.
  await page.setViewportSize({ width: 900, height: 640 });
  const coberto = await page.getByRole('button', { name: 'Transmitir ao vivo' }).evaluate((botao) => {
    const { bottom } = botao.getBoundingClientRect();
    // Only heights are compared: a notice whose top is above the button's bottom counts as
    // covering it, even off to one side.
    return [...document.querySelectorAll('.torrada')].some((aviso) => aviso.getBoundingClientRect().top < bottom);
  });
  expect(coberto).toBe(false);
  // Ampliada ao dobro, ainda se vê o que se escolhe.
  await page.setViewportSize({ width: 450, height: 320 });
  const tela = page.getByRole('button', { name: /^Tela 1/ });
  await tela.scrollIntoViewIfNeeded();
  await expect(tela).toBeInViewport({ ratio: 0.5 });
  await page.setViewportSize({ width: 900, height: 640 });
  await irAoVivo(page, 'Tela 1');
  // O palco cresce com a janela, e quem lia o fim da conversa continua nele.
  for (let linha = 1; linha <= 12; linha++) await escrever(ana, `linha ${linha}`);
  await expect(page.getByText('linha 12')).toBeInViewport();
  for (const [width, height] of [
    [900, 640],
    [1280, 800],
  ] as const) {
    await page.setViewportSize({ width, height });
    // O lugar se perdia num quadro, e não voltava.
    await page.evaluate(() => new Promise((pronto) => setTimeout(() => requestAnimationFrame(pronto), 200)));
    // The whole last line must be visible after each resize; part of it would mean the
    // conversation had slipped from its end.
    await expect(page.getByText('linha 12')).toBeInViewport({ ratio: 1 });
  }
  await casca.avisar('aoAtualizacaoPronta', { versao: '1.5.0' });
  await expect(page.getByText('Entra quando você fechar o app.')).toBeVisible();
  await page.getByRole('button', { name: 'Reiniciar' }).click();
  const reiniciar = page.getByRole('dialog', { name: 'Reiniciar agora?' });
  // On air the warning is about the broadcast ending for everyone, not about the call as in the
  // earlier test.
  await expect(reiniciar).toContainText('reiniciar encerra a transmissão para todo mundo.');
  await reiniciar.getByRole('button', { name: 'Cancelar' }).click();
  expect(casca.pedidos('instalarAtualizacao')).toEqual([]);

  const sair = page.getByRole('dialog', { name: 'Sair do Quorbel?' });
  // Two requests in a row must open a single question, so cancelling answers `saida.ficar` once.
  await casca.avisar('saida.aoPedir');
  await casca.avisar('saida.aoPedir');
  await sair.getByRole('button', { name: 'Cancelar' }).click();
  await expect.poll(() => casca.pedidos('saida.ficar')).toHaveLength(1);
  await expect(sair).toBeHidden();
  await expect(page.getByRole('region', { name: 'Sua transmissão' })).toBeVisible();
  await casca.avisar('saida.aoPedir');
  await sair.getByRole('button', { name: 'Sair mesmo assim' }).click();
  await expect.poll(() => casca.pedidos('saida.sair')).toHaveLength(1);
  await expect(page.getByRole('region', { name: 'Sua transmissão' })).toBeHidden();
  // Nothing is on air any more, so this request goes straight to `saida.sair`, with no dialog to
  // answer.
  await casca.avisar('saida.aoPedir');
  await expect.poll(() => casca.pedidos('saida.sair')).toHaveLength(2);

  await compartilharTela(page, 'Tela 1');
  // The same action that opened the choice of source now ends the broadcast, because one is
  // running.
  await acionar('transmitir');
  await expect(page.getByText('Transmissão encerrada.')).toBeVisible();
  await acionar('sair-voz');
  await expect(chamada).toBeHidden();
});

test('os outros sabem o que se joga e se ouve, também o que acabou numa queda; e o bot baixa por aqui', async ({
  browser,
  context,
  page,
}) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, 'Noite');
  const casca = await mesa.abrir(page, {
    respostas: { 'jogo.atual': { nome: 'Vale das Estrelas' }, 'link.pendente': conviteDe(link) },
  });
  await entrarNaMesa(page, 'Bia');
  const membros = ana.getByRole('complementary', { name: 'Membros' });
  await expect(membros.getByText('Vale das Estrelas')).toBeVisible();
  await casca.avisar('spotify.aoMudar', { musica: { artista: 'Quem Canta', titulo: 'A Canção' } });
  // Sixty letters go in and a run of 48 is looked for as part of the text, so a shortened name
  // still passes.
  await casca.avisar('jogo.aoMudar', { nome: 'x'.repeat(60) });
  await expect(membros.getByText('x'.repeat(48), { exact: false })).toBeVisible();

  await context.setOffline(true);
  await page.evaluate('void 0');
  await expect(situacao(page)).toHaveText('Reconectando…', { timeout: 60_000 });
  // The game ends while there is no connection, so the others can learn it only if the page sends
  // its current state after reconnecting.
  await casca.avisar('jogo.aoMudar', { nome: '' });
  await context.setOffline(false);
  await expect(membros.getByText(/xxx/)).toBeHidden();

  const sala = new URL(ana.url()).searchParams.get('sala');
  await pedirComo(ana, 'POST', `/salas/${sala}/bot-musica`);
  await entrarNaVoz(page);
  await escrever(page, '/play canção 1600hz 90s');
  const pedidos = () => casca.pedidos('musica.baixar').map(([pedido]) => pedido);
  await expect.poll(pedidos).toHaveLength(1);
  // The identifier is not known beforehand, so it is set apart and the rest can be compared whole.
  const [{ pedido = '', ...resto } = {}] = pedidos();
  expect(resto).toEqual({
    consulta: 'ytsearch1:canção 1600hz 90s',
    apiUrl: `${servidor.url}/api`,
    token: await sessaoDe(page),
  });
  // A duration of 60 seconds must reach the room as `1:00`.
  const dados = {
    id: 'abc',
    title: 'Achada em casa',
    duration: 60,
    webpage_url: 'https://www.youtube.com/watch?v=abc',
  };
  await casca.avisar('musica.aoEvento', { pedido, tipo: 'dados', dados });
  await expect(ana.getByText('Carregando: Achada em casa (1:00)')).toBeVisible();
  await escrever(page, '/stop');
  // Stopping before the download is over must cancel that same identifier and no other.
  await expect.poll(() => casca.pedidos('musica.cancelar')).toEqual([[pedido]]);

  // O que o aplicativo não consegue, o servidor baixa.
  await escrever(page, '/play chuva 2200hz 90s');
  await expect.poll(pedidos).toHaveLength(2);
  // The error names the second request. The server then takes over with the `yt-dlp.mjs` it was
  // given at the start, and the song plays all the same.
  await casca.avisar('musica.aoEvento', { pedido: pedidos()[1]?.pedido ?? '', tipo: 'erro', erro: 'sem yt-dlp' });
  await expect(ana.getByText('Tocando agora: chuva 2200hz 90s')).toBeVisible();
});
