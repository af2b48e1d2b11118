/*
 * Checks what becomes of unfinished writing, whether text, a file, a reply or an edit, when
 * something changes around it: the channel, the room, a permission, the account or the connection.
 * The usual setup is a room kept by Ana with Bia as a member. Bia acts through the page, while
 * Ana's requests change things from outside, and the tests then read Bia's box, bar, pending file
 * and alert. Where a test expects that nothing happens, it first waits a fixed time or for a
 * visible sign, since such a check would otherwise pass too early.
 */
import { type Browser, expect, type Page } from '@playwright/test';
import { abrirLinha } from './linha.ts';
import { abrirPessoa, conversa, criarSala, escrever, pedirComo, SENHA, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500' });
});
test.afterAll(() => servidor.parar());

/**
 * The exact match matters because a plain label matches by substring, and labels such as "Mensagem
 * para Bia" also occur.
 */
const caixa = (page: Page) => page.getByLabel('Mensagem', { exact: true });
const barra = (page: Page) => page.locator('.compositor-barra');
const pendente = (page: Page) => page.locator('.anexo-pendente');
const aviso = (page: Page) => page.getByRole('alert');
/**
 * Waits for the heading to change, so that what follows acts on the new channel and not on the one
 * being left. The name is matched from its start, which leaves room for more text after it on the
 * button.
 */
const abrirCanal = async (page: Page, nome: string) => {
  await page.getByRole('button', { name: new RegExp(`^${nome}`) }).click();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText(nome);
};
/**
 * Sets the file on the input directly, without a file chooser, and does not wait for the upload.
 * Tests that need it finished wait for "pronto".
 */
const anexar = (page: Page, name: string) =>
  page.locator('input[type=file]').setInputFiles({ name, mimeType: 'application/zip', buffer: Buffer.from('oi') });

/** Ana cuida de uma sala com um canal a mais, e Bia escreve nela. */
async function duasPessoas(browser: Browser) {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const convite = await criarSala(ana, 'Empresa');
  // The room's id is read from the "sala" parameter of Ana's address, so she has to be in the new
  // room at this point.
  const salaId = new URL(ana.url()).searchParams.get('sala') ?? '';
  const criar = (nome: string) =>
    pedirComo<{ canal: { id: string } }>(ana, 'POST', `/salas/${salaId}/canais`, { nome, tipo: 'texto' });
  const { canal: diretoria } = await criar('diretoria');
  const bia = await abrirPessoa(browser, servidor.url, 'Bia');
  // The code is the last segment of the invitation: one ending in "/convite/AB12" gives "AB12".
  await pedirComo(bia, 'POST', `/convites/${convite.split('/').at(-1)}/aceitar`);
  await bia.goto(ana.url());
  // An enabled box means that Bia is in the room and may write, so the tests can start typing at
  // once.
  await expect(caixa(bia)).toBeEnabled();
  return { ana, bia, salaId, criar, diretoria };
}

