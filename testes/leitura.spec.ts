/*
 * Follows the unread count in the title of Bia's page while Ana writes to her through a running
 * server. Each test starts from amigas, which leaves Bia connected and Ana the owner of a room
 * they share. From there Ana writes, Bia moves between places, and the title tells the result: a
 * bare name means nothing is left to read, a number in front is what remains. Two helpers set up
 * moments that are hard to catch: olhar pretends the window lost or regained focus, and
 * abrirDevagar holds the server's answers back while something else happens.
 */
import { type Browser, expect, type Page } from '@playwright/test';
import { abrirPessoa, criarSala, escrever, pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500' });
});
test.afterAll(() => servidor.parar());

const naTrilha = (page: Page, name: string | RegExp) =>
  page.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name });
const noCanal = (page: Page, name: RegExp) =>
  page.getByRole('navigation', { name: 'Canais' }).getByRole('button', { name });
const idDe = async (page: Page) => (await pedirComo<{ usuario: { id: string } }>(page, 'GET', '/auth/eu')).usuario.id;

/** Ana e Bia, amigas, numa sala da Ana. Bia está no Início, e a janela dela fica ao fundo quando o teste manda. */
async function amigas(browser: Browser) {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const convite = await criarSala(ana, 'Estudos');
  // The id is read from Ana's address, so this relies on criarSala leaving her inside the new
  // room.
  const salaId = new URL(ana.url()).searchParams.get('sala') ?? '';
  const bia = await abrirPessoa(browser, servidor.url, 'Bia', '/termos');
  await bia.emulateMedia({ reducedMotion: 'reduce' });
  await pedirComo(bia, 'POST', `/convites/${convite.split('/').at(-1)}/aceitar`);
  const [idDaAna, idDaBia] = [await idDe(ana), await idDe(bia)];
  // The order matters: the request has to exist before Bia accepts it, and she accepts by the id
  // of the one who asked.
  await pedirComo(ana, 'POST', '/amigos/pedidos', { usuarioId: idDaBia });
  await pedirComo(bia, 'POST', `/amigos/${idDaAna}/aceitar`);
  const { dm } = await pedirComo<{ dm: { salaId: string } }>(ana, 'POST', '/dms', { usuarioId: idDaBia });
  // An init script runs only on later loads, before the page's own code, so it has to be added
  // ahead of the goto below. A reload runs it again and puts naFrente back to true.
  await bia.addInitScript(`
    window.naFrente = true;
    document.hasFocus = () => naFrente;
    window.Notification = class { static permission = 'granted'; constructor() { window.aviso = this; } close() {} };`);
  await bia.goto(`${servidor.url}/app`);
  // The tests count messages as they arrive, so Bia has to be connected before Ana writes any.
  await expect(bia.getByText('online', { exact: true })).toBeVisible();
  return { ana, bia, salaId, dmId: dm.salaId };
}

async function olhar(page: Page, naFrente: boolean): Promise<void> {
  // Changing what hasFocus answers tells nobody, so the matching event goes along for code that
  // listens instead of asking. It works only on a page that ran the init script of amigas, because
  // there hasFocus reads naFrente.
  await page.evaluate(`naFrente = ${naFrente}; dispatchEvent(new Event('${naFrente ? 'focus' : 'blur'}'))`);
}

