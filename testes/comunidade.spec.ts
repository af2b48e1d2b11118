/*
 * Browser tests of the community area: posts, comments, notices, reports and moderation, open
 * rooms, sharing into chat, feedback and the news dialog. One server serves all the tests, and its
 * setup registers the account that moderates. Each person gets a separate browser context, so one
 * page can be watched for what another person does. Steps that are not under test go straight
 * through the API, while intercepted routes delay, fail or drop answers to bring about orderings
 * that would otherwise depend on luck.
 */
import { type Browser, expect, type Page, type Route } from '@playwright/test';
import { abrirPessoa, criarSala, pedirComo, SENHA, semNovidades, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

/** A conta que modera e lê os feedbacks. */
const FUNDADOR = { email: 'fundador@x.test', senha: SENHA };

let servidor: ServidorDeTeste;
// The founder's address given to the server is the same one registered here, which is what links
// the account to its powers. Registration uses its own request context, so the session it creates
// does not leak into any test. A refusal fails here rather than later as a puzzling moderation
// error.
test.beforeAll(async ({ playwright }) => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', FUNDADOR_EMAIL: FUNDADOR.email });
  const alguem = await playwright.request.newContext();
  const dados = {
    ...FUNDADOR,
    usuario: 'Fundador',
    nomeCompleto: 'Fundador Lima',
    nascimento: '1995-03-10',
    aceite: true,
  };
  expect((await alguem.post(`${servidor.url}/api/auth/cadastrar`, { data: dados })).ok()).toBe(true);
  await alguem.dispose();
});
test.afterAll(() => servidor.parar());

/** O botão do topo, que só de vez em quando diz o nome por extenso. */
const atalho = (page: Page) => page.getByRole('button', { name: /^Comunidade/ });
const aba = (page: Page, nome: string) =>
  page.getByRole('navigation', { name: 'Comunidade' }).getByRole('button', { name: nome });
/**
 * Matches any article containing the text, ignoring case, so it also finds the cards of open
 * rooms. As a locator it is looked up again on each use and keeps working after the list is
 * redrawn.
 */
const publicacao = (page: Page, texto: string) => page.getByRole('article').filter({ hasText: texto });
const folha = (page: Page) => page.getByRole('dialog', { name: /^Publicação de/ });

/**
 * page.request shares its cookies with the browser context, so signing in through the API leaves
 * the page signed in without touching the form.
 */
async function abrirFundador(browser: Browser): Promise<Page> {
  const contexto = await browser.newContext();
  await semNovidades(contexto);
  const page = await contexto.newPage();
  await page.request.post(`${servidor.url}/api/auth/entrar`, { data: FUNDADOR });
  await page.goto(`${servidor.url}/app`);
  return page;
}

/**
 * Waits for the post field before returning, so callers can act on the feed straight away.
 */
async function naComunidade(browser: Browser, nome: string): Promise<Page> {
  const page = await abrirPessoa(browser, servidor.url, nome);
  await atalho(page).click();
  await expect(page.getByLabel('Nova publicação')).toBeVisible();
  return page;
}

/**
 * Publishes through the API as the person signed in on the page, and returns the id that later
 * calls and addresses need.
 */
const publicar = async (page: Page, texto: string) =>
  (await pedirComo<{ post: { id: number } }>(page, 'POST', '/comunidade/posts', { texto })).post.id;

/** O servidor já respondeu, e a página só ouve quando o teste solta. */
async function segurarResposta(page: Page, caminho: string, metodo: string): Promise<() => void> {
  // The promise body runs at once, so soltar is already the real resolver when it is returned.
  // Once called, the promise stays resolved and later requests pass without delay.
  let soltar = () => {};
  const solta = new Promise<void>((pronto) => {
    soltar = pronto;
  });
  await page.route(caminho, async (rota) => {
    // Fetching before waiting is what puts the server ahead of the page: the change is stored, but
    // its answer is still held. Other methods on the same path go through at once, so holding a
    // POST does not block the GET that reads the list.
    const resposta = await rota.fetch();
    if (rota.request().method() === metodo) await solta;
    await rota.fulfill({ response: resposta });
  });
  return soltar;
}

