/*
 * Follows friendships and private conversations between people in separate browsers: requests,
 * blocks, profile cards, lost accounts and keyboard use on a small screen. A test acts on one page
 * and then checks the other, which has to follow by itself. Small helpers find the tabs, people
 * and side list, while `quemE` and `tornarAmigas` use the API for what the test isn't about. The
 * tests share a server, so each opens its own people and reads their codes instead of assuming
 * them.
 */
import { expect, type Page } from '@playwright/test';
import { abrirLinhaLenta } from './linha.ts';
import { abrirPessoa, conversa, criarSala, escrever, pedirComo, SENHA, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500' });
});
test.afterAll(() => servidor.parar());

/**
 * `usuario` and `codigo` together form the `name#code` by which a person is found; the API paths
 * use `id`.
 */
interface Eu {
  id: string;
  usuario: string;
  codigo: string;
}
/**
 * Asks the server again on each call, so it reflects a name changed during the test.
 */
const quemE = async (page: Page) => (await pedirComo<{ usuario: Eu }>(page, 'GET', '/auth/eu')).usuario;

/**
 * One side asks and the other accepts, in that order. The request carries the id of the person
 * invited, and the acceptance the id of the one who asked.
 */
async function tornarAmigas(uma: Page, outra: Page): Promise<void> {
  const [{ id: deUma }, { id: daOutra }] = await Promise.all([quemE(uma), quemE(outra)]);
  await pedirComo(uma, 'POST', '/amigos/pedidos', { usuarioId: daOutra });
  await pedirComo(outra, 'POST', `/amigos/${deUma}/aceitar`);
}

/**
 * Also takes a pattern, because a tab such as Pendente can carry more than its name.
 */
const aba = (page: Page, name: string | RegExp) =>
  page.getByRole('navigation', { name: 'Amigos' }).getByRole('button', { name });
const pessoa = (page: Page, nome: string) => page.getByRole('listitem').filter({ hasText: nome });
/**
 * May match several conversations. The tests that click on it have just one in the list.
 */
const naLateral = (page: Page) => page.locator('.dm');

