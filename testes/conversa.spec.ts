/*
 * Exercises the conversation of a room with two people in it, one acting while the other watches
 * or interferes: menus, search, copying, keyboard, touch and slow answers. Each test starts from a
 * fresh pair of pages in a new room on a server shared by them all. Messages are written through
 * the page, while set-up that is not under test, such as accepting an invite or creating a
 * channel, goes straight to the API. Many checks depend on order: the other person's action must
 * have arrived before the next key or click.
 */
import { type Browser, expect, type Locator, type Page } from '@playwright/test';
import { abrirLinhaLenta } from './linha.ts';
import { abrirPessoa, criarSala, escrever, pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500' });
});
test.afterAll(() => servidor.parar());

/** Ana numa sala dela, e Bia na mesma conversa. */
async function duasPessoas(browser: Browser): Promise<{ ana: Page; bia: Page; salaId: string }> {
  // Ana creates the room and so it is her address, with the room in the `sala` parameter, that Bia
  // opens after accepting the invite.
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  // Com a rolagem suave, numa máquina cheia, o que se procura ainda estaria a caminho.
  await ana.emulateMedia({ reducedMotion: 'reduce' });
  const convite = await criarSala(ana, 'Estudos');
  const salaId = new URL(ana.url()).searchParams.get('sala') ?? '';
  const bia = await abrirPessoa(browser, servidor.url, 'Bia');
  // The invite code is the last part of the address. Accepting has to come before Bia opens the
  // room, as it is what makes her a member.
  await pedirComo(bia, 'POST', `/convites/${convite.split('/').at(-1)}/aceitar`);
  await bia.goto(ana.url());
  // An enabled message box is the sign that Bia's page is ready for use.
  await expect(bia.getByLabel('Mensagem', { exact: true })).toBeEnabled();
  return { ana, bia, salaId };
}

/**
 * Matches any part of the text. 'mensagem 1' would also find 10 to 19, which is why the tests that
 * need the first message end each one with a full stop.
 */
const mensagem = (de: Page, texto: string) => de.locator('.msg', { hasText: texto });

test('o menu de uma mensagem espera enquanto outra pessoa escreve, e o Esc fecha só ele', async ({ browser }) => {
  const { ana, bia } = await duasPessoas(browser);
  for (let n = 1; n <= 25; n++) await escrever(ana, `mensagem ${n}`);
  // Apontar para uma mensagem enquanto outras chegam rolaria a conversa.
  await expect(mensagem(ana, 'mensagem 25')).toBeInViewport({ ratio: 1 });
  const menu = ana.getByRole('menu');
  await mensagem(ana, 'mensagem 24').click({ button: 'right' });
  // The new message moves the conversation while the menu is open, and the menu must survive it.
  await escrever(bia, 'cheguei');
  await expect(mensagem(ana, 'cheguei')).toBeInViewport();
  await expect(menu).toBeVisible();
  await ana.keyboard.press('Escape');
  await expect(menu).toHaveCount(0);
  // The conversation is still in place, so Esc closed the menu and nothing behind it.
  await expect(ana.getByRole('heading', { name: 'geral' })).toBeVisible();

  // Há um menu por vez, e o cartão de uma sala não aparece com ele.
  await mensagem(ana, 'mensagem 24').click({ button: 'right' });
  const sala = ana.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: 'Estudos' });
  await sala.hover();
  // Gives a card that appears after a delay the time to do so; checking at once would pass even if
  // it were about to open.
  await ana.waitForTimeout(400);
  await expect(ana.getByRole('tooltip')).toHaveCount(0);
  await sala.click({ button: 'right' });
  // The menu of the room takes the place of the message's menu, so the count stays at one.
  await expect(menu).toHaveCount(1);
  await ana.keyboard.press('Escape');
  await ana.getByLabel('Mensagem', { exact: true }).focus();
  // Pointer and focus leave the room first, so that the next hover counts as a new one and the
  // card can appear.
  await ana.mouse.move(600, 400);
  await sala.hover();
  await expect(ana.getByRole('tooltip')).toBeVisible();
  await mensagem(ana, 'cheguei').focus();
  // The menu also opens from the keyboard, on the focused message, and the card that was showing
  // has to give way to it.
  await ana.keyboard.press('Shift+F10');
  await expect(menu).toBeVisible();
  await expect(ana.getByRole('tooltip')).toHaveCount(0);
});