test('uma foto vai ao mural, e quem publicou fica sabendo do que dizem dela', async ({ browser }) => {
  const ana = await naComunidade(browser, 'Ana');
  // Um endereço comprido não empurra o mural para fora da tela.
  const largura = () => ana.locator('.publicar').evaluate(({ offsetWidth }: HTMLElement) => offsetWidth);
  // The width is taken with an empty field and compared after typing an address with a run of 500
  // letters that offers no place to break.
  const antes = await largura();
  await ana.getByLabel('Nova publicação').fill(`https://x.test/${'a'.repeat(500)}`);
  expect(await largura()).toBe(antes);
  await ana.getByLabel('Nova publicação').fill('Olha o ícone novo');
  await ana.locator('input[type=file]').last().setInputFiles('public/favicon.png');
  await expect(ana.getByAltText('Foto da publicação')).toBeVisible();
  await ana.getByRole('button', { name: 'Publicar', exact: true }).first().click();
  const minha = publicacao(ana, 'Olha o ícone novo');
  await expect(minha.getByAltText('Foto publicada por Ana')).toBeVisible();
  await expect(ana.getByLabel('Nova publicação')).toHaveValue('');

  const bia = await naComunidade(browser, 'Bia');
  const vista = publicacao(bia, 'Olha o ícone novo');
  // A double click on the photo is a like, whereas the single click further down opens it.
  await vista.getByAltText('Foto publicada por Ana').dblclick();
  await expect(vista.getByRole('button', { name: /^Curtir/ })).toHaveText('1');
  // Ana's page has not been reloaded, so this message must have been pushed to it.
  await expect(ana.getByRole('status').filter({ hasText: '❤️ Bia curtiu sua publicação' })).toBeVisible();
  await vista.getByTitle('Reagir com um emoji').click();
  await bia.getByTitle('Reagir com 🔥').click();
  await expect(vista.getByTitle('você reagiu com 🔥')).toBeVisible();
  // Um só clique na foto a abre inteira.
  await vista.getByAltText('Foto publicada por Ana').click();
  await expect(bia.getByRole('dialog', { name: /^publicacao-\d+\.png$/ })).toBeVisible();
  await bia.keyboard.press('Escape');
  await vista.getByLabel('Adicionar um comentário').fill('ficou lindo');
  await bia.keyboard.press('Enter');
  await expect(vista.getByRole('button', { name: 'Ver 1 comentário' })).toBeVisible();
  await expect(minha.getByText('ficou lindo')).toBeVisible();

  // Three notices: the like, the reaction and the comment.
  await expect(atalho(ana)).toHaveAccessibleName('Comunidade: 3 novidades para você');
  await aba(ana, 'Atividade').click();
  // An array makes toHaveText demand exactly these three items in this order, newest first.
  // Opening the tab is also what marks them read, so the button loses its count just after.
  await expect(ana.locator('.aviso')).toHaveText([
    /Bia comentou: “ficou lindo”/,
    /Bia reagiu com 🔥 à sua publicação/,
    /Bia curtiu sua publicação/,
  ]);
  await expect(atalho(ana)).toHaveAccessibleName('Comunidade');
  await ana.locator('.aviso').first().click();
  await folha(ana).getByRole('button', { name: 'Responder' }).click();
  await ana.keyboard.type('obrigada!');
  // Fechar sem querer não perde o que se escrevia, nem a quem.
  await ana.keyboard.press('Escape');
  await ana.locator('.aviso').first().click();
  await expect(folha(ana).getByLabel('Adicionar um comentário')).toHaveValue('@Bia obrigada!');
  await ana.keyboard.press('Enter');
  await expect(folha(ana).getByText('@Bia obrigada!')).toBeVisible();
  await expect(folha(ana).getByRole('button', { name: 'Ocultar respostas' })).toBeVisible();
  // O Esc fecha a conversa, e não a comunidade.
  await ana.keyboard.press('Escape');
  await expect(folha(ana)).toHaveCount(0);
  // Had Escape closed the community as well, the list of notices would be gone too.
  await expect(ana.locator('.aviso').first()).toBeVisible();

  await vista.getByTitle('Comentar').click();
  await folha(bia).getByRole('button', { name: 'Ver 1 resposta' }).click();
  await expect(folha(bia).getByText('@Bia obrigada!')).toBeVisible();
  // Bia can delete just her own comment, so a single button matches. Ana's reply goes with it, and
  // the sheet falls back to its empty message.
  await folha(bia).getByRole('button', { name: 'Apagar' }).click();
  await expect(folha(bia).getByText('Ainda sem comentários. Comece a conversa!')).toBeVisible();
  for (const page of [ana, bia]) await page.context().close();
});

