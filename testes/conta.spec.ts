/*
 * Drives real browser pages through what a person does with their own account: photo, theme,
 * status, notifications, registration data, export, deletion and signing out. One server, started
 * before the tests and stopped after them, serves the whole set, so whatever a test writes stays
 * there for those that follow. Each test opens people on that server, usually acts through the
 * account menu, and then checks what the page, a second tab or another person shows. Where the
 * screen is not enough, the tests also look at recorded requests, the downloaded file, or rows
 * written straight into the database.
 */
import { readFileSync } from 'node:fs';
import { type Browser, expect, type Page } from '@playwright/test';
import { abrirPessoa, criarSala, pedirComo, SENHA, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { compartilharTela, porTelaDeProva } from './tela.ts';
import { abrirSocket, entrar } from './tempo-real.ts';
import { abrirTurma, entrarNaVoz } from './voz.ts';

/**
 * Filled in by the hook below, so it can be read only inside tests and helpers that run after it,
 * not while the module loads.
 */
let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  // The address in FUNDADOR_EMAIL is the one the banning test passes when it opens Chefe, who then
  // calls a moderation route. Change both together.
  servidor = await subirServidor({
    CADASTRO_BURST: '50',
    PUSH_CONTATO: 'mailto:oi@x.test',
    FUNDADOR_EMAIL: 'chefe@x.test',
  });
});
test.afterAll(() => servidor.parar());

/**
 * The path is relative to the working directory, so the tests have to run from the project root.
 * This is a real image, unlike the two bytes of text used further down to provoke a refusal.
 */
const FOTO = readFileSync('public/favicon.png');

/** Sem animações: elas não são o que se confere, e custam caro numa máquina ocupada. */
async function abrir(browser: Browser, nome: string, caminho?: string): Promise<Page> {
  const page = await abrirPessoa(browser, servidor.url, nome, caminho);
  // This holds for this page through its reloads, but not for other tabs: those opened later with
  // `context().newPage()` keep the default motion setting.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  return page;
}

/**
 * Locators are resolved again at each use, so the same one keeps working after a reload.
 */
const minhaFoto = (page: Page) => page.getByRole('button', { name: 'Foto de perfil e status' });
const menuDaConta = (page: Page) => page.getByRole('dialog', { name: 'Sua conta' });

/**
 * The menu must be closed on entry, because a second click on the photo closes it. `item` matches
 * any part of the button's name, so a call such as 'Tema Mel' also proves that the menu already
 * shows the saved value.
 */
async function abrirMenu(page: Page, item: string): Promise<void> {
  await minhaFoto(page).click();
  await menuDaConta(page).getByRole('button', { name: item }).click();
}