test('quem procura uma mensagem apagada nisso fica sabendo, e continua onde estava', async ({ browser }) => {
  const { ana, bia } = await duasPessoas(browser);
  await escrever(bia, 'a senha é capivara');
  await escrever(ana, 'não diga isso aqui');
  await ana.keyboard.press('Control+f');
  await ana.getByPlaceholder('Palavras que estavam na mensagem…').fill('capivara');
  // The result must be on screen before the message is deleted, since the test is about clicking
  // one that has gone stale.
  await expect(ana.locator('.achado')).toHaveCount(1);
  await mensagem(bia, 'capivara').click({ button: 'right' });
  await bia.getByRole('menuitem', { name: 'Apagar mensagem' }).click();
  await bia.getByRole('button', { name: 'Apagar', exact: true }).click();
  // Waits for the deletion to reach Ana before she clicks the old result.
  await expect(mensagem(ana, 'capivara')).toHaveCount(0);
  await ana.locator('.achado').click();
  await expect(ana.getByRole('alert')).toHaveText('Essa mensagem não existe mais.');
  await expect(mensagem(ana, 'não diga isso aqui')).toBeVisible();
  // That button would mean the conversation had jumped back to an older stretch; its absence shows
  // that Ana is still at the end.
  await expect(ana.getByRole('button', { name: /mensagens mais recentes/ })).toHaveCount(0);
});

test('copiar um trecho da conversa leva quem disse, quando e o quê', async ({ browser }) => {
  const { ana, bia } = await duasPessoas(browser);
  // Without this permission, the page could not read the clipboard back below.
  await ana.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await escrever(ana, 'alguém tem a lista?');
  await escrever(ana, 'é pra quinta');
  await mensagem(bia, 'lista').hover();
  // The reaction and the quoted reply are there to be left out: neither may appear in the copied
  // text.
  await mensagem(bia, 'lista').getByTitle('Reagir com 👍').click();
  await mensagem(bia, 'lista').getByTitle('Responder').click();
  await escrever(bia, 'tenho');
  await expect(mensagem(ana, 'tenho')).toBeVisible();
  await expect(ana.locator('.reacao[aria-pressed]')).toBeVisible();

  // The selection runs from the author's name in the first message to the text of the last, so
  // headers and messages are both inside it.
  const [comeco, fim] = [ana.locator('.msg-cab b').first(), mensagem(ana, 'tenho').locator('.msg-texto')];
  const [de, ate] = [await comeco.boundingBox(), await fim.boundingBox()];
  await ana.mouse.move((de?.x ?? 0) + 1, (de?.y ?? 0) + 8);
  await ana.mouse.down();
  // Goes well to the right of the start of the text, to take in the whole word, with intermediate
  // moves as in a real drag.
  await ana.mouse.move((ate?.x ?? 0) + 200, (ate?.y ?? 0) + 12, { steps: 5 });
  await ana.mouse.up();
  await ana.keyboard.press('Control+c');
  const copiado = await ana.evaluate(() => navigator.clipboard.readText());
  // Times change from run to run and are replaced before comparing. Ana's two messages in a row
  // share one header, so her name appears once.
  expect(copiado.replace(/\d\d:\d\d/g, 'HH:MM').trim()).toBe(
    'Ana HH:MM\nalguém tem a lista?\né pra quinta\nBia HH:MM\ntenho',
  );
});