test('quem se incomoda esconde a pessoa ou denuncia a publicação', async ({ browser }) => {
  // Gui only needs a session for the API calls, so the page opens on /termos instead of the
  // application.
  const gui = await abrirPessoa(browser, servidor.url, 'Gui', '/termos');
  for (const texto of ['Ganhe pontos dormindo', 'Última chance']) await publicar(gui, texto);
  const nina = await naComunidade(browser, 'Nina');
  // The menu item is looked up on the whole page and not inside the post, so only one menu may be
  // open at a time.
  const opcao = async (texto: string, nome: string) => {
    await publicacao(nina, texto).getByRole('button', { name: 'Mais opções da publicação' }).click();
    await nina.getByRole('menuitem', { name: nome }).click();
  };
  await opcao('Ganhe pontos', 'Denunciar');
  // A report needs a reason: the button stays disabled until one is chosen.
  await expect(nina.getByRole('button', { name: 'Enviar denúncia' })).toBeDisabled();
  await nina.getByLabel('Golpe, fraude ou spam').check();
  await nina.getByRole('button', { name: 'Enviar denúncia' }).click();
  await expect(publicacao(nina, 'Ganhe pontos')).toHaveCount(0);
  await opcao('Última chance', 'Não me interessa');
  await expect(publicacao(nina, 'Última chance')).toHaveCount(0);
  // O foco espera em quem desfaz, e desfeito vai ao que ficou.
  await expect(nina.getByRole('button', { name: 'Desfazer' })).toBeFocused();
  // No click is needed: the key reaches Desfazer because the focus is already on it.
  await nina.keyboard.press('Enter');
  // Fetching the feed again separates the two cases. The hidden post was restored and returns,
  // while the reported one stays away from the person who reported it.
  await nina.getByRole('button', { name: 'Embaralhar e ver publicações novas' }).click();
  await expect(publicacao(nina, 'Última chance')).toBeVisible();
  await expect(publicacao(nina, 'Ganhe pontos')).toHaveCount(0);
  for (const page of [gui, nina]) await page.context().close();
});

