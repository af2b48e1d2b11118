/*
 * Puts several people in the same room and checks what each sees when calls, voice channels and
 * dropped connections cross one another. Friendships and other preparations go through the API,
 * and the behaviour under test goes through the screen. The people share one server, and some
 * reach it by a line the test can cut, silence or restore. Messages are expected on both sides:
 * the one who acts and the one it happens to.
 */
import { type Browser, expect, type Page } from '@playwright/test';
import { abrirLinha } from './linha.ts';
import { escrever, pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { compartilharTela, porTelaDeProva } from './tela.ts';
import { abrirTurma, entrarNaVoz } from './voz.ts';

test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', ROOM_HOST_GRACE_MS: '1000' });
});
test.afterAll(() => servidor.parar());

/**
 * The id comes from the page's own session, so it works for whoever is signed in there.
 */
const idDe = async (page: Page) => (await pedirComo<{ usuario: { id: string } }>(page, 'GET', '/auth/eu')).usuario.id;

/** Antes de a página abrir: o cartão de alguém não muda enquanto está aberto. */
async function amigar(uma: Page, outra: Page): Promise<void> {
  // The order matters: the other side can accept only a request that already exists.
  await pedirComo(uma, 'POST', '/amigos/pedidos', { usuarioId: await idDe(outra) });
  await pedirComo(outra, 'POST', `/amigos/${await idDe(uma)}/aceitar`);
}
/** Uma turma em que a Ana e a Bia são amigas do Caio. */
async function amigosDoCaio(browser: Browser) {
  const [ana, bia, caio] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia', 'Caio'], {
    async antesDeAbrir([daAna, daBia, doCaio]) {
      // One at a time, and before the pages open, so the cards already show Caio as a friend.
      for (const amiga of [daAna, daBia]) await amigar(amiga, doCaio);
    },
  });
  return { ana, bia, caio };
}
const membro = (page: Page, nome: string) =>
  page.getByRole('complementary', { name: 'Membros' }).getByText(nome, { exact: true });
async function ligarPara(page: Page, nome: string): Promise<void> {
  // The member's card stays open after the call, which is why later steps can press Ligar again
  // without coming through here.
  await membro(page, nome).click();
  await page.getByRole('button', { name: 'Ligar', exact: true }).click();
}
const responder = (page: Page, como: 'Aceitar' | 'Recusar') =>
  page.getByRole('alertdialog', { name: 'Chamada recebida' }).getByRole('button', { name: como }).click();
/**
 * The name matches by part, so it finds the panel whoever the other person is. The voice region,
 * called just Chamada, does not match.
 */
const painel = (page: Page) => page.getByRole('region', { name: 'Chamada com' });
/**
 * Without the exact match, the field "Mensagem para Bia" on a card would be found as well.
 */
const caixa = (page: Page) => page.getByRole('textbox', { name: 'Mensagem', exact: true });

test('uma ligação encontra a pessoa ocupada, e não leva nada do que ela fazia', async ({ browser }) => {
  const { ana, bia, caio } = await amigosDoCaio(browser);
  // Recusada com o mouse, ela devolve o teclado: à caixa, e ao cartão de alguém.
  await caixa(caio).fill('pela metade');
  await ligarPara(ana, 'Caio');
  await responder(caio, 'Recusar');
  // Typed at the keyboard and not into a field: the text lands wherever the focus is, which proves
  // that it came back.
  await caio.keyboard.type(' e continua');
  await expect(caixa(caio)).toHaveValue('pela metade e continua');
  await expect(ana.getByText('Caio recusou a chamada.')).toBeVisible();
  await membro(caio, 'Bia').click();
  const recado = caio.getByLabel('Mensagem para Bia');
  await recado.fill('oi');
  await ana.getByRole('button', { name: 'Ligar', exact: true }).click();
  await responder(caio, 'Recusar');
  await caio.keyboard.type('!');
  await expect(recado).toHaveValue('oi!');
  // Emptied first, so that nothing half-written is left when the card is closed.
  await recado.fill('');
  await caio.keyboard.press('Escape');

  // Aceita, as configurações por salvar esperam por cima dela, e se salvam dali.
  await pedirComo(
    ana,
    'POST',
    `/salas/${new URL(caio.url()).searchParams.get('sala')}/membros/${await idDe(caio)}/papel`,
    { papel: 'admin' },
  );
  await caio.locator('#titulo-sala').click();
  await caio.getByRole('menuitem', { name: 'Configurações da sala' }).click();
  const ajustes = caio.getByRole('dialog', { name: 'Configurações da sala' });
  await ajustes.getByLabel('Nome da sala').fill('Turma nova');
  await ana.getByRole('button', { name: 'Ligar', exact: true }).click();
  await responder(caio, 'Aceitar');
  await expect(painel(ana)).toContainText('Em chamada');
  // The name typed but not saved must survive the arrival and the acceptance of the call.
  await expect(ajustes.getByLabel('Nome da sala')).toHaveValue('Turma nova');
  await ajustes.getByRole('button', { name: 'Salvar alterações' }).click();
  await expect(ajustes).toBeHidden();
  await expect(painel(caio)).toContainText('Em chamada');
  // Bia took no part in the call, so the new name in her window shows that the change reached the
  // server.
  await expect(bia.locator('#titulo-sala')).toHaveText('Turma nova');
});

