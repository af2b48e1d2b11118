/*
 * Breaks the link between page and server in different ways and checks that the conversation ends
 * up complete, in order and without repeats. Most two-person tests start from duasPessoas, where
 * Ana talks straight to the server and Bia goes through a line that can be dropped, muted, cut or
 * raised; Ana's view then serves as the reference for what really arrived. Others break requests
 * in the browser with route handlers, or restart Redis between two servers. The main server is
 * shared by the tests, so each one creates its own people and rooms.
 */
import { readFileSync } from 'node:fs';
import { type Browser, expect, type Page } from '@playwright/test';
import { abrirLinha } from './linha.ts';
import { abrirPessoa, conversa, criarSala, escrever, pedirComo, test } from './pessoas.ts';
import { subirRedis, temRedis } from './redis.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { abrirSocket } from './tempo-real.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500' });
});
test.afterAll(() => servidor.parar());

const caixa = (page: Page) => page.getByLabel('Mensagem', { exact: true });
/**
 * For assertions that wait on a reconnection or a retry, which can take longer than an ordinary
 * page update.
 */
const VOLTA = { timeout: 15_000 };

/** Ana fala direto com o servidor; Bia, por uma linha que se pode estragar. */
async function duasPessoas(browser: Browser) {
  // The line sits in front of the same server Ana uses directly, so breaking it cuts off Bia while
  // Ana can go on writing.
  const linha = await abrirLinha(servidor.porta);
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, 'Linha');
  // Just the path of the invitation is kept: its host is the server's own, and opening it as it
  // stands would take Bia around the line.
  const bia = await abrirPessoa(browser, `http://127.0.0.1:${linha.porta}`, 'Bia', new URL(link).pathname);
  await bia.getByRole('button', { name: /^Entrar/ }).click();
  await escrever(ana, 'antes');
  await expect(bia.getByText('antes')).toBeVisible();
  // O que se lê pode ter vindo antes da conexão, e é com ela que cada teste mexe.
  await expect(bia.getByText('online', { exact: true })).toBeVisible();
  await bia.waitForTimeout(500);
  return { ana, bia, linha };
}

test('uma linha que cai no meio da conversa não perde nem repete nada', async ({ browser }) => {
  const { ana, bia, linha } = await duasPessoas(browser);
  await escrever(ana, 'vai sumir');
  await expect(bia.getByText('vai sumir')).toBeVisible();

  linha.derrubar();
  await expect(bia.getByText('reconectando…').or(bia.getByText('offline'))).toBeVisible();
  // These five messages, the deletion and the new channel all happen while Bia is away, so her
  // page has to recover three kinds of change and not merely append new text.
  for (let n = 1; n <= 5; n++) await escrever(ana, `no meio ${n}`);
  const some = ana.locator('.msg', { hasText: 'vai sumir' });
  await some.hover();
  await some.getByTitle(/^Apagar/).click({ modifiers: ['Shift'] });
  const salaId = new URL(ana.url()).searchParams.get('sala');
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'novidades', tipo: 'texto' });
  await escrever(bia, 'sem linha');
  await expect(bia.getByRole('alert')).toHaveText('Sem conexão.');
  // The refused text has to stay in the box, because the Enter pressed after the reconnection
  // sends it without typing it again.
  await expect(caixa(bia)).toHaveValue('sem linha');

  linha.levantar();
  // The deleted message is left out on purpose. Comparing whole lists catches a gap, a repeat and
  // a wrong order at once: 'antes', then 'no meio 1' to 'no meio 5'.
  const esperado = ['antes', ...[1, 2, 3, 4, 5].map((n) => `no meio ${n}`)];
  await expect.poll(() => conversa(bia), VOLTA).toEqual(esperado);
  await expect(bia.getByText('online', { exact: true })).toBeVisible();
  await expect(bia.getByRole('button', { name: 'novidades', exact: true })).toBeVisible();
  await caixa(bia).press('Enter');
  await expect.poll(() => conversa(ana)).toEqual([...esperado, 'sem linha']);
  await linha.fechar();
});

