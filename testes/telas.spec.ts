/*
 * Browser tests of layout, keyboard focus and dialogs, all against one server started before the
 * first of them. `reunir` builds the people, a sala and its members through requests, and hands
 * back `daSala`, an address that the test opens once its data is ready. `noTelefone` opens the
 * same session again in a touch context. Checks on geometry run inside the page, from bounding
 * boxes and from what lies at a point, while checks on focus press real keys and ask which element
 * holds it afterwards.
 */
import { type Browser, expect, type Locator, type Page } from '@playwright/test';
import { png } from './fotos.ts';
import { abrirPessoa, pedirComo, SENHA, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

const FUNDADORA = 'dona@x.test';
/**
 * Twenty-four wide letters, used as a stored name, as a name in a mocked answer and as the text to
 * look for.
 */
const LARGO = 'W'.repeat(24);

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  // The same address goes to the server here and to Ana in the wide-name test, where she goes on
  // to open "Moderação".
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500', FUNDADOR_EMAIL: FUNDADORA });
});
test.afterAll(() => servidor.parar());

interface Sala {
  id: string;
  canais: { id: string; tipo: string }[];
}

/** A Ana com uma sala dela, onde já está quem mais vier; cada um só com a página em branco. */
async function reunir(browser: Browser, nomes: string[] = [], email?: string) {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana', '/version', email);
  const { sala } = await pedirComo<{ sala: Sala }>(ana, 'POST', '/salas', { nome: 'Estudos' });
  const { convite } = await pedirComo<{ convite: { codigo: string } }>(ana, 'POST', `/salas/${sala.id}/convites`, {});
  const outros: { page: Page; id: string }[] = [];
  // One person at a time, so `outros` keeps the order of `nomes`: with ['Bia', 'Caio'], `const
  // [bia] = outros` is Bia. Each accepts the invitation before asking for their own id.
  for (const nome of nomes) {
    const page = await abrirPessoa(browser, servidor.url, nome, '/version');
    await pedirComo(page, 'POST', `/convites/${convite.codigo}/aceitar`);
    const { usuario } = await pedirComo<{ usuario: { id: string } }>(page, 'GET', '/auth/eu');
    outros.push({ page, id: usuario.id });
  }
  return { ana, sala, outros, daSala: `${servidor.url}/app?sala=${sala.id}` };
}

/** A mesma pessoa num telefone. */
async function noTelefone(browser: Browser, page: Page, width = 390): Promise<Page> {
  // Touch and mobile mode are set when a context is created, so a phone needs a new one. The
  // stored state carries the cookies over, which keeps the person signed in without another
  // registration.
  const contexto = await browser.newContext({
    storageState: await page.context().storageState(),
    viewport: { width, height: 844 },
    hasTouch: true,
    isMobile: true,
  });
  return contexto.newPage();
}

/** O que um dedo no meio de cada um destes acertaria, pelo nome. */
const acertados = (botoes: Locator) =>
  botoes.evaluateAll((todos) =>
    todos
      .filter((botao) => botao.checkVisibility({ visibilityProperty: true }))
      .map((botao) => {
        const { x, y, width, height } = botao.getBoundingClientRect();
        // The topmost element at the centre may be an icon inside the button, so `closest` climbs
        // to the button that holds it. A button at x 10 and 40 wide is probed at x 30.
        const acertado = document.elementFromPoint(x + width / 2, y + height / 2)?.closest('button');
        // A miss gives both labels, the button wanted and the one that was hit, so a failed
        // comparison says who covers whom.
        return acertado === botao ? 'ele' : `${botao.ariaLabel}: ${acertado?.ariaLabel}`;
      }),
  );