test('o que há por ler fica até a pessoa chegar ao fim da conversa', async ({ browser }) => {
  const { ana, bia, salaId, dmId } = await amigas(browser);
  // The same steps run for the room and then for the direct conversation; the address takes Ana
  // there, and the name is the button Bia presses.
  for (const [endereco, nome] of [
    [`sala=${salaId}`, /Estudos/],
    [`dm=${dmId}`, /Ana/],
  ] as const) {
    await ana.goto(`${servidor.url}/app?${endereco}`);
    await escrever(ana, 'a primeira');
    await naTrilha(bia, nome).click();
    await expect(bia.getByText('a primeira')).toBeVisible();
    await expect(bia).toHaveTitle('Quorbel');
    // Bia leaves before the run starts, so all forty messages reach her while she is elsewhere.
    await naTrilha(bia, 'Início').click();
    for (let n = 1; n <= 40; n++) await escrever(ana, `mensagem ${n}.`);
    await expect(bia).toHaveTitle('(40) Quorbel');

    // Uma olhada não lê nada, e o que chega mais abaixo também conta.
    await naTrilha(bia, nome).click();
    await expect(bia.getByText('Novas mensagens')).toBeInViewport();
    await escrever(ana, 'mais uma');
    // The view stopped at the first unread message, so the forty still count, and the one that
    // came in below makes 41.
    await expect(bia).toHaveTitle('(41) Quorbel');
    await naTrilha(bia, 'Início').click();
    // The title is already the expected one, so the check would pass at once; the pause gives a
    // late change time to show.
    await bia.waitForTimeout(300);
    await expect(bia).toHaveTitle('(41) Quorbel');

    await naTrilha(bia, nome).click();
    // Only reaching the end clears the count, and this button goes there in one step.
    await bia.getByRole('button', { name: /^↓/ }).click();
    await expect(bia).toHaveTitle('Quorbel');
    await escrever(ana, 'e esta se lê ao chegar');
    await expect(bia.getByText('e esta se lê')).toBeInViewport();
    await expect(bia).toHaveTitle('Quorbel');

    // Com a janela ao fundo, ou atrás de um diálogo, ninguém a viu.
    await olhar(bia, false);
    await escrever(ana, 'de costas');
    await expect(bia).toHaveTitle('(1) Quorbel');
    await olhar(bia, true);
    await expect(bia).toHaveTitle('Quorbel');
    await bia.keyboard.press('Control+f');
    await expect(bia.getByRole('dialog')).toBeVisible();
    await escrever(ana, 'por trás');
    await expect(bia).toHaveTitle('(1) Quorbel');
    // Closing the dialog uncovers the end of the conversation, and that alone reads the message;
    // Bia does not have to scroll or click.
    await bia.keyboard.press('Escape');
    await expect(bia).toHaveTitle('Quorbel');
    await naTrilha(bia, 'Início').click();
  }
});

/** Abre uma sala numa linha lenta: o servidor só é ouvido depois de `durante`, e as páginas antigas vêm por último. */
async function abrirDevagar(page: Page, sala: RegExp, durante: () => Promise<unknown>): Promise<void> {
  // Each held request is kept as a function that lets it go on. Until that function is called, the
  // page just sees a request with no answer.
  const parados: (() => Promise<void>)[] = [];
  let lenta = true;
  await page.route('**/api/salas/**', (rota) => {
    const continuar = () => rota.continue();
    return lenta ? void parados.push(continuar) : continuar();
  });
  await naTrilha(page, sala).click();
  await durante();
  // This is switched off before the release, so that requests the page makes in reaction to an
  // answer go straight through.
  lenta = false;
  // The last request made is let go first: three held as 1, 2, 3 are released as 3, 2, 1. The
  // pause leaves the page time to draw one answer before the next comes.
  for (const soltar of parados.reverse()) {
    await soltar();
    await page.waitForTimeout(300);
  }
  await page.unroute('**/api/salas/**');
}