test('três denúncias tiram uma publicação do ar, e quem modera decide', async ({ browser }) => {
  const gui = await naComunidade(browser, 'Gui');
  const id = await publicar(gui, 'Dobre seus pontos em dez minutos');
  const mod = await abrirFundador(browser);
  await atalho(mod).click();
  // Each report comes from a different account. The 400 unbroken letters of detail serve the
  // overflow check further down.
  for (const nome of ['Teo', 'Luana', 'Davi']) {
    const page = await abrirPessoa(browser, servidor.url, nome, '/termos');
    await pedirComo(page, 'POST', `/comunidade/posts/${id}/denunciar`, { motivo: 'golpe', detalhe: 'x'.repeat(400) });
    await page.context().close();
  }
  // The moderator's page was open before the reports, so the waiting case has to show up without a
  // reload.
  await expect(atalho(mod)).toHaveAccessibleName(/esperando$/);
  await aba(gui, 'Minhas publicações').click();
  // The author still sees the post in their own list, marked as under review.
  await expect(publicacao(gui, 'Dobre seus pontos')).toContainText('Em análise');

  await aba(mod, 'Moderação').click();
  const caso = publicacao(mod, 'Dobre seus pontos');
  await expect(caso).toContainText('fora do ar');
  // One list item for each report.
  await expect(caso.getByRole('listitem')).toHaveCount(3);
  // Nada do que alguém escreve empurra as decisões para fora do cartão.
  expect(await caso.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
  // Uma denúncia mais grave que chega não troca o que está debaixo do ponteiro.
  const outra = await publicar(gui, 'Me chama no privado');
  const nina = await abrirPessoa(browser, servidor.url, 'Nina', '/termos');
  await pedirComo(nina, 'POST', `/comunidade/posts/${outra}/denunciar`, { motivo: 'violencia' });
  // The order is checked only once the new case is visible; before that, the older one would be
  // first in any event.
  const maisGrave = publicacao(mod, 'Me chama no privado');
  await expect(maisGrave).toBeVisible();
  await expect(mod.locator('.denuncia').first()).toContainText('Dobre seus pontos');
  // Both locators find their card by text, so deciding the second case first does not disturb the
  // first.
  await maisGrave.getByRole('button', { name: 'Manter no ar' }).click();
  await caso.getByRole('button', { name: 'Remover e suspender autor' }).click();
  // Names match as substrings regardless of case, so without exact this would also match "Remover
  // e suspender autor".
  await mod.getByRole('button', { name: 'Suspender', exact: true }).click();
  await expect(caso).toHaveCount(0);
  // The reason shown is the label of the "golpe" value sent in the reports.
  await expect(mod.getByText(/Suspensa da Comunidade em .* — Golpe, fraude ou spam/)).toBeVisible();

  await aba(gui, 'Para você').click();
  // Gui's open page must learn of the suspension. The message is awaited first, so the missing
  // field is a result of it and not of a tab still loading.
  await expect(gui.getByText(/Sua conta está suspensa da Comunidade/)).toBeVisible();
  await expect(gui.getByLabel('Nova publicação')).toBeHidden();
  for (const page of [gui, mod, nina]) await page.context().close();
});

test('o dono abre uma sala a todo mundo, e quem gosta dela entra sem convite', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await criarSala(ana, 'Violão sem pressa');
  await ana.getByRole('button', { name: 'Opções da sala' }).click();
  await ana.getByRole('menuitem', { name: 'Configurações da sala' }).click();
  await ana.getByLabel('Mostrar nas Salas abertas da Comunidade').check();
  await expect(ana.getByText('A sala agora aparece nas Salas abertas.')).toBeVisible();
  await ana.getByLabel('Descrição da sala').fill('Três acordes já contam.');
  // The description has no save button here: moving the focus to another field is what stores it.
  await ana.getByLabel('Nome da sala').focus();
  await expect(ana.getByText('Descrição atualizada.')).toBeVisible();

  const bia = await naComunidade(browser, 'Bia');
  await aba(bia, 'Salas abertas').click();
  // The word occurs only in the description, so the search has to look beyond the room's name.
  await bia.getByLabel('Buscar salas abertas').fill('acordes');
  const sala = publicacao(bia, 'Violão sem pressa');
  // Before Bia joins, the owner is the only member.
  await expect(sala).toContainText('1 membro');
  await sala.getByRole('button', { name: /^Entrar/ }).click();
  await expect(bia.locator('#titulo-sala')).toHaveText('Violão sem pressa');
  for (const page of [ana, bia]) await page.context().close();
});

