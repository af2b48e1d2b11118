/*
 * Exercises what people send and arrange in rooms: attachments, avatars, polls, stickers, topics,
 * forwarding, search, pins and the order of rooms. Most tests open one or two people on a shared
 * server, act as one and look at the page of the other. Pictures are drawn in the browser, then
 * handed over through the file chooser or as synthetic paste and drop events. Routes and offline
 * mode stand between page and server where slow or missing screens matter.
 */
import { type Browser, expect, type Page } from '@playwright/test';
import { abrirPessoa, criarSala, escrever, pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500' });
});
test.afterAll(() => servidor.parar());

/** Uma foto de verdade, de uma cor só. */
async function foto(page: Page, cor = '#c60', largura = 800, altura = 500): Promise<Buffer> {
  // The drawing happens inside the page, which needs to be open already. Only serialisable values
  // cross between page and test, so the PNG returns as base64: the part after the comma in
  // 'data:image/png;base64,…'.
  const base64 = await page.evaluate(
    ([de, w, h]) => {
      const tela = Object.assign(document.createElement('canvas'), { width: w, height: h });
      const pincel = tela.getContext('2d');
      if (!pincel) throw new Error('sem canvas');
      pincel.fillStyle = de;
      pincel.fillRect(0, 0, w, h);
      return tela.toDataURL('image/png').split(',')[1] ?? '';
    },
    [cor, largura, altura] as const,
  );
  return Buffer.from(base64, 'base64');
}

async function duasPessoas(browser: Browser, sala: string): Promise<[Page, Page]> {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, sala);
  const bia = await abrirPessoa(browser, servidor.url, 'Bia', link.slice(servidor.url.length));
  await bia.getByRole('button', { name: /^Entrar/ }).click();
  // A visible message box means that Bia is inside, so callers can send at once and expect her to
  // receive it.
  await expect(bia.getByLabel('Mensagem', { exact: true })).toBeVisible();
  return [ana, bia];
}

/**
 * Returns once the item is clicked; whatever it opens is for the caller to wait for.
 */
async function escolherNoMais(page: Page, item: string): Promise<void> {
  await page.getByRole('button', { name: /^Mais: enviar/ }).click();
  await page.getByRole('menuitem', { name: item }).click();
}

/** Cola ou solta arquivos como o navegador os entrega. */
async function entregar(page: Page, gesto: 'paste' | 'drop', alvo: string, dados: { bytes: Buffer; texto?: string }) {
  await page.locator(alvo).evaluate(
    (elemento, { como, base64, texto }) => {
      const transferencia = new DataTransfer();
      // atob gives one character per byte, and charCodeAt turns each back into its number, 'A'
      // into 65. The File is then built inside the page, where DataTransfer exists.
      const bytes = Uint8Array.from(atob(base64), (letra) => letra.charCodeAt(0));
      transferencia.items.add(new File([bytes], 'image.png', { type: 'image/png' }));
      // Text beside the image imitates cells copied from a spreadsheet, which offer both forms at
      // once.
      if (texto) transferencia.setData('text/plain', texto);
      // The event bubbles so that a handler on a parent element also receives it, and it is
      // cancelable so that preventDefault has an effect.
      const evento =
        como === 'paste'
          ? new ClipboardEvent('paste', { clipboardData: transferencia, bubbles: true, cancelable: true })
          : new DragEvent('drop', { dataTransfer: transferencia, bubbles: true, cancelable: true });
      elemento.dispatchEvent(evento);
    },
    { como: gesto, base64: dados.bytes.toString('base64'), texto: dados.texto },
  );
}

