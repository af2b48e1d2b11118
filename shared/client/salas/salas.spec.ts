/*
 * Exercises the room menu and its dialogs in a real browser page, with the server's answers chosen
 * by each test. A setup helper mounts the module on a test bench and leaves two things on
 * `window`: a function that swaps the open room directly in the state, and a list that records
 * what happened. Routes must be registered with their answers before the action that triggers
 * them, and the assertions then compare both the screen and the requests made.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/** A página com uma sala aberta e, no lugar do servidor, respostas que o teste escolhe. */
async function abrir(page: Page): Promise<void> {
  // Sem animação, um diálogo fechado sai da página na hora.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  // The conversation is a stub whose `esquecerSala` only records "largou" and the id. Each room
  // opened this way has no members and no permissions, so what the menu offers depends on the role
  // given to `abrirSala`.
  await abrirBancada(
    page,
    `import { criarNucleo } from './shared/client/nucleo/nucleo.ts';
     import { ligarSalas } from './shared/client/salas/index.ts';
     import { ligacaoDeTeste } from './testes/ligacao.ts';
     const nucleo = criarNucleo({ servidor: '', token: () => null }, ligacaoDeTeste().ligacao);
     ligarSalas(nucleo, { esquecerSala: async (id) => window.feito.push('largou ' + id) });
     window.feito = [];
     const eu = { permissoes: 0, nivel: 0 };
     const vazio = { canais: [], cargos: [], membros: [] };
     window.abrirSala = (papel, id, nome, dm = null) =>
       nucleo.pagina.mudar({ detalhe: { dm, papel, eu, ...vazio, sala: { id, nome, cor: '', icone: null } } });
     window.abrirSala('membro', 's1', 'Estudos');`,
  );
}

const feito = (page: Page) => page.evaluate('window.feito');

test('o menu da sala abre e fecha pelo nome, pelo Esc e por um toque fora', async ({ page }) => {
  await abrir(page);
  const nome = page.locator('#titulo-sala');
  const menu = page.getByRole('menu');
  await nome.click();
  // An exact list: a plain member without permissions sees no settings, channel or bot entries,
  // and with an empty member list there is no profile entry either.
  await expect(page.getByRole('menuitem')).toHaveText(['Convidar pessoas', 'Sair da sala']);
  await expect(page.locator('.lateral-cabeca')).toHaveClass(/menu-aberto/);
  // The same click that opens must also close, not close and open again.
  await nome.click();
  await expect(menu).toHaveCount(0);

  // Records the keys that reach the document, to check below which ones the open menu keeps to
  // itself.
  await page.evaluate("document.addEventListener('keydown', ({ key }) => window.feito.push(key))");
  await nome.press('Enter');
  // Right after opening, the up arrow lands on the last entry.
  await page.keyboard.press('ArrowUp');
  await expect(page.getByRole('menuitem', { name: 'Sair da sala' })).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(menu).toHaveCount(0);
  await expect(nome).toBeFocused();
  // Enter came from the title before the menu was open. ArrowUp and Escape must not get through,
  // or the rest of the page would react to them too.
  expect(await feito(page)).toEqual(['Enter']);

  await nome.click();
  await page.locator('.conversa').click();
  await expect(menu).toHaveCount(0);
  await expect(page.locator('.lateral-cabeca')).not.toHaveClass(/menu-aberto/);

  // Numa conversa direta não há sala, nem menu dela: só um título.
  await page.evaluate("window.abrirSala('membro', 's1', 'Estudos', {})");
  await expect(nome).toBeHidden();
  await expect(page.getByRole('heading', { name: 'Conversas' })).toBeVisible();
});