test('uma publicação vira um cartão no chat, e um endereço a abre', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await criarSala(ana, 'Ensaio');
  const id = await publicar(ana, 'Roda de voz na quinta');
  // The post's id in the address is enough to open its sheet on load.
  await ana.goto(`${servidor.url}/app?post=${id}`);
  await expect(folha(ana)).toContainText('Roda de voz na quinta');
  await folha(ana).getByTitle('Compartilhar numa sala ou conversa').click();
  // Capitals and an accent the name lacks: the search must ignore both to find "Ensaio".
  await ana.getByLabel('Buscar sala ou pessoa').fill('ÊNS');
  await ana
    .getByRole('dialog')
    .getByRole('button', { name: /^Ensaio/ })
    .click();
  await expect(ana.getByText('Compartilhado em Ensaio.')).toBeVisible();
  await ana.keyboard.press('Escape');

  // The same locator serves after the reload, when the card has different text, because its name
  // still contains these words.
  const cartao = ana.getByRole('button', { name: /Publicação na Comunidade/ });
  await expect(cartao).toContainText('Roda de voz na quinta');
  await cartao.click();
  await expect(folha(ana)).toContainText('Roda de voz na quinta');
  // O mesmo Esc não leva também ao Início.
  await ana.keyboard.press('Escape');
  await expect(folha(ana)).toHaveCount(0);
  await expect(ana.locator('#titulo-sala')).toHaveText('Ensaio');
  // The message in the chat outlives the post it points to. After the reload its card must say so
  // and no longer open anything.
  await pedirComo(ana, 'DELETE', `/comunidade/posts/${id}`);
  await ana.reload();
  await expect(cartao).toContainText('Publicação indisponível');
  await expect(cartao).toBeDisabled();
  await ana.context().close();
});