test('uma queda em que se escreve mais de uma página não deixa um buraco na conversa', async ({ browser }) => {
  const { ana, bia, linha } = await duasPessoas(browser);
  linha.derrubar();
  for (let n = 1; n <= 60; n++) await escrever(ana, `n${n}`);
  // A página das mensagens demora, e uma nova chega antes dela.
  await bia.route('**/mensagens?*', async (rota) => {
    // Holding the history request until the live message is on screen forces the awkward order:
    // the newest message is drawn first, and the sixty before it have to be fitted in above.
    await expect(bia.locator('.msg-texto', { hasText: 'ao vivo' })).toBeVisible();
    await rota.continue();
  });
  linha.levantar();
  await expect(bia.getByText('online', { exact: true })).toBeVisible(VOLTA);
  await escrever(ana, 'ao vivo');
  // 'antes', sixty missed messages and 'ao vivo' make 62.
  await expect.poll(async () => (await conversa(bia)).length).toBe(62);
  expect(await conversa(bia)).toEqual(['antes', ...Array.from({ length: 60 }, (_, n) => `n${n + 1}`), 'ao vivo']);
  // A que chegou ao vivo estava à vista, mas não as que faltavam antes dela.
  await expect(bia.getByText('Novas mensagens')).toBeInViewport();
  // Time for a wrong read mark to go out. The title must still count 61 afterwards, the sixty
  // missed plus the live one; 'antes' was read before the drop.
  await bia.waitForTimeout(2500);
  await expect(bia).toHaveTitle('(61) Quorbel');
  await linha.fechar();
});

test('quem lê acima do fim não sai do lugar, nem com a linha que volta, nem com a resposta que chega depois da cópia', async ({
  browser,
}) => {
  const { ana, bia, linha } = await duasPessoas(browser);
  const salaId = new URL(ana.url()).searchParams.get('sala');
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'outro', tipo: 'texto' });
  for (let n = 1; n <= 45; n++) await escrever(ana, `n${n}`);
  await expect(bia.getByText('n45', { exact: true })).toBeInViewport();
  const lida = bia.getByText('n12', { exact: true });
  const recentes = bia.getByRole('button', { name: '↓ Ir para as mensagens mais recentes' });
  // Scrolls away from the end without animation, lets the page settle, and returns the height at
  // which n12 sits. That figure is the baseline for telling whether the text moved under the
  // reader.
  const subir = async () => {
    await bia.locator('#chat').evaluate((chat) => chat.scrollTo({ top: 150, behavior: 'instant' }));
    await bia.waitForTimeout(200);
    return (await lida.boundingBox())?.y;
  };

  const antes = await subir();
  linha.derrubar();
  // Fifty-five messages, n46 to n100, arrive while Bia is reading higher up. They may add a button
  // to her page but must not shift n12 by a pixel.
  for (let n = 46; n <= 100; n++) await escrever(ana, `n${n}`);
  linha.levantar();
  await expect(recentes).toBeVisible(VOLTA);
  expect(Math.abs(((await lida.boundingBox())?.y ?? 0) - (antes ?? 0))).toBeLessThan(1);
  // The first press stops at the divider, with n46 as the first unread message; the next one goes
  // on to n100 at the end.
  await recentes.click();
  await expect(bia.getByText('Novas mensagens')).toBeInViewport();
  await expect(bia.getByText('n46', { exact: true })).toBeInViewport();

  await bia.getByRole('button', { name: /^↓/ }).click();
  await expect(bia.getByText('n100', { exact: true })).toBeInViewport();
  const canal = (name: string) =>
    bia.getByRole('navigation', { name: 'Canais' }).getByRole('button', { name: new RegExp(`^${name}`) });
  await canal('outro').click();
  // Written to 'geral' while Bia is in 'outro', so the copy of 'geral' her page kept can be drawn
  // at once but the server's reply is needed to complete it.
  await escrever(ana, 'enquanto isso');
  let responder = () => {};
  // A promise runs its executor immediately, so responder already points at the real resolver by
  // the time the route below starts holding requests.
  const demora = new Promise<void>((pronto) => {
    responder = pronto;
  });
  await bia.route('**/mensagens?*', async (rota) => {
    await demora;
    await rota.continue();
  });
  await canal('geral').click();
  const acima = bia.getByText('n70', { exact: true });
  // With the reply still held back, n70 can only have come from the kept copy, so the position
  // taken next belongs to that copy.
  await expect(acima).toBeAttached();
  await bia.locator('#chat').evaluate((chat) => chat.scrollTo({ top: 300, behavior: 'instant' }));
  await bia.waitForTimeout(200);
  const daCopia = (await acima.boundingBox())?.y;
  responder();
  // Waiting for the message the copy lacked makes sure the reply has been applied before the
  // position is measured again.
  await expect(bia.getByText('enquanto isso')).toBeAttached();
  // A rolagem só para em pixels inteiros, e as mensagens não.
  expect(Math.abs(((await acima.boundingBox())?.y ?? 0) - (daCopia ?? 0))).toBeLessThan(1);
  await linha.fechar();
});