test('um arquivo vai escolhido, colado ou solto, espera pela mensagem na sala dele e chega aos outros', async ({
  browser,
}) => {
  const [ana, bia] = await duasPessoas(browser, 'Fotos');
  // The wait for the chooser starts together with the click; started afterwards, it could miss the
  // event.
  const [escolhendo] = await Promise.all([ana.waitForEvent('filechooser'), escolherNoMais(ana, 'Enviar arquivo')]);
  await escolhendo.setFiles({ name: 'praia.png', mimeType: 'image/png', buffer: await foto(ana) });
  const pendente = ana.locator('.anexo-pendente');
  await expect(pendente).toContainText('fica 30 dias no servidor');

  // Em outra sala ele some da vista, e de volta está ali.
  await criarSala(ana, 'Outra');
  await expect(pendente).toHaveCount(0);
  await ana.getByRole('button', { name: 'Fotos', exact: true }).click();
  await expect(pendente).toContainText('praia.png');
  await escrever(ana, 'que dia!');
  await expect(pendente).toHaveCount(0);
  const imagem = bia.locator('.msg', { hasText: 'que dia!' }).locator('.anexo-imagem');
  // 800 is the default width of foto. naturalWidth is 0 until the picture has loaded, hence the
  // poll.
  await expect.poll(() => imagem.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(800);

  // Sem rede para buscar o visor, a página diz; depois ele vem, e a imagem se vê inteira.
  await bia.route('**/visor-*.js', (rota) => rota.abort());
  // The reload comes after the route is set, so a viewer already loaded by the page cannot hide
  // the failure.
  await bia.reload();
  await imagem.click();
  await expect(bia.getByRole('alert')).toHaveText('Não consegui falar com o servidor.');
  await bia.unroute('**/visor-*.js');
  await imagem.click();
  await expect(bia.locator('.visor')).toBeVisible();
  await bia.keyboard.press('Escape');
  await expect(bia.locator('.visor')).toHaveCount(0);

  // Uma captura colada ganha nome; células de uma planilha são texto.
  await entregar(ana, 'paste', '#entrada', { bytes: await foto(ana, '#06c'), texto: 'a\tb' });
  await expect(pendente).toHaveCount(0);
  await entregar(ana, 'paste', '#entrada', { bytes: await foto(ana, '#06c') });
  await expect(pendente).toContainText(/print .*pronto/);
  await ana.getByRole('button', { name: 'Remover' }).click();
  await entregar(ana, 'drop', '#chat', { bytes: await foto(ana, '#0c6') });
  // Enter is pressed only when the upload says it is ready.
  await expect(pendente).toContainText('pronto');
  await ana.getByLabel('Mensagem', { exact: true }).press('Enter');
  // Two pictures: praia.png and the dropped one. The paste with text attached nothing, and the
  // other pasted picture was removed before sending.
  await expect(bia.locator('.anexo-imagem')).toHaveCount(2);

  // Outro tipo de arquivo se baixa com o nome que tinha.
  const [outro] = await Promise.all([ana.waitForEvent('filechooser'), escolherNoMais(ana, 'Enviar arquivo')]);
  await outro.setFiles({ name: 'férias 2026.pdf', mimeType: 'application/pdf', buffer: Buffer.alloc(600_000, 'x') });
  await expect(pendente).toContainText('pronto');
  await ana.getByLabel('Mensagem', { exact: true }).press('Enter');
  // The name has an accent and a space, so this also shows that both survive the trip through the
  // server.
  const [baixado] = await Promise.all([bia.waitForEvent('download'), bia.getByText('férias 2026.pdf').click()]);
  expect(baixado.suggestedFilename()).toBe('férias 2026.pdf');
});

test('a foto que o aparelho guardou de uma conta não se abre com a seguinte', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await ana.request.post(`${servidor.url}/api/perfil/avatar`, {
    headers: { 'X-Quorbel': '1', 'Content-Type': 'image/png' },
    data: await foto(ana),
  });
  const { usuario } = await pedirComo<{ usuario: { id: string; avatar: string } }>(ana, 'GET', '/auth/eu');
  const endereco = `${servidor.url}/api/avatares/${usuario.id}?v=${encodeURIComponent(usuario.avatar)}`;
  /** Numa aba nova: a que já mostrou a imagem ainda a tem na memória. */
  const largura = async () => {
    // Both calls to largura use the same image address, before and after signing out, so only the
    // session differs. The tab opens a page of the same site first, so that the request for the
    // image comes from that site.
    const aba = await ana.context().newPage();
    await aba.goto(`${servidor.url}/termos`);
    return aba.evaluate(async (src) => {
      const imagem = Object.assign(new Image(), { src });
      // decode rejects when the picture cannot be loaded. The rejection is swallowed because the
      // result is read from naturalWidth, which is then 0.
      await imagem.decode().catch(() => {});
      return imagem.naturalWidth;
    }, endereco);
  };
  expect(await largura()).toBe(800);
  await pedirComo(ana, 'POST', '/auth/sair');
  expect(await largura()).toBe(0);
  // Fechada a caminho do login, a página às vezes prende o Chromium.
  await expect(ana.getByLabel('Senha')).toBeVisible();
});