test('num telefone um aviso não fica entre o dedo e os botões de uma chamada, nem a conta entre eles', async ({
  browser,
}) => {
  const { ana, daSala } = await reunir(browser);
  const page = await noTelefone(browser, ana, 320);
  await page.goto(daSala);
  await page.getByRole('button', { name: 'Menu', exact: true }).tap();
  await page.getByRole('button', { name: 'Geral, canal de voz' }).tap();
  // Being alone in the call is the sign that the page has joined; only then are the buttons of the
  // voice bar measured.
  await expect(page.getByText('só você')).toBeVisible();
  // Um que não some enquanto se olha, do tamanho de um comprido.
  await page.evaluate(() => {
    // 'aviso ' sixteen times is 96 characters. The element is made by hand, so no timer of the
    // application takes it away during the measurement.
    const aviso = Object.assign(document.createElement('p'), {
      className: 'torrada',
      textContent: 'aviso '.repeat(16),
    });
    document.querySelector('.torradas')?.append(aviso);
  });
  // The set folds equal results into one, so a single covered button adds a second entry and
  // fails. An empty list fails too, since an empty set is not {'ele'}.
  expect(new Set(await acertados(page.locator('.lateral > footer button, #barra-voz button')))).toEqual(
    new Set(['ele']),
  );
  // The position counts from the button's own corner: the finger lands 310 px across on a 320 px
  // screen, and not in the middle as a plain tap would.
  await page.getByRole('button', { name: 'Voltar à conversa' }).tap({ position: { x: 310, y: 300 } });
  // The side panel has to be gone first, or the points probed in the conversation could still hit
  // it.
  await expect(page.locator('.lateral')).toBeHidden();
  expect(new Set(await acertados(page.locator('.conversa button')))).toEqual(new Set(['ele']));
});

test('as abas do Início ficam juntas em qualquer largura', async ({ browser }) => {
  const page = await abrirPessoa(browser, servidor.url, 'Ana');
  // The lookahead leaves out the button whose name begins with "Adicionar", which is not one of
  // the tabs counted below.
  const abas = page.getByRole('navigation', { name: 'Amigos' }).getByRole('button', { name: /^(?!Adicionar)/ });
  for (const width of [1440, 1024, 940, 915, 900, 620, 390, 360]) {
    await page.setViewportSize({ width, height: 640 });
    const linhas = await abas.evaluateAll((todas) => todas.map((aba) => aba.getBoundingClientRect().top));
    // The tabs share a row when their tops are equal. Tops of 80, 80, 80 and 120 would give [4, 2]
    // and fail, and the 4 keeps a missing tab from passing as tidy. The width goes in the message
    // because the loop tries eight.
    expect([linhas.length, new Set(linhas).size], `${width} px`).toEqual([4, 1]);
  }
});

test('o × de uma figurinha fica no canto dela', async ({ browser }) => {
  const { ana, sala, daSala } = await reunir(browser);
  // Three of them, so the one tested is neither the first nor the last sent.
  for (const nome of ['um', 'dois', 'tres']) {
    const resposta = await ana.request.post(`${servidor.url}/api/salas/${sala.id}/figurinhas`, {
      headers: { 'X-Quorbel': '1', 'X-Nome': `${nome}.png`, 'X-Nome-Figurinha': nome, 'content-type': 'image/png' },
      data: png(96, 96),
    });
    expect(await resposta.text()).toContain(nome);
  }
  await ana.goto(daSala);
  await ana.getByRole('button', { name: /^Mais: enviar/ }).click();
  await ana.getByRole('menuitem', { name: 'Figurinhas e GIFs' }).click();
  const figurinha = ana.getByRole('button', { name: 'dois', exact: true });
  const { x = 0, y = 0, width = 0 } = (await figurinha.boundingBox()) ?? {};
  // A click by coordinates, 12 px inwards from the top right corner: with x 100, y 200 and width
  // 96 it lands on (184, 212). The heading then proves that it reached the × of "dois", and not
  // the picture or a neighbour.
  await ana.mouse.click(x + width - 12, y + 12);
  await expect(ana.getByRole('heading', { name: 'Apagar a figurinha "dois"?' })).toBeVisible();
});

