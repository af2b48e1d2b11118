/*
 * Drives a room's settings screen in real browsers: roles, members, channels, invites and the
 * room's own name. `reunir` prepares a room through the API, then `configurar` opens a section of
 * the dialog on one person's page. Many steps change something through the API as one person and
 * wait for another person's open page to follow without a reload. The tests share one server, so
 * each builds its own room and people instead of counting on an empty database.
 */
import { type Browser, expect, type Locator, type Page } from '@playwright/test';
import { abrirPessoa, pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

// This limit applies to each test separately. Several browsers take turns inside one test, so it
// gets three minutes.
test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
});
test.afterAll(() => servidor.parar());

interface Participante {
  page: Page;
  id: string;
}

/** Uma sala da Ana com mais gente, cada um no seu navegador e com a sala aberta; só `comTela`, quando ele vem. */
async function reunir(browser: Browser, nomes: string[], comTela = ['Ana', ...nomes]) {
  // People start on `/version`, outside the room's screen, and the API calls go through their
  // pages. Those named in `comTela` go to `/app` later, once they belong to the room.
  const ana = await abrirPessoa(browser, servidor.url, 'Ana', '/version');
  const { sala } = await pedirComo<{ sala: { id: string } }>(ana, 'POST', '/salas', { nome: 'Estudos' });
  const salaId = sala.id;
  // One invite without a use limit serves everybody in `nomes`. It stays valid afterwards, so the
  // invites test finds it already in its list.
  const { convite } = await pedirComo<{ convite: { codigo: string } }>(ana, 'POST', `/salas/${salaId}/convites`, {});
  const abrirSala = async (nome: string, page: Page) => {
    // Does nothing for a name outside `comTela`. A list passed by the caller replaces the default
    // entirely, so `['Bia']` leaves even Ana without the room on screen.
    if (comTela.includes(nome)) await page.goto(`${servidor.url}/app?sala=${salaId}`);
  };
  const outros: Participante[] = [];
  // One at a time, so `outros` keeps the order of `nomes` and the tests can take people out by
  // position.
  for (const nome of nomes) {
    const page = await abrirPessoa(browser, servidor.url, nome, '/version');
    await pedirComo(page, 'POST', `/convites/${convite.codigo}/aceitar`);
    const { usuario } = await pedirComo<{ usuario: { id: string } }>(page, 'GET', '/auth/eu');
    await abrirSala(nome, page);
    outros.push({ page, id: usuario.id });
  }
  // Ana opens the room last, when the others have already joined.
  await abrirSala('Ana', ana);
  // Ana creates the role and then gives it to each person in `quem`; with nobody listed, the role
  // exists without members. The returned id is what later PATCH and DELETE calls need.
  async function criarCargo(dados: { nome: string; permissoes?: number; cor?: string }, ...quem: Participante[]) {
    const { cargo } = await pedirComo<{ cargo: { id: string } }>(ana, 'POST', `/salas/${salaId}/cargos`, dados);
    for (const { id } of quem) {
      await pedirComo(ana, 'POST', `/salas/${salaId}/membros/${id}/cargos`, { cargoId: cargo.id, sim: true });
    }
    return cargo.id;
  }
  return { ana, salaId, outros, criarCargo };
}

/**
 * Leaves the menu open. The caller has to choose an item or press Escape before going on.
 */
async function abrirMenu(page: Page): Promise<string[]> {
  await page.locator('#titulo-sala').click();
  return page.getByRole('menuitem').allTextContents();
}

/**
 * Returns a locator, which is looked up again at each use. One obtained here therefore still works
 * after the dialog has been closed and opened again.
 */
async function configurar(page: Page, secao: string) {
  await abrirMenu(page);
  await page.getByRole('menuitem', { name: 'Configurações da sala' }).click();
  const ajustes = page.getByRole('dialog', { name: 'Configurações da sala' });
  await ajustes.getByRole('button', { name: secao, exact: true }).click();
  return ajustes;
}

/**
 * Limits a search to the channel column, since a channel's name can also appear in the page
 * heading or in a dialog.
 */
const canais = (page: Page) => page.getByRole('complementary', { name: 'Canais' });