test('enquete, figurinha, emoji, tópico e encaminhar', async ({ browser }) => {
  const [ana, bia] = await duasPessoas(browser, 'Turma');

  await escolherNoMais(ana, 'Criar enquete');
  await ana.getByLabel('Pergunta').fill('Pizza ou esfiha?');
  const respostas = ana.getByRole('group', { name: 'Respostas' }).getByRole('textbox');
  await respostas.nth(0).fill('Pizza');
  await respostas.nth(1).fill('Esfiha');
  await ana.getByRole('button', { name: 'Publicar' }).click();
  // Quem clica duas vezes em tudo também vota.
  await bia.getByTitle('Votar em "Esfiha"').dblclick();
  // One vote in total gives 100%. The double click must count once, and its second click must not
  // take the vote back.
  await expect(ana.locator('.enquete-opcao', { hasText: 'Esfiha' })).toContainText('1 · 100%');
  await expect(ana.locator('.enquete-rodape')).toHaveText('1 voto · Termina em 24 h');

  await escolherNoMais(ana, 'Figurinhas e GIFs');
  const [escolhendo] = await Promise.all([
    ana.waitForEvent('filechooser'),
    ana.getByRole('button', { name: '+ Adicionar' }).click(),
  ]);
  await escolhendo.setFiles({ name: 'joinha.png', mimeType: 'image/png', buffer: await foto(ana, '#999', 96, 96) });
  // The sticker is found by the file name without its extension, so 'joinha.png' becomes 'joinha'.
  await ana.getByTitle('joinha', { exact: true }).click();
  await expect(bia.getByAltText('joinha')).toBeVisible();

  const caixa = bia.getByLabel('Mensagem', { exact: true });
  await caixa.fill('boa!');
  await bia.getByRole('button', { name: 'Emojis' }).click();
  await bia.getByLabel('Pesquisar emoji').fill('coração vermelho');
  await bia.locator('.emoji-grade .emoji-item').first().click();
  await expect(caixa).toHaveValue('boa!❤️');
  await caixa.press('Enter');
  // Sending with Enter leaves the emoji panel open; it takes a click elsewhere, here on the
  // message, to close it.
  await expect(bia.locator('.emoji-painel')).toHaveCount(1);
  await bia.locator('.msg', { hasText: 'boa!' }).click();
  await expect(bia.locator('.emoji-painel')).toHaveCount(0);

  await escolherNoMais(bia, 'Criar tópico');
  await bia.getByLabel('Nome do tópico').fill('Prova de quinta');
  await bia.keyboard.press('Enter');
  await expect(bia.getByRole('heading', { name: 'Prova de quinta' })).toBeVisible();
  await escrever(bia, 'alguém tem o resumo?');
  const topico = ana.getByTitle('Tópico: Prova de quinta');
  // The topic as Ana sees it counts the one message Bia has just written there.
  await expect(topico).toContainText('1');
  await topico.click();

  await ana.locator('.msg', { hasText: 'resumo' }).click({ button: 'right' });
  await ana.getByRole('menuitem', { name: 'Encaminhar' }).click();
  await ana.getByLabel('Buscar canal, conversa ou amigo').fill('geral');
  await ana.getByRole('dialog').getByText('geral').click();
  // Several buttons can be named 'Enviar'; the intersection with .btn leaves the one in the
  // dialog.
  await ana.getByRole('button', { name: 'Enviar', exact: true }).and(ana.locator('.btn')).click();
  await expect(ana.getByText('Mensagem encaminhada.')).toBeVisible();
  await bia.getByRole('button', { name: /^geral/ }).click();
  await expect(bia.locator('.msg', { hasText: 'resumo' })).toContainText('Encaminhada');
});