test('um reinício do Redis entre dois servidores não deixa um buraco na conversa (pede redis-server)', async ({
  browser,
}) => {
  test.skip(!temRedis);
  const redis = await subirRedis();
  const uma = await subirServidor({ REDIS_URL: redis.url });
  // The two servers share one database file and one Redis. Ana writes on the first and Bia reads
  // on the second, so a live message has to cross between them.
  const outra = await subirServidor({ REDIS_URL: redis.url, DB_PATH: uma.dbPath });
  const ana = await abrirPessoa(browser, uma.url, 'Ana');
  const link = await criarSala(ana, 'Linha');
  const bia = await abrirPessoa(browser, outra.url, 'Bia', new URL(link).pathname);
  await bia.getByRole('button', { name: /^Entrar/ }).click();
  await escrever(ana, 'antes');
  await expect(bia.getByText('antes')).toBeVisible();

  await redis.parar();
  for (let n = 1; n <= 5; n++) await escrever(ana, `no meio ${n}`);
  // 'antes' plus five: Ana's own server goes on accepting messages with Redis stopped. Bia is then
  // checked for the absence of the last one, to prove there was something to recover.
  await expect.poll(() => conversa(ana)).toHaveLength(6);
  // A página ainda pode estar lendo a sala em que acaba de entrar, e trazer com ela as primeiras.
  expect(await conversa(bia)).not.toContain('no meio 5');
  await redis.voltar();
  const esperado = ['antes', ...[1, 2, 3, 4, 5].map((n) => `no meio ${n}`)];
  await expect.poll(() => conversa(bia), VOLTA).toEqual(esperado);
  await expect(bia.getByText('online', { exact: true })).toBeVisible();
  for (const servidor of [outra, uma]) await servidor.parar();
  await redis.parar();
});

test('um envio que ficou sem resposta volta para a caixa só se não chegou', async ({ browser }) => {
  const { ana, bia, linha } = await duasPessoas(browser);
  // Requests still get through and the answers do not. Ana sees 'chegou' while Bia's page is left
  // not knowing, so after the cut it has to find the message in the conversation instead of giving
  // the text back.
  linha.emudecer({ soRespostas: true });
  await escrever(bia, 'chegou');
  await expect(ana.getByText('chegou')).toBeVisible();
  linha.cortar();
  await expect.poll(() => conversa(bia), VOLTA).toEqual(['antes', 'chegou']);
  await expect(caixa(bia)).toHaveValue('');

  // Um comando nunca está na conversa: que ele não esteja lá não quer dizer que se perdeu.
  linha.emudecer();
  // Muted in both directions this time, so the command is lost on the way. The box is empty, and
  // the text can go straight back into it without an alert.
  await escrever(bia, '/play sol');
  linha.cortar();
  await expect(caixa(bia)).toHaveValue('/play sol', VOLTA);
  await expect(bia.getByRole('alert')).toHaveCount(0);
  await caixa(bia).fill('');

  linha.emudecer();
  await escrever(bia, 'um');
  await escrever(bia, 'dois');
  // Typed but not sent. With the box occupied, the two lost messages have to wait their turn
  // behind this text.
  await caixa(bia).fill('três');
  linha.cortar();
  // O que volta não se junta ao que ela escreve agora: espera a caixa ficar vazia, uma mensagem por vez.
  await expect(bia.getByRole('alert')).toHaveText('Não consegui enviar.', VOLTA);
  // Each Enter empties the box and lets the next lost text in, so the sending order becomes
  // 'três', 'um', 'dois'.
  for (const texto of ['três', 'um', 'dois']) {
    await expect(caixa(bia)).toHaveValue(texto);
    await caixa(bia).press('Enter');
  }
  await expect.poll(() => conversa(ana)).toEqual(['antes', 'chegou', 'três', 'um', 'dois']);
  await linha.fechar();
});