test('o que demora, falha ou se repete não confunde o mural', async ({ browser }) => {
  const bia = await naComunidade(browser, 'Bia');
  const id = await publicar(bia, 'Alguém acordado?');
  // Bia's reaction sets the starting count at 1, which the later totals of 2 and 1 build on.
  await pedirComo(bia, 'POST', `/comunidade/posts/${id}/reagir`, { emoji: '🔥' });
  // Ana does not enter the community yet, so the failing route is in place before her first
  // request for the feed.
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');

  // Sem a primeira página não se diz que o mural está vazio, e quem decide tentar de novo é a pessoa.
  let pedidos = 0;
  await ana.route('**/api/comunidade/posts?*', (rota) => {
    pedidos++;
    return rota.fulfill({ status: 502, json: { erro: 'Agora não.' } });
  });
  await atalho(ana).click();
  await expect(ana.getByRole('alert')).toHaveText('Agora não.');
  const maisUma = ana.getByRole('button', { name: 'Carregar mais' });
  await expect(maisUma).toBeVisible();
  // A single request shows that the page did not retry by itself after the failure.
  expect(pedidos).toBe(1);
  await ana.unroute('**/api/comunidade/posts?*');
  await maisUma.click();
  const dela = publicacao(ana, 'Alguém acordado?');
  await expect(dela).toHaveCount(1);

  // Duas curtidas de dedo rápido: vale a última, por mais que a primeira resposta demore.
  let soltar = () => {};
  const segurar = new Promise<void>((pronto) => {
    soltar = pronto;
  });
  const curtidas: unknown[] = [];
  await ana.route('**/curtir', async (rota) => {
    // Records what each click asked for, in the order sent. Only the first request is held, and it
    // is held before reaching the server.
    curtidas.push(rota.request().postDataJSON().sim);
    if (curtidas.length === 1) await segurar;
    await rota.continue();
  });
  const coracao = dela.getByRole('button', { name: /^Curtir/ });
  await coracao.click();
  // The count changes while the request is still held, so the page shows the like before any
  // answer.
  await expect(coracao).toHaveText('1');
  await coracao.click();
  await expect(coracao).toHaveText('');
  soltar();
  // Polled because the second request may leave only after the first is released. The order must
  // be like, then unlike, or the server would end with the wrong state.
  await expect.poll(() => curtidas).toEqual([true, false]);
  await expect(coracao).toHaveAttribute('aria-pressed', 'false');
  await expect(coracao).toHaveText('');

  // Com a resposta a caminho, reagir de novo não tira a reação; depois dela, sim.
  const soltarReacao = await segurarResposta(ana, '**/reagir', 'POST');
  const reacao = dela.locator('.reacao');
  // The second click falls while the first answer is held and must be ignored. The total is then
  // 2, Bia's and Ana's; if it had undone the reaction, it would be back at 1.
  await reacao.click();
  await reacao.click();
  soltarReacao();
  await expect(reacao).toHaveText('🔥2');
  await reacao.click();
  await expect(reacao).toHaveText('🔥1');

  // O que se comenta antes de a conversa chegar continua nela, uma vez só.
  const soltarLista = await segurarResposta(ana, '**/comentarios', 'GET');
  // Sent before Ana opens the conversation, so it can reach her with the held list.
  await pedirComo(bia, 'POST', `/comunidade/posts/${id}/comentarios`, { texto: 'ninguém?' });
  await dela.getByTitle('Comentar').click();
  await folha(ana).getByLabel('Adicionar um comentário').fill('eu!');
  await ana.keyboard.press('Enter');
  const comentarios = folha(ana).locator('.fio p');
  // While the list is held, the sheet shows only what Ana has just written.
  await expect(comentarios).toHaveText(['Ana eu!']);
  soltarLista();
  // The late list is merged instead of replacing what is there: Bia's older comment goes first and
  // Ana's is neither lost nor repeated.
  await expect(comentarios).toHaveText(['Bia ninguém?', 'Ana eu!']);
  await ana.keyboard.press('Escape');

  // Nem duas, quando a conversa já o traz e a resposta do envio é que demora.
  await ana.unroute('**/comentarios');
  // Only the POST is held this time, so the conversation loads normally while the sending still
  // looks unfinished.
  const soltarEnvio = await segurarResposta(ana, '**/comentarios', 'POST');
  await dela.getByLabel('Adicionar um comentário').fill('voltei');
  await ana.keyboard.press('Enter');
  await expect(dela.locator('.enviando')).toBeVisible();
  // Asks the server, through Bia's session, until it counts three comments. Without this wait the
  // conversation might be read before "voltei" was stored, and the overlap under test would not
  // happen.
  await expect
    .poll(
      async () =>
        (await pedirComo<{ post: { comentarios: number } }>(bia, 'GET', `/comunidade/posts/${id}`)).post.comentarios,
    )
    .toBe(3);
  await dela.getByTitle('Comentar').click();
  await expect(comentarios).toHaveText(['Bia ninguém?', 'Ana eu!', 'Ana voltei']);
  soltarEnvio();
  await expect(dela.locator('.enviando')).toHaveCount(0);
  // When the held answer finally arrives, it must be recognised as the comment already listed.
  // Adding it again would make four.
  await expect(comentarios).toHaveCount(3);
  await ana.keyboard.press('Escape');

  // O que chegou sem resposta não chega de novo quando se manda outra vez.
  await ana.unroute('**/comentarios');
  // The same check runs on both forms, comment and post, each with the path its request uses.
  for (const [caminho, campo] of [
    ['**/comentarios', dela.getByLabel('Adicionar um comentário')],
    ['**/comunidade/posts', ana.getByLabel('Nova publicação')],
  ] as const) {
    // The request does reach the server and is carried out; only the answer is lost, which the
    // page sees as a network failure.
    const semResposta = async (rota: Route) => {
      await rota.fetch();
      await rota.abort();
    };
    // Once only, so the second attempt gets a real answer.
    await ana.route(caminho, semResposta, { times: 1 });
    await campo.fill('Uma vez só');
    // Goes up from the field to its form, since other forms on the page may have a button with the
    // same name.
    const botao = campo.locator('xpath=ancestor::form').getByRole('button', { name: 'Publicar' });
    await botao.click();
    await expect(ana.getByRole('alert')).toHaveText('Não consegui falar com o servidor.');
    // Waits for the first failure's alert to leave before sending again. After that, an empty
    // field is the sign of success.
    await expect(ana.getByRole('alert')).toHaveCount(0);
    await botao.click();
    await expect(campo).toHaveValue('');
  }
  // A de Bia, com o comentário, e a nova.
  await expect(publicacao(ana, 'Uma vez só')).toHaveCount(2);
  // Two articles contain the text: Bia's post, through its comment, and the new post. Inside Bia's
  // it appears once, so the repeated sending stored nothing twice.
  await expect(dela.getByText('Uma vez só')).toHaveCount(1);

  // Uma foto que não sobe não deixa uma publicação pela metade, e nada do que se escreveu se perde.
  await ana.route('**/foto', (rota) => rota.fulfill({ status: 507, json: { erro: 'Não consegui guardar a imagem.' } }));
  // The listener is set before the click, or a quick DELETE could be missed. That request is the
  // page withdrawing the post it had created before its photo was refused.
  const apagada = ana.waitForResponse((resposta) => resposta.request().method() === 'DELETE');
  await ana.getByLabel('Nova publicação').fill('Com foto');
  await ana.locator('.publicar input[type=file]').setInputFiles('public/favicon.png');
  await ana.keyboard.press('Tab');
  await ana.locator('.publicar [type=submit]').click();
  expect((await apagada).ok()).toBe(true);
  await expect(ana.getByRole('alert')).toHaveText('Não consegui guardar a imagem.');
  // Text and photo both stay in the form, so the person can simply try again.
  await expect(ana.getByLabel('Nova publicação')).toHaveValue('Com foto');
  await expect(ana.getByAltText('Foto da publicação')).toBeVisible();
  for (const page of [ana, bia]) await page.context().close();
});