test('a dona monta um canto da sala só para um cargo, e ele vale no navegador dos outros', async ({ browser }) => {
  const { ana, outros } = await reunir(browser, ['Bia', 'Caio']);
  const [bia, caio] = outros.map(({ page }) => page);
  // Positions taken from an array may be undefined for the type checker. This check narrows them
  // and fails with a clear message if someone is missing.
  if (!bia || !caio) throw new Error('faltou gente');
  // The whole list is compared, so an extra item such as the settings one would fail here for
  // someone without a role.
  expect(await abrirMenu(caio)).toEqual(['Convidar pessoas', 'Editar meu perfil na sala', 'Sair da sala']);
  await caio.keyboard.press('Escape');

  // Um cargo novo, com nome, cor e alguém.
  const ajustes = await configurar(ana, 'Cargos');
  await ajustes.getByRole('button', { name: 'Criar cargo' }).click();
  await ajustes.getByLabel('Nome do cargo').fill('Monitoria');
  await ajustes.getByRole('button', { name: '#3498db' }).click();
  await ajustes.getByLabel('Mostrar separado').click();
  await ajustes.getByRole('button', { name: 'Salvar alterações' }).click();
  await expect(ana.getByText('Cargo salvo.')).toBeVisible();
  // The count in the button's name goes from 0 to 1 once Bia is added, which is what the later
  // check waits for.
  await ajustes.getByRole('button', { name: 'Membros (0)' }).click();
  await ajustes.getByRole('button', { name: 'Adicionar membros' }).click();
  await ana.getByRole('checkbox', { name: 'Bia' }).check();
  await ana.getByRole('button', { name: 'Adicionar', exact: true }).click();
  await expect(ajustes.getByRole('button', { name: 'Membros (1)' })).toBeVisible();
  // Caio did nothing and reloaded nothing: the separate group has to reach his page by itself.
  await expect(caio.getByText('Monitoria — 1')).toBeVisible();
  await ana.keyboard.press('Escape');

  // Um canal que só ele vê, criado dentro de uma categoria.
  await abrirMenu(ana);
  await ana.getByRole('menuitem', { name: 'Criar categoria' }).click();
  await ana.getByLabel('Nome da categoria').fill('Provas');
  await ana.keyboard.press('Enter');
  await canais(caio).getByRole('button', { name: 'Provas', exact: true }).click();
  await canais(ana).getByRole('button', { name: 'Provas', exact: true }).hover();
  await canais(ana).getByRole('button', { name: 'Criar canal na categoria' }).click();
  await expect(ana.getByRole('dialog')).toContainText('em Provas');
  await ana.getByLabel('Nome do canal').fill('Gabaritos da Turma');
  await ana.getByText('Permissões (opcional)').click();
  await ana.getByRole('group', { name: 'Quem pode VER' }).getByLabel('Monitoria').check();
  await ana.getByRole('group', { name: 'Quem pode ESCREVER' }).getByLabel('Só estes cargos').check();
  // Outro tipo e de volta: quem vê continua escolhido, e quem escreve volta a ser todo mundo.
  await ana.getByRole('radio', { name: 'Voz' }).check();
  // A voice channel has no writing rule, so the whole group must leave the form.
  await expect(ana.getByRole('group', { name: 'Quem pode ESCREVER' })).toHaveCount(0);
  await ana.getByRole('radio', { name: 'Texto' }).check();
  await ana.getByRole('button', { name: 'Criar canal', exact: true }).click();
  // The typed name "Gabaritos da Turma" comes back in lower case with hyphens, and Ana is taken to
  // the new channel.
  await expect(ana.getByRole('heading', { level: 1 })).toHaveText('gabaritos-da-turma');
  await canais(bia).getByRole('button', { name: 'gabaritos-da-turma' }).click();
  // "Só estes cargos" had been ticked without choosing a role. If that had survived the switch to
  // Voz and back, Bia could read here but not write.
  await expect(bia.getByLabel('Mensagem', { exact: true })).toBeEnabled();
  await canais(caio).getByRole('button', { name: 'Provas', exact: true }).click();
  // The prefix is enough to catch the channel under any ending. Caio doesn't have the role, so
  // nothing may match.
  await expect(canais(caio).getByRole('button', { name: /^gabaritos/ })).toHaveCount(0);

  // Sem o cargo, o canto some da tela de quem estava nele.
  const membros = await configurar(ana, 'Membros');
  await membros.getByText('Monitoria').hover();
  await membros.getByRole('button', { name: 'Tirar o cargo Monitoria' }).click();
  // Bia was inside the channel when she lost the role, so her page has to move her to one she can
  // still see.
  await expect(bia.getByRole('heading', { level: 1 })).toHaveText('geral');
  // The button that was pressed disappears with the role. Focus goes to a neighbour in Bia's row,
  // so a keyboard user doesn't lose their place.
  await expect(membros.getByRole('button', { name: 'Dar um cargo a Bia' })).toBeFocused();
  await membros.getByRole('button', { name: 'Mais opções para Caio' }).click();
  await ana.getByRole('menuitem', { name: 'Expulsar Caio' }).click();
  await ana.getByRole('button', { name: 'Expulsar', exact: true }).click();
  // Caio was looking at the room when he was expelled, so his page has to tell him why it is gone.
  await expect(caio.getByRole('alert')).toHaveText('Você não faz mais parte dessa sala.');
  // Ana, Bia and Caio were three; without Caio, two remain.
  await expect(membros.getByText('2 pessoas estão nesta sala.')).toBeVisible();
});

