/*
 * Runs the notification code in real browser pages and checks what reaches the person. The script
 * given to abrir swaps the sound, the Notification class and the callbacks for versions that write
 * to one list, ouvidos, so a test compares both content and order. chegar delivers one message and
 * returns the list, emptying it, which keeps one delivery from leaking into the next. The last
 * test leaves that setup aside and opens the settings dialog with a hand-made push.
 */
import { expect, type Page } from '@playwright/test';
import { abrirBancada, pararRelogio } from '../../../testes/bancada.ts';
import { test } from '../../../testes/pessoas.ts';

/**
 * Uma página na sala "s", que anota em `ouvidos` tudo o que chega à pessoa. O canal "c" está à vista até o fim; do
 * "longo", só o começo.
 */
const abrir = (page: Page, permissao: NotificationPermission) =>
  abrirBancada(
    page,
    `import { sons } from './shared/client/sons.ts';
     import { criarNotificacoes } from './shared/client/notificacoes/mensagens.ts';
     import { criarPreferencias } from './shared/client/notificacoes/preferencias.ts';
     const ouvidos = [];
     let naFrente = true;
     document.hasFocus = () => naFrente;
     window.Notification = class {
       static permission = '${permissao}';
       static requestPermission = async () => (this.permission = window.resposta);
       constructor(titulo, { body }) { ouvidos.push(titulo + ': ' + body); }
     };
     sons.mensagem = () => ouvidos.push('som');
     const notificacoes = criarNotificacoes({
       preferencias: criarPreferencias(), inscrever: async () => window.inscrito,
       euId: () => 'eu', silenciada: (sala) => sala === 'muda',
       vendo: (sala, canal) => sala === 's' && ['c', 'longo'].includes(canal),
       lendo: (sala, canal) => naFrente && sala === 's' && canal === 'c',
       abrir() {}, aoNaoLida: (sala, canal) => ouvidos.push('+' + sala + '/' + canal),
       aviso: (texto, erro) => ouvidos.push((erro ? '! ' : '') + texto), recados: document.body,
     });
     notificacoes.oferecerDepois();
     window.ouvir = () => ouvidos.splice(0);
     let id = 0;
     window.chegar = async (frente, salaId, canal, texto = 'oi', autor = 'bia') => {
       naFrente = frente;
       await notificacoes.aoMensagem({ salaId, sala: { nome: 'Sala', tipo: canal ? 'sala' : 'dm', icone: null },
         canal: canal && { id: canal, nome: 'geral' }, mensagem: { id: ++id, usuario_id: autor, usuario: 'Bia', texto } });
       return ouvir();
     };`,
    { seguro: true },
  );

// The cases share one page and run in order, and the order matters: the fifth is the first to
// sound in room "s", which is why the sixth, arriving within INTERVALO_MS, notifies without 'som'.
// Earlier cases in "s" return before that time is recorded.
test('cada mensagem nova soa, conta ou notifica conforme o que a pessoa está vendo', async ({ page }) => {
  await abrir(page, 'granted');
  // The string holds the arguments of chegar: in front or not, room, channel, then optionally text
  // and author. A null channel makes the room a 'dm'.
  const casos: [string, string[]][] = [
    ["true, 's', 'c'", []],
    ["true, 't', 'c', 'oi', 'eu'", []],
    ["false, 'muda', 'c'", []],
    ["true, 's', 'longo'", ['+s/longo']],
    ["false, 's', 'c'", ['+s/c', 'som', 'Bia · Sala #geral: oi']],
    // Uma rajada faz um som só, mas cada mensagem aparece.
    ["false, 's', 'outro', ''", ['+s/outro', 'Bia · Sala #geral: Mandou uma mensagem.']],
    ["true, 't', 'x'", ['+t/x', 'som']],
    // Uma conversa direta conta as suas.
    ["false, 'dm', null", ['som', 'Bia: oi']],
  ];
  for (const [chegada, esperado] of casos) {
    // The arguments string doubles as the assertion message, so a failure names its case.
    expect(await page.evaluate(`window.chegar(${chegada})`), chegada).toEqual(esperado);
  }
});

