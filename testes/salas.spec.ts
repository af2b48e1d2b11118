/*
 * Drives one real server through several browsers at once and checks that what one person does
 * shows up, or stops showing, on the others' screens. Each test opens its own people, builds its
 * rooms through the screen, and uses pedirComo for steps whose screen is not the point. The long
 * conversation is a function of the base address, so it runs both directly on the server and
 * behind the proxy. Steps inside a test build on the ones before them and cannot be reordered.
 * Where timing matters, a test holds back requests or socket messages and releases them itself.
 */
import { type Browser, expect } from '@playwright/test';
import { abrirPessoa, conversa, criarSala, escrever, pedirComo, test, usarConvite } from './pessoas.ts';
import { subirProxy, temNginx } from './proxy.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  // Runs once per worker, so the tests in that worker share one server and the data earlier tests
  // left in it.
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500' });
});
test.afterAll(() => servidor.parar());

/**
 * raiz is the base address without a trailing path: pages open under it and the invite link must
 * start with it.
 */
async function tresPessoasConversam(browser: Browser, raiz: string): Promise<void> {
  const ana = await abrirPessoa(browser, raiz, 'Ana');
  const link = await criarSala(ana, 'Estudos 📚');
  const bia = await abrirPessoa(browser, raiz, 'Bia', link.slice(raiz.length));
  await expect(bia.getByRole('heading')).toHaveText('Estudos 📚');
  await bia.getByRole('button', { name: /^Entrar/ }).click();
  const caio = await abrirPessoa(browser, raiz, 'Caio');
  // The invite has to work in lower case too, as when someone retypes it.
  await usarConvite(caio, link.toLowerCase());
  await expect(caio.getByText('Bem-vindo à sala!')).toBeVisible();
  const membros = ana.getByRole('complementary', { name: 'Membros' });
  // An array here demands exactly this many elements in this order, so a missing, extra or
  // misplaced member fails the test.
  await expect(membros.locator('.membro')).toHaveText([/Ana/, /Bia/, /Caio/]);

  // Quem escreve aparece escrevendo, e o texto chega a todos.
  await bia.getByLabel('Mensagem', { exact: true }).pressSequentially('oi, gente');
  await expect(ana.getByText('Bia está digitando')).toBeVisible();
  await bia.keyboard.press('Enter');
  await expect(ana.getByText('Bia está digitando')).toBeHidden();
  await escrever(caio, 'veja www.x.test/a.');
  // The final dot of the sentence stays out of the link, and an address written without a scheme
  // gets https.
  await expect(ana.getByRole('link', { name: 'www.x.test/a' })).toHaveAttribute('href', 'https://www.x.test/a');

  // Responder, editar, reagir, fixar e apagar.
  const daBia = ana.locator('.msg', { hasText: 'oi, gente' }).first();
  await daBia.hover();
  await daBia.getByTitle('Responder').click();
  await escrever(ana, 'oi, Bia!');
  await expect(caio.locator('.msg-resposta')).toHaveText('@Biaoi, gente');
  // Bia's box is empty after her Enter, and there the up arrow opens her last message for editing.
  await bia.keyboard.press('ArrowUp');
  await expect(bia.getByText('Editando mensagem')).toBeVisible();
  await escrever(bia, 'oi, pessoal');
  // The quote follows the edit: it shows the original's current text, not a copy from when Ana
  // replied.
  await expect(caio.locator('.msg-resposta')).toHaveText('@Biaoi, pessoal');
  await expect(caio.getByText('(editada)')).toBeVisible();
  const noCaio = caio.locator('.msg', { hasText: 'oi, Bia!' });
  await noCaio.hover();
  await noCaio.getByTitle('Reagir com 👍').click();
  await expect(ana.getByTitle('Caio reagiu com 👍')).toHaveText('👍1');
  // Caio did not create the room, so he is offered no way to pin; Ana does it below.
  await expect(noCaio.getByTitle('Fixar mensagem')).toHaveCount(0);
  // Locators are looked up again at each use, so daBia stopped matching once the text was edited.
  // Ana's reply quotes the same words and matches as well, hence first() to take the original.
  const editada = ana.locator('.msg', { hasText: 'oi, pessoal' }).first();
  await editada.click({ button: 'right' });
  await ana.getByRole('menuitem', { name: 'Fixar mensagem' }).click();
  await expect(bia.getByTitle('Mensagem fixada')).toBeVisible();
  await editada.click({ button: 'right' });
  await ana.getByRole('menuitem', { name: 'Apagar mensagem' }).click();
  // Without exact, 'Apagar' would match by substring every button whose name contains it.
  await ana.getByRole('button', { name: 'Apagar', exact: true }).click();
  await expect(caio.getByText('Mensagem original apagada')).toBeVisible();

  // Outro canal: o que chega lá fica por ler até alguém abrir.
  const salaId = new URL(ana.url()).searchParams.get('sala') ?? '';
  // Created through the API under 'Dúvidas', the channel is listed in lower case, which is what
  // the patterns below look for.
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'Dúvidas', tipo: 'texto' });
  const canais = (de: typeof ana) => de.getByRole('complementary', { name: 'Canais' });
  await canais(ana)
    .getByRole('button', { name: /^dúvidas/ })
    .click();
  await escrever(ana, 'alguém entendeu?');
  // The button's text is the channel's name followed by the unread count, so one unread message
  // reads '#dúvidas1'; opening the channel takes the 1 away.
  await expect(canais(bia).getByRole('button', { name: /^dúvidas/ })).toHaveText('#dúvidas1');
  await canais(bia)
    .getByRole('button', { name: /^dúvidas/ })
    .click();
  await expect(bia.getByText('alguém entendeu?')).toBeVisible();
  await expect(canais(bia).getByRole('button', { name: /^dúvidas/ })).toHaveText('#dúvidas');
  await caio.getByRole('button', { name: 'Início' }).click();
  await expect(caio).toHaveTitle('(1) Quorbel');
  // A reload throws away the page's memory, so the count seen afterwards has to come from
  // something kept outside it.
  await caio.reload();
  await expect(caio.locator('.bolha-badge')).toHaveText('1');

  // Sair, e ser removido.
  await bia
    .getByRole('button', { name: /Estudos/, exact: false })
    .and(bia.locator('#titulo-sala'))
    .click();
  // The menu item only asks; the button of the same name in the next step confirms.
  await bia.getByRole('menuitem', { name: 'Sair da sala' }).click();
  await bia.getByRole('button', { name: 'Sair da sala' }).click();
  await expect(bia.getByRole('heading', { name: 'Amigos' })).toBeVisible();
  // Leaving by choice must not be announced as if she had been removed.
  await expect(bia.getByRole('alert')).toHaveCount(0);
  await expect(membros.locator('.membro')).toHaveText([/Ana/, /Caio/]);
  for (const page of [ana, bia, caio]) await page.context().close();
}