test('sem rede, ainda abre o que nunca se abriu', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await criarSala(ana, 'Longe');
  // Looks in the browser's resource list for a file with 'criar-' in its name. The network is cut
  // only after that file has arrived, so opening the poll form for the first time has to work from
  // what was fetched in advance.
  const veio = () => ana.evaluate("performance.getEntriesByType('resource').some(({ name }) => /criar-/.test(name))");
  await expect.poll(veio, { timeout: 30_000 }).toBe(true);
  await ana.context().setOffline(true);
  await escolherNoMais(ana, 'Criar enquete');
  await expect(ana.getByLabel('Pergunta')).toBeFocused();
});

test('o que se digita para uma tela que ainda vem não cai na conversa', async ({ browser }) => {
  const [ana] = await duasPessoas(browser, 'Lenta');
  await escrever(ana, 'a ana chega às nove');
  // Holds the scripts of these screens, and the list of forwarding destinations, for one second
  // each, which leaves time to type before the screen exists.
  await ana.route(/\/shared\/client\/(busca|painel|encaminhar)-|\/encaminhar\/destinos/, async (rota) => {
    await new Promise((passar) => setTimeout(passar, 1000));
    await rota.continue();
  });
  // Numa máquina ocupada, a página já teria trazido essas telas de antemão.
  await ana.addInitScript('window.requestIdleCallback = () => 0');
  // The reload applies the init script and forgets the screens already loaded, so each one has to
  // come through the slow route.
  await ana.reload();
  const caixa = ana.getByLabel('Mensagem', { exact: true });
  await caixa.fill('pela metade');

  await ana.keyboard.press('Control+f');
  // Typed while the search is still loading. The letters must reach its field, and Enter must
  // search instead of sending the half-written message.
  await ana.keyboard.type('ana');
  await ana.keyboard.press('Enter');
  await expect(ana.getByLabel('Palavras que estavam na mensagem…')).toHaveValue('ana');
  await expect(ana.getByText('1 resultado', { exact: true })).toBeVisible();
  await ana.keyboard.press('Escape');
  await expect(caixa).toBeFocused();

  // Um clique nos botões de uma mensagem deixa o foco onde se escrevia.
  await ana.locator('.msg').hover();
  await ana.getByTitle('Adicionar reação').click();
  await ana.keyboard.type('risada');
  await ana.keyboard.press('Enter');
  await expect(ana.getByLabel('Pesquisar emoji')).toHaveValue('risada');
  await ana.keyboard.press('Escape');

  await caixa.focus();
  await ana.keyboard.press('Control+f');
  // Escape arrives before the search has appeared, so it has to call off the opening and return
  // the focus to the message box.
  await ana.keyboard.press('Escape');
  await expect(caixa).toBeFocused();
  await ana.locator('.msg').click({ button: 'right' });
  await ana.getByRole('menuitem', { name: 'Encaminhar' }).click();
  await ana.keyboard.type('len');
  // 1200 ms outlasts the one-second delay, so 'len' is typed before the screen and 'ta' after it.
  // Together they must read 'lenta', with nothing lost or out of order at the handover.
  await ana.waitForTimeout(1200);
  await ana.keyboard.type('ta');
  await expect(ana.getByLabel('Buscar canal, conversa ou amigo')).toHaveValue('lenta');
  await ana.keyboard.press('Escape');
  await expect(caixa).toHaveValue('pela metade');
  // Still only the first message: none of the Enter presses above sent the draft.
  await expect(ana.locator('.msg')).toHaveCount(1);
});