test('um arquivo cujo envio cai no meio continua de onde estava, e espera até a mensagem dele ser aceita', async ({
  browser,
}) => {
  const { ana, bia, linha } = await duasPessoas(browser);
  // Records the offset announced by each upload request, marked when the page says it is a repeat.
  // push returns the new length, so the value 3 picks out the third request.
  const partes: string[] = [];
  await bia.route('**/anexos/partes', async (rota) => {
    const { 'x-posicao': posicao, 'x-repetida': repetida } = rota.request().headers();
    // A terceira chega ao servidor, e a resposta dela se perde.
    if (partes.push(repetida ? `${posicao} de novo` : `${posicao}`) === 3) {
      linha.emudecer({ soRespostas: true });
      // The delay gives the third part time to reach the server before the line drops. derrubar is
      // handed over as a bare function, so it must work without its object.
      setTimeout(linha.derrubar, 500);
    }
    await rota.continue();
  });
  // The pattern repeats every 251 bytes, which does not divide the part size: 524288 leaves a
  // remainder of 200. A part written at the wrong offset would therefore change the content and
  // fail the final comparison.
  const bytes = Buffer.from(Uint8Array.from({ length: 2_000_000 }, (_, n) => n % 251));
  await bia.locator('input[type=file]').setInputFiles({ name: 'aula.zip', mimeType: 'application/zip', buffer: bytes });
  const pendente = bia.locator('.anexo-pendente');
  await expect(pendente).toContainText('sem conexão');
  linha.levantar();
  await expect(pendente).toContainText('pronto', VOLTA);
  // Four parts cover the 2,000,000 bytes, the last starting at 1572864. The Set folds together
  // repeated attempts, whose number depends on timing; what matters is that the upload resumes at
  // 1048576 and does not go back to 0.
  expect([...new Set(partes)]).toEqual(['0', '524288', '1048576', '1048576 de novo', '1572864']);

  // O servidor joga fora o que nenhuma mensagem levou em uma hora.
  servidor.gravar('DELETE FROM anexos');
  // With the stored file gone, the message is refused. The page still has the bytes, uploads them
  // again by itself and puts the text back for another Enter.
  await escrever(bia, 'a aula');
  await expect(bia.getByRole('alert')).toHaveText('O arquivo esperou demais e está subindo de novo.');
  await expect(caixa(bia)).toHaveValue('a aula');
  await expect(pendente).toContainText('pronto', VOLTA);
  await caixa(bia).press('Enter');
  // The wait for the download is set up before the click, or a quick download could go by
  // unnoticed.
  const [baixado] = await Promise.all([ana.waitForEvent('download'), ana.getByText('aula.zip').click()]);
  expect(readFileSync(await baixado.path()).equals(bytes)).toBe(true);
  await linha.fechar();
});

test('uma enquete cuja resposta se perdeu não sai duas vezes', async ({ browser }) => {
  const { ana, bia, linha } = await duasPessoas(browser);
  await bia.getByRole('button', { name: /^Mais: enviar/ }).click();
  await bia.getByRole('menuitem', { name: 'Criar enquete' }).click();
  await bia.getByLabel('Pergunta').fill('Que  dia?');
  for (const [n, dia] of ['Sexta', 'Sábado'].entries()) {
    await bia.getByRole('group', { name: 'Respostas' }).getByRole('textbox').nth(n).fill(dia);
  }
  linha.emudecer({ soRespostas: true });
  await bia.getByRole('button', { name: 'Publicar' }).click();
  // Proof that the poll was created although its answer is being withheld. After the cut, the
  // dialog must close by itself and leave a single poll on Bia's side.
  await expect(ana.locator('.enquete')).toHaveCount(1);
  linha.cortar();
  await expect(bia.getByRole('dialog')).toHaveCount(0, VOLTA);
  await expect(bia.locator('.enquete')).toHaveCount(1);
  await linha.fechar();
});

