/*
 * Covers the rewards shop, gifts and events from both sides, with a founder who manages them and
 * Ana who receives them, usually with both pages open at once. Setup goes through the interface
 * where that is what is being tested, and otherwise through the API or direct writes to the
 * database. An open page does not hear about direct writes, so they are followed by a reload. A
 * fresh server for each test keeps points, items and events from leaking into the next, which
 * matters because several checks count entries or expect an empty list.
 */
import { readFileSync } from 'node:fs';
import { type Browser, expect, type Page } from '@playwright/test';
import { abrirPessoa, criarSala, pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

// Diálogos empilhados, cada um com o fundo desfocado, custam a se desenhar sem placa de vídeo.
test.describe.configure({ timeout: 240_000 });

/**
 * The same address is given to the server as the founder's and used when abrirChefe registers, and
 * that match is what gives the account its management buttons.
 */
const CHEFE = 'chefe@x.test';
const HORA_MS = 3_600_000;
/** Os mesmos bytes de uma borda de verdade, que não se mexe. */
const ARTE = 'public/img/dragao.webp';

let servidor: ServidorDeTeste;
test.beforeEach(async () => {
  servidor = await subirServidor({
    FUNDADOR_EMAIL: CHEFE,
    CADASTRO_BURST: '50',
    PIX_CHAVE: CHEFE,
    PIX_NOME: 'Quorbel',
  });
});
test.afterEach(() => servidor.parar());

async function abrir(browser: Browser, nome: string, { email, caminho }: { email?: string; caminho?: string } = {}) {
  const page = await abrirPessoa(browser, servidor.url, nome, caminho, email);
  // With reduced motion asked for, the pages have fewer animations to draw and the checks do not
  // chase moving elements.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await expect(page.locator('#eu-nome')).toHaveText(nome, { timeout: 30_000 });
  return page;
}
const abrirChefe = (browser: Browser) => abrir(browser, 'Chefe', { email: CHEFE });

const dialogo = (page: Page, nome: string | RegExp) => page.getByRole('dialog', { name: nome });
const loja = (page: Page) => dialogo(page, '🐉 Recompensas Quorbel');
const cartao = (page: Page, nome: string) => loja(page).getByRole('article').filter({ hasText: nome });
const daPropriaFoto = (page: Page) => page.locator('#eu-avatar .avatar');

const darPontos = (nome: string, pontos: number) =>
  servidor.gravar('UPDATE usuarios SET pontos = ? WHERE usuario = ?', pontos, nome);

async function criarBorda(chefe: Page, nome: string, dados: object = {}): Promise<string> {
  // The picture goes up as raw bytes, so it is posted directly; the item itself then goes through
  // pedirComo, carrying the arte value that this first answer returned.
  const enviada = await chefe.request.post(`${servidor.url}/api/admin/loja/arte`, {
    headers: { 'X-Quorbel': '1', 'Content-Type': 'image/webp' },
    data: readFileSync(ARTE),
  });
  const { arte } = await enviada.json();
  // dados comes last, so a caller can override any default, such as the price of 8000.
  const item = { nome, descricao: 'Nova.', preco: 8000, cor: '#2ea35c', faisca: '#ffd45e', arte, ...dados };
  return (await pedirComo<{ id: string }>(chefe, 'POST', '/admin/loja/itens', item)).id;
}

test('quem tem pontos resgata uma borda, e todo mundo já a vê', async ({ browser }) => {
  const ana = await abrir(browser, 'Ana');
  // Chosen for its remainder: after a border costing 5,000 points, 4,999 are left, one short of
  // another at the same price, which is why the green dragon later says 'Faltam 1'.
  darPontos('Ana', 9999);
  await ana.reload();
  await ana.getByRole('button', { name: 'Recompensas' }).click();
  await expect(loja(ana).getByRole('article')).toHaveCount(6);

  await cartao(ana, 'Dragão Azul').getByRole('button', { name: 'Resgatar' }).click();
  const pergunta = dialogo(ana, 'Resgatar o Dragão Azul?');
  await expect(pergunta).toContainText('Dragão Azul por 5.000 pontos.');
  // Declining first checks that the question can be asked again and that backing out costs
  // nothing; a charge here would show in the balance and the statement below.
  await pergunta.getByRole('button', { name: 'Agora não' }).click();
  await cartao(ana, 'Dragão Azul').getByRole('button', { name: 'Resgatar' }).click();
  await pergunta.getByRole('button', { name: '🪙 Resgatar e usar' }).click();
  await expect(ana.getByText('🐉 Dragão Azul é seu! Todo mundo já vê a sua borda nova.')).toBeVisible();
  await expect(daPropriaFoto(ana)).toHaveClass(/fundo-dragao-azul/);
  await expect(cartao(ana, 'Dragão Azul').getByRole('button', { name: 'Em uso' })).toBeDisabled();
  await expect(loja(ana)).toContainText('4.999');
  // O teclado continua dentro do diálogo.
  await expect(loja(ana)).toBeFocused();

  await loja(ana).getByText('Ver o extrato de pontos').click();
  // Given a list, toHaveText also checks the number of entries, so the statement must hold exactly
  // one, the 5,000 points spent.
  await expect(loja(ana).getByRole('listitem')).toHaveText([/🐉 Dragão Azul.*-5\.000/]);
  await cartao(ana, 'Dragão Verde').getByRole('button', { name: 'Faltam 1' }).click();
  await expect(dialogo(ana, '💜 Apoie o Quorbel')).toBeVisible();
  await expect(loja(ana)).toBeHidden();
});

test('o fundador cria uma borda, e quem está na página a vê na própria foto', async ({ browser }) => {
  // The awaits inside the array run in order, so the founder is registered before Ana.
  const [chefe, ana] = [await abrirChefe(browser), await abrir(browser, 'Ana')];
  await expect(ana.getByRole('button', { name: 'Eventos' })).toBeHidden();
  await chefe.getByRole('button', { name: 'Recompensas' }).click();
  await loja(chefe).getByRole('button', { name: '⚙️ Gerenciar' }).click();
  const painel = dialogo(chefe, '⚙️ Gerenciar Recompensas');
  await painel.getByRole('button', { name: '➕ Novo item' }).click();
  const editor = dialogo(chefe, '➕ Novo item das Recompensas');
  // Saved with nothing filled in, to meet the missing picture first. The next attempt has a
  // picture but no cost, and the name typed there must survive the refusal.
  await editor.getByRole('button', { name: 'Salvar' }).click();
  await expect(chefe.getByRole('alert')).toHaveText('Escolha a arte do item.');
  await editor.getByLabel(/^Arte/).setInputFiles(ARTE);
  await editor.getByLabel('Custo').fill('');
  await editor.getByLabel('Nome').fill('Fênix');
  await editor.getByRole('button', { name: 'Salvar' }).click();
  await expect(chefe.getByText(/preço|custo/i).last()).toBeVisible();
  // O que se recusou continua escrito.
  await expect(editor.getByLabel('Nome')).toHaveValue('Fênix');
  await editor.getByLabel('Custo').fill('3000');
  await editor.getByRole('button', { name: 'Salvar' }).click();
  await expect(chefe.getByText('🐉 Item novo na vitrine!')).toBeVisible();

  const novidade = dialogo(ana, '✨ Nova borda nas Recompensas!');
  await expect(novidade).toContainText('Fênix');
  // Reads the computed value of the custom property, so it passes when the uploaded picture's
  // address has really reached the styles of the preview.
  await expect(novidade.locator('.loja-palco > .com-fundo')).toHaveCSS('--dragao-arte', /\/api\/loja\/arte\//);
  await novidade.getByRole('button', { name: 'Ver nas Recompensas' }).click();
  // Ana has no points, so the shortfall equals the full price of 3,000.
  await expect(cartao(ana, 'Fênix').getByRole('button', { name: 'Faltam 3.000' })).toBeVisible();

  // The founder's own page announces the new border too, and that dialog has to be closed before
  // the panel behind it can be used.
  await dialogo(chefe, '✨ Nova borda').getByRole('button', { name: 'Depois' }).click();
  const linha = painel.locator('.painel-linha').filter({ hasText: 'Fênix' });
  await expect(linha).toContainText('🪙 3.000 · na vitrine · 0 resgatado(s) · 0 com o item');
  await linha.getByRole('button', { name: 'Tirar da vitrine' }).click();
  await expect(linha).toContainText('fora da vitrine');
  // Ana's shop is still open from before, so the card has to disappear without a reload.
  await expect(cartao(ana, 'Fênix')).toHaveCount(0);
  await linha.getByRole('button', { name: 'Apagar' }).click();
  await dialogo(chefe, 'Apagar Fênix?').getByRole('button', { name: 'Apagar' }).click();
  await expect(linha).toHaveCount(0);
  // Um dragão de fábrica não se apaga nem muda de desenho.
  const deFabrica = painel.locator('.painel-linha').filter({ hasText: 'Dragão Rosa' });
  // The exact list of buttons shows that 'Apagar' is absent, unlike on the row of the item created
  // above.
  await expect(deFabrica.getByRole('button')).toHaveText(['Editar', 'Tirar da vitrine']);
  await deFabrica.getByRole('button', { name: 'Editar' }).click();
  await expect(dialogo(chefe, 'Editar: Dragão Rosa').locator('input[type=file]')).toHaveCount(0);
});

test('as bordas novas se anunciam uma de cada vez, e ir à loja dispensa as que esperavam', async ({ browser }) => {
  const chefe = await abrirChefe(browser);
  // Ana has to be on the page before the borders exist, so that they reach her as live
  // announcements. They are created one after another, which fixes the order in which they appear.
  const ana = await abrir(browser, 'Ana');
  for (const nome of ['Primeira', 'Segunda', 'Terceira']) await criarBorda(chefe, nome);
  const novidade = dialogo(ana, '✨ Nova borda nas Recompensas!');
  await expect(novidade).toContainText('Primeira');
  await expect(novidade).toHaveCount(1);
  await ana.keyboard.press('Escape');
  await expect(novidade).toContainText('Segunda');
  // 'Terceira' is still waiting at this point. Visiting the shop, where its card is on show, must
  // drop it from the queue.
  await novidade.getByRole('button', { name: 'Ver nas Recompensas' }).click();
  await expect(cartao(ana, 'Terceira')).toBeVisible();
  // An announcement that slipped through would need a moment to open, and checking at once could
  // miss it.
  await ana.waitForTimeout(500);
  await expect(novidade).toHaveCount(0);
});

test('um presente chega a quem está na página e a quem volta depois', async ({ browser }) => {
  const [chefe, ana] = [await abrirChefe(browser), await abrir(browser, 'Ana')];
  const { usuario } = await pedirComo<{ usuario: { id: string } }>(ana, 'GET', '/auth/eu');
  // The invitation code is the last segment of the link. Sharing a room puts Ana in the founder's
  // member list, where the gift button is reached.
  const convite = (await criarSala(chefe, 'Estudos')).split('/').at(-1);
  await pedirComo(ana, 'POST', `/convites/${convite}/aceitar`);
  await chefe.getByRole('complementary', { name: 'Membros' }).getByText('Ana').click();
  await chefe.getByRole('button', { name: 'Dar presente' }).click();
  const escolha = dialogo(chefe, '🎁 Dar presente');
  await escolha.getByRole('button', { name: 'Dragão Dourado' }).click();
  await expect(chefe.getByText('🎁 Ana ganhou a Borda Animada de Dragão Dourado!')).toBeVisible();

  const presente = dialogo(ana, '🎁 Chefe lhe enviou um presente!');
  await presente.getByRole('button', { name: 'Usar agora' }).click();
  await expect(ana.getByText('Pronto! Todo mundo já vê a sua borda nova. 🐉')).toBeVisible();
  await expect(daPropriaFoto(ana)).toHaveClass(/fundo-dragao-amarelo/);

  // Leaving the app means the next two gifts are given while nobody is there to see them. They
  // must be waiting on return and open in the order they were sent.
  await ana.goto('about:blank');
  for (const fundo of ['dragao', 'dragao-rosa']) {
    await pedirComo(chefe, 'POST', '/admin/presentes', { usuarioId: usuario.id, fundo });
  }
  await ana.goto(`${servidor.url}/app`);
  await expect(presente).toContainText('Dragão Vermelho');
  await presente.getByRole('button', { name: 'Depois' }).click();
  await expect(presente).toContainText('Dragão Rosa');
});

test('um evento começa, se completa e dá o prêmio', async ({ browser }) => {
  const [chefe, ana] = [await abrirChefe(browser), await abrir(browser, 'Ana')];
  await chefe.getByRole('button', { name: 'Eventos' }).click();
  const painel = dialogo(chefe, '📅 Gerenciar eventos');
  await expect(painel).toContainText('Nenhum evento ainda.');
  await painel.getByRole('button', { name: '➕ Novo evento' }).click();
  const editor = dialogo(chefe, 'Novo evento');
  await editor.getByRole('button', { name: '🎃 Halloween' }).click();
  await editor.getByLabel('Nome').fill('Noite das bruxas');
  await editor.getByLabel('Começa').fill('2020-10-31T00:00');
  // An end one day before the start must be refused. Moving it to 2099 while the start stays in
  // 2020 makes the event already running when it is saved.
  await editor.getByLabel('Termina').fill('2020-10-30T00:00');
  await editor.getByRole('button', { name: 'Salvar' }).click();
  await expect(chefe.getByRole('alert')).toHaveText('O fim precisa ser depois do começo.');
  await editor.getByLabel('Termina').fill('2099-10-31T23:59');
  await editor.getByLabel('Prêmio').selectOption({ label: 'Dragão Negro' });
  await editor.getByRole('button', { name: 'Salvar' }).click();
  await expect(chefe.getByText('Evento Noite das bruxas salvo e ligado. 🎃')).toBeVisible();
  await expect(painel).toContainText('🔴 rolando agora');

  await ana.getByRole('button', { name: 'Noite das bruxas' }).click();
  const evento = dialogo(ana, '🎃 Evento');
  await expect(evento).toContainText('ganhe a Borda Animada de Dragão Negro.');
  // 600 XP for one hour works out at one XP per six seconds, so the 3600 seconds written further
  // down fill the bar exactly.
  await expect(evento).toContainText('0 / 600 XP do evento · faltam ~1 h 00 min de call');
  await ana.keyboard.press('Escape');

  // O que uma hora em voz grava.
  servidor.gravar(
    "INSERT INTO presentes (usuario_id, fundo, criado_em, origem) SELECT id, 'dragao-preto', ?, 'evento' FROM usuarios WHERE usuario = 'Ana'",
    Date.now(),
  );
  // The join has no condition between the tables: with a single event and the filter on Ana it
  // yields one row. 3600 seconds and a completion time mark the event as finished.
  servidor.gravar(
    "INSERT INTO evento_progresso (evento_id, usuario_id, segundos, concluido_em) SELECT e.id, u.id, 3600, ? FROM eventos e, usuarios u WHERE u.usuario = 'Ana'",
    Date.now(),
  );
  // The database was changed behind the page's back, so the prize shows up after loading again.
  await ana.reload();
  const premio = dialogo(ana, '🎃 Você ganhou a Borda Animada de Dragão Negro!');
  // Já visto neste aparelho, o evento não se abre de novo.
  await expect(evento).toHaveCount(0);
  await premio.getByRole('button', { name: 'Usar agora' }).click();
  await expect(daPropriaFoto(ana)).toHaveClass(/fundo-dragao-preto/);
  await ana.getByRole('button', { name: 'Noite das bruxas' }).click();
  await expect(evento).toContainText('600 / 600 XP do evento · completo!');
  await expect(evento.getByRole('status')).toHaveText('✅ Você completou o evento! A borda já é sua.');

  // The founder's panel is still open from the start of the test. Turning the event off has to
  // remove the button from Ana's page without a reload.
  await painel.getByRole('button', { name: 'Desligar' }).click();
  await expect(painel).toContainText('desligado');
  await expect(ana.getByRole('button', { name: 'Noite das bruxas' })).toBeHidden();
});

test('ao entrar, o que se ganhou vem antes do que há para ver, um de cada vez', async ({ browser }) => {
  const [chefe, ana] = [await abrirChefe(browser), await abrir(browser, 'Ana')];
  const { usuario } = await pedirComo<{ usuario: { id: string } }>(ana, 'GET', '/auth/eu');
  // With Ana out of the app, a border, a gift and an event pile up, so that they compete for the
  // screen when she returns.
  await ana.goto('about:blank');
  await criarBorda(chefe, 'Novinha');
  await pedirComo(chefe, 'POST', '/admin/presentes', { usuarioId: usuario.id, fundo: 'dragao' });
  const agora = Date.now();
  // The window runs from an hour ago to an hour from now, so the event is in progress however long
  // the setup takes within that hour.
  const evento = { nome: 'Festa', inicio: agora - HORA_MS, fim: agora + HORA_MS, minutos: 60, premio: 'dragao' };
  await pedirComo(chefe, 'POST', '/admin/eventos', evento);
  // Collects the titles of the dialogs on screen together, so comparing with a list of one also
  // proves that nothing is stacked behind it.
  const titulos = () => ana.locator('.modal-fundo h3').allTextContents();

  // Na primeira vez neste aparelho também há novidades por contar.
  await ana.addInitScript("if (location.href.endsWith('/app')) localStorage.removeItem('quorbel.novidades.vista')");
  // The script above runs before the page's own code and forgets that the news was seen. The later
  // address ends in '?loja=1' and not in '/app', so there the key is left alone.
  await ana.goto(`${servidor.url}/app`);
  // The array is the required order: gift, event, new border, news. Escape closes one and must
  // bring up the next.
  for (const titulo of [
    '🎁 Chefe lhe enviou um presente!',
    '🎉 Evento',
    '✨ Nova borda nas Recompensas!',
    '✨ Novidades',
  ]) {
    await expect.poll(titulos).toEqual([titulo]);
    // A second dialog opening slightly late would pass the first check, so the titles are read
    // again after a pause.
    await ana.waitForTimeout(300);
    expect(await titulos()).toEqual([titulo]);
    await ana.keyboard.press('Escape');
  }
  // Quem vem pela loja vê nela as bordas novas.
  await ana.goto('about:blank');
  await criarBorda(chefe, 'Mais uma');
  await ana.goto(`${servidor.url}/app?loja=1`);
  await expect(cartao(ana, 'Mais uma')).toBeVisible();
  await ana.waitForTimeout(500);
  // The border made while Ana was away appears as a card in the shop, so no separate announcement
  // may open over it.
  expect(await titulos()).toEqual(['🐉 Recompensas Quorbel']);
});