test('um aviso que chega enquanto a Atividade vem fica nela', async ({ browser }) => {
  const ana = await naComunidade(browser, 'Ana');
  const id = await publicar(ana, 'Bom dia');
  const bia = await abrirPessoa(browser, servidor.url, 'Bia', '/termos');
  const soltar = await segurarResposta(ana, '**/api/comunidade/avisos', 'GET');
  // Also registered before the click. Waiting for it ensures the list was requested before Bia's
  // like, which is the overlap this test is about.
  const pedida = ana.waitForRequest('**/api/comunidade/avisos');
  await aba(ana, 'Atividade').click();
  await pedida;
  await pedirComo(bia, 'POST', `/comunidade/posts/${id}/curtir`, { sim: true });
  // The list is still held, so this notice came by the live channel.
  await expect(ana.locator('.aviso')).toHaveText([/Bia curtiu/]);
  soltar();
  // The button stops spinning when loading ends. Checking the notices earlier could pass before
  // the late list had a chance to erase or duplicate the new one.
  await expect(ana.getByRole('button', { name: 'Embaralhar e ver publicações novas' })).not.toHaveClass(/girando/);
  await expect(ana.locator('.aviso')).toHaveText([/Bia curtiu/]);

  // Longe da janela ninguém leu nada: só na volta.
  const atividade = aba(ana, 'Atividade');
  // Puts an own property over the built-in method, so the page believes it is out of focus.
  // Deleting that property later uncovers the original.
  await ana.evaluate('document.hasFocus = () => false');
  await pedirComo(bia, 'POST', `/comunidade/posts/${id}/reagir`, { emoji: '🔥' });
  await expect(ana.locator('.aviso')).toHaveText([/Bia reagiu/, /Bia curtiu/]);
  // The tab's label followed directly by its count of 1.
  await expect(atividade).toHaveText('Atividade1');
  // Asks the server rather than the page, since read notices must be recorded there too.
  const naoLidos = async () => (await pedirComo<{ avisos: number }>(ana, 'GET', '/comunidade/resumo')).avisos;
  expect(await naoLidos()).toBe(1);
  // Num telefone, o sinal de algo novo fica em cima do Menu.
  await ana.setViewportSize({ width: 390, height: 844 });
  const menu = ana.getByRole('button', { name: 'Menu: há algo novo para você' });
  // A pseudo-element cannot be found by a locator, so its position comes from the computed style.
  // Its top must be less than the button's height, or the mark would fall below the button.
  const sinal = await menu.evaluate((botao) => ({
    topo: Number.parseFloat(getComputedStyle(botao, '::after').top),
    altura: botao.clientHeight,
  }));
  expect(sinal.topo).toBeLessThan(sinal.altura);
  await ana.evaluate("delete document.hasFocus; window.dispatchEvent(new Event('focus'))");
  await expect(atividade).toHaveText('Atividade');
  // Polled because the server learns of the reading through a request that may still be on its
  // way.
  await expect.poll(naoLidos).toBe(0);
  for (const page of [ana, bia]) await page.context().close();
});