test('três pessoas criam uma sala, se encontram nela e conversam', async ({ browser }) => {
  await tresPessoasConversam(browser, servidor.url);
});

test('atrás de um proxy que tira o prefixo, a conversa é a mesma', async ({ browser }) => {
  test.skip(!temNginx(), 'precisa do nginx');
  const proxy = await subirProxy(servidor.porta);
  try {
    await tresPessoasConversam(browser, proxy.url);
  } finally {
    // In a finally, so a conversation that fails halfway doesn't leave the proxy running.
    await proxy.parar();
  }
});

test('quem perde a sessão volta ao login e, de lá, à conversa em que estava', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await criarSala(ana, 'Volta');
  const conversaAberta = ana.url();
  // Drops the session on the browser's side only; the page finds out when it reloads.
  await ana.context().clearCookies();
  await ana.reload();
  // The return address is path and query without the origin, encoded whole: '/app?sala=7' would
  // travel as '%2Fapp%3Fsala%3D7'.
  await expect(ana).toHaveURL(
    `${servidor.url}/entrar?voltar=${encodeURIComponent(new URL(conversaAberta).pathname + new URL(conversaAberta).search)}`,
  );
});

test('quem sai da conta numa aba sai também das outras', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await criarSala(ana, 'Duas abas');
  // A page of the same context shares its cookies, which makes this a second tab of one session
  // and not a second person.
  const outra = await ana.context().newPage();
  await outra.goto(`${servidor.url}/app`);
  await outra.getByRole('button', { name: 'Sair da conta' }).click();
  await outra.getByRole('button', { name: 'Sair', exact: true }).click();
  // The tab that was left in a conversation goes to the login with a way back; the one where she
  // signed out goes to the site's root.
  await expect(ana).toHaveURL(/\/entrar\?voltar=/);
  await expect(outra).toHaveURL(`${servidor.url}/`);
});