test('com muitas mensagens, o teclado passa pela conversa numa parada e chega a tudo o que há nela', async ({
  browser,
}) => {
  const { ana, bia } = await duasPessoas(browser);
  for (let n = 1; n <= 40; n++) await escrever(ana, `mensagem ${n}.`);
  await expect(mensagem(ana, 'mensagem 40.')).toBeInViewport({ ratio: 1 });
  // Follows the focus: each check looks at whatever element holds it at that moment.
  const foco = ana.locator(':focus');
  const apertar = async (...teclas: string[]) => {
    for (const tecla of teclas) await ana.keyboard.press(tecla);
  };

  await ana.getByRole('button', { name: 'Convidar' }).focus();
  // One Tab enters the conversation at the latest message and the next one leaves it for the
  // message box, so forty messages take up a single stop.
  await apertar('Tab');
  await expect(foco).toContainText('mensagem 40.');
  await apertar('Tab');
  await expect(foco).toHaveAttribute('aria-label', 'Mensagem');
  await apertar('Tab', 'Tab', 'Tab', 'Tab');
  await expect(foco).toHaveAttribute('aria-label', 'Membros');
  // Four steps undo the way back to the message box and the fifth enters the conversation again,
  // on message 40. Two arrows up then lead to 38.
  for (let n = 0; n < 5; n++) await apertar('Shift+Tab');
  await apertar('ArrowUp', 'ArrowUp');
  await expect(foco).toContainText('mensagem 38.');
  await apertar('PageUp');
  // How far a page goes depends on the height of the window, so any message from 10 to 19 will do.
  await expect(foco).toContainText(/mensagem 1\d\./);
  await apertar('Home');
  await expect(foco).toContainText('mensagem 1.');
  await expect(foco).toBeInViewport({ ratio: 1 });
  // End returns to the last message, and the right arrow goes from it into its actions.
  await apertar('End', 'ArrowRight');
  await expect(foco).toHaveAttribute('title', 'Reagir com 👍');

  // A barra é uma só: vai com o ponteiro, e volta quando a pessoa volta ao teclado.
  const barra = ana.getByRole('toolbar', { name: 'Ações da mensagem' });
  await mensagem(ana, 'mensagem 39.').hover();
  await expect(barra).toHaveCount(1);
  await expect(mensagem(ana, 'mensagem 39.').getByRole('toolbar')).toBeVisible();
  // The bar followed the pointer to message 39, but the focus did not move. The arrow that follows
  // has to bring the bar back to 40.
  await expect(foco).toContainText('mensagem 40.');
  await apertar('ArrowRight');
  await expect(foco).toHaveAttribute('title', 'Reagir com 👍');
  await expect(barra).toHaveCount(1);

  // Reagir muda a mensagem; a que alguém apaga some. O teclado não se perde em nenhuma das duas.
  await apertar('Enter');
  await expect(ana.locator('.reacao[aria-pressed]')).toHaveText('👍1');
  await expect(foco).toHaveAttribute('title', 'Reagir com 👍');
  await apertar('End', 'ArrowLeft');
  await escrever(bia, 'só de passagem');
  await expect(mensagem(ana, 'só de passagem')).toBeVisible();
  await apertar('End');
  await expect(foco).toContainText('só de passagem');
  await mensagem(bia, 'só de passagem').hover();
  // With Shift held, the message is deleted without the confirmation that the search test had to
  // go through.
  await mensagem(bia, 'só de passagem')
    .getByTitle(/^Apagar/)
    .click({ modifiers: ['Shift'] });
  // The focused message no longer exists, and the focus has to fall on the one before it instead
  // of being lost.
  await expect(foco).toContainText('mensagem 40.');
  await apertar('Shift+Tab');
  await expect(foco).toHaveAttribute('aria-label', 'Convidar');

  // Num diálogo, o Tab dá a volta nele.
  await apertar('Enter');
  const dialogo = ana.getByRole('dialog');
  await expect(dialogo).toBeVisible();
  for (let passos = 0; passos < 8; passos++) {
    await apertar('Tab');
    // `.app` holds the page behind the dialog, so finding it among the ancestors means that the
    // focus escaped. With no active element at all, the comparison gives true and the check fails
    // as well.
    const fora = await ana.evaluate(() => document.activeElement?.closest('.app') !== null);
    expect(fora, `no Tab ${passos + 1}`).toBe(false);
  }
  await apertar('Escape');
  // Closing the dialog gives the focus back to the button that opened it.
  await expect(foco).toHaveAttribute('aria-label', 'Convidar');
});

test('um canal vazio só convida a escrever quem pode', async ({ browser }) => {
  const { ana, bia, salaId } = await duasPessoas(browser);
  const { canal } = await pedirComo<{ canal: { id: string } }>(ana, 'POST', `/salas/${salaId}/canais`, {
    nome: 'avisos',
    tipo: 'texto',
  });
  await bia.getByRole('button', { name: 'avisos' }).click();
  const vazio = bia.locator('.chat-vazio');
  await expect(vazio).toContainText('Manda a primeira mensagem');
  // Bia already has the empty channel open, so the invitation to write has to change on her screen
  // without a reload.
  await pedirComo(ana, 'PATCH', `/canais/${canal.id}`, { permissoes: { escritaRestrita: true } });
  await expect(vazio).toContainText('Só alguns cargos escrevem em #avisos');
  await expect(vazio).not.toContainText('Manda');
});