test('quem ouve a tela sabe o que cada botão abre, e o que há por ler', async ({ browser }) => {
  const { ana, sala, outros, daSala } = await reunir(browser, ['Bia']);
  const { id } = sala;
  await pedirComo(ana, 'POST', `/salas/${id}/canais`, { nome: 'cálculo', tipo: 'texto' });
  const [bia] = outros;
  await ana.goto(`${servidor.url}/app`);
  // Ana must be connected before Bia writes, and she stays outside the sala so that the message
  // counts as unread.
  await expect(ana.getByText('online', { exact: true })).toBeVisible();
  await bia?.page.goto(daSala);
  await bia?.page.getByRole('textbox', { name: 'Mensagem', exact: true }).fill('oi');
  await bia?.page.keyboard.press('Enter');
  await bia?.page.getByRole('button', { name: 'Geral, canal de voz' }).click();
  const salas = ana.getByRole('navigation', { name: 'Salas' });
  // The exact name carries both counts, so this waits for the message and for the voice entry to
  // arrive before taking the focus.
  await salas.getByRole('button', { name: 'Estudos: 1 mensagem nova, 1 pessoa em voz', exact: true }).focus();
  // O cartão com quem está na voz não é só do ponteiro.
  await ana.keyboard.press('Shift+Tab');
  // Focus leaves and returns by keys, so the card is checked with a focus that came from the
  // keyboard and not from a script.
  await ana.keyboard.press('Tab');
  await expect(ana.getByRole('tooltip')).toContainText('Bia');
  await ana.keyboard.press('Enter');
  await expect(ana.getByRole('tooltip')).toHaveCount(0);
  const canais = ana.getByRole('navigation', { name: 'Canais' });
  // Exact names matter: "cálculo" is also part of "Opções de cálculo", and a loose match would
  // count two buttons.
  for (const nome of ['cálculo', 'Opções de cálculo', 'Geral, canal de voz', 'Opções de Geral']) {
    await expect(canais.getByRole('button', { name: nome, exact: true })).toHaveCount(1);
  }
});

test('quem usa o teclado continua perto do que acabou de tirar', async ({ browser }) => {
  const { ana, sala, outros, daSala } = await reunir(browser, ['Bia', 'Caio']);
  for (const nome of ['Provas', 'Lazer']) await pedirComo(ana, 'POST', `/salas/${sala.id}/categorias`, { nome });
  for (const { id } of outros) {
    await pedirComo(ana, 'POST', '/dms', { usuarioId: id });
  }
  await ana.goto(daSala);
  // No mouse is used, so wherever the focus is after the removal is where the page itself put it.
  const apertar = async (botao: Locator) => {
    await botao.focus();
    await ana.keyboard.press('Enter');
  };
  const botao = (name: string | RegExp) => ana.getByRole('button', { name });
  const foco = ana.locator(':focus');

  await apertar(botao('Editar categoria Provas'));
  await apertar(botao('Excluir'));
  await apertar(botao('Excluir categoria'));
  // The removed button has to be gone before the focus is read, otherwise the check could look at
  // the moment before the list changed.
  await expect(botao('Editar categoria Provas')).toHaveCount(0);
  await expect(foco).toHaveAccessibleName('Editar categoria Lazer');

  await apertar(ana.locator('.membro', { hasText: 'Bia' }));
  await apertar(botao('Expulsar da sala'));
  // "Expulsar" is also found within "Expulsar da sala", so several buttons can match; the last in
  // document order is the one to confirm with.
  await apertar(botao('Expulsar').last());
  // Three members less Bia leaves Ana and Caio, and the focus goes to Caio, the other person who
  // can still be removed.
  await expect(ana.locator('.membro')).toHaveCount(2);
  await expect(foco).toHaveText(/Caio/);

  await botao('Início').click();
  await apertar(botao('Fechar conversa com Caio'));
  await expect(foco).toHaveAccessibleName('Fechar conversa com Bia');
  // Enter goes to whatever has the focus, here the button that closes the talk with Bia. With no
  // conversation left in the list, the focus falls back on "Canais".
  await ana.keyboard.press('Enter');
  await expect(foco).toHaveAccessibleName('Canais');
});

test('excluir um canal pelo teclado não deixa o foco no botão que abre o microfone', async ({ browser }) => {
  const { ana, sala, daSala } = await reunir(browser);
  await pedirComo(ana, 'POST', `/salas/${sala.id}/canais`, { nome: 'provas', tipo: 'texto' });
  await ana.goto(daSala);
  // Each button appears through the one before it, so the order is fixed. The exact match
  // separates "Excluir" from "Excluir canal".
  for (const name of ['Opções de provas', 'Excluir', 'Excluir canal']) {
    await ana.getByRole('button', { name, exact: true }).focus();
    await ana.keyboard.press('Enter');
  }
  await expect(ana.getByRole('button', { name: 'provas', exact: true })).toHaveCount(0);
  // The focus must land on an options button: another Enter on the voice channel would join the
  // call.
  await expect(ana.locator(':focus')).toHaveAccessibleName('Opções de Geral');
});