test('a foto é recortada no aparelho, sobe uma vez só e aparece em toda parte', async ({ browser }) => {
  const page = await abrir(browser, 'Ana');
  await criarSala(page, 'Estudos');
  const envios: string[] = [];
  // Listening starts before the first attempt to save, so an upload caused by one of the refused
  // files would show up in the list as well.
  page.on('request', (pedido) => {
    if (pedido.url().endsWith('/perfil/avatar')) envios.push(`${pedido.method()} ${pedido.headers()['content-type']}`);
  });
  // The person's own corner and the member list: one image in each, hence the count of 2 after
  // saving and 0 after removing.
  const fotos = page.locator('.eu .avatar img, .membro .avatar img');
  const salvar = page.getByRole('button', { name: 'Salvar' });

  await abrirMenu(page, 'Foto de perfil');
  await salvar.click();
  await expect(page.getByRole('alert')).toHaveText('Escolha uma imagem primeiro.');
  const arquivo = page.getByLabel('Arquivo de imagem');
  // The two refusals come from different checks. The first file is turned down for its type; the
  // second claims to be a PNG and is only refused when its two bytes fail to open as an image.
  for (const [mimeType, recusa] of [
    ['text/plain', 'Selecione uma imagem.'],
    ['image/png', 'Não consegui abrir a imagem.'],
  ] as const) {
    await arquivo.setInputFiles({ name: 'foto.png', mimeType, buffer: Buffer.from('oi') });
    await expect(page.getByRole('alert')).toHaveText(recusa);
  }

  // The wait is set up before the click and awaited after it. Awaiting it here would hang, and
  // starting it after the click could miss the event.
  const escolhendo = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Escolher imagem' }).click();
  await (await escolhendo).setFiles({ name: 'foto.png', mimeType: 'image/png', buffer: FOTO });
  const palco = page.getByRole('img', { name: /^Recorte da imagem/ });
  const zoom = page.getByRole('slider', { name: 'Zoom' });
  // The crop area takes the focus by itself once the image opens, which is what lets the '+' key
  // work without a click.
  await expect(palco).toBeFocused();
  await page.keyboard.press('+');
  await expect(zoom).toHaveValue('1.2');
  await palco.hover();
  // A turn far larger than the zoom range: the value has to stop at 5 instead of running past it.
  await page.mouse.wheel(0, -5000);
  await expect(zoom).toHaveValue('5');
  await page.getByRole('button', { name: 'Recomeçar' }).click();
  await expect(zoom).toHaveValue('1');
  // The double click is the point here: the second press must not send the photo again, and the
  // list of uploads below would show it.
  await salvar.dblclick();
  await expect(page.getByText('Foto atualizada.')).toBeVisible();
  await expect(fotos).toHaveCount(2);
  // This check does not retry, so it has to come after the success message. A PNG went in and a
  // single WebP came out, which shows that the page converted the image before sending it.
  expect(envios).toEqual(['POST image/webp']);

  await abrirMenu(page, 'Foto de perfil');
  await page.getByRole('button', { name: 'Remover' }).click();
  await expect(page.getByText('Foto removida.')).toBeVisible();
  await expect(fotos).toHaveCount(0);

  // Uma foto grande demora a abrir, e quem já mandou salvar não precisa mandar de novo.
  await page.evaluate(() => {
    // The original is kept so that the replacement can call it after half a second. It is called
    // with `this` because the native method only works on an image element. The single click on
    // save further down then has to be enough, even if it lands before the image is open.
    const { decode } = HTMLImageElement.prototype;
    HTMLImageElement.prototype.decode = async function () {
      await new Promise((pronto) => setTimeout(pronto, 500));
      return decode.call(this);
    };
  });
  await abrirMenu(page, 'Foto de perfil');
  await arquivo.setInputFiles({ name: 'foto.png', mimeType: 'image/png', buffer: FOTO });
  await salvar.click();
  await expect(page.getByText('Foto atualizada.')).toBeVisible();

  // For someone who is not a donor, the item answers with the explanation and the support dialog
  // together.
  await abrirMenu(page, 'Capa do perfil');
  await expect(page.getByText(/^A capa do perfil é exclusiva para doadores/)).toBeVisible();
  await expect(page.getByRole('dialog', { name: 'Apoie o Quorbel' })).toBeVisible();
});