test('duas pessoas que não se conhecem viram amigas, conversam, e um bloqueio fecha a conversa aberta', async ({
  browser,
}) => {
  const [ana, bia] = [await abrirPessoa(browser, servidor.url, 'Ana'), await abrirPessoa(browser, servidor.url, 'Bia')];
  const { codigo } = await quemE(bia);
  await expect(ana.getByText('Nenhum amigo online agora.')).toBeVisible();
  await aba(ana, 'Adicionar amigo').click();
  const campo = ana.getByLabel('Nome e código do amigo');
  await expect(campo).toBeFocused();
  // A code that is certainly wrong: 10000, or 10001 if Bia happened to get 10000.
  await campo.fill(`bia#${codigo === '10000' ? '10001' : '10000'}`);
  await ana.keyboard.press('Enter');
  await expect(ana.getByText('Hum, não deu certo.')).toBeVisible();
  // A failed search leaves the text to be corrected, while a successful one empties the field.
  await expect(campo).toHaveValue(/^bia#/);
  // Typed in lower case, yet it finds "Bia": the capital letter doesn't matter.
  await campo.fill(`bia#${codigo}`);
  await ana.keyboard.press('Enter');
  await expect(ana.getByText(`Sucesso! Seu pedido de amizade para Bia#${codigo} foi enviado.`)).toBeVisible();
  await expect(campo).toHaveValue('');

  await expect(bia.locator('#bolha-inicio .bolha-badge')).toHaveText('1');
  await aba(bia, /^Pendente/).click();
  // The second click of the pair must not become a second acceptance that fails, which is why no
  // alert may appear below.
  await pessoa(bia, 'Ana').getByRole('button', { name: 'Aceitar' }).dblclick();
  await expect(bia.getByText('Agora você e Ana são amigos.')).toBeVisible();
  await expect(bia.getByText('Nenhum pedido de amizade pendente.')).toBeVisible();
  await expect(bia.getByRole('alert')).toHaveCount(0);
  await expect(bia.locator('#bolha-inicio .bolha-badge')).toHaveCount(0);
  await aba(ana, 'Online').click();
  await pessoa(ana, 'Bia').click();
  await expect(ana.getByRole('heading', { name: 'Bia' })).toBeVisible();
  await escrever(ana, 'oi, Bia');

  // Do outro lado a conversa aparece com o que há por ler, e abri-la a lê.
  await expect(bia).toHaveTitle('(1) Quorbel');
  // The name and the unread count run together in the text, so "Ana1" means one unread message
  // from Ana.
  await expect(naLateral(bia)).toHaveText(/Ana1$/);
  await escrever(ana, 'tudo bem?');
  await bia.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: 'Ana: 2 mensagens novas' }).click();
  await expect.poll(() => conversa(bia)).toEqual(['oi, Bia', 'tudo bem?']);
  // Opening the conversation clears the count in the room bar as well as the one in the title.
  await expect(bia.locator('.bolha-badge')).toHaveCount(0);
  await expect(bia).toHaveTitle('Quorbel');
  await escrever(ana, 'aqui também');
  await expect(bia.getByText('aqui também')).toBeVisible();
  // The conversation is already open, so a message that arrives there must not count as unread.
  await expect(naLateral(bia).locator('.contador')).toHaveCount(0);

  // Fechada, ela sai da lista e a tela volta ao Início; uma mensagem a traz de volta.
  await naLateral(bia).hover();
  await bia.getByRole('button', { name: 'Fechar conversa' }).click();
  await expect(bia.getByRole('heading', { name: 'Amigos', exact: true })).toBeVisible();
  await expect(naLateral(bia)).toHaveCount(0);
  await escrever(ana, 'cadê você?');
  await expect(naLateral(bia)).toHaveText(/Ana1$/);

  // Ana's message box, left open while Bia blocks and unblocks her. Ana does nothing, yet it has
  // to close and open again.
  const caixa = ana.getByRole('textbox', { name: 'Mensagem', exact: true });
  await aba(bia, 'Online').click();
  await pessoa(bia, 'Ana').getByRole('button', { name: 'Mais opções' }).click();
  await bia.getByRole('menuitem', { name: 'Bloquear' }).click();
  await bia.getByRole('dialog').getByRole('button', { name: 'Bloquear' }).click();
  await expect(bia.getByText('Ana foi bloqueado.')).toBeVisible();
  await expect(caixa).toBeDisabled();
  await expect(caixa).toHaveAttribute('placeholder', 'Vocês não podem conversar agora.');
  await aba(bia, 'Bloqueado').click();
  await pessoa(bia, 'Ana').getByRole('button', { name: 'Desbloquear' }).click();
  await expect(bia.getByText('Você não bloqueou ninguém.')).toBeVisible();
  await naLateral(bia).click();
  await escrever(bia, 'desculpa');
  await expect(caixa).toBeEnabled();
  // Covers what the server logged up to here, including errors that never showed on a page.
  expect(servidor.log()).not.toContain('[error]');
});