test('o que se compõe é de um canal: nada vai parar em outro, e na volta tudo continua', async ({ browser }) => {
  const { ana, bia } = await duasPessoas(browser);
  await abrirCanal(bia, 'diretoria');
  await escrever(bia, 'a reunião é às nove');
  await expect(bia.locator('.msg')).toHaveCount(1);
  // Checks that "geral" shows nothing of what waits in "diretoria", then goes back. The caller
  // checks what has returned, and needs "geral" to hold no draft of its own.
  const irEVoltar = async () => {
    await abrirCanal(bia, 'geral');
    await expect(caixa(bia)).toHaveValue('');
    await expect(barra(bia)).toBeHidden();
    await expect(pendente(bia)).toHaveCount(0);
    await abrirCanal(bia, 'diretoria');
  };

  await anexar(bia, 'salarios.xlsx');
  await expect(pendente(bia)).toContainText('pronto');
  await abrirCanal(bia, 'geral');
  // Sent while the file still waits in the other channel. Ana must receive the text with no
  // attachment.
  await escrever(bia, 'oi gente');
  await abrirCanal(ana, 'geral');
  await expect(ana.locator('.msg')).toHaveText(/oi gente/);
  await expect(ana.locator('.anexo')).toHaveCount(0);
  await abrirCanal(bia, 'diretoria');
  await expect(pendente(bia)).toContainText('salarios.xlsx');
  // O arquivo que já está ali não dá lugar a outro.
  await anexar(bia, 'outro.zip');
  await expect(aviso(bia)).toContainText('Um arquivo por vez');
  await expect(pendente(bia)).toContainText('salarios.xlsx');

  await caixa(bia).fill('segue a lista');
  await bia.locator('.msg').hover();
  await bia.getByTitle('Responder').click();
  await irEVoltar();
  await expect(barra(bia)).toContainText('Respondendo a Bia');
  await expect(caixa(bia)).toHaveValue('segue a lista');

  // The edit starts on top of a reply that already has text in the box. That text has to be kept
  // underneath until the edit is finished.
  await bia.locator('.msg').click({ button: 'right' });
  await bia.getByRole('menuitem', { name: 'Editar' }).click();
  await caixa(bia).fill('a reunião é às dez');
  await irEVoltar();
  await expect(barra(bia)).toContainText('Editando mensagem');

  // Recarregada, a página pergunta pelo arquivo, que é só o que se perde, e volta ao canal em que ela escrevia.
  bia.once('dialog', (pergunta) => pergunta.accept());
  await bia.reload();
  await expect(bia.getByRole('heading', { level: 1 })).toHaveText('diretoria');
  await expect(barra(bia)).toContainText('Editando mensagem');
  await expect(caixa(bia)).toHaveValue('a reunião é às dez');
  await caixa(bia).press('Enter');
  // The channel holds a single message, and this check accepts only one match. An edit sent as a
  // new message would make two and fail here.
  await expect(bia.locator('.msg')).toContainText('a reunião é às dez');
  await expect(caixa(bia)).toHaveValue('segue a lista');
});

test('o que ia para um canal que sumiu espera a caixa ficar vazia, e o aviso diz qual era', async ({ browser }) => {
  const { ana, bia, criar, diretoria } = await duasPessoas(browser);
  await caixa(bia).fill('bom dia a to');
  await abrirCanal(bia, 'diretoria');
  let chegar = () => {};
  // The executor runs at once, so "chegar" already holds the resolver when the route below is set
  // up.
  const liberado = new Promise<void>((pronto) => {
    chegar = pronto;
  });
  // Holds the upload until "chegar" is called, so the channel disappears with its file still on
  // the way.
  await bia.route('**/anexos', (rota) => liberado.then(() => rota.continue()));
  await anexar(bia, 'salarios.xlsx');
  await caixa(bia).fill('só entre nós');
  await pedirComo(ana, 'DELETE', `/canais/${diretoria.id}`);
  await expect(aviso(bia)).toHaveText('#diretoria foi excluído.');
  // Bia falls back to "geral", where her earlier draft must not be overwritten by the text from
  // the deleted channel. The box is also left without focus, so keys meant for the old channel do
  // not land in this one.
  await expect(caixa(bia)).toHaveValue('bom dia a to');
  await expect(caixa(bia)).not.toBeFocused();
  await expect(pendente(bia)).toHaveCount(0);
  chegar();
  // Sending empties the box, and that is the moment for the text and file of the deleted channel
  // to appear in it. The upload was released only after the channel was gone, and must still end
  // as "pronto".
  await escrever(bia, 'bom dia a todos');
  await expect(caixa(bia)).toHaveValue('só entre nós');
  await expect(pendente(bia)).toContainText('pronto');
  await expect(caixa(bia)).not.toBeFocused();
  await expect(aviso(bia)).toContainText('#diretoria');
  await expect.poll(() => conversa(ana)).toEqual(['bom dia a todos']);

  // Também quando ele some com a pessoa noutra sala.
  await bia.getByRole('button', { name: 'Remover' }).click();
  // Clears what came back, so the second half starts from an empty box.
  await caixa(bia).fill('');
  const { canal: vendas } = await criar('vendas');
  await abrirCanal(bia, 'vendas');
  await caixa(bia).fill('metas do mês');
  await bia.keyboard.press('Escape');
  await criarSala(bia, 'Casa');
  await pedirComo(ana, 'DELETE', `/canais/${vendas.id}`);
  // The rescued text belongs to a channel of "Empresa", so it must not show up in "Casa". It
  // appears once Bia returns to the room.
  await expect(caixa(bia)).toHaveValue('');
  await bia.getByRole('button', { name: 'Empresa', exact: true }).click();
  await expect(caixa(bia)).toHaveValue('metas do mês');
  await expect(caixa(bia)).not.toBeFocused();
});