test('o tema vale antes de qualquer código da página, e só se guarda o que se salva', async ({ browser }) => {
  const page = await abrir(browser, 'Bia');
  const raiz = page.locator('html');
  const opcao = (name: string) => page.getByRole('radio', { name });

  await abrirMenu(page, 'Tema');
  // 'Forte' has nothing to act on until a colour is picked; choosing 'Menta' is what enables it.
  await expect(opcao('Forte')).toBeDisabled();
  await opcao('Menta').click();
  await opcao('Forte').click();
  // The attribute carries the stored value, not the label on screen: 'Menta' is 'verde' here, and
  // 'Mel' is 'amarelo' below.
  await expect(raiz).toHaveAttribute('data-tema', 'verde');
  // Leaving without saving has to undo the preview, so the attribute goes away altogether.
  await page.keyboard.press('Escape');
  await expect(raiz).not.toHaveAttribute('data-tema');

  // A tab of the same context shares cookies and storage with the first. Waiting for the name
  // makes sure it is already running, so the theme it gets later arrives live and not by loading
  // the page.
  const outraAba = await page.context().newPage();
  await outraAba.goto(page.url());
  await expect(outraAba.locator('#eu-nome')).toHaveText('Bia');
  await abrirMenu(page, 'Tema');
  await opcao('Mel').click();
  // The choice is still a preview, and must stay in the tab where it was made until it is saved.
  await expect(outraAba.locator('html')).not.toHaveAttribute('data-tema');
  await page.getByRole('button', { name: 'Salvar' }).click();
  await expect(page.getByText('Tema Mel aplicado.')).toBeVisible();
  await expect(outraAba.locator('html')).toHaveAttribute('data-tema', 'amarelo');
  await outraAba.close();
  await abrirMenu(page, 'Tema Mel');
  // An animated theme can be previewed by anyone, but saving it is refused without a donation, and
  // the refusal takes the preview off the page.
  await opcao('Aurora').click();
  await expect(raiz).toHaveAttribute('data-tema-animado', 'aurora');
  await page.getByRole('button', { name: 'Salvar' }).click();
  await expect(page.getByText(/^Os temas animados são exclusivos para doadores/)).toBeVisible();
  await expect(raiz).not.toHaveAttribute('data-tema-animado');
  await expect(page.getByRole('dialog', { name: 'Apoie o Quorbel' })).toBeVisible();
  // Closes the support dialog, so that the account menu can be reached again.
  await page.keyboard.press('Escape');

  // The button's name says 'Ligado', so the cursor starts switched on and this click turns it off.
  // The reload below checks that the choice was kept.
  await abrirMenu(page, 'Cursor do Quorbel Ligado');
  await expect(raiz).not.toHaveClass(/cursor-quorbel/);
  // Taken while the saved theme is fully applied, to be compared with the colour of a page whose
  // application code never loads.
  const fundo = await page.evaluate('getComputedStyle(document.body).backgroundColor');
  await page.reload();
  await expect(page.locator('#eu-nome')).toHaveText('Bia');
  await expect(raiz).not.toHaveClass(/cursor-quorbel/);

  // Só o que a página espera antes do primeiro desenho, e nenhum código escrito nela.
  await page.route(/\/js\/app\b/, (rota) => rota.abort());
  // The real page is fetched and handed over with its own status and body; only the security
  // policy changes. With 'self' alone, inline scripts and styles are blocked, so the theme has to
  // come from files of the same origin. Both routes must be in place before the reload.
  await page.route('**/app', async (rota) => {
    const resposta = await rota.fetch();
    const headers = { ...resposta.headers(), 'content-security-policy': "script-src 'self'; style-src 'self'" };
    await rota.fulfill({ response: resposta, headers });
  });
  await page.reload();
  await expect(raiz).toHaveAttribute('data-tema', 'amarelo');
  // The attribute alone would not prove that the styles arrived. The same background as before
  // shows that the theme is really painted without the application.
  expect(await page.evaluate('getComputedStyle(document.body).backgroundColor')).toBe(fundo);
});

test('o menu da conta fecha com o Esc e com outro clique na foto; o status escolhido fica', async ({ browser }) => {
  const page = await abrir(browser, 'Duda');
  const [foto, menu] = [minhaFoto(page), menuDaConta(page)];
  // Opened by keyboard, the menu receives the focus, and Esc gives it back to the photo, so the
  // person does not lose their place.
  await foto.press('Enter');
  await expect(menu).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(menu).toHaveCount(0);
  await expect(foto).toBeFocused();
  await foto.click();
  await expect(menu).toBeVisible();
  // Were this click to count both as one outside the menu and as one on the photo, the menu would
  // close and open again.
  await foto.click();
  await expect(menu).toHaveCount(0);

  await foto.click();
  // `expanded: false` picks the button that unfolds the list of statuses, while the list is still
  // closed.
  await menu.getByRole('button', { name: 'Online', expanded: false }).click();
  await menu.getByRole('button', { name: /^Ausente/ }).click();
  await expect(foto.getByTitle('Ausente')).toBeVisible();
  // After a reload nothing is left of the page's memory, so the status has to come from where it
  // was stored.
  await page.reload();
  await expect(foto.getByTitle('Ausente')).toBeVisible();
});