test('ninguém perde o que escreveu sem decidir, e o Esc fecha uma coisa por vez', async ({ browser }) => {
  const { ana, criarCargo } = await reunir(browser, []);
  // With exactly one role in the room, "Mais opções" further down matches a single button.
  await criarCargo({ nome: 'Calouros' });
  const ajustes = await configurar(ana, 'Visão geral');
  const [nome, barra] = [ajustes.getByLabel('Nome da sala'), ajustes.getByText('alterações que não foram salvas')];
  await nome.fill('Estudos da noite');
  // O tremor dura menos do que uma máquina ocupada leva para olhar.
  await ana.evaluate(() => {
    // Leaves a lasting `data-tremeu` mark on an element that gets the `tremendo` class, so a check
    // can find it after the shaking ends. Only `class` is watched, so writing the mark doesn't
    // wake the observer again.
    new MutationObserver(() => {
      for (const barra of document.querySelectorAll<HTMLElement>('.tremendo')) barra.dataset.tremeu = 'sim';
    }).observe(document.body, { subtree: true, attributeFilter: ['class'] });
  });
  const tremeu = ajustes.locator('[data-tremeu]');
  // Escape, the close button and a change of section are all refused while the name is unsaved.
  for (const sair of [
    () => ana.keyboard.press('Escape'),
    () => ajustes.getByRole('button', { name: 'Fechar' }).click(),
    () => ajustes.getByRole('button', { name: 'Cargos' }).click(),
  ]) {
    await sair();
    await expect(tremeu).toBeVisible();
    // The mark is removed after each attempt; otherwise the first shake would satisfy the checks
    // for the other two.
    await tremeu.evaluate((barra) => barra.removeAttribute('data-tremeu'));
    await expect(nome).toHaveValue('Estudos da noite');
  }
  // The saved name is "Estudos". A trailing space doesn't count as a change, so the warning has to
  // go away.
  await nome.fill('Estudos ');
  await expect(barra).toBeHidden();
  await nome.fill('E');
  await ajustes.getByRole('button', { name: 'Salvar alterações' }).click();
  await expect(ana.getByRole('alert')).toHaveText('Nome curto demais.');
  // A refused save leaves the text in the field, ready to be corrected.
  await expect(nome).toHaveValue('E');
  await nome.fill('Turma');
  await ajustes.getByRole('button', { name: 'Salvar alterações' }).click();
  await expect(ajustes.getByRole('heading', { name: 'Turma' })).toBeVisible();
  await expect(barra).toBeHidden();

  await ajustes.getByRole('button', { name: 'Cargos' }).click();
  await ajustes.getByRole('button', { name: 'Mais opções' }).click();
  await ana.keyboard.press('Escape');
  // This Escape belongs to the menu alone. The next one closes the confirmation, and only the last
  // one, with nothing else on top, closes the settings.
  await expect(ana.getByRole('menu')).toHaveCount(0);
  await ajustes.getByRole('button', { name: 'Excluir sala' }).click();
  await ana.keyboard.press('Escape');
  await expect(ana.getByRole('heading', { name: 'Excluir "Turma"?' })).toHaveCount(0);
  // O Tab fica na tela, mesmo depois de um diálogo em cima dela.
  for (let vezes = 0; vezes < 20; vezes++) await ana.keyboard.press('Tab');
  // Twenty presses are meant to carry the focus around the dialog. `closest` gives null when the
  // focused element has no `.app` ancestor, which means the focus never slipped to the page
  // behind.
  expect(await ana.evaluate(() => document.activeElement?.closest('.app'))).toBeNull();
  await expect(ajustes).toBeVisible();
  await ana.keyboard.press('Escape');
  await expect(ajustes).toHaveCount(0);
  await expect(ana.locator('#titulo-sala')).toHaveText('Turma');
});