test('sair e excluir valem para a sala em que foram pedidos, mesmo com outra já aberta', async ({ page }) => {
  const pedidos: string[] = [];
  await page.route('**/api/salas/**', (rota) => {
    pedidos.push(`${rota.request().method()} ${rota.request().url().split('/api')[1]}`);
    return rota.fulfill({ json: { ok: true } });
  });
  await abrir(page);
  const escolher = async (papel: string, item: string) => {
    await page.evaluate(`window.abrirSala('${papel}', 's1', 'Estudos')`);
    await page.locator('#titulo-sala').click();
    await page.getByRole('menuitem', { name: item }).click();
  };
  // Switches to `s2` while a question about `s1` is still on screen, which is the case this test
  // is about.
  const abrirOutra = () => page.evaluate("window.abrirSala('dono', 's2', 'Outra')");
  await escolher('membro', 'Sair da sala');
  await abrirOutra();
  await expect(page.getByRole('heading')).toHaveText('Sair de "Estudos"?');
  // The cancelled round must leave no trace: the final list has a single POST, from the second
  // round.
  await page.getByRole('button', { name: 'Cancelar' }).click();
  await escolher('membro', 'Sair da sala');
  await abrirOutra();
  await page.getByRole('button', { name: 'Sair da sala' }).click();
  await escolher('dono', 'Configurações da sala');
  await page.getByRole('button', { name: 'Excluir sala' }).click();
  await abrirOutra();
  // The settings are gone but the question about deleting remains, still tied to `s1`.
  await expect(page.getByRole('dialog', { name: 'Configurações da sala' })).toHaveCount(0);
  await expect(page.getByRole('dialog')).toContainText('Não tem como desfazer.');
  await page.getByRole('button', { name: 'Excluir sala' }).click();
  // Polled because the room is forgotten only after the answer arrives. One entry is for leaving
  // and the other for deleting.
  await expect.poll(() => feito(page)).toEqual(['largou s1', 'largou s1']);
  // Both requests name `s1`, although `s2` was open when each was confirmed.
  expect(pedidos).toEqual(['POST /salas/s1/sair', 'DELETE /salas/s1']);
});

test('um convite colado vale com ou sem o resto do link em volta do código', async ({ page }) => {
  const aceitos: string[] = [];
  await page.route('**/api/convites/**', (rota) => {
    aceitos.push(rota.request().url().split('/api')[1] ?? '');
    // Refusing each invite keeps the dialog open, so the same field can take the next text.
    return rota.fulfill({ status: 404, json: { erro: 'Convite expirado.' } });
  });
  await abrir(page);
  await page.locator('.bolha-nova').click();
  await page.getByRole('button', { name: 'Tenho um convite' }).click();
  const link = 'https://x.test/quorbel/convite/AB12';
  // In `/?de=/zap`, everything from the `?` is cut first, so the slash inside the query isn't
  // taken for part of the path. What remains ends in `AB12/`, whose last non-empty piece is the
  // code.
  const colados = ['ab12', ' AB12 ', link, `${link}/`, `${link}/?de=/zap`, `${link}#fim`, `  ${link.toLowerCase()}/ `];
  for (const colado of [...colados, '', ' / ']) {
    await page.getByLabel('Código ou link do convite').fill(colado);
    await page.keyboard.press('Enter');
    // Enter is ignored while the button is disabled, so the next round has to wait for it to come
    // back.
    await expect(page.getByRole('dialog').getByRole('button', { name: 'Entrar' })).toBeEnabled();
  }
  // Seven pasted texts give seven identical paths. The empty text and the lone slash contain no
  // code and must send nothing.
  expect(aceitos).toEqual(colados.map(() => '/convites/AB12/aceitar'));
});