test('permitir notificações inscreve o navegador, e sair da conta o desinscreve', async ({ browser }) => {
  // Starts on a page other than the application because the script below only takes effect on the
  // next navigation, and it must run before the application's own code.
  const page = await abrir(browser, 'Caio', '/termos');
  // A inscrição de verdade é com o serviço do fabricante do navegador.
  await page.addInitScript(`
    let inscricao = null;
    const endpoint = 'https://93.184.216.34/push/caio';
    PushManager.prototype.getSubscription = async () => inscricao;
    PushManager.prototype.subscribe = async ({ applicationServerKey }) => (inscricao = {
      endpoint,
      toJSON: () => ({ endpoint, keys: { p256dh: applicationServerKey, auth: 'segredo' } }),
      unsubscribe: async () => { inscricao = null; },
    });
    Notification.requestPermission = async () => {
      Object.defineProperty(Notification, 'permission', { value: 'granted' });
      return 'granted';
    };`);
  const respostas: string[] = [];
  // Only answers from the test server to the subscription route are kept, as method and status, in
  // order of arrival.
  page.on('response', (resposta) => {
    if (resposta.url().endsWith('/push/inscricao'))
      respostas.push(`${resposta.request().method()} ${resposta.status()}`);
  });
  await page.goto(`${servidor.url}/app`);
  await abrirMenu(page, 'Notificações e sons');
  await page.getByRole('switch', { name: /^Canal de voz/ }).uncheck();
  await page.getByRole('button', { name: 'Pronto' }).click();
  // The reload comes before the subscription on purpose. The replacement script runs again in each
  // new document and starts with no subscription, so reloading after permission was given would
  // lose it, and signing out would have nothing to undo.
  await page.reload();
  await abrirMenu(page, 'Notificações e sons');
  await expect(page.getByRole('switch', { name: /^Canal de voz/ })).not.toBeChecked();
  await expect(page.getByRole('switch', { name: /^Mensagens/ })).toBeChecked();

  await page.getByRole('button', { name: 'Permitir notificações' }).click();
  await expect(page.getByText(/^✅ Liberadas neste navegador/)).toBeVisible();
  await page.getByRole('button', { name: 'Pronto' }).click();
  await page.getByRole('button', { name: 'Sair da conta' }).click();
  // `exact` is needed because 'Sair' is also part of 'Sair da conta'.
  await page.getByRole('button', { name: 'Sair', exact: true }).click();
  await expect(page.getByRole('link', { name: 'Criar conta' })).toBeVisible();
  // Compared only after the signed-out page appears, since this check does not wait. The DELETE
  // answered with 200 shows that the server accepted the removal as part of signing out.
  expect(respostas).toEqual(['POST 201', 'DELETE 200']);
});

test('uma conta antiga só segue com os dados cadastrais, ou se exclui', async ({ browser }) => {
  const page = await abrir(browser, 'Elis', '/termos');
  // Empties the two columns directly, to get an account without registration data. It happens
  // while the page is still on the terms, before the application loads the account.
  servidor.gravar("UPDATE usuarios SET nome_completo = NULL, termos_aceitos_em = NULL WHERE usuario = 'Elis'");
  await page.goto(`${servidor.url}/app`);
  const dialogo = page.getByRole('dialog', { name: 'Atualize seus dados cadastrais' });
  const salvar = dialogo.getByRole('button', { name: 'Salvar e continuar' });
  const recusa = dialogo.getByRole('alert');
  // The way to deletion can be abandoned with Esc, which leads back to a single dialog. Another
  // Esc and a click in the corner must not dismiss that one: the fields filled in next are still
  // inside it.
  await dialogo.getByRole('button', { name: 'Prefiro excluir minha conta' }).click();
  await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toHaveCount(1);
  await page.keyboard.press('Escape');
  await page.mouse.click(5, 5);

  await dialogo.getByLabel('Nome completo').fill('elis regina DA costa');
  await salvar.click();
  await expect(recusa).toHaveText(/^Para usar o Quorbel, é preciso aceitar/);
  await dialogo.getByRole('checkbox').check();
  // January 1st, seventeen years back, gives someone who is 17 on any day of the current year, so
  // the refusal does not depend on when the test runs.
  await dialogo.getByLabel('Data de nascimento').fill(`${new Date().getFullYear() - 17}-01-01`);
  await salvar.click();
  await expect(recusa).toHaveText('O Quorbel é só para maiores de 18 anos.');
  await expect(dialogo.getByLabel('Data de nascimento')).toBeFocused();
  await dialogo.getByLabel('Data de nascimento').fill('1990-01-01');
  // Pressing twice must still leave the person in the application with the data saved. The name
  // typed as 'elis regina DA costa' comes back as 'Elis Regina da Costa', with the particle in
  // lower case.
  await salvar.dblclick();
  await abrirMenu(page, 'Privacidade e dados');
  await expect(page.getByLabel('Nome completo')).toHaveValue('Elis Regina da Costa');
});