test('com a conexão muda, outra sala abre sem esperar por ela', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await criarSala(ana, 'Uma');
  await escrever(ana, 'está aqui');
  await criarSala(ana, 'Outra');
  let muda = false;
  // The route applies to sockets opened after it is installed, which is why the page is reloaded
  // below. What the server sends still passes; once muda is true, what the page sends is discarded
  // without closing the connection.
  await ana.routeWebSocket(/socket\.io/, (pagina) => {
    const comOServidor = pagina.connectToServer();
    pagina.onMessage((mensagem) => {
      if (!muda) comOServidor.send(mensagem);
    });
  });
  await ana.reload();
  await expect(ana.getByText('Este é o começo da conversa')).toBeVisible();
  muda = true;
  // Fires the click alone, with no pointer movement over the button first. The room then has to
  // open while the socket is still open but unresponsive.
  await ana.getByRole('button', { name: 'Uma', exact: true }).dispatchEvent('click');
  await expect(ana.getByText('está aqui')).toBeVisible();
});

test('uma falha que passa não tira ninguém da sala que abria, nem do canal', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await criarSala(ana, 'Uma');
  await escrever(ana, 'está aqui');
  const uma = new URL(ana.url()).searchParams.get('sala');
  await pedirComo(ana, 'POST', `/salas/${uma}/canais`, { nome: 'avisos', tipo: 'texto' });
  await criarSala(ana, 'Outra');
  // Answers the first two matching requests with 502 and lets later ones through, so a page that
  // retries recovers without help.
  const falhar = (caminho: string) =>
    ana.route(caminho, (rota) => rota.fulfill({ status: 502, body: 'sem servidor' }), { times: 2 });

  // Já vista, a sala fica na tela; ao recarregar a página, ela é a que volta.
  const sala = `**/api/salas/${uma}`;
  const abrir = async () => {
    await ana.getByRole('button', { name: 'Uma', exact: true }).dispatchEvent('click');
    await expect(ana.getByText('está aqui')).toBeVisible();
  };
  await falhar(sala);
  await abrir();
  // The text is already visible from the kept copy. The pause lets the failures arrive, and the
  // second check shows that they did not throw Ana out of the room.
  await ana.waitForTimeout(1000);
  await expect(ana.getByText('está aqui')).toBeVisible();
  await falhar(sala);
  await ana.reload();
  await expect(ana.getByText('está aqui')).toBeVisible(VOLTA);
  await expect(ana).toHaveURL(/\?sala=/);
  await falhar(`**/api/salas/${uma}/mensagens?canal=*`);
  await ana.getByRole('button', { name: 'avisos', exact: true }).click();
  await expect(ana.getByText('Este é o começo da conversa')).toBeVisible(VOLTA);

  // Uma recusa é outra coisa.
  await ana.getByRole('button', { name: 'Outra', exact: true }).click();
  await expect(ana.getByText('Este é o começo da conversa')).toBeVisible();
  // Without a limit on repetitions the 404 stands for good. Unlike the passing 502, it must show
  // the server's message and take Ana back to her friends.
  await ana.route(sala, (rota) => rota.fulfill({ status: 404, json: { erro: 'Sala não encontrada.' } }));
  await ana.getByRole('button', { name: 'Uma', exact: true }).dispatchEvent('click');
  await expect(ana.getByRole('alert')).toHaveText('Sala não encontrada.');
  await expect(ana.getByRole('heading', { name: 'Amigos', exact: true })).toBeVisible();
});