test('o que a pessoa faz numa página aparece nas outras dela', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const convite = await criarSala(ana, 'Da Ana');
  const [bia, caio] = [
    await abrirPessoa(browser, servidor.url, 'Bia'),
    await abrirPessoa(browser, servidor.url, 'Caio'),
  ];
  const noTelefone = await bia.context().newPage();
  await noTelefone.goto(`${servidor.url}/app`);
  // Her name on screen marks the second page as loaded for Bia before the changes below begin.
  await expect(noTelefone.locator('#eu-nome')).toHaveText('Bia');
  const naTrilha = (nome: string) =>
    noTelefone.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: nome, exact: true });

  await criarSala(bia, 'Da Bia');
  await expect(naTrilha('Da Bia')).toBeVisible();
  await usarConvite(bia, convite);
  await expect(naTrilha('Da Ana')).toBeVisible();
  await bia.getByRole('button', { name: 'Da Ana', exact: true }).first().click({ button: 'right' });
  await bia.getByRole('menuitem', { name: 'Silenciar sala' }).click();
  // The muted state is part of the button's name. As naTrilha matches exactly, plain 'Da Ana'
  // would no longer find it.
  await expect(naTrilha('Da Ana (silenciada)')).toBeVisible();

  const abertaId = new URL(ana.url()).searchParams.get('sala');
  // Makes the room public, so that Caio can enter below without an invite.
  await pedirComo(ana, 'POST', `/salas/${abertaId}/vitrine`, { publica: true });
  await caio.getByRole('button', { name: 'Início' }).click();
  const noutra = await caio.context().newPage();
  await noutra.goto(`${servidor.url}/app`);
  await expect(noutra.locator('#eu-nome')).toHaveText('Caio');
  await pedirComo(caio, 'POST', `/comunidade/salas/${abertaId}/entrar`);
  await expect(noutra.getByRole('button', { name: 'Da Ana', exact: true })).toBeVisible();

  // As conversas diretas também: abertas, fechadas e abertas de novo.
  const { usuario } = await pedirComo<{ usuario: { id: string } }>(ana, 'GET', '/auth/eu');
  const abrir = () => pedirComo<{ dm: { salaId: string } }>(bia, 'POST', '/dms', { usuarioId: usuario.id });
  const conversaComAna = noTelefone.locator('.dm', { hasText: 'Ana' });
  const { dm } = await abrir();
  await expect(conversaComAna).toBeVisible();
  // Closing removes the conversation from her list on the other page, and calling abrir again must
  // bring it back there.
  await pedirComo(bia, 'DELETE', `/dms/${dm.salaId}`);
  await expect(conversaComAna).toHaveCount(0);
  await abrir();
  await expect(conversaComAna).toBeVisible();
});