test('a pessoa leva os seus dados, esconde o que joga e exclui a conta em todas as abas', async ({ browser }) => {
  const page = await abrir(browser, 'Fabi');
  const outraAba = await page.context().newPage();
  await outraAba.goto(`${servidor.url}/app`);
  await expect(outraAba.locator('#eu-nome')).toHaveText('Fabi');
  await abrirMenu(page, 'Privacidade e dados');

  // As with the file chooser, the wait starts before the click that causes the event.
  const baixando = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Baixar meus dados' }).click();
  const arquivo = await baixando;
  expect(arquivo.suggestedFilename()).toBe('quorbel-meus-dados.json');
  // `path()` waits for the download to finish, so the file is complete when it is read.
  const dados = JSON.parse(readFileSync(await arquivo.path(), 'utf8'));
  expect(dados.conta).toMatchObject({ usuario: 'Fabi', nomeCompleto: 'Fabi Lima' });
  await expect(page.getByText('Seus dados foram baixados (quorbel-meus-dados.json).')).toBeVisible();

  const mostrar = page.getByRole('switch', { name: /^Mostrar atividades recentes/ });
  // Only the first request fails, because of `times: 1`. The switch has to return to its previous
  // position after that failure, and the same click then works the second time.
  await page.route('**/api/conta/atividade', (rota) => rota.abort(), { times: 1 });
  await mostrar.click();
  await expect(page.getByText('Não consegui falar com o servidor.')).toBeVisible();
  await expect(mostrar).toBeChecked();
  await mostrar.click();
  await expect(page.getByText('Atividades recentes escondidas e apagadas.')).toBeVisible();
  await page.getByLabel('Nome completo').fill('Fabi');
  await page.getByRole('button', { name: 'Salvar dados' }).click();
  await expect(page.getByRole('alert')).toHaveText('Informe nome e sobrenome.');
  await page.getByLabel('Nome completo').fill('fabiana lima');
  await page.getByRole('button', { name: 'Salvar dados' }).click();
  await expect(page.getByText('Dados atualizados.')).toBeVisible();
  await page.getByRole('button', { name: 'Fechar' }).click();
  // Opening the dialog again shows what was saved, and not what was left in the fields: the switch
  // stays off and 'fabiana lima' has gained its capitals.
  await abrirMenu(page, 'Privacidade e dados');
  await expect(mostrar).not.toBeChecked();
  await expect(page.getByLabel('Nome completo')).toHaveValue('Fabiana Lima');

  await page.getByRole('button', { name: 'Excluir minha conta' }).click();
  const excluir = page.getByRole('dialog', { name: 'Excluir minha conta?' });
  await excluir.getByLabel('Confirme com a sua senha').fill('outra');
  await page.keyboard.press('Enter');
  await expect(excluir.getByRole('alert')).toHaveText('Senha incorreta.');
  // Typed with no click on the field, so the refusal must leave the focus there with the wrong
  // text selected or cleared. Otherwise the password would be added after 'outra' and refused
  // again.
  await page.keyboard.type(SENHA);
  await excluir.getByRole('button', { name: 'Excluir para sempre' }).click();
  // The other tab did nothing, and still has to leave the application when the account ends.
  for (const aba of [page, outraAba]) await aba.waitForURL(`${servidor.url}/`);
  await page.goto(`${servidor.url}/app`);
  await page.waitForURL('**/entrar?*');
});

test('a conta que acaba no meio de uma transmissão sai da página sem que o navegador pergunte nada', async ({
  browser,
}) => {
  // The e-mail is the one given to the server as FUNDADOR_EMAIL, and the ban below is requested as
  // this person.
  const chefe = await abrirPessoa(browser, servidor.url, 'Chefe', '/version', 'chefe@x.test');
  const [ana] = await abrirTurma(browser, servidor.url, ['Ana'], { antesDeAbrir: ([dona]) => porTelaDeProva(dona) });
  // The ban is requested through a post, so Ana needs one of her own before she starts
  // transmitting.
  const { post } = await pedirComo<{ post: { id: number } }>(ana, 'POST', '/comunidade/posts', { texto: 'oi' });
  await entrarNaVoz(ana);
  await compartilharTela(ana);
  await pedirComo(chefe, 'POST', `/comunidade/moderacao/posts/${post.id}`, { acao: 'banir' });
  await ana.waitForURL(`${servidor.url}/`);
});