test('de duas páginas abertas só uma avisa, e nenhuma quando uma delas mostra a conversa', async ({
  page,
  context,
}) => {
  // A second page of the same context shares the browser's locks with the first, and tomar depends
  // on that to pick one page.
  const outra = await context.newPage();
  // 'denied' keeps system notifications out of the lists, leaving the sound as the sign that a
  // page notified.
  for (const uma of [page, outra]) await abrir(uma, 'denied');
  const chegar = async (...frentes: boolean[]) => {
    const paginas = [page, outra];
    // Message ids come from a counter in each page. Both pages must therefore receive the same
    // number of calls, so that a delivery has the same id, and the same lock name, in both.
    const ouvidos = await Promise.all(
      paginas.map((uma, n) => uma.evaluate<string[]>(`chegar(${frentes[n]}, 's', 'c')`)),
    );
    // Unread counts are dropped because they happen before the lock: a page in the background
    // counts the message even when the other one notifies.
    return ouvidos.flat().filter((um) => !um.startsWith('+'));
  };
  expect(await chegar(false, false)).toEqual(['som']);
  // The page in front shows the conversation, takes the lock at once and stays silent; the other
  // waits ESPERA_MS first and then finds it taken.
  expect(await chegar(true, false)).toEqual([]);
});

test('uma conversa que não para soa uma vez só, até fazer silêncio', async ({ page }) => {
  await pararRelogio(page);
  await abrir(page, 'denied');
  const sons: boolean[] = [];
  // Messages arrive at 0, 3000, 6000, 10000 and 13000 ms. A silent message also restarts the
  // interval, so the one at 6000 is measured from 3000 and stays quiet. The one at 10000 comes
  // exactly 4000 after the last, which is no longer below INTERVALO_MS, and sounds.
  for (const pausa of [0, 3000, 3000, 4000, 3000]) {
    await page.clock.fastForward(pausa);
    sons.push((await page.evaluate<string[]>("chegar(true, 't', 'x')")).includes('som'));
  }
  expect(sons).toEqual([true, false, false, true, false]);
});

test('as notificações são oferecidas uma vez por aparelho', async ({ page }) => {
  const faixa = page.getByRole('region', { name: 'Notificações' });
  // Button pressed, what the browser answers, whether push subscribes, and the messages expected.
  // Declining, or closing the browser's question without choosing ('default'), shows none.
  const casos = [
    ['Agora não', 'default', true, []],
    ['Ativar notificações', 'default', true, []],
    ['Ativar notificações', 'granted', true, ['Pronto! Você vai ser avisado das mensagens novas.']],
    ['Ativar notificações', 'granted', false, ['Pronto! Você vai ser avisado enquanto o Quorbel estiver aberto.']],
    [
      'Ativar notificações',
      'denied',
      false,
      ['! O navegador bloqueou as notificações. Dá para liberar no cadeado da barra de endereço.'],
    ],
  ] as const;
  await pararRelogio(page);
  for (const [botao, resposta, inscrito, avisos] of casos) {
    await abrir(page, 'default');
    // The fakes read these two values when called, so they can be set after the page loads, as
    // long as it is before the click.
    await page.evaluate(`Object.assign(window, { resposta: '${resposta}', inscrito: ${inscrito} })`);
    await page.clock.fastForward(4000);
    await faixa.getByRole('button', { name: botao }).click();
    await expect(faixa).toHaveCount(0);
    expect(await page.evaluate('ouvir()'), resposta).toEqual(avisos);

    // The permission is 'default' again, so the stored answer alone keeps the banner away; 10
    // seconds goes well past the delay before it would be offered.
    await abrir(page, 'default');
    await page.clock.fastForward(10_000);
    await expect(faixa).toHaveCount(0);
    // Forgets the stored answer, or the next case would never see the banner.
    await page.evaluate('localStorage.clear()');
  }
});

test('os ajustes dizem até quando os avisos chegam, também depois de o navegador largar a inscrição', async ({
  page,
}) => {
  // inscrever stays pending until the test calls responder, which makes the text of before the
  // answer observable. responder clears inscrito before resolving, so the second drawing already
  // reads false.
  await abrirBancada(
    page,
    `import { abrirAjustesDeNotificacao } from './shared/client/notificacoes/ajustes.ts';
     import { criarPreferencias } from './shared/client/notificacoes/preferencias.ts';
     let inscrito = true;
     abrirAjustesDeNotificacao({
       preferencias: criarPreferencias(), eu: null, noNavegador: true, notificacoes: { permissao: () => 'granted' },
       push: { inscrito: () => inscrito, inscrever: () => new Promise((responder) => (window.responder = () => {
         inscrito = false;
         responder(false);
       })) },
     });`,
    { seguro: true },
  );
  const estado = page.locator('.notif-estado');
  await expect(estado).toHaveText('✅ Liberadas neste navegador — chegam até com a aba fechada.');
  await page.evaluate('responder()');
  await expect(estado).toHaveText('✅ Liberadas neste navegador, enquanto o Quorbel estiver aberto.');
});