test('um feedback chega a quem fundou o lugar, e pode render uma tag', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await ana.getByRole('button', { name: 'Feedback e ideias' }).click();
  await ana.getByRole('dialog').getByRole('button', { name: 'Ideia' }).click();
  // Eleven characters with the spaces, but five letters without them. Being refused for having
  // fewer than 10 shows that the surrounding spaces do not count.
  await ana.keyboard.type('   curto   ');
  await ana.getByRole('button', { name: 'Enviar' }).click();
  await expect(ana.getByRole('alert')).toHaveText('Escreva pelo menos 10 letras.');
  await ana.getByLabel('Sua ideia').fill('Um lembrete dez minutos antes');
  await ana.getByRole('button', { name: 'Enviar' }).click();
  await expect(ana.getByText(/^Recebido!/)).toBeVisible();

  const mod = await abrirFundador(browser);
  // The name carries the unread count, so this also checks that Ana's idea is the only one
  // waiting.
  await mod.getByRole('button', { name: 'Feedback e ideias — 1 para ler' }).click();
  const item = mod.getByRole('article').filter({ hasText: 'Um lembrete' });
  await item.getByRole('button', { name: 'Gostei — dar a tag' }).click();
  // Once answered, the idea leaves this list; it is found again under the "Gostei" tab.
  await expect(mod.getByText('Nada aqui.')).toBeVisible();
  // Ana's page is still open and gets the news without a reload.
  await expect(ana.getByRole('heading', { name: '🤝 Você agora é Feedback Parceiro!' })).toBeVisible();
  await mod.getByRole('button', { name: 'Gostei 🤝' }).click();
  // The exact list of buttons shows that the tag can no longer be given, only taken away.
  await expect(item.getByRole('button')).toHaveText(['Tirar a tag', 'Apagar']);
  await mod.getByRole('button', { name: 'Fechar' }).click();
  await expect(mod.getByRole('button', { name: 'Feedback e ideias', exact: true })).not.toHaveClass(/tem-novidade/);
  for (const page of [ana, mod]) await page.context().close();
});

test('as novidades se abrem sozinhas uma vez por aparelho', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana', '/termos');
  // Um aparelho que nunca as viu.
  const aparelho = await browser.newContext({ storageState: { ...(await ana.context().storageState()), origins: [] } });
  // The copied state keeps Ana's cookies, so this context is signed in, but its empty origins
  // leave local storage blank, like a device used for the first time.
  const page = await aparelho.newPage();
  await page.goto(`${servidor.url}/app`);
  const novidades = page.getByRole('dialog', { name: '✨ Novidades' });
  await expect(novidades.getByRole('heading', { level: 2 })).toBeVisible();
  // An img is complete once the browser has finished with it, so this waits for loading to end.
  await expect(novidades.locator('img').first()).toHaveJSProperty('complete', true);
  await page.keyboard.press('Escape');
  await expect(page.locator('#btn-novidades')).not.toHaveClass(/tem-novidade/);
  await page.reload();
  // Her name on screen shows that the application is ready again after the reload, before the
  // dialog is opened by hand.
  await expect(page.locator('#eu-nome')).toHaveText('Ana');
  await page.locator('#btn-novidades').click();
  await novidades.getByRole('navigation', { name: 'Outras atualizações' }).getByRole('button').first().click();
  // The way back to the latest entry appears when an older one is being read.
  await expect(novidades.getByRole('button', { name: '✨ Mais recente' })).toBeVisible();
  await novidades.getByRole('button', { name: 'Entendi' }).click();
  await expect(novidades).toHaveCount(0);
  for (const contexto of [aparelho, ana.context()]) await contexto.close();
});