test('num telefone, um toque abre as ações de uma mensagem e a escolha as fecha', async ({ browser }) => {
  const { ana } = await duasPessoas(browser);
  for (let n = 1; n <= 20; n++) await escrever(ana, `mensagem ${n}.`);
  // The phone uses Ana's stored session, so it is the same person on a second device. `hasTouch`
  // is what allows `tap` to be used.
  const telefone = await browser.newContext({
    storageState: await ana.context().storageState(),
    viewport: { width: 390, height: 700 },
    hasTouch: true,
    isMobile: true,
  });
  const page = await telefone.newPage();
  await page.goto(ana.url());
  const barra = page.getByRole('toolbar', { name: 'Ações da mensagem' });
  // The bar stays in the page even when it is not shown, so its opacity is checked and not its
  // presence.
  const naoAparece = () => expect(barra).toHaveCSS('opacity', '0');

  await mensagem(page, 'mensagem 19.').tap();
  await expect(barra).toHaveCSS('opacity', '1');
  await barra.getByTitle('Responder').tap();
  await naoAparece();
  await expect(page.getByLabel('Mensagem', { exact: true })).toBeFocused();
  await mensagem(page, 'mensagem 18.').tap();
  await barra.getByTitle('Reagir com 👍').tap();
  await expect(page.locator('.reacao[aria-pressed]')).toBeVisible();
  await naoAparece();

  // Na primeira de todas, a barra fica inteira abaixo da cabeça e acima do texto.
  await page.locator('#chat').evaluate((chat) => chat.scrollTo(0, 0));
  // The page opens at the latest messages, hence the scroll to the top just before this.
  const primeira = mensagem(page, 'mensagem 1.');
  await primeira.tap();
  const [cabeca, acoes, texto] = await Promise.all(
    [page.locator('.conversa > .cabecalho'), barra, primeira.locator('.msg-texto')].map((parte) => parte.boundingBox()),
  );
  // The top of the bar may not be above the bottom edge of the header. With a header at 0 and 48
  // high, for example, the bar starts at 48 or lower, and the next check makes it end before the
  // text begins.
  expect(acoes?.y).toBeGreaterThanOrEqual((cabeca?.y ?? 0) + (cabeca?.height ?? 0));
  expect((acoes?.y ?? 0) + (acoes?.height ?? 0)).toBeLessThanOrEqual(texto?.y ?? 0);
  // The test created this context itself, so it also closes it.
  await telefone.close();
});

test('numa linha lenta, quem aperta de novo não tira o voto nem a reação, e quem muda de ideia é ouvido', async ({
  browser,
}) => {
  const { ana, bia } = await duasPessoas(browser);
  await ana.getByRole('button', { name: /^Mais: enviar/ }).click();
  await ana.getByRole('menuitem', { name: 'Criar enquete' }).click();
  await ana.getByLabel('Pergunta').fill('Que dia?');
  // The position of each answer picks the field: 'Sexta' goes into the first and 'Sábado' into the
  // second.
  for (const [n, dia] of ['Sexta', 'Sábado'].entries()) {
    await ana.getByRole('group', { name: 'Respostas' }).getByRole('textbox').nth(n).fill(dia);
  }
  await ana.getByRole('button', { name: 'Publicar' }).click();
  await expect(ana.locator('.enquete')).toBeVisible();

  const linha = await abrirLinhaLenta(bia);
  // The line is held before the first click and released after the last, so the page has to deal
  // with the whole series before any answer arrives.
  async function apertar(...botoes: Locator[]): Promise<void> {
    const soltar = linha.segurar();
    for (const botao of botoes) await botao.click();
    soltar();
  }
  const resposta = (dia: string) => bia.locator('.enquete-opcao', { hasText: dia });
  // Looks for the chosen option with a locator that must find a single element, so two options
  // marked at once would fail too.
  const votou = (dia: string) => expect(bia.locator('.enquete-opcao.minha .enquete-texto')).toHaveText(dia);
  const reagir = mensagem(bia, 'Que dia?').getByTitle('Reagir com 👍');
  await mensagem(bia, 'Que dia?').hover();
  // The second press on each one is impatience and not a change of mind: vote and reaction both
  // have to remain.
  await apertar(resposta('Sexta'), resposta('Sexta'), reagir, reagir);
  await votou('Sexta');
  await expect(bia.getByTitle('você reagiu com 👍')).toBeVisible();
  // Starting from 'Sexta', the person wavers and ends on 'Sábado'; the last choice is the one that
  // counts.
  await apertar(resposta('Sábado'), resposta('Sexta'), resposta('Sábado'));
  await votou('Sábado');
  // The vote is already on 'Sábado' and returns to it. The second press is a choice made after
  // 'Sexta', and must not be taken as removing the vote.
  await apertar(resposta('Sexta'), resposta('Sábado'));
  await votou('Sábado');

  // Depois da resposta, apertar de novo tira.
  await resposta('Sábado').click();
  await expect(bia.locator('.enquete-opcao.minha')).toHaveCount(0);
  await bia.getByTitle('você reagiu com 👍').click();
  await expect(bia.locator('.reacao.minha')).toHaveCount(0);
});