test('procurar acha com acentos ou sem, e leva até a mensagem; as fixadas também', async ({ browser }) => {
  const [ana] = await duasPessoas(browser, 'Busca');
  await escrever(ana, 'A viagem para São Paulo é na sexta');
  // Sixty messages push the first one far up, so finding it later really requires moving through
  // the conversation.
  for (let n = 0; n < 60; n++) await escrever(ana, `linha ${n}`);
  await expect(ana.getByText('linha 59')).toBeVisible();
  const alvo = ana.locator('.msg', { hasText: 'São Paulo' });

  await ana.keyboard.press('Control+f');
  // Pressing the shortcut again must not stack a second dialog on the first.
  await ana.keyboard.press('Control+f');
  await expect(ana.getByRole('dialog')).toHaveCount(1);
  // The words are in another order and without the accent. The marks below follow the order of the
  // message, 'viagem' before 'Paulo', not that of the query.
  await ana.getByLabel('Palavras que estavam na mensagem…').fill('paulo viagem');
  await expect(ana.getByText('1 resultado', { exact: true })).toBeVisible();
  await expect(ana.locator('mark')).toHaveText(['viagem', 'Paulo']);
  await ana.locator('.achado').press('Enter');
  await expect(alvo).toBeInViewport();

  await alvo.click({ button: 'right' });
  await ana.getByRole('menuitem', { name: 'Fixar mensagem' }).click();
  await ana.getByRole('button', { name: 'Mensagens fixadas' }).click();
  await ana.getByRole('button', { name: 'Desafixar' }).and(ana.locator('.btn')).click();
  await expect(ana.getByText(/^Nenhuma mensagem fixada ainda/)).toBeVisible();
});

test('as salas mudam de lugar arrastadas, e ficam nele', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  for (const nome of ['Um', 'Dois', 'Três']) await criarSala(ana, nome);
  const bolhas = ana.locator('.trilha-salas .bolha');
  // Reads the labels in document order, so the array is the order of the rooms from top to bottom.
  const ordem = () => bolhas.evaluateAll((todas) => todas.map(({ ariaLabel }) => ariaLabel));
  expect(await ordem()).toEqual(['Um', 'Dois', 'Três']);

  // The boxes are measured once and used as fixed positions on screen, whichever room happens to
  // be there. boundingBox gives null for something not visible, hence the check.
  const [de, ate] = [await bolhas.nth(0).boundingBox(), await bolhas.nth(2).boundingBox()];
  if (!de || !ate) throw new Error('sem bolhas');
  const x = de.x + de.width / 2;
  await ana.mouse.move(x, de.y + 10);
  await ana.mouse.down();
  // Moving in eight steps sends intermediate mouse events, as a hand would. The first room lands
  // on the third place, turning Um, Dois, Três into Dois, Três, Um.
  await ana.mouse.move(x, ate.y + 10, { steps: 8 });
  await ana.mouse.up();
  await expect.poll(ordem).toEqual(['Dois', 'Três', 'Um']);
  // O Esc desfaz um arrasto, e só isso. Soltar não abre a sala arrastada.
  await ana.mouse.move(x, de.y + 10);
  await ana.mouse.down();
  await ana.mouse.move(x, ate.y + 10, { steps: 8 });
  // Escape comes while the button is still down. The first place now holds Dois, so that is the
  // room being dragged, and it must return there.
  await ana.keyboard.press('Escape');
  await ana.mouse.up();
  expect(await ordem()).toEqual(['Dois', 'Três', 'Um']);
  // Três was created last and is still the open room, so neither drag opened the room it moved.
  // The plain click below does open one.
  await expect(ana.locator('#titulo-sala')).toHaveText('Três');
  await bolhas.nth(0).click();
  await expect(ana.locator('#titulo-sala')).toHaveText('Dois');
  await ana.reload();
  // Polled because the rooms take a moment to appear after the reload; the order must be the one
  // left by the completed drag.
  await expect.poll(ordem).toEqual(['Dois', 'Três', 'Um']);
});