test('um canal que ainda abria quando a linha caiu não se dá por lido, e um recusado não fica por ler', async ({
  browser,
}) => {
  const { ana, bia, linha } = await duasPessoas(browser);
  const salaId = new URL(ana.url()).searchParams.get('sala');
  const irA = (page: Page, canal: RegExp) =>
    page.getByRole('navigation', { name: 'Canais' }).getByRole('button', { name: canal }).click();
  for (const nome of ['provas', 'avisos']) {
    await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome, tipo: 'texto' });
  }
  await irA(ana, /^provas/);
  await escrever(ana, 'a única lida');
  await irA(bia, /^provas/);
  await expect(bia.getByText('a única lida')).toBeVisible();
  await expect(bia).toHaveTitle('Quorbel');
  // Reloading discards what the page held of 'provas', so opening it again depends on requests the
  // test can hold back.
  await bia.reload();
  await expect(bia.getByText('antes')).toBeVisible();
  for (let n = 1; n <= 40; n++) await escrever(ana, `mensagem ${n}.`);

  // Each held request leaves a function here that lets it go. The catch absorbs the error of
  // continuing a request the page may have dropped in the meantime.
  const parados: (() => Promise<void>)[] = [];
  const trechos = '**/mensagens?**';
  await bia.route(trechos, (rota) => void parados.push(() => rota.continue().catch(() => {})));
  await irA(bia, /^provas/);
  await escrever(ana, 'acabou de chegar');
  await expect(bia.getByText('acabou de chegar')).toBeVisible();
  linha.derrubar();
  await expect(bia.getByText('reconectando…').or(bia.getByText('offline'))).toBeVisible();
  linha.levantar();
  // O que a página pede ao voltar chega antes do que já esperava.
  await expect.poll(() => parados.length, VOLTA).toBe(2);
  // Released in reverse: the request made after the reconnection is answered first, and the older
  // one arrives late. That late reply must not mark the channel as read.
  await parados[1]?.();
  await bia.waitForTimeout(500);
  await parados[0]?.();
  await bia.unroute(trechos);
  await expect(bia.getByText('Novas mensagens')).toBeInViewport(VOLTA);
  // Forty messages sent before the channel was opened plus the one that arrived live make 41.
  // Going down to the end clears the count.
  await expect(bia).toHaveTitle('(41) Quorbel');
  await bia.getByRole('button', { name: /^↓/ }).click();
  await expect(bia).toHaveTitle('Quorbel');

  // Também um que se guardou, aberto sem linha.
  await irA(bia, /^geral/);
  for (let n = 1; n <= 40; n++) await escrever(ana, `outra ${n}.`);
  linha.derrubar();
  // Opened with the line down, the channel shows its kept copy, which lacks the forty new
  // messages. Seeing that copy must not count as reading them.
  await irA(bia, /^provas/);
  linha.levantar();
  await expect(bia.getByText('Novas mensagens')).toBeInViewport(VOLTA);
  await expect(bia).toHaveTitle('(40) Quorbel');
  await bia.getByRole('button', { name: /^↓/ }).click();
  await expect(bia).toHaveTitle('Quorbel');

  await bia.route(trechos, (rota) => rota.fulfill({ status: 404, json: { erro: 'Sala não encontrada.' } }));
  await irA(bia, /^avisos/);
  await expect(bia.getByRole('alert')).toHaveText('Sala não encontrada.');
  await irA(ana, /^avisos/);
  // The history of this channel was refused, yet a live message in it is shown and counts as read,
  // so the title stays without a number.
  await escrever(ana, 'e isto se lê');
  await expect(bia.getByText('e isto se lê')).toBeVisible();
  await expect(bia).toHaveTitle('Quorbel');
  await linha.fechar();
});

test('a página largada por haver conexões demais volta quando alguém olha para ela', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await expect(ana.getByText('online', { exact: true })).toBeVisible();
  const sessao = (await ana.context().cookies()).find(({ name }) => name === 'quorbel_sessao');
  // Cookie values are stored URL-encoded, and the socket needs the plain token.
  const token = decodeURIComponent(sessao?.value ?? '');
  // Thirty more sockets under Ana's own session push her page out. It stays disconnected until the
  // click below shows that someone is there.
  const outras = Array.from({ length: 30 }, () => abrirSocket(servidor.url, { token }));
  await expect(ana.getByText('reconectando…')).toBeVisible();
  await ana.getByRole('heading', { name: 'Amigos' }).click();
  await expect(ana.getByText('online', { exact: true })).toBeVisible();
  // The server is shared with the other tests, so the extra sockets must not outlive this one.
  for (const outra of outras) outra.close();
});

test('quem chega enquanto o servidor reinicia entra assim que ele volta', async ({ browser }) => {
  // Starting on a page outside the app leaves room to install the failing route before /app makes
  // its first request.
  const ana = await abrirPessoa(browser, servidor.url, 'Ana', '/termos');
  await ana.route('**/api/salas', (rota) => rota.fulfill({ status: 502, body: 'sem servidor' }), { times: 2 });
  await ana.goto(`${servidor.url}/app`);
  await expect(ana.getByRole('alert')).toHaveText('Falha ao carregar: Erro 502');
  // Nothing reloads the page here: after two 502 answers the app has to try again by itself and
  // open.
  await expect(ana.getByRole('heading', { name: 'Amigos' })).toBeVisible(VOLTA);
});