test('quem escreve noutro campo continua nele quando a conversa de trás muda sozinha', async ({ browser }) => {
  const { ana, bia, salaId, diretoria } = await duasPessoas(browser);
  // Gives Bia a second room to land in when she is taken out of "Empresa" further down.
  await criarSala(bia, 'Casa');
  await bia.getByRole('button', { name: 'Empresa', exact: true }).click();
  await abrirCanal(bia, 'diretoria');
  await bia.getByRole('button', { name: 'Emojis' }).click();
  const procurar = bia.getByLabel('Pesquisar emoji');
  await procurar.pressSequentially('cora');
  await pedirComo(ana, 'DELETE', `/canais/${diretoria.id}`);
  await expect(aviso(bia)).toHaveText('#diretoria foi excluído.');
  // Keyboard typing goes to whatever has the focus, unlike filling a named field. "cora" plus
  // "ção" makes "coração" only if the focus stayed in the search through the deletion.
  await bia.keyboard.type('ção');
  await expect(procurar).toHaveValue('coração');
  await bia.keyboard.press('Escape');

  // As configurações se fecham com a sala, e o resto do nome dela, com o Enter, sairia como mensagem na seguinte.
  const { usuario } = await pedirComo<{ usuario: { id: string } }>(bia, 'GET', '/auth/eu');
  const daBia = `/salas/${salaId}/membros/${usuario.id}`;
  await pedirComo(ana, 'POST', `${daBia}/papel`, { papel: 'admin' });
  await bia.locator('#titulo-sala').click();
  await bia.getByRole('menuitem', { name: 'Configurações da sala' }).click();
  await bia.getByLabel('Nome da sala').fill('Empresa n');
  await pedirComo(ana, 'DELETE', daBia);
  await expect(bia.locator('#titulo-sala')).toHaveText('Casa');
  await bia.keyboard.type('ova');
  // Checked before the value because a box that is still disabled can be empty as well, which
  // would prove nothing.
  await expect(caixa(bia)).toBeEnabled();
  await expect(caixa(bia)).toHaveValue('');
});

test('uma edição cuja mensagem alguém apaga não sai como mensagem nova', async ({ browser }) => {
  const { ana, bia } = await duasPessoas(browser);
  // Needs an empty conversation, as it waits for exactly one message. Arrow up in the empty box
  // opens that message for editing, and "um" becomes the unsaved "um, e".
  const editar = async (texto: string) => {
    await escrever(bia, texto);
    await expect(bia.locator('.msg')).toHaveCount(1);
    await caixa(bia).press('ArrowUp');
    await caixa(bia).fill(`${texto}, e`);
  };
  const apagar = async () => {
    await ana.locator('.msg').hover();
    await ana.getByTitle(/^Apagar/).click({ modifiers: ['Shift'] });
    await expect(ana.locator('.msg')).toHaveCount(0);
  };
  await editar('um');
  await apagar();
  await expect(aviso(bia)).toHaveText('A mensagem que você editava foi apagada.');
  // Goes on typing as someone who has not noticed the deletion. Neither these keys nor the Enter
  // may turn the lost edit into a message.
  await bia.keyboard.type(' mais');
  await bia.keyboard.press('Enter');
  await expect(barra(bia)).toBeHidden();
  await expect(caixa(bia)).toHaveValue('');

  // Nem a que some enquanto a edição espera noutra sala.
  await editar('dois');
  await criarSala(bia, 'Casa');
  await apagar();
  await bia.getByRole('button', { name: 'Empresa', exact: true }).click();
  await expect(aviso(bia)).toHaveText('A mensagem que você editava foi apagada.');
  await expect(barra(bia)).toBeHidden();
  await expect(caixa(bia)).toHaveValue('');
  // Covers both halves: neither "um" with its additions nor "dois, e" may have gone out as a
  // message.
  expect(await conversa(ana)).toEqual([]);
});