test('um nome de 24 letras largas cabe em toda tela de telefone', async ({ browser }) => {
  const { ana, sala, outros, daSala } = await reunir(browser, ['Bia'], FUNDADORA);
  const [bia] = outros;
  if (!bia) throw new Error('sem a Bia');
  // Written straight into the database after Bia has registered under her short name; pages loaded
  // from here on receive the long one.
  servidor.gravar('UPDATE usuarios SET usuario = ? WHERE id = ?', LARGO, bia.id);
  const { cargo } = await pedirComo<{ cargo: { id: string } }>(ana, 'POST', `/salas/${sala.id}/cargos`, {
    nome: 'W'.repeat(32),
  });
  await pedirComo(ana, 'POST', `/salas/${sala.id}/membros/${bia.id}/cargos`, { cargoId: cargo.id, sim: true });
  const { post } = await pedirComo<{ post: { id: number } }>(ana, 'POST', '/comunidade/posts', { texto: 'Oi' });
  const { motivos } = await pedirComo<{ motivos: { id: string }[] }>(ana, 'GET', '/comunidade/motivos');
  const daBia = `/comunidade/posts/${post.id}`;
  // Bia leaves a comment, a report and a suggestion, so that her long name turns up in each of the
  // places opened below.
  await pedirComo(bia.page, 'POST', `${daBia}/comentarios`, { texto: 'Que bom' });
  await pedirComo(bia.page, 'POST', `${daBia}/denunciar`, { motivo: motivos[0]?.id, detalhe: '' });
  await pedirComo(bia.page, 'POST', '/feedbacks', { tipo: 'ideia', texto: 'Mais temas, por favor.' });

  const page = await noTelefone(browser, ana);
  /** Tudo o que se lê e se aperta ali está dentro da tela. */
  const cabe = async (onde: Locator) => {
    // The name has to be on screen before anything is measured, since a place still empty would
    // have nothing outside and would pass.
    await expect(onde.getByText(LARGO).first()).toBeVisible();
    // Only visible pieces past the right edge are kept: on a 390 px screen one that ends at 402 is
    // returned by its text, so the failure shows which it was.
    const fora = await onde.evaluate((parte) =>
      [...parte.querySelectorAll('button, b, p, time')]
        .filter((um) => um.checkVisibility() && um.getBoundingClientRect().right > innerWidth)
        .map((um) => um.textContent),
    );
    expect(fora).toEqual([]);
  };
  await page.goto(daSala);
  await page.getByRole('button', { name: 'Membros', exact: true }).tap();
  await page.locator('.membro', { hasText: LARGO }).tap();
  await cabe(page.getByRole('dialog'));
  await page.goto(`${servidor.url}/app?post=${post.id}`);
  await cabe(page.getByRole('dialog'));
  await page.keyboard.press('Escape');
  await page.goto(`${servidor.url}/app`);
  const naGaveta = async (id: string) => {
    // The pattern fixes only the start of the name, so the button is still found if something
    // follows the word.
    await page.getByRole('button', { name: /^Menu/ }).tap();
    await page.locator(id).tap();
  };
  await naGaveta('.comunidade-atalho');
  await page.getByRole('button', { name: 'Moderação' }).tap();
  await cabe(page.locator('.moderacao'));
  await naGaveta('#btn-feedback');
  await cabe(page.getByRole('dialog'));
});