test('dois mexem no mesmo cargo e no mesmo canal, e nenhum desfaz o que o outro fez', async ({ browser }) => {
  const { ana, salaId, outros, criarCargo } = await reunir(browser, ['Bia']);
  const [bia] = outros;
  if (!bia) throw new Error('faltou gente');
  // Permissions are bits joined with `|`: Chefia gets 2 + 4 + 8 = 14, and Ajudantes gets just 8.
  const [CANAIS, CARGOS, EXPULSAR] = [2, 4, 8];
  // Created before Ajudantes, so it ranks above it. That is why Bia can edit Ajudantes while her
  // own role opens for viewing.
  const chefia = await criarCargo({ nome: 'Chefia', permissoes: CANAIS | CARGOS | EXPULSAR }, bia);
  const ajudantes = await criarCargo({ nome: 'Ajudantes', permissoes: EXPULSAR });
  // Reads the roles back from the server, since Bia's screen alone wouldn't prove what was stored.
  const lerCargos = async () => {
    type Detalhe = { cargos: { nome: string; cor: string | null; permissoes: number }[] };
    const { cargos } = await pedirComo<Detalhe>(ana, 'GET', `/salas/${salaId}`);
    return cargos.map(({ nome, cor, permissoes }) => [nome, cor, permissoes]);
  };

  // Bia escreve um nome; enquanto isso a Ana tira do cargo o direito de expulsar e lhe dá uma cor.
  const ajustes = await configurar(bia.page, 'Cargos');
  await ajustes.getByRole('button', { name: 'Ver cargo' }).click();
  await expect(ajustes.getByText('Este cargo está no seu nível ou acima')).toBeVisible();
  await ajustes.getByRole('button', { name: 'Ajudantes' }).click();
  const nome = ajustes.getByLabel('Nome do cargo');
  await nome.fill('Ajuda');
  await pedirComo(ana, 'PATCH', `/cargos/${ajudantes}`, { permissoes: 0, cor: '#e91e63' });
  // Waits for Ana's colour to show in Bia's open form. Typing before that wouldn't test a change
  // arriving in the middle of an edit.
  await expect(ajustes.getByRole('button', { name: '#e91e63' })).toHaveAttribute('aria-pressed', 'true');
  await expect(nome).toBeFocused();
  // Typed without touching the field again: "Ajuda" + "ntes" gives "Ajudantes" only if both the
  // text and the cursor survived the update.
  await bia.page.keyboard.type('ntes');
  await ajustes.getByRole('button', { name: 'Permissões' }).click();
  await expect(ajustes.getByLabel('Expulsar membros')).not.toBeChecked();
  // Bia's role doesn't carry this right, so she can't hand it to another one.
  await expect(ajustes.getByLabel('Mover membros')).toBeDisabled();
  await ajustes.getByLabel('Gerenciar canais').click();
  await ajustes.getByRole('button', { name: 'Salvar alterações' }).click();
  await expect(bia.page.getByText('Cargo salvo.')).toBeVisible();
  // Ajudantes began with 8, Ana set it to 0 and Bia added 2, so 2 is stored. Saving Bia's first
  // copy of the form would have given 8 + 2 = 10 and dropped the colour.
  expect(await lerCargos()).toEqual([
    ['Chefia', null, CANAIS | CARGOS | EXPULSAR],
    ['Ajudantes', '#e91e63', CANAIS],
  ]);

  // Um canal que se fechou enquanto ela mudava o nome continua fechado.
  await bia.page.keyboard.press('Escape');
  type Novo = { canal: { id: string } };
  const novo = { nome: 'provas', tipo: 'texto' };
  const { canal } = await pedirComo<Novo>(ana, 'POST', `/salas/${salaId}/canais`, novo);
  const provas = canais(bia.page).locator('.com-opcoes', { hasText: 'provas' });
  await provas.hover();
  await provas.getByRole('button', { name: /^Opções de/ }).click();
  await bia.page.getByLabel('Nome do canal').fill('gabaritos');
  await bia.page.getByRole('group', { name: 'Quem pode ESCREVER' }).getByLabel('Chefia').check();
  await pedirComo(ana, 'PATCH', `/canais/${canal.id}`, { permissoes: { verRestrito: true, ver: [ajudantes] } });
  // The lock shows that Ana's change has reached Bia's page while the dialog is still open, so the
  // save that follows really comes second.
  await expect(canais(bia.page).getByTitle('Canal privado')).toBeVisible();
  await bia.page.getByRole('button', { name: 'Salvar' }).click();
  await expect(canais(bia.page).getByRole('button', { name: /^gabaritos/ })).toBeVisible();
  type Canais = { canais: { id: string; regras: object }[] };
  const { canais: todos } = await pedirComo<Canais>(ana, 'GET', `/salas/${salaId}/canais`);
  // Who can see comes from Ana, and who can write from Bia. Ticking one role was enough to turn
  // `escritaRestrita` on, and the access rule that neither touched keeps its open values.
  expect(todos.find(({ id }) => id === canal.id)?.regras).toEqual({
    ...{ verRestrito: true, ver: [ajudantes], acessoRestrito: false, acessar: [] },
    ...{ escritaRestrita: true, escrever: [chefia] },
  });

  // Excluído no meio de uma mudança, um cargo não leva o que ela escrevia sem dizer nada.
  const plantao = await criarCargo({ nome: 'Plantão' });
  await configurar(bia.page, 'Cargos');
  await ajustes.getByRole('button', { name: 'Editar cargo Plantão' }).click();
  // Waits for the form to switch to Plantão before filling it; the same field was showing another
  // role before.
  await expect(nome).toHaveValue('Plantão');
  await nome.fill('Plantonistas');
  await pedirComo(ana, 'DELETE', `/cargos/${plantao}`);
  await expect(bia.page.getByRole('alert')).toHaveText('O cargo que você editava foi excluído.');

  // Rebaixada no meio de uma mudança, ela só olha; sem a sala, não há mais tela.
  await ajustes.getByRole('button', { name: 'Editar cargo Ajudantes' }).click();
  await nome.fill('Outra coisa');
  await pedirComo(ana, 'PATCH', `/cargos/${chefia}`, { permissoes: 0 });
  await expect(ajustes.getByText('Você não tem permissão para editar cargos')).toBeVisible();
  await expect(nome).toBeDisabled();
  // The unsaved name gives way to the stored one, since she can no longer save it. The warning
  // about unsaved changes goes with it.
  await expect(nome).toHaveValue('Ajudantes');
  await expect(ajustes.getByText('alterações que não foram salvas')).toBeHidden();
  await pedirComo(ana, 'DELETE', `/cargos/${ajudantes}`);
  // Three roles were created and two have been deleted, so only Chefia is left.
  await expect(ajustes.getByText('Cargos — 1')).toBeVisible();
  // Gives Bia another room to land in when Ana deletes the first. The checks below expect "Outra"
  // on screen.
  await pedirComo(bia.page, 'POST', '/salas', { nome: 'Outra' });
  await bia.page.reload();
  await configurar(bia.page, 'Cargos');
  await pedirComo(ana, 'DELETE', `/salas/${salaId}`);
  await expect(bia.page.getByRole('alert')).toHaveText('Essa sala foi excluída.');
  await expect(ajustes).toHaveCount(0);
  await expect(bia.page.locator('#titulo-sala')).toHaveText('Outra');
  // The settings dialog vanished with its room, so the focus has to settle somewhere useful: the
  // message field of the new one.
  await expect(bia.page.getByLabel('Mensagem', { exact: true })).toBeFocused();
});