test('sem linha, uma edição continua na caixa, com o teclado nela', async ({ browser }) => {
  const { ana, bia } = await duasPessoas(browser);
  const linha = await abrirLinha(servidor.porta);
  // Bia reaches the server through the line, which can be broken, while Ana stays connected
  // directly. The query is taken from Ana's address so that the same room opens.
  await bia.goto(`http://127.0.0.1:${linha.porta}/app${new URL(ana.url()).search}`);
  await escrever(bia, 'às nove');
  await expect(bia.locator('.msg')).toHaveCount(1);
  await caixa(bia).press('ArrowUp');
  await caixa(bia).fill('às dez');
  linha.derrubar();
  // Enter has to come after the page has noticed the loss, or the edit could still be sent.
  await expect(bia.locator('#conexao')).not.toHaveText('online');
  await bia.keyboard.press('Enter');
  await expect(aviso(bia)).toHaveText('Sem conexão.');
  linha.levantar();
  await expect(bia.locator('#conexao')).toHaveText('online', { timeout: 20_000 });
  // Typed without touching the box, so the focus must still be there. It continues the kept text:
  // "às dez" becomes "às dez em ponto".
  await bia.keyboard.type(' em ponto');
  await bia.keyboard.press('Enter');
  await expect(ana.locator('.msg')).toContainText('às dez em ponto');
  await linha.fechar();
});

test('quem deixa de poder escrever lê por quê, e o que escrevia volta com o direito', async ({ browser }) => {
  const { ana, bia, diretoria } = await duasPessoas(browser);
  // In this test an empty object lifts the restriction again.
  const restringir = (permissoes: object) => pedirComo(ana, 'PATCH', `/canais/${diretoria.id}`, { permissoes });
  await abrirCanal(bia, 'diretoria');
  await anexar(bia, 'lista.zip');
  await expect(pendente(bia)).toContainText('pronto');
  await caixa(bia).fill('segue a lista');
  await restringir({ escritaRestrita: true });
  await expect(caixa(bia)).toBeDisabled();
  await expect(caixa(bia)).toHaveValue('');
  await expect(caixa(bia)).toHaveAttribute('placeholder', /Só alguns cargos/);
  await expect(pendente(bia)).toHaveCount(0);
  await restringir({});
  await expect(caixa(bia)).toHaveValue('segue a lista');
  await caixa(bia).press('Enter');
  await abrirCanal(ana, 'diretoria');
  // The file was hidden together with the text while Bia could not write, and both must go out in
  // the same message.
  await expect(ana.locator('.msg', { hasText: 'segue a lista' })).toContainText('lista.zip');
  await restringir({ acessoRestrito: true });
  await expect(aviso(bia)).toHaveText('#diretoria não está mais aberto para você.');
});

test('o que se escreveu é de uma conta só, e acaba quando ela sai, em todas as abas', async ({ browser }) => {
  const { ana, bia } = await duasPessoas(browser);
  // Reads the e-mail now and returns a function that signs in later. The sign-in uses the request
  // object of Bia's page, which shares cookies with her browser, so the account changes underneath
  // without a click.
  const entrar = async (quem: Page) => {
    const { usuario } = await pedirComo<{ usuario: { email: string } }>(quem, 'GET', '/auth/eu');
    const { email } = usuario;
    return () => bia.request.post(`${servidor.url}/api/auth/entrar`, { data: { email, senha: SENHA } });
  };
  // Both e-mails are read before any switch, because afterwards Bia's page would answer as Ana.
  const [comoAna, comoBia] = [await entrar(ana), await entrar(bia)];
  await caixa(bia).fill('só meu');
  for (const [trocar, escrito] of [
    [comoAna, ''],
    [comoBia, 'só meu'],
  ] as const) {
    await trocar();
    await bia.goto(ana.url());
    await expect(caixa(bia)).toBeEnabled();
    await expect(caixa(bia)).toHaveValue(escrito);
  }
  // A tab in the same context shares the session but has its own sessionStorage. Signing out in
  // one must therefore make the other clear its own drafts too.
  const outra = await bia.context().newPage();
  await outra.goto(ana.url());
  await caixa(outra).fill('também meu');
  await outra.getByRole('button', { name: 'Sair da conta' }).click();
  await outra.getByRole('button', { name: 'Sair', exact: true }).click();
  for (const aba of [outra, bia]) {
    await expect(aba).not.toHaveURL(/\/app/);
    expect(await aba.evaluate(() => Object.keys(sessionStorage))).toEqual([]);
  }
});