test('quem já rolou quando a resposta chega fica onde está, e não perde nada', async ({ browser }) => {
  const { ana, bia, salaId } = await amigas(browser);
  const [novas, descer] = [bia.getByText('Novas mensagens'), bia.getByRole('button', { name: /^↓/ })];
  const rolar = async (y: number) => {
    await bia.locator('#chat').hover();
    await bia.mouse.wheel(0, y);
    // A wheel event returns before the page has scrolled. The button appears once Bia is away from
    // the end, so waiting for it keeps the next step from running too early.
    await expect(descer).toBeVisible();
  };
  await ana.goto(`${servidor.url}/app?sala=${salaId}`);
  // Bia reads one message to the end first, so that what follows is counted from a known point.
  await escrever(ana, 'a primeira');
  await naTrilha(bia, /Estudos/).click();
  await expect(bia).toHaveTitle('Quorbel');
  await naTrilha(bia, 'Início').click();
  /** Uma olhada guarda a conversa com o que ainda não se leu. */
  const olharDepoisDe = async (quantas: number) => {
    for (let n = 1; n <= quantas; n++) await escrever(ana, `mensagem ${n}.`);
    await naTrilha(bia, /Estudos/).click();
    await expect(novas).toBeInViewport();
    await naTrilha(bia, 'Início').click();
  };

  // O que se guardou não chega até a primeira por ler, e a conversa ainda se monta quando a resposta vem.
  await olharDepoisDe(60);
  // This one was not there when Bia took her glance, so what her page kept from it cannot include
  // the newest message.
  await escrever(ana, 'a mais nova');
  await abrirDevagar(bia, /Estudos/, () => rolar(-100));
  await descer.click();
  await expect(bia.getByText('a mais nova')).toBeInViewport();
  await expect(bia).toHaveTitle('Quorbel');
  await naTrilha(bia, 'Início').click();

  // Quem já desceu até o fim não volta à barra de novas.
  await olharDepoisDe(40);
  await abrirDevagar(bia, /Estudos/, () => descer.click());
  // The earlier run of sixty also had a message 40, so the text appears twice in the room and the
  // last one is meant.
  await expect(bia.getByText('mensagem 40.').last()).toBeInViewport();
  await expect(bia).toHaveTitle('Quorbel');
  await naTrilha(bia, 'Início').click();

  // O que chega enquanto a sala abre vem depois de outras que ela ainda não viu, também numa página que acaba de abrir.
  for (const recarregar of [false, true]) {
    for (let n = 1; n <= 40; n++) await escrever(ana, `mensagem ${n}.`);
    if (recarregar) await bia.reload();
    await abrirDevagar(bia, /Estudos/, async () => {
      await escrever(ana, 'acabou de chegar');
      await expect(bia.getByText('acabou de chegar')).toBeVisible();
    });
    await expect(novas).toBeInViewport();
    // Forty came before the room was opened and one during it. Having the newest on screen must
    // not mark the forty before it as read.
    await expect(bia).toHaveTitle('(41) Quorbel');
    await descer.click();
    await expect(bia).toHaveTitle('Quorbel');
    await naTrilha(bia, 'Início').click();
  }

  // Nem prova, a quem subiu, que entre ela e as que já estavam na tela não falta nenhuma.
  for (let n = 1; n <= 60; n++) await escrever(ana, `mensagem ${n}.`);
  await abrirDevagar(bia, /Estudos/, async () => {
    await rolar(-600);
    await escrever(ana, 'acabou de chegar');
    await expect(descer).toHaveText('↓ 1 nova mensagem');
  });
  // While the answers were held, the button could count only the message that had just come. Once
  // they are in, it drops that number, and the first press stops at the bar of new messages; it
  // takes a second one to reach the end.
  await expect(descer).toHaveText('↓ Ir para as mensagens mais recentes');
  await descer.click();
  await expect(novas).toBeInViewport();
  await descer.click();
  await expect(bia).toHaveTitle('Quorbel');
  await naTrilha(bia, 'Início').click();

  // Quem subiu só lê o que chega quando desce até ele.
  await abrirDevagar(bia, /Estudos/, () => rolar(-600));
  await escrever(ana, 'e agora?');
  await expect(bia).toHaveTitle('(1) Quorbel');
  await descer.click();
  await expect(bia).toHaveTitle('Quorbel');
  await naTrilha(bia, 'Início').click();

  // Nisso o canal se fechou para ela, e o que toma o lugar dele não mostra o que se dizia ali.
  const { canais } = await pedirComo<{ canais: { id: string }[] }>(ana, 'GET', `/salas/${salaId}`);
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'provas', tipo: 'texto' });
  await noCanal(ana, /^provas/).click();
  await escrever(ana, 'a prova é na sexta');
  await pedirComo(ana, 'PATCH', `/canais/${canais[0]?.id}`, { permissoes: { acessoRestrito: true } });
  await abrirDevagar(bia, /Estudos/, () => rolar(-600));
  // A list given to toHaveText has to match all the elements found, so a single message left over
  // from the closed channel would fail here.
  await expect(bia.locator('.msg-texto')).toHaveText(['a prova é na sexta']);
});