test('a ordem dos cargos muda arrastando e pelo menu, um degrau por vez', async ({ browser }) => {
  const { ana, criarCargo } = await reunir(browser, []);
  // Created one after the other because the starting order of the list depends on it.
  for (const nome of ['Um', 'Dois', 'Três', 'Quatro']) await criarCargo({ nome });
  const ajustes = await configurar(ana, 'Cargos');
  const nomes = ajustes.locator('.cargo-nome');
  const linha = (nome: string) => ajustes.locator('.tabela-linha', { hasText: nome });
  await expect(nomes).toHaveText(['Um', 'Dois', 'Três', 'Quatro']);
  // Two points within a row: near the top, a drop lands before that row; lower down, it lands
  // after it.
  const [acima, abaixo] = [
    { x: 60, y: 5 },
    { x: 60, y: 40 },
  ];
  // Quatro goes above Um, giving Quatro, Um, Dois, Três. The next drag puts Um below Três, giving
  // Quatro, Dois, Três, Um. Both moves must survive even though the second doesn't wait for the
  // first.
  await linha('Quatro').dragTo(linha('Um'), { targetPosition: acima });
  // Sem esperar pela primeira mudança.
  await linha('Um').dragTo(linha('Três'), { targetPosition: abaixo });
  await expect(nomes).toHaveText(['Quatro', 'Dois', 'Três', 'Um']);
  // Largado no próprio lugar, ele fica.
  await linha('Quatro').dragTo(linha('Quatro'), { sourcePosition: acima, targetPosition: abaixo });
  // The first Enter opens the menu and the second takes its first item, which moves Dois up one
  // step, past Quatro.
  await linha('Dois').getByRole('button', { name: 'Mais opções' }).focus();
  await ana.keyboard.press('Enter');
  await ana.keyboard.press('Enter');
  await expect(nomes).toHaveText(['Dois', 'Quatro', 'Três', 'Um']);
  await ajustes.getByLabel('Procurar cargos').fill('TR');
  // The search ignores case and looks inside the name: "tr" is in Quatro and in Três, but not in
  // Dois or Um.
  await expect(nomes).toHaveText(['Quatro', 'Três']);
});