test('quem escrevia numa conversa que some não publica o resto em outra', async ({ browser }) => {
  const { ana, outros } = await reunir(browser, ['Bia']);
  const [bia] = outros;
  const { dm } = await pedirComo<{ dm: { salaId: string } }>(ana, 'POST', '/dms', { usuarioId: bia?.id });
  await ana.goto(`${servidor.url}/app?sala=${dm.salaId}`);
  await ana.getByRole('textbox', { name: 'Mensagem', exact: true }).fill('só entre nós');
  // Deleting the account removes the conversation while Ana still has unsent text and the focus in
  // its box.
  if (bia) await pedirComo(bia.page, 'DELETE', '/conta', { senha: SENHA });
  const caixa = ana.getByPlaceholder('Conversar em #geral');
  await expect(caixa).toBeEnabled();
  // `type` sends the keys to whatever has the focus. Had the page moved it to the box of #geral,
  // "duas" would show up there, which the next two checks rule out.
  await ana.keyboard.type('duas');
  await expect(caixa).toHaveValue('');
  await expect(caixa).not.toBeFocused();
});

test('numa linha lenta, clicar de novo não abre a mesma tela duas vezes', async ({ browser }) => {
  const { ana, daSala } = await reunir(browser);
  await ana.route(/\/shared\/client\/(canal|convidar)-/, async (rota) => {
    // The 1.5 s delay holds back the code of the dialog, so both clicks of the double click happen
    // before it can open.
    await new Promise((passar) => setTimeout(passar, 1500));
    await rota.continue();
  });
  await ana.goto(daSala);
  for (const name of ['Criar canal de texto', 'Convidar']) {
    await ana.getByRole('button', { name, exact: true }).dblclick();
    await expect(ana.getByRole('dialog').first()).toBeVisible();
    await expect(ana.getByRole('dialog')).toHaveCount(1);
    await ana.keyboard.press('Escape');
    await expect(ana.getByRole('dialog')).toHaveCount(0);
  }
});

test('o próprio nome não copia o código, um valor alto cabe no placar, e o nome da sala, na busca', async ({
  browser,
}) => {
  const { ana } = await reunir(browser);
  const { sala } = await pedirComo<{ sala: Sala }>(ana, 'POST', '/salas', { nome: 'Jogatina de sexta-feira da turma' });
  // 1,500,000 centavos is 15.000,00 on screen, and it shares the row with the widest name, so both
  // compete for the same space.
  const ranking = [{ posicao: 1, usuario: LARGO, nivel: 5, centavos: 1_500_000, anonimo: false }];
  await ana.route('**/doadores/ranking?*', (rota) => rota.fulfill({ json: { ranking } }));
  const telefone = await noTelefone(browser, ana);
  // A route belongs to the page it was set on, so the phone needs its own.
  await telefone.route('**/doadores/ranking?*', (rota) => rota.fulfill({ json: { ranking } }));
  for (const page of [ana, telefone]) {
    await page.goto(`${servidor.url}/app?sala=${sala.id}`);
    const nome = page.locator('#eu-nome');
    await expect(nome).toHaveText('Ana');
    if (page === telefone) await page.getByRole('button', { name: 'Menu', exact: true }).tap();
    await expect(nome).toBeInViewport({ ratio: 1 });
    // The point is 4 px from the left and 2 px above the bottom of the name, near its lower edge,
    // where something placed beneath could overlap it and take the click.
    const tocado = await nome.evaluate((parte) => {
      const { left, bottom } = parte.getBoundingClientRect();
      return document.elementFromPoint(left + 4, bottom - 2)?.id;
    });
    expect(tocado).toBe('eu-nome');

    await page.goto(`${servidor.url}/app?doar=1`);
    const linha = page.locator('.doacao-placar-item');
    await expect(linha).toContainText('15.000,00');
    // `scrollWidth` exceeds `clientWidth` by what overflows: 340 against 328 would give 12.
    expect(await linha.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
  }
  await ana.goto(`${servidor.url}/app?sala=${sala.id}`);
  await ana.getByRole('button', { name: /^Buscar/ }).click();
  const onde = ana.getByRole('combobox', { name: 'Onde' });
  // The width in use is read first, then the list is stretched to its longest content and measured
  // again. 260 against 240 fits, 200 against 240 does not. The style stays changed, so this comes
  // last.
  const cabe = await onde.evaluate((lista) => {
    const { width } = lista.getBoundingClientRect();
    lista.style.width = 'max-content';
    return width >= lista.getBoundingClientRect().width;
  });
  expect(cabe).toBe(true);
});