test('o cartão de uma pessoa se abre de onde ela aparece, e por ele se pede amizade e se escreve', async ({
  browser,
}) => {
  const [ana, bia] = [await abrirPessoa(browser, servidor.url, 'Ana'), await abrirPessoa(browser, servidor.url, 'Bia')];
  const convite = await criarSala(ana, 'Encontro');
  // The last piece of the invite link is its code, which is what the API expects.
  await pedirComo(bia, 'POST', `/convites/${convite.split('/').at(-1)}/aceitar`);
  await pedirComo(bia, 'POST', '/perfil/bio', { bio: 'Recife 🌊\ncafé sem açúcar' });
  const { id, codigo } = await quemE(bia);
  const salaId = new URL(ana.url()).searchParams.get('sala');
  // The nickname holds only in this room. It makes it possible to tell where the page shows "Bibi"
  // and where it shows "Bia".
  await pedirComo(ana, 'POST', `/salas/${salaId}/membros/${id}/apelido`, { apelido: 'Bibi' });
  await bia.goto(`${servidor.url}/app?sala=${salaId}`);
  await escrever(bia, 'cheguei');

  const cartao = ana.getByRole('dialog', { name: /^Perfil de/ });
  const membros = ana.getByRole('complementary', { name: 'Membros' });
  await ana.locator('.msg-cab b', { hasText: 'Bibi' }).click();
  // O código ao lado de um apelido não acharia ninguém.
  await expect(cartao.locator('.perfil-nome')).toHaveText(`BibiBia#${codigo}`);
  await expect(cartao).toContainText('Nv 0');
  await expect(cartao.locator('.perfil-bio')).toHaveText('Recife 🌊\ncafé sem açúcar', { useInnerText: true });
  await cartao.getByRole('button', { name: 'Adicionar amigo' }).click();
  await expect(ana.getByText('Pedido de amizade enviado para Bibi.')).toBeVisible();

  // Pelo teclado, a partir da coluna.
  await membros.focus();
  // Two steps down the column reach Bibi, and Enter opens her card.
  for (const tecla of ['ArrowDown', 'ArrowDown', 'Enter']) await ana.keyboard.press(tecla);
  // The request sent from the first card is remembered when the card is opened again.
  await expect(cartao.getByRole('button', { name: 'Pedido enviado' })).toBeDisabled();
  const campo = cartao.getByLabel('Mensagem para Bibi');
  await expect(campo).toBeFocused();
  await ana.keyboard.press('Escape');
  // Closing the card returns the focus to the row it came from, so the next Enter opens it again
  // without looking for it.
  await expect(membros.locator('.membro', { hasText: 'Bibi' })).toBeFocused();
  await ana.keyboard.press('Enter');
  // The spaces around the text are dropped: the conversation shows just "oi por aqui".
  await campo.fill('  oi por aqui  ');
  await ana.keyboard.press('Enter');
  await expect(cartao).toHaveCount(0);
  // Outside the room the nickname no longer applies, so the heading uses her own name.
  await expect(ana.getByRole('heading', { name: 'Bia' })).toBeVisible();
  await expect.poll(() => conversa(ana)).toEqual(['oi por aqui']);

  // Quem já tinha recebido o pedido o aceita pelo cartão; o próprio cartão não oferece nada disso.
  await bia.locator('.membro', { hasText: 'Ana' }).click();
  await bia.getByRole('button', { name: 'Aceitar amizade' }).click();
  await expect(bia.getByText('Agora você e Ana são amigos.')).toBeVisible();
  await bia.locator('.membro', { hasText: 'Bibi' }).click();
  // Her row says "Bibi", but her own card is titled with her user name.
  const proprio = bia.getByRole('dialog', { name: 'Perfil de Bia' });
  await expect(proprio).toContainText('(você)');
  await expect(proprio.getByRole('button', { name: /amig|Mensagem/i })).toHaveCount(0);
  await expect(proprio.getByRole('textbox')).toHaveCount(0);

  // Recusada, a mensagem continua no campo, com o porquê embaixo.
  await bia.keyboard.press('Escape');
  await ana.getByRole('button', { name: 'Ver perfil de Bia' }).first().click();
  await cartao.getByRole('button', { name: 'Bloquear' }).click();
  await ana.getByRole('dialog').getByRole('button', { name: 'Bloquear' }).click();
  await expect(ana.getByText('Bia foi bloqueado.')).toBeVisible();
  await ana.getByRole('button', { name: 'Ver perfil de Bia' }).first().click();
  await expect(cartao.getByRole('button', { name: 'Desbloquear' })).toBeVisible();
  await bia.locator('.membro', { hasText: 'Ana' }).click();
  const paraAna = bia.getByLabel('Mensagem para Ana');
  await paraAna.fill('cadê?');
  await bia.keyboard.press('Enter');
  await expect(bia.getByText('Não é possível conversar com essa pessoa.')).toBeVisible();
  await expect(paraAna).toHaveValue('cadê?');
});