test('quem sai da sala deixa na hora a conta do cargo que tinha', async ({ browser }) => {
  // Only Ana has the room on screen. Bia leaves through the API, so the change in the count can't
  // come from anything done on Ana's page.
  const { ana, salaId, outros, criarCargo } = await reunir(browser, ['Bia'], ['Ana']);
  await criarCargo({ nome: 'Monitoria' }, ...outros);
  const ajustes = await configurar(ana, 'Cargos');
  await expect(ajustes.locator('.quantos')).toHaveText('1');
  for (const { page } of outros) await pedirComo(page, 'POST', `/salas/${salaId}/sair`);
  await expect(ajustes.locator('.quantos')).toHaveText('0');
});

test('os convites que valem aparecem, se copiam e se revogam', async ({ browser }) => {
  const { ana, salaId, outros, criarCargo } = await reunir(browser, ['Bia']);
  await criarCargo({ nome: 'Calouros' });
  // The second invite of the room: `reunir` already made one, and Bia used it to get in.
  await pedirComo(ana, 'POST', `/salas/${salaId}/convites`, { usosMax: 5 });
  const ajustes = await configurar(ana, 'Convites');
  const linhas = ajustes.locator('.tabela-linha');
  // The newest comes first: 0 of 5 uses, then the unlimited one with Bia's single use. The cells'
  // texts run together without spaces, hence "5em".
  await expect(linhas).toHaveText([/0\/5em 7 dias$/, /1em 7 dias$/]);
  await ajustes.getByRole('button', { name: 'Convidar pessoas' }).click();
  await expect(ana.getByLabel('Ou mande um link')).toHaveValue(/\/convite\//);
  await ana.keyboard.press('Escape');
  // Opening the invite dialog produced a link of its own, so two invites became three.
  await expect(linhas).toHaveCount(3);
  for (let restam = 3; restam > 0; restam--) {
    await linhas.first().getByRole('button', { name: 'Revogar convite' }).click();
    // Waiting for the row to leave before the next round keeps the next click from landing on the
    // one just revoked. The count goes 2, 1, 0.
    await expect(linhas).toHaveCount(restam - 1);
  }
  await expect(ajustes.getByText('Nenhum convite valendo')).toBeVisible();
  // The last revoke button went away with its row, so the focus moves to the control that is still
  // there.
  await expect(ajustes.getByRole('button', { name: 'Convidar pessoas' })).toBeFocused();

  const bia = outros[0]?.page;
  if (!bia) throw new Error('faltou gente');
  // The earlier invites have been revoked; Bia needs a valid one in the list to show that she can
  // copy it but not revoke it.
  await pedirComo(ana, 'POST', `/salas/${salaId}/convites`, {});
  const daBia = await configurar(bia, 'Convites');
  await expect(daBia.getByRole('button', { name: 'Copiar link' })).toBeVisible();
  await expect(daBia.getByRole('button', { name: 'Revogar convite' })).toHaveCount(0);
  await daBia.getByRole('button', { name: 'Visão geral' }).click();
  await expect(daBia.getByLabel('Nome da sala')).toBeDisabled();
  await expect(daBia.getByRole('button', { name: 'Enviar imagem' })).toBeHidden();
});

/** Anda com o Tab até um controle, e o aperta. Quem não se alcança assim não existe para o teclado. */
async function apertar(page: Page, controle: Locator): Promise<void> {
  // The element must exist before the walk starts, otherwise Tab presses would be spent on a page
  // still being drawn.
  await expect(controle.first()).toBeAttached();
  for (let vezes = 0; vezes < 60; vezes++) {
    // Checked before Tab is pressed, so a control that already has the focus is activated on the
    // spot. When several elements match, only the first one counts.
    if (await controle.first().evaluate((elemento) => elemento === document.activeElement)) {
      await page.keyboard.press('Enter');
      return;
    }
    await page.keyboard.press('Tab');
  }
  throw new Error(`o teclado não chega a ${controle}`);
}

test('quem tem o cargo mais baixo faz o que pode, só com o teclado e num telefone, e não vê o resto', async ({
  browser,
}) => {
  // Only Bia's page opens the room. Ana, Caio and Duda act through the API or just fill the member
  // list.
  const { ana, salaId, outros, criarCargo } = await reunir(browser, ['Bia', 'Caio', 'Duda'], ['Bia']);
  const [bia, caio, duda] = outros;
  if (!bia || !caio || !duda) throw new Error('faltou gente');
  const [CANAIS, CARGOS, EXPULSAR, APELIDOS] = [2, 4, 8, 16];
  // Created first, so Chefia sits above Portaria. This puts Caio out of Bia's reach even though
  // she may expel people.
  await criarCargo({ nome: 'Chefia', permissoes: CARGOS | EXPULSAR }, caio);
  const portaria = await criarCargo({ nome: 'Portaria', permissoes: CANAIS | EXPULSAR | APELIDOS }, bia);
  // Sent from Bia's own page so that she is the channel's creator, which matters at the end, when
  // she has lost the right to manage channels.
  await pedirComo(bia.page, 'POST', `/salas/${salaId}/canais`, { nome: 'plantão', tipo: 'texto' });
  const { page } = bia;
  // At this width the room's title is reached through the "Menu" button, so that is opened first.
  await page.setViewportSize({ width: 390, height: 844 });
  await page.reload();
  await apertar(page, page.getByRole('button', { name: 'Menu' }));
  await apertar(page, page.locator('#titulo-sala'));
  await expect(page.getByRole('menuitem')).toHaveText([
    ...['Convidar pessoas', 'Configurações da sala', 'Criar canal', 'Criar categoria'],
    ...['Editar meu perfil na sala', 'Sair da sala'],
  ]);
  // One step down from the first item lands on "Configurações da sala".
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  const ajustes = page.getByRole('dialog', { name: 'Configurações da sala' });
  await apertar(page, ajustes.getByRole('button', { name: 'Cargos' }));
  // Two roles, one icon button each and no text in them. An edit, options or create button would
  // lengthen the list.
  await expect(ajustes.getByRole('button', { name: /Ver cargo|Editar cargo|Mais opções|Criar cargo/ })).toHaveText([
    '',
    '',
  ]);
  await apertar(page, ajustes.getByRole('button', { name: 'Ver cargo' }));
  await expect(ajustes.getByText('Você não tem permissão para editar cargos: só pode olhar.')).toBeVisible();
  await apertar(page, ajustes.getByRole('button', { name: 'Voltar' }));

  // Em cima de quem está no nível dela ou acima não há o que apertar.
  await apertar(page, ajustes.getByRole('button', { name: 'Membros' }));
  await expect(ajustes.getByRole('button', { name: /Dar um cargo|Tirar o cargo/ })).toHaveCount(0);
  const opcoes = ajustes.getByRole('button', { name: /^Mais opções para/ });
  // Ana owns the room and Caio ranks higher, so neither gets a button. Bia has one for herself,
  // and Duda has no role.
  expect(await opcoes.evaluateAll((todos) => todos.map((um) => um.ariaLabel))).toEqual(
    ['Bia', 'Duda'].map((nome) => `Mais opções para ${nome}`),
  );
  await apertar(page, ajustes.getByRole('button', { name: 'Mais opções para Duda' }));
  // Takes the first item, "Alterar apelido", and the nickname is typed straight into the field
  // that opens.
  await page.keyboard.press('Enter');
  await page.keyboard.type('Caloura');
  await page.keyboard.press('Enter');
  await apertar(page, ajustes.getByRole('button', { name: 'Mais opções para Caloura' }));
  await expect(page.getByRole('menuitem')).toHaveText(['Alterar apelido', 'Expulsar Caloura']);
  // End jumps to the last item, which the check above has just shown to be the expulsion.
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');

  // O direito se foi com a pergunta na tela: ninguém sai, e a tela já não oferece isso.
  await expect(page.getByRole('heading', { name: 'Expulsar Caloura?' })).toBeVisible();
  // Portaria drops from 2 + 8 + 16 = 26 to 16, so only the nickname right remains while the
  // question is still on screen.
  await pedirComo(ana, 'PATCH', `/cargos/${portaria}`, { permissoes: APELIDOS });
  await apertar(page, page.getByRole('button', { name: 'Expulsar', exact: true }));
  await expect(page.getByRole('alert')).toHaveText('Você não tem permissão para remover essa pessoa.');
  // A recusa pode chegar antes de a tabela se refazer.
  await expect(async () => {
    await apertar(page, ajustes.getByRole('button', { name: 'Mais opções para Caloura' }));
    // The short timeout ends a try that met the old menu, so `toPass` can open it again instead of
    // waiting on it.
    await expect(page.getByRole('menuitem')).toHaveText(['Alterar apelido'], { timeout: 500 });
  }).toPass();
  // One Escape for the menu and another for the settings.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');

  // Do canal que ela criou, ainda escolhe quem entra; o nome e o fim dele são de quem organiza os canais.
  await apertar(page, page.getByRole('button', { name: 'Opções de plantão' }));
  const doCanal = page.getByRole('dialog', { name: '#plantão' });
  // The icon button, Cancelar and Salvar make up the full list, so there is no button for deleting
  // the channel.
  await expect(doCanal.getByRole('button')).toHaveText(['', 'Cancelar', 'Salvar']);
  await expect(doCanal.getByLabel('Nome do canal')).toHaveCount(0);
  // A checkbox answers to Space, not Enter, so `apertar` wouldn't do here.
  await doCanal.getByRole('group', { name: 'Quem pode VER' }).getByLabel('Portaria').focus();
  await page.keyboard.press('Space');
  await apertar(page, doCanal.getByRole('button', { name: 'Salvar' }));
  await expect(doCanal).toHaveCount(0);
  // A lista de canais se refez com o diálogo aberto, e o foco volta ao mesmo botão.
  await expect(page.getByRole('button', { name: 'Opções de plantão' })).toBeFocused();
  type Canais = { canais: { nome: string }[] };
  const { canais: daDuda } = await pedirComo<Canais>(duda.page, 'GET', `/salas/${salaId}/canais`);
  // Duda doesn't hold Portaria, so "plantão" is missing from her list and the other two channels
  // remain.
  expect(daDuda.map(({ nome }) => nome)).toEqual(['geral', 'Geral']);
});