test('só com o teclado dá para escrever, responder, editar e mudar de sala', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await criarSala(ana, 'Primeira');
  await escrever(ana, 'oi');
  await criarSala(ana, 'Segunda');
  await ana.getByLabel('Mensagem', { exact: true }).focus();
  await ana.keyboard.type('olá');
  await ana.keyboard.press('Enter');
  await expect.poll(() => conversa(ana)).toEqual(['olá']);

  // Names the focused element by its title, or by its aria-label when it has no title.
  const foco = () =>
    ana.evaluate(
      () => document.activeElement?.getAttribute('title') ?? document.activeElement?.getAttribute('aria-label'),
    );
  // Presses the key until the focus reaches the label, with no press at all if it is already
  // there. The limit of 40 turns an unreachable label into a failed expect instead of an endless
  // loop.
  const irAte = async (rotulo: string, tecla = 'Shift+Tab') => {
    for (let passos = 0; passos < 40 && (await foco()) !== rotulo; passos++) await ana.keyboard.press(tecla);
    expect(await foco()).toBe(rotulo);
  };
  // O Tab para na conversa uma vez só; as setas vão às mensagens e aos botões de cada uma.
  await ana.keyboard.press('Shift+Tab');
  await irAte('Responder', 'ArrowRight');
  await ana.keyboard.press('Enter');
  await ana.keyboard.type('respondo a mim');
  await ana.keyboard.press('Enter');
  await expect(ana.locator('.msg-resposta')).toHaveText('@Anaolá');
  // The up arrow reopens the message just sent with the cursor at its end, so typing '!' gives
  // 'respondo a mim!'.
  await ana.keyboard.press('ArrowUp');
  await ana.keyboard.type('!');
  await ana.keyboard.press('Enter');
  await expect.poll(() => conversa(ana)).toEqual(['olá', 'respondo a mim! (editada)']);
  await ana.keyboard.press('Shift+Tab');
  await ana.keyboard.press('ArrowUp');
  await irAte('Responder', 'ArrowRight');
  await ana.keyboard.press('Enter');
  await expect(ana.getByText('Respondendo a Ana')).toBeVisible();
  await ana.keyboard.press('Escape');
  await irAte('Primeira');
  await ana.keyboard.press('Enter');
  await expect.poll(() => conversa(ana)).toEqual(['oi']);

  // Com a tela ampliada as colunas viram gavetas, e o Esc fecha a gaveta, não a sala.
  await ana.setViewportSize({ width: 720, height: 450 });
  await irAte('Menu');
  await ana.keyboard.press('Enter');
  // Opening the drawer moves the focus into it. The first Escape closes it and returns the focus
  // to the button that opened it; only the second leaves the room.
  await expect(ana.getByRole('complementary', { name: 'Canais' })).toBeFocused();
  await ana.keyboard.press('Escape');
  await expect(ana.getByRole('button', { name: 'Menu' })).toBeFocused();
  await ana.keyboard.press('Escape');
  await expect(ana.getByRole('heading', { name: 'Amigos' })).toBeVisible();
});

test('a última sala pedida vence, e o que se escreve espera no canal em que foi escrito', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const enderecos: string[] = [];
  for (const nome of ['Alfa', 'Beta', 'Gama']) {
    await criarSala(ana, nome);
    enderecos.push(ana.url());
  }
  const [alfa = '', ...outras] = enderecos;
  // Sem nada guardado delas, a página espera pelo servidor. O ponteiro em cima da bolha já as buscaria.
  await ana.evaluate(() => localStorage.clear());
  await ana.goto(alfa);
  // Fires only the click event, without moving the pointer, so no hover comes before it.
  const pedir = (nome: string) => ana.getByRole('button', { name: nome, exact: true }).first().dispatchEvent('click');
  const caixa = ana.getByLabel('Mensagem', { exact: true });
  await escrever(ana, 'na Alfa');
  await expect.poll(() => conversa(ana)).toEqual(['na Alfa']);
  // Left unsent on purpose: the last step of the test expects to find it again in Alfa.
  await caixa.fill('só para a Alfa');

  const liberar: (() => void)[] = [];
  for (const endereco of outras) {
    const salaId = new URL(endereco).searchParams.get('sala');
    // Each request for Beta or Gama waits here until its function in liberar is called, which
    // makes the server look slow for these two rooms alone.
    await ana.route(`**/api/salas/${salaId}`, (rota) => liberar.push(() => rota.continue()));
  }
  await pedir('Gama');
  await pedir('Beta');
  // While Beta loads, the box must already have let go of Alfa's draft, or an Enter would publish
  // it in the wrong room.
  await expect(caixa).toHaveValue('');
  // Um Enter antes da hora não manda nada a lugar nenhum.
  await escrever(ana, 'na Beta');
  // Empties the queue and releases the requests in the order they came, Gama's before Beta's if
  // both were made. The routes stay in place, so later requests for these rooms are held and never
  // released: coming back to Beta below cannot depend on a new answer.
  for (const deixar of liberar.splice(0)) deixar();
  await expect(ana.locator('#titulo-sala')).toHaveText('Beta');
  // The Enter pressed during the wait sent nothing, and the text stayed as Beta's draft.
  await expect(caixa).toHaveValue('na Beta');
  await caixa.press('Enter');
  await expect.poll(() => conversa(ana)).toEqual(['na Beta']);

  // Quem se arrepende da sala que demora volta à de antes.
  await pedir('Gama');
  await pedir('Beta');
  await expect.poll(() => conversa(ana)).toEqual(['na Beta']);
  await pedir('Alfa');
  await expect.poll(() => conversa(ana)).toEqual(['na Alfa']);
  await expect(caixa).toHaveValue('só para a Alfa');
});