test('sair da conta numa aba tira do ar a tela que outra transmite', async ({ browser }) => {
  const [ana] = await abrirTurma(browser, servidor.url, ['Ana'], { antesDeAbrir: ([dona]) => porTelaDeProva(dona) });
  // Quem não quisesse sair da página ficaria nela, ao vivo e sem conta.
  ana.on('dialog', (pergunta) => pergunta.dismiss());
  await entrarNaVoz(ana);
  await compartilharTela(ana);
  // Same context, therefore same session: signing out here also ends it for the tab that is
  // transmitting.
  const outraAba = await ana.context().newPage();
  await outraAba.goto(`${servidor.url}/app`);
  await outraAba.getByRole('button', { name: 'Sair da conta' }).click();
  await outraAba.getByRole('button', { name: 'Sair', exact: true }).click();
  // If the transmitting page asked for confirmation before leaving, the handler above would
  // refuse, the page would stay, and this wait would run out.
  await ana.waitForURL('**/entrar?*');
});

test('o nome, a biografia e o jogo de alguém aparecem na hora a quem está na sala', async ({ browser }) => {
  const gabi = await abrir(browser, 'Gabi');
  const convite = await criarSala(gabi, 'Jogatina');
  // The invite is a full address, but the helper expects a path on the server.
  const helo = await abrir(browser, 'Helô', new URL(convite).pathname);
  await helo.getByRole('button', { name: /^Entrar/ }).click();
  const membros = helo.getByRole('complementary', { name: 'Membros' });
  // Helô already sees Gabi before anything changes, so the new name and the game below have to
  // reach an open page, with no reload.
  await expect(membros.getByText('Gabi')).toBeVisible();

  await abrirMenu(gabi, 'Biografia Escrever');
  await gabi.getByLabel('Sobre mim').fill('Joga de tudo.\nRecife');
  // The line break counts too: 13 characters, the break and 6 more make 20.
  await expect(gabi.getByText('20/190')).toBeVisible();
  await gabi.getByRole('button', { name: 'Salvar' }).click();
  await expect(gabi.getByText('Biografia salva.')).toBeVisible();
  await abrirMenu(gabi, 'Nome de usuário Gabi');
  await gabi.getByLabel('Novo nome de usuário').fill('Gabriela');
  await expect(gabi.getByText('✓ Nome disponível')).toBeVisible();
  await gabi.keyboard.press('Enter');
  await expect(membros.getByText('Gabriela')).toBeVisible();

  // O aplicativo do computador, que sabe o que se joga.
  const cookies = (await gabi.context().cookies()).map(({ name, value }) => `${name}=${value}`).join('; ');
  // With the cookies of Gabi's browser, this connection enters as the same person, though it is
  // outside the browser.
  const aplicativo = await entrar(abrirSocket(servidor.url, {}, { cookie: cookies }));
  aplicativo.socket.emit('sala:atividade', { jogo: 'Xadrez' });
  await expect(membros.getByText('🎮 Xadrez')).toBeVisible();
  const ontem = Date.now() - 24 * 60 * 60_000;
  // The two marks receive the start and the end: 95 minutes that finished 24 hours ago, shown
  // later as '1 h 35 min' and 'ontem'. The row is looked up by 'Gabriela' because the rename has
  // already happened, and it is written before the card is opened.
  servidor.gravar(
    "INSERT INTO atividades (usuario_id, jogo, inicio, fim) SELECT id, 'Damas', ?, ? FROM usuarios WHERE usuario = 'Gabriela'",
    ontem - 95 * 60_000,
    ontem,
  );
  await membros.getByText('Gabriela').click();
  const cartao = helo.getByRole('dialog', { name: 'Perfil de Gabriela' });
  await expect(cartao).toContainText('Joga de tudo.');
  // There is no space between label and game because the text of neighbouring elements is read
  // joined together.
  await expect(cartao).toContainText('Jogando agoraXadrez');
  await expect(cartao).toContainText('Jogou ontemDamas1 h 35 min nos últimos 14 dias');
  // This socket was opened by the test and not by a page, so closing the browser would not end it.
  aplicativo.socket.close();
});