test('o que não foi volta à caixa só quando ninguém escreve nela, e nunca dentro de outra coisa', async ({
  browser,
}) => {
  const { ana, bia, salaId } = await duasPessoas(browser);
  // With the bot in the room, "/pause" is one of its commands, while "/concordo" below is ordinary
  // text that starts with a slash.
  await pedirComo(ana, 'POST', `/salas/${salaId}/bot-musica`);
  let segurar: (() => void)[] | null = null;
  // Has to be set before the reload, as only sockets opened afterwards are routed. While "segurar"
  // is null, the server's messages pass straight on; while it is a list, they are queued in it.
  // What the page sends is not held.
  await bia.routeWebSocket(/socket\.io/, (pagina) => {
    const doServidor = pagina.connectToServer();
    doServidor.onMessage((parte) => (segurar ? segurar.push(() => pagina.send(parte)) : pagina.send(parte)));
  });
  await bia.reload();
  await escrever(bia, 'oi');
  await expect(bia.locator('.msg')).toHaveCount(1);
  /** Manda, e só ouve a recusa depois de já escrever outra coisa. */
  const recusar = async (texto: string, durante: () => Promise<unknown>) => {
    // Holding starts before the send, so the answer cannot slip through. Once something is queued,
    // the other action runs; then the queue is detached and replayed in order, with later messages
    // passing directly again.
    segurar = [];
    await escrever(bia, texto);
    await expect.poll(() => segurar?.length).toBeGreaterThan(0);
    await durante();
    const chegam = segurar;
    segurar = null;
    for (const chegar of chegam) chegar();
    await expect(aviso(bia)).toBeVisible();
    // Leaves time for a wrongly returned text to appear before the caller looks at the box.
    await bia.waitForTimeout(1500);
  };

  // Um comando recusado que ninguém espera não volta, nem para dentro da mensagem que ela edita.
  await recusar('/pause', () => caixa(bia).press('ArrowUp'));
  await expect(caixa(bia)).toHaveValue('oi');
  await caixa(bia).press('Escape');
  await bia.waitForTimeout(1500);
  await expect(caixa(bia)).toHaveValue('');

  // A mensagem que se respondia já não existe. O que parece um comando e não é do bot também volta.
  servidor.gravar('DELETE FROM mensagens');
  await bia.locator('.msg').hover();
  await bia.getByTitle('Responder').click();
  // The refusal arrives in the middle of a sentence. "e outra co" plus "isa" must come out whole,
  // and "/concordo" returns only once that message is sent and the box is empty.
  await recusar('/concordo', () => caixa(bia).pressSequentially('e outra co'));
  await caixa(bia).pressSequentially('isa');
  await expect(caixa(bia)).toHaveValue('e outra coisa');
  await caixa(bia).press('Enter');
  await expect(caixa(bia)).toHaveValue('/concordo');
  await caixa(bia).press('Enter');
  await expect.poll(() => conversa(bia)).toEqual(['oi', 'e outra coisa', '/concordo']);
});