test('uma mensagem do cartão vai uma vez só, mesmo que ele se feche e se abra antes da resposta', async ({
  browser,
}) => {
  const [ana, bia] = [await abrirPessoa(browser, servidor.url, 'Ana'), await abrirPessoa(browser, servidor.url, 'Bia')];
  const convite = await criarSala(ana, 'Encontro');
  await pedirComo(bia, 'POST', `/convites/${convite.split('/').at(-1)}/aceitar`);
  await bia.goto(ana.url());
  const linha = await abrirLinhaLenta(bia);
  const paraAna = bia.getByLabel('Mensagem para Ana');
  const abrirCartao = () => bia.locator('.membro', { hasText: 'Ana' }).click();
  const mandar = async (texto: string) => {
    await abrirCartao();
    // Held before sending, so the card closes and opens again while the first answer is still on
    // its way.
    const soltar = linha.segurar();
    await paraAna.fill(texto);
    await bia.keyboard.press('Enter');
    await bia.keyboard.press('Escape');
    await abrirCartao();
    // The text is still there while the answer is pending. The Enter that follows must not send it
    // a second time.
    await expect(paraAna).toHaveValue(texto);
    await bia.keyboard.press('Enter');
    soltar();
  };
  await mandar('oi');
  // Two presses of Enter, one message. A duplicate would show here as a second "oi".
  await expect.poll(() => conversa(bia)).toEqual(['oi']);
  // Sending moved Bia into the conversation, so she goes back to the room to reach the card again.
  await bia.goto(ana.url());
  await pedirComo(ana, 'POST', `/amigos/${(await quemE(bia)).id}/bloquear`);
  await mandar('e aí?');
  await expect(bia.getByText('Não é possível conversar com essa pessoa.')).toBeVisible();
  await expect(paraAna).toHaveValue('e aí?');
  // Com o cartão já fechado, a recusa se diz na página.
  const soltar = linha.segurar();
  await bia.keyboard.press('Enter');
  await bia.keyboard.press('Escape');
  // The card must be gone before the answer is released, otherwise the refusal would appear inside
  // it and not on the page.
  await expect(paraAna).toHaveCount(0);
  soltar();
  await expect(bia.getByRole('alert')).toHaveText(/^Sua mensagem para Ana não foi enviada. Não é possível/);
  await bia.getByRole('button', { name: /^Início/ }).click();
  await naLateral(bia).click();
  // Of everything sent after the block, nothing reached the conversation.
  await expect.poll(() => conversa(bia)).toEqual(['oi']);
});

test('pedidos que se cruzam viram amizade, e quem exclui a conta some das listas e da conversa aberta', async ({
  browser,
}) => {
  const [ana, bia] = [await abrirPessoa(browser, servidor.url, 'Ana'), await abrirPessoa(browser, servidor.url, 'Bia')];
  await aba(ana, 'Adicionar amigo').click();
  await aba(bia, 'Adicionar amigo').click();
  // O código que se passa adiante é o do nome de agora.
  await pedirComo(ana, 'POST', '/perfil/nome', { usuario: 'Aninha' });
  // Waits for the new name to appear on Ana's page before the codes are read and typed.
  await expect(ana.locator('.meu-codigo')).toContainText('Aninha#');
  // `as const` keeps the pairs as tuples, so both halves are known to be pages.
  for (const [page, outra] of [
    [ana, bia],
    [bia, ana],
  ] as const) {
    const { usuario, codigo } = await quemE(outra);
    await page.getByLabel('Nome e código do amigo').fill(`${usuario}#${codigo}`);
  }
  // Sent together, so either request may reach the server first. The checks accept both success
  // messages, whichever page gets each.
  await Promise.all([ana.keyboard.press('Enter'), bia.keyboard.press('Enter')]);
  await expect(ana.getByText(/^Sucesso!|^Pronto!/)).toBeVisible();
  await expect(bia.getByText(/^Sucesso!|^Pronto!/)).toBeVisible();
  for (const page of [ana, bia]) {
    await aba(page, 'Todos').click();
    // A single friend on each side: the crossed requests became one friendship, not two.
    await expect(page.getByText('Todos os amigos — 1')).toBeVisible();
  }

  await pessoa(ana, 'Bia').getByRole('button', { name: 'Mensagem' }).click();
  await escrever(ana, 'oi');
  await expect(naLateral(ana)).toHaveCount(1);
  await pedirComo(bia, 'DELETE', '/conta', { senha: SENHA });
  await expect(ana.getByRole('alert')).toHaveText('Bia excluiu a conta.');
  await expect(ana.getByRole('heading', { name: 'Amigos', exact: true })).toBeVisible();
  await expect(naLateral(ana)).toHaveCount(0);
  await expect(ana.getByText('Você ainda não tem amigos por aqui.')).toBeVisible();
  // The list, now empty, still has to take in a new friend without a reload.
  await tornarAmigas(ana, await abrirPessoa(browser, servidor.url, 'Caio'));
  await expect(pessoa(ana, 'Caio')).toBeVisible();
});