test('numa sala em que se fala, o canal muda de nome, e uma ligação leva a tela que se escolhia', async ({
  browser,
}) => {
  const { ana, caio } = await amigosDoCaio(browser);
  await entrarNaVoz(caio);
  // The exact name keeps the voice region apart from the panel of a call between two people.
  const daChamada = caio.getByRole('region', { name: 'Chamada', exact: true });
  const salaId = new URL(caio.url()).searchParams.get('sala');
  const { canais } = await pedirComo<{ canais: { id: string; tipo: string }[] }>(ana, 'GET', `/salas/${salaId}`);
  // Ana renames the channel while Caio is in it; his open region must follow without being opened
  // again.
  await pedirComo(ana, 'PATCH', `/canais/${canais.find(({ tipo }) => tipo === 'voz')?.id}`, { nome: 'Cantinho' });
  await expect(daChamada).toContainText('Cantinho');

  await daChamada.getByRole('button', { name: 'Compartilhar tela' }).click();
  await expect(caio.getByRole('dialog', { name: 'Compartilhar tela' })).toBeVisible();
  await ligarPara(ana, 'Caio');
  await responder(caio, 'Aceitar');
  await expect(painel(caio)).toContainText('Em chamada');
  // Accepting the call moves Caio out of the voice channel, so the screen picker that belonged
  // there has to go too.
  await expect(caio.getByRole('dialog')).toHaveCount(0);
});

test('uma segunda ligação toma o lugar da primeira, e quem ligou antes sabe', async ({ browser }) => {
  const { ana, bia, caio } = await amigosDoCaio(browser);
  await ligarPara(bia, 'Caio');
  await expect(painel(bia)).toContainText('Chamando Caio…');
  await ligarPara(ana, 'Caio');
  // Caio never answered Bia: Ana's call took the place of hers, and Bia must be told instead of
  // being left waiting.
  await expect(bia.getByText('Caio não atendeu.')).toBeVisible();
  await expect(painel(bia)).toBeHidden();
  await responder(caio, 'Aceitar');
  for (const page of [ana, caio]) await expect(painel(page)).toContainText('Em chamada');
});

test('quem liga para alguém sem nenhum aparelho aberto não espera para sempre', async ({ browser }) => {
  const { ana, caio } = await amigosDoCaio(browser);
  await caio.close();
  // The clock is replaced before the call begins, so that the call's timers are already under the
  // test's control.
  await ana.clock.install();
  await ligarPara(ana, 'Caio');
  await expect(painel(ana)).toContainText('Chamando Caio…');
  // After 31 seconds the panel stops saying that it is calling. It gives up within the next 30, so
  // the whole wait is 61 simulated seconds.
  await ana.clock.runFor(31_000);
  await expect(painel(ana)).toContainText('Só você está na chamada');
  await ana.clock.runFor(30_000);
  await expect(ana.getByText('Caio não atendeu.')).toBeVisible();
  await expect(painel(ana)).toBeHidden();
});