test('um arquivo escolhido para um canal que sumiu nisso não fica na caixa do seguinte', async ({ browser }) => {
  const { ana, bia, salaId, diretoria } = await duasPessoas(browser);
  const pedirArquivo = async () => {
    // The wait starts before the clicks and is not awaited here, otherwise the chooser could open
    // before anyone listens for it.
    const escolhendo = bia.waitForEvent('filechooser');
    await bia.getByRole('button', { name: /^Mais:/ }).click();
    await bia.getByRole('menuitem', { name: 'Enviar arquivo' }).click();
    return escolhendo;
  };
  const arquivo = { name: 'salarios.xlsx', mimeType: 'application/zip', buffer: Buffer.from('oi') };
  await abrirCanal(bia, 'diretoria');
  const janela = await pedirArquivo();
  await pedirComo(ana, 'DELETE', `/canais/${diretoria.id}`);
  await expect(aviso(bia)).toHaveText('#diretoria foi excluído.');
  await janela.setFiles(arquivo);
  await expect(aviso(bia)).toHaveText('O arquivo era para outra conversa.');
  await expect(pendente(bia)).toHaveCount(0);

  // The same steps with no change of channel, to show that the file is normally accepted and that
  // the refusal above came from the deletion.
  await (await pedirArquivo()).setFiles(arquivo);
  await expect(pendente(bia)).toContainText('pronto');
  await bia.getByRole('button', { name: 'Remover' }).click();

  // Nem na caixa de um em que a pessoa já não escreve.
  const outra = await pedirArquivo();
  const { canais } = await pedirComo<{ canais: { id: string }[] }>(ana, 'GET', `/salas/${salaId}`);
  // With "diretoria" deleted, the first channel of the list is the one Bia is in. The chooser is
  // already open when she loses the right to write.
  await pedirComo(ana, 'PATCH', `/canais/${canais[0]?.id}`, { permissoes: { escritaRestrita: true } });
  await expect(caixa(bia)).toBeDisabled();
  await outra.setFiles(arquivo);
  await expect(aviso(bia)).toContainText('Só alguns cargos');
  await expect(pendente(bia)).toHaveCount(0);
});

test('o que começa com "/" e não é do bot volta com o arquivo, também a quem já escreve outra coisa', async ({
  browser,
}) => {
  const { ana, bia } = await duasPessoas(browser);
  const linha = await abrirLinha(servidor.porta);
  await bia.goto(`http://127.0.0.1:${linha.porta}/app${new URL(ana.url()).search}`);
  await anexar(bia, 'ata.zip');
  await expect(pendente(bia)).toContainText('pronto');
  linha.emudecer();
  await escrever(bia, '/ata de hoje');
  // Bia starts the next sentence while the first message has no answer. "e a de on" is completed
  // with "tem" after the line is back, so anything inserted in between would spoil it.
  await caixa(bia).pressSequentially('e a de on');
  linha.cortar();
  await expect(aviso(bia)).toBeHidden();
  await expect(bia.locator('#conexao')).toHaveText('online', { timeout: 20_000 });
  await bia.waitForTimeout(1500);
  await caixa(bia).pressSequentially('tem');
  await caixa(bia).press('Enter');
  await expect(caixa(bia)).toHaveValue('/ata de hoje');
  await expect(pendente(bia)).toContainText('ata.zip');
  // Only the finished sentence was delivered. The text with the slash is back in the box with its
  // file, and has not also been sent.
  expect(await conversa(ana)).toEqual(['e a de ontem']);
  await linha.fechar();
});