test('num telefone e só com o teclado se acha, se escreve e se desfaz uma amizade', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const [bia, caio] = [
    await abrirPessoa(browser, servidor.url, 'Bia'),
    await abrirPessoa(browser, servidor.url, 'Caio'),
  ];
  await tornarAmigas(ana, bia);
  await tornarAmigas(ana, caio);
  await ana.setViewportSize({ width: 360, height: 640 });
  // Presses the keys in order on whatever has the focus, so a test that uses it also checks where
  // the focus goes.
  const apertar = async (...teclas: string[]) => {
    for (const tecla of teclas) await ana.keyboard.press(tecla);
  };
  const procurar = ana.getByRole('searchbox', { name: 'Buscar amigos' });
  await aba(ana, 'Todos').focus();
  await apertar('Enter');
  await expect(ana.getByText('Todos os amigos — 2')).toBeVisible();
  await procurar.focus();
  await ana.keyboard.type('ninguém');
  await expect(ana.getByText('Ninguém com esse nome.')).toBeVisible();
  // Found despite the capitals, the accent and a "#" with no code after it.
  await procurar.fill('CÁIO#');
  await expect(ana.getByRole('listitem')).toHaveText([/Caio/]);
  // Quem procura não perde o que escreveu quando a lista muda.
  await caio.context().close();
  await expect(pessoa(ana, 'Caio')).toContainText('Offline');
  // Caio going offline redraws his row, and the field must keep the focus through it.
  await expect(procurar).toBeFocused();

  await apertar('Tab');
  await expect(ana.locator(':focus')).toHaveAttribute('aria-label', 'Ver perfil de Caio');
  await apertar('Tab');
  await expect(ana.locator(':focus')).toHaveAttribute('aria-label', 'Mensagem: Caio');
  // Two more Tabs reach the options button and Enter opens its menu. Two steps down from the first
  // item stop at the third, "Remover amizade".
  await apertar('Tab', 'Tab', 'Enter', 'ArrowDown', 'ArrowDown');
  await expect(ana.locator(':focus')).toHaveText('Remover amizade');
  await apertar('Enter');
  await expect(ana.getByRole('dialog')).toContainText('Remover Caio dos seus amigos?');
  // The confirmation opens with the focus already on its button, so a single Enter finishes the
  // removal.
  await expect(ana.locator(':focus')).toHaveText('Remover');
  await apertar('Enter');
  await expect(ana.getByText('Caio saiu da sua lista de amigos.')).toBeVisible();
  // The search still says "CÁIO#", so Bia stays filtered out until the field is emptied.
  await expect(ana.getByText('Ninguém com esse nome.')).toBeVisible();
  await procurar.fill('');
  await pessoa(ana, 'Bia').getByRole('button', { name: 'Mensagem' }).focus();
  await apertar('Enter');
  await expect(ana.getByRole('heading', { name: 'Bia' })).toBeVisible();
  await escrever(ana, 'oi');
  await expect(naLateral(ana)).toHaveCount(1);

  // Na gaveta, o botão que fecha a conversa está à vista do dedo, e o nome dela volta à conversa aberta.
  await ana.getByRole('button', { name: 'Menu' }).click();
  // This conversation is already the open one, so choosing it changes nothing behind the drawer;
  // the drawer still has to close.
  await naLateral(ana).getByRole('button', { name: 'Bia', exact: true }).focus();
  await apertar('Enter');
  await expect(ana.getByRole('complementary', { name: 'Canais' })).toBeHidden();
});