test('o que muda na sala debaixo da pessoa a leva para onde ela ainda pode estar', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const convites = [await criarSala(ana, 'Fica'), await criarSala(ana, 'Some')];
  const salaId = new URL(ana.url()).searchParams.get('sala');
  const bia = await abrirPessoa(browser, servidor.url, 'Bia');
  // The invite's code is the last segment of its link: '/a/b/xyz' gives 'xyz'.
  for (const convite of convites) await pedirComo(bia, 'POST', `/convites/${convite.split('/').at(-1)}/aceitar`);
  // While null, socket messages pass straight through; while an array, they pile up in it in order
  // of arrival.
  let atrasados: (() => void)[] | null = null;
  // Has to be set before the goto below, since only sockets opened afterwards are routed. Only the
  // direction from server to page is intercepted; what the page sends still goes out by itself.
  await bia.routeWebSocket(/socket\.io/, (pagina) => {
    const doServidor = pagina.connectToServer();
    doServidor.onMessage((parte) => (atrasados ? atrasados.push(() => pagina.send(parte)) : pagina.send(parte)));
  });
  await bia.goto(`${servidor.url}/app?sala=${salaId}`);
  const [canal, caixa] = [bia.getByRole('heading', { level: 1 }), bia.getByLabel('Mensagem', { exact: true })];

  const novo = { nome: 'avisos', tipo: 'texto' };
  const { canal: avisos } = await pedirComo<{ canal: { id: string } }>(ana, 'POST', `/salas/${salaId}/canais`, novo);
  // Sets the channel's restrictions as Ana; calling it with an empty object lifts those set
  // before.
  const restringir = (permissoes: object) => pedirComo(ana, 'PATCH', `/canais/${avisos.id}`, { permissoes });
  await bia.getByRole('button', { name: 'avisos' }).click();
  await expect(caixa).toBeEnabled();
  await restringir({ escritaRestrita: true });
  await expect(caixa).toBeDisabled();
  await expect(caixa).toHaveAttribute('placeholder', 'Só alguns cargos podem enviar mensagens em #avisos');

  // Trancado ou excluído, o canal aberto dá lugar ao primeiro em que ela entra.
  await restringir({ acessoRestrito: true });
  await expect(canal).toHaveText('geral');
  await expect(caixa).toBeEnabled();
  await bia.getByRole('button', { name: 'avisos' }).click();
  // A channel she cannot enter stays in her list, and clicking it explains why instead of opening
  // it.
  await expect(bia.getByRole('alert')).toHaveText('Você não tem acesso a este canal.');
  await restringir({});
  // The change reaches Bia's page on its own time; clicking before the lock disappears would only
  // bring the refusal again.
  await expect(bia.getByTitle('Você não tem acesso a este canal')).toHaveCount(0);
  await bia.getByRole('button', { name: 'avisos' }).click();
  await expect(canal).toHaveText('avisos');
  let sumir = () => {};
  const sumiu = new Promise<void>((pronto) => {
    sumir = pronto;
  });
  // Holds the upload until sumir is called, so the channel is deleted while the file is still on
  // its way.
  await bia.route('**/anexos/partes', (rota) => sumiu.then(() => rota.continue()));
  const segredo = { name: 'segredo.zip', mimeType: 'application/zip', buffer: Buffer.from('oi') };
  await bia.locator('input[type=file]').setInputFiles(segredo);
  await caixa.fill('o que eu ia dizer');
  await pedirComo(ana, 'DELETE', `/canais/${avisos.id}`);
  await expect(canal).toHaveText('geral');
  // Nada do que se escreve se perde, e o Enter que já vinha não o publica em outro lugar; nem o arquivo que subia.
  await expect(caixa).toHaveValue('o que eu ia dizer');
  await expect(caixa).not.toBeFocused();
  // The upload now ends with another channel open. The file must still be waiting to be sent, and
  // its arrival must not pull the focus back to the box.
  sumir();
  await expect(bia.locator('.anexo-pendente')).toContainText('pronto');
  await expect(caixa).not.toBeFocused();
  // Nem o que ela mandou antes de saber que o canal sumia.
  await caixa.fill('');
  // Clears the draft and the attachment of the first round, so the second begins with nothing
  // pending.
  await bia.getByRole('button', { name: 'Remover' }).click();
  const outro = await pedirComo<{ canal: { id: string } }>(ana, 'POST', `/salas/${salaId}/canais`, novo);
  await bia.getByRole('button', { name: 'avisos' }).click();
  await expect(canal).toHaveText('avisos');
  await caixa.fill('tarde demais');
  // From here on Bia's page hears nothing from the server, so she presses Enter without knowing
  // that the channel is gone.
  atrasados = [];
  await pedirComo(ana, 'DELETE', `/canais/${outro.canal.id}`);
  await caixa.press('Enter');
  // The box empties as it does for any message sent; the refusal is still among the held messages.
  await expect(caixa).toHaveValue('');
  const chegam = atrasados;
  // Back to null before the replay, so new messages pass through. The loop doesn't await, so none
  // can slip in between and break the order.
  atrasados = null;
  for (const chegar of chegam) chegar();
  await expect(canal).toHaveText('geral');
  // Once the page learns of the deletion, the text that could not be published returns to the box,
  // without focus, in the channel that took its place.
  await expect(caixa).toHaveValue('tarde demais');
  await expect(caixa).not.toBeFocused();

  // Sem nenhum canal em que ela entre, o que se disse sai da tela; de volta, ele se abre sozinho.
  const geralDe = async (sala: string | null) =>
    (await pedirComo<{ canalPadrao: string }>(ana, 'GET', `/salas/${sala}`)).canalPadrao;
  const geral = await geralDe(salaId);
  await escrever(ana, 'só entre nós');
  await expect(bia.getByText('só entre nós')).toBeVisible();
  // Hides the room's default channel from Bia, which leaves her none to fall back on.
  await pedirComo(ana, 'PATCH', `/canais/${geral}`, { permissoes: { verRestrito: true } });
  await expect(bia.getByText('só entre nós')).toHaveCount(0);
  await pedirComo(ana, 'PATCH', `/canais/${geral}`, { permissoes: {} });
  // No click here: the channel has to reopen by itself when it becomes visible again.
  await expect(bia.getByText('só entre nós')).toBeVisible();

  await pedirComo(ana, 'DELETE', `/salas/${salaId}`);
  await expect(bia.getByRole('alert')).toHaveText('Essa sala foi excluída.');
  await expect(bia.locator('#titulo-sala')).toHaveText('Fica');
  const { usuario } = await pedirComo<{ usuario: { id: string } }>(bia, 'GET', '/auth/eu');
  const fica = new URL(bia.url()).searchParams.get('sala');
  // Quem é expulso de uma sala que não está na tela também a perde.
  const naTrilha = bia.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: 'Fica' });
  // Leaves the room on screen first, so that Ana's next message counts as unread and the removal
  // hits a room that isn't open.
  await bia.getByRole('button', { name: 'Início' }).click();
  await expect(canal).toHaveText('Amigos');
  await expect(naTrilha).toBeVisible();
  // O que está por ler num canal que se tranca para ela deixa de contar.
  await expect(ana.locator('#titulo-sala')).toHaveText('Fica');
  await escrever(ana, 'quem leu?');
  await expect(naTrilha).toContainText('1');
  // The count must drop although Bia never read the message, since she can no longer open the
  // channel that holds it.
  await pedirComo(ana, 'PATCH', `/canais/${await geralDe(fica)}`, { permissoes: { verRestrito: true } });
  await expect(naTrilha).not.toContainText('1');
  await pedirComo(ana, 'DELETE', `/salas/${fica}/membros/${usuario.id}`);
  await expect(naTrilha).toHaveCount(0);
});