test('convidar um amigo, procurar entre eles e copiar o link', async ({ page }) => {
  const convidados: unknown[] = [];
  // Changed halfway through the test: while it has text the invite is refused with 429, and once
  // emptied it is accepted.
  let recusa = 'Muitos convites seguidos. Espere um pouco.';
  await page.route('**/api/salas/s1/*', (rota) => {
    const pedido = rota.request();
    // The last piece of the path tells the three requests apart; what is neither `convites` nor
    // `convidar` gets the list of friends.
    const assunto = pedido.url().split('/').at(-1);
    if (assunto === 'convites') return rota.fulfill({ status: 201, json: { convite: { codigo: 'ABCD2345' } } });
    if (assunto === 'convidar') {
      convidados.push(pedido.postDataJSON());
      return recusa ? rota.fulfill({ status: 429, json: { erro: recusa } }) : rota.fulfill({ json: { ok: true } });
    }
    const amigos = ['Ana', 'Bia', 'Caio'].map((usuario) => ({ id: usuario, usuario, naSala: usuario === 'Bia' }));
    return rota.fulfill({ json: { amigos } });
  });
  await abrir(page);
  await page.locator('#titulo-sala').click();
  await page.getByRole('menuitem', { name: 'Convidar pessoas' }).click();

  const dialogo = page.getByRole('dialog', { name: 'Convidar amigos para Estudos' });
  const botoes = dialogo.locator('.aj-amigo button');
  await expect(botoes).toHaveText(['Convidar', 'Já está na sala', 'Convidar']);
  await expect(botoes.nth(1)).toBeDisabled();
  await botoes.first().click();
  await expect(page.getByRole('alert')).toHaveText(recusa);
  await expect(botoes.first()).toBeEnabled();
  recusa = '';
  await botoes.first().click();
  await expect(botoes.first()).toHaveText('Enviado');
  // Two equal requests: the refused one and the repeat that went through.
  expect(convidados).toEqual([{ usuarioId: 'Ana' }, { usuarioId: 'Ana' }]);

  const procurar = dialogo.getByPlaceholder('Procurar amigos');
  // Spaces and case don't count: this is searched as "ca", which is in "Caio" but not in "Ana" or
  // "Bia".
  await procurar.fill('  CA ');
  await expect(dialogo.locator('.aj-amigo')).toHaveText([/Caio/]);
  await procurar.fill('ninguém');
  await expect(dialogo).toContainText('Ninguém com esse nome.');
  await procurar.fill('');
  // Clearing the search brings back all three rows, with "Enviado" kept because they weren't
  // rebuilt.
  await expect(botoes).toHaveText(['Enviado', 'Já está na sala', 'Convidar']);

  const link = dialogo.getByLabel('Ou mande um link de convite para alguém');
  const copiar = dialogo.locator('.aj-link button');
  await expect(link).toHaveValue('http://bancada.test/convite/ABCD2345');
  await copiar.click();
  // Copying fails at this point, as the page has no working clipboard until the replacement below,
  // so the link is left selected for the person to copy.
  await expect(copiar).toHaveText('Ctrl+C');
  expect(await page.evaluate('String(getSelection())')).toBe('http://bancada.test/convite/ABCD2345');
  await page.evaluate(
    "Object.defineProperty(navigator, 'clipboard', { value: { writeText: async (texto) => window.feito.push(texto) } })",
  );
  await copiar.click();
  await expect(copiar).toHaveText('Copiado');
  // Waits for the timer of `COPIADO_MS` to restore the label.
  await expect(copiar).toHaveText('Copiar');
  expect(await feito(page)).toEqual(['http://bancada.test/convite/ABCD2345']);
  // A real click includes the mouse button's release, which must not undo the selection made on
  // focus.
  await link.click();
  expect(await page.evaluate('String(getSelection())')).toBe('http://bancada.test/convite/ABCD2345');
});

test('sem amigos ou sem resposta, o diálogo diz o que houve', async ({ page }) => {
  // Read by the route at each request, so assigning a new value changes what the next opening
  // receives.
  let amigos = { status: 200, json: { amigos: [] } as object };
  await page.route('**/api/salas/s1/*', (rota) =>
    rota.request().method() === 'GET'
      ? rota.fulfill(amigos)
      : rota.fulfill({ status: 404, json: { erro: 'Sala não encontrada.' } }),
  );
  await abrir(page);
  const convidar = async () => {
    await page.locator('#titulo-sala').click();
    await page.getByRole('menuitem', { name: 'Convidar pessoas' }).click();
  };
  await convidar();
  await expect(page.locator('.aj-amigos')).toContainText('Você ainda não tem amigos no Quorbel.');
  await expect(page.locator('.aj-link input')).toHaveValue('Sala não encontrada.');
  // The field now holds an error message, which must not be copyable as a link.
  await expect(page.locator('.aj-link button')).toBeDisabled();
  // Closing and opening again builds a new dialog with new requests, so the second answer is the
  // one shown.
  await page.keyboard.press('Escape');
  amigos = { status: 404, json: { erro: 'Sala não encontrada.' } };
  await convidar();
  await expect(page.locator('.aj-amigos')).toHaveText('Sala não encontrada.');
});