test('quem é tirado da voz lê por quê, esteja em que tela estiver; quem sai, não', async ({ browser }) => {
  const linha = await abrirLinha(servidor.porta);
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    em: { Bia: `http://127.0.0.1:${linha.porta}` },
  });
  const salaId = new URL(ana.url()).searchParams.get('sala');
  const daBia = await idDe(bia);
  const criar = async (nome: string) =>
    (await pedirComo<{ canal: { id: string } }>(ana, 'POST', `/salas/${salaId}/canais`, { nome, tipo: 'voz' })).canal
      .id;
  // The channels are created one after another. The id of the fourth is not kept, because its case
  // removes Bia from the room and not the channel.
  const [some, fecha, volta] = [await criar('some'), await criar('fecha'), await criar('volta'), await criar('fica')];
  // The case called fica must come last: after it Bia is no longer in the room and could not enter
  // another channel.
  const casos: [canal: string, tirar: () => Promise<unknown>, texto: string][] = [
    ['some', () => pedirComo(ana, 'DELETE', `/canais/${some}`), 'Você saiu da voz: o canal some foi excluído.'],
    [
      'fecha',
      () => pedirComo(ana, 'PATCH', `/canais/${fecha}`, { permissoes: { acessoRestrito: true } }),
      'Você saiu da voz: o canal fecha não está mais aberto para você.',
    ],
    [
      'volta',
      async () => {
        // The channel disappears while Bia is offline, so she finds out when she tries to return
        // to it, with a different text.
        linha.derrubar();
        await pedirComo(ana, 'DELETE', `/canais/${volta}`);
        linha.levantar();
      },
      'Não deu para voltar à voz em volta. Canal não encontrado.',
    ],
    [
      'fica',
      () => pedirComo(ana, 'DELETE', `/salas/${salaId}/membros/${daBia}`),
      'Você saiu da voz: não faz mais parte da sala "Turma".',
    ],
  ];
  for (const [canal, tirar, texto] of casos) {
    // Each round ends on the home screen, so the next one starts by going back to the room.
    await bia
      .getByRole('navigation', { name: 'Salas' })
      .getByRole('button', { name: /^Turma/ })
      .click();
    await bia.getByRole('button', { name: `${canal}, canal de voz` }).click();
    // Being alone in the count proves that Bia is in the voice channel before she is taken out of
    // it.
    await expect(bia.locator('#voz-conta')).toHaveText('só você');
    // She leaves the room's screen but not the voice, so the reason has to reach her on a screen
    // that has nothing to do with the channel.
    await bia.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: 'Início' }).click();
    await tirar();
    await expect(bia.getByRole('alert')).toHaveText(texto, { timeout: 30_000 });
    await expect(bia.locator('#barra-voz')).toBeHidden();
  }
  await linha.fechar();
});

test('uma queda longa se diz na ligação, e a quem transmitia', async ({ browser }) => {
  const linha = await abrirLinha(servidor.porta);
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    em: { Ana: `http://127.0.0.1:${linha.porta}` },
    // Both preparations have to be done before the pages open: the screen used as a test source
    // and the friendship that allows the call.
    antesDeAbrir: ([daAna, daBia]) => Promise.all([porTelaDeProva(daAna), amigar(daAna, daBia)]),
  });
  await ligarPara(ana, 'Bia');
  await responder(bia, 'Aceitar');
  await expect(painel(ana)).toContainText('Em chamada');
  await compartilharTela(ana);
  linha.derrubar();
  await expect(painel(ana)).toContainText('Reconectando…');
  // Bia keeps seeing the transmission for a while after the cut, hence the long wait. The line
  // comes back only after it has gone.
  await expect(bia.getByRole('region', { name: 'Transmissões' })).toBeHidden({ timeout: 60_000 });
  linha.levantar();
  await expect(ana.getByText('O que você transmitia saiu do ar')).toBeVisible({ timeout: 30_000 });
  // The call itself recovers; what was being transmitted does not.
  await expect(painel(ana)).toContainText('Em chamada');
  await linha.fechar();
});

test('sair da página pergunta a quem fala e a quem tem algo a caminho', async ({ browser }) => {
  const linha = await abrirLinha(servidor.porta);
  const [ana] = await abrirTurma(browser, servidor.url, ['Ana'], { em: { Ana: `http://127.0.0.1:${linha.porta}` } });
  /** Nada quando a página se deixa recarregar. */
  const pergunta = async () => {
    // The wait for the dialog starts together with the reload, or a quick dialog would be missed.
    // Three seconds without one count as none.
    const [dialogo] = await Promise.all([
      ana.waitForEvent('dialog', { timeout: 3000 }).catch(() => null),
      ana.evaluate(() => void setTimeout(() => location.reload())),
    ]);
    // Dismissing keeps the page where it is, so the test can continue on it.
    await dialogo?.dismiss();
    return dialogo?.type() ?? null;
  };
  await expect(caixa(ana)).toBeFocused();
  // Browsers hold back this question until someone has interacted with the page. The click rules
  // that out as the reason for the null below.
  await ana.mouse.click(700, 400);
  expect(await pergunta()).toBeNull();
  // The page really reloaded, so the test waits for it to be connected again.
  await expect(ana.getByText('online', { exact: true })).toBeVisible();
  await entrarNaVoz(ana);
  expect(await pergunta()).toBe('beforeunload');
  // Out of the voice, the one thing left to hold the page is the message below.
  await ana.getByRole('region', { name: 'Chamada' }).getByRole('button', { name: 'Sair da voz' }).click();

  // Numa linha morta a página ainda se diz online, e a mensagem só está nela.
  linha.emudecer();
  await escrever(ana, 'chegou?');
  await expect(ana.locator('#formulario')).toHaveClass(/enviando/);
  expect(await pergunta()).toBe('beforeunload');
  await linha.fechar();
});