test('ir até uma mensagem achada não lê nada, e uma apagada não deixa marca', async ({ browser }) => {
  const { ana, bia, salaId } = await amigas(browser);
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'provas', tipo: 'texto' });
  await escrever(ana, 'ninguém leu o geral');
  await noCanal(ana, /^provas/).click();
  await escrever(ana, 'a prova é na sexta');
  await escrever(ana, 'levem lápis');
  // One message waits in the first channel and two in the new one, which makes three.
  await expect(bia).toHaveTitle('(3) Quorbel');

  async function procurar(porLer: number): Promise<void> {
    await bia.keyboard.press('Control+f');
    await bia.getByLabel('Palavras que estavam na mensagem…').fill('sexta');
    await bia.locator('.achado').click();
    // The word searched for is in the message just before this one, so seeing this text means the
    // end of the channel is on screen, and still the count must not move.
    await expect(bia.getByText('levem lápis')).toBeInViewport();
    await bia.waitForTimeout(500);
    await expect(bia).toHaveTitle(porLer > 0 ? `(${porLer}) Quorbel` : 'Quorbel');
  }
  await procurar(3);
  // Dali em diante é uma conversa como as outras.
  await bia.getByText('levem lápis').click();
  // A click inside the conversation makes it count as read: the two messages here go, and the one
  // in the other channel stays.
  await expect(bia).toHaveTitle('(1) Quorbel');
  await procurar(1);
  await escrever(ana, 'e régua');
  await expect(bia.getByText('e régua')).toBeInViewport();
  // The new message is read as it arrives, because Bia had nothing left to read in this channel;
  // the 1 is still the other channel's.
  await expect(bia).toHaveTitle('(1) Quorbel');

  await noCanal(ana, /^geral/).click();
  const some = ana.locator('.msg', { hasText: 'ninguém leu' });
  await some.hover();
  await some.getByTitle(/^Apagar/).click({ modifiers: ['Shift'] });
  await expect(some).toHaveCount(0);
  await noCanal(bia, /^geral/).click();
  // The only message left to read was deleted, so the number has to go as well, not stay for
  // something Bia can no longer find.
  await expect(bia).toHaveTitle('Quorbel');
  await noCanal(ana, /^provas/).click();
  await escrever(ana, 'e borracha');
  // Bia is in the other channel now, so this message is not read on arrival, and the search after
  // it must leave it unread.
  await expect(bia).toHaveTitle('(1) Quorbel');
  await procurar(1);
});

test('o clique num aviso mostra a mensagem nova, por cima da qual não fica nada', async ({ browser }) => {
  const { ana, bia, salaId } = await amigas(browser);
  await ana.locator('input[type=file]').setInputFiles('public/novidades/salas.jpg');
  await expect(ana.getByText(/^pronto/)).toBeVisible();
  // Counting from 0 gives 41 messages, enough to push the picture out of view, so Bia has to go up
  // to the top to open it.
  for (let n = 0; n <= 40; n++) await escrever(ana, `mensagem ${n}.`);
  await bia.goto(`${servidor.url}/app?sala=${salaId}`);
  await expect(bia.getByText('mensagem 40.')).toBeInViewport();
  await bia.locator('#chat').evaluate((chat) => chat.scrollTo(0, 0));
  await bia.locator('.msg img[alt="salas.jpg"]').click();
  const imagem = bia.locator('.visor');
  await expect(imagem).toBeVisible();

  await bia.keyboard.press('Control+f');
  await olhar(bia, false);
  await escrever(ana, 'olha isto');
  // The replaced Notification keeps its latest instance in window.aviso, so this waits until the
  // page has raised a notice. No system notice exists to press, which is why its onclick is called
  // by hand below.
  await expect.poll(() => bia.evaluate('Boolean(window.aviso)')).toBe(true);
  await expect(bia.getByRole('dialog')).toHaveCount(1);
  await bia.evaluate('aviso.onclick()');
  await expect(imagem).toHaveCount(0);
  await expect(bia.getByText('olha isto')).toBeInViewport();
});