test('uma enquete é do canal em que foi pedida, e não da sala em que a pessoa está agora', async ({ browser }) => {
  const { ana, bia } = await duasPessoas(browser);
  await criarSala(bia, 'Casa');
  // Uma chamada que se atende também leva a página a outro lugar, com um diálogo aberto.
  const ir = (sala: string) =>
    bia
      .getByRole('button', { name: new RegExp(`^${sala}`) })
      .first()
      .dispatchEvent('click');
  const titulo = bia.locator('#titulo-sala');
  const pedir = async () => {
    await ir('Empresa');
    await expect(titulo).toHaveText('Empresa');
    await bia.getByRole('button', { name: /^Mais: enviar/ }).click();
    await bia.getByRole('menuitem', { name: 'Criar enquete' }).click();
  };
  await pedir();
  await bia.getByLabel('Pergunta').fill('Que dia?');
  for (const [n, dia] of ['Sexta', 'Sábado'].entries()) {
    await bia.getByRole('group', { name: 'Respostas' }).getByRole('textbox').nth(n).fill(dia);
  }
  // The click is dispatched straight to the button, which works even with the dialog covering it.
  // The poll stays open while the room behind it changes, and must still be published in
  // "Empresa".
  await ir('Casa');
  await expect(titulo).toHaveText('Casa');
  await bia.getByRole('button', { name: 'Publicar' }).click();
  await expect(ana.locator('.enquete')).toContainText('Que dia?');
  await expect(bia.getByRole('dialog')).toHaveCount(0);

  // Numa linha lenta, o que ainda vinha não se abre por cima da sala seguinte.
  await ana.locator('input[type=file]').setInputFiles('public/favicon.png');
  await expect(pendente(ana)).toContainText('pronto');
  await caixa(ana).press('Enter');
  // Replaces the idle callback with one that never runs its work, so nothing left for idle time is
  // loaded in advance. It takes effect at the reload below.
  await bia.addInitScript('window.requestIdleCallback = () => 0');
  let chegaram = 0;
  // Delays the two matching scripts by a second each and counts them, leaving time to change rooms
  // before the dialog's code arrives.
  await bia.route(/\/shared\/client\/(criar|visor)-/, async (rota) => {
    await new Promise((passar) => setTimeout(passar, 1000));
    await rota.continue();
    chegaram++;
  });
  await bia.reload();
  const verFoto = async () => {
    await ir('Empresa');
    await bia.getByRole('button', { name: 'Abrir favicon.png' }).click();
  };
  for (const [n, abrir] of [pedir, verFoto].entries()) {
    await abrir();
    await ir('Casa');
    await expect(titulo).toHaveText('Casa');
    await expect(caixa(bia)).toBeFocused();
    // Each action is expected to fetch one delayed script, so the count is 1 after the first round
    // and 2 after the second. The pause that follows gives the arrived code time to open a dialog
    // wrongly.
    await expect.poll(() => chegaram).toBe(n + 1);
    await bia.waitForTimeout(500);
    await expect(bia.getByRole('dialog')).toHaveCount(0);
  }
  await expect(caixa(bia)).toBeFocused();
});

test('de volta à página pelo histórico, cada texto está onde foi escrito', async ({ browser }) => {
  const { ana } = await duasPessoas(browser);
  // Leaves for another page and returns through the history, where browsers may put old values
  // back into form fields by themselves.
  const irEVoltar = async () => {
    await ana.goto(`${servidor.url}/termos`);
    await ana.goBack();
  };
  const titulo = ana.getByRole('heading', { level: 1 });
  await abrirCanal(ana, 'diretoria');
  await caixa(ana).fill('só para a diretoria');
  await irEVoltar();
  await expect(titulo).toHaveText('diretoria');
  await expect(caixa(ana)).toHaveValue('só para a diretoria');
  await abrirCanal(ana, 'geral');
  await irEVoltar();
  await expect(titulo).toHaveText('geral');
  // An empty box would pass at once, so the pause gives a late restoration time to put the other
  // channel's text here.
  await ana.waitForTimeout(500);
  await expect(caixa(ana)).toHaveValue('');

  // Other places with a text field, each with the way to open it. The opener runs again after
  // coming back, since the field has to be open before its text can be checked.
  const vizinhas: [string, () => Promise<unknown>][] = [
    [
      'Mensagem para Bia',
      () => ana.getByRole('complementary', { name: 'Membros' }).getByText('Bia', { exact: true }).click(),
    ],
    ['Seu feedback', () => ana.getByRole('button', { name: 'Feedback e ideias' }).click()],
    ['Nova publicação', () => ana.getByRole('button', { name: /^Comunidade/ }).click()],
  ];
  for (const [nome, abrir] of vizinhas) {
    await abrir();
    await ana.getByLabel(nome).fill('pela metade');
    await irEVoltar();
    await abrir();
    await expect(ana.getByLabel(nome)).toHaveValue('pela metade');
    await ana.keyboard.press('Escape');
  }
});
