/*
 * Exercises controleChat in a real browser page, where layout, scrolling and resizing really
 * happen. Each test first calls abrirCanal, which leaves the list and its data on window, and then
 * drives them through strings evaluated in the page. Most checks measure where a message sits
 * before and after a change, whether the chat is at its end, or which ids were reported to
 * marcarLida. Messages are 40 px high in a 600 px chat, so about 15 fit, and the scroll positions
 * used in the tests depend on those sizes.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../../../testes/bancada.ts';

/** Um canal de mentira com `total` mensagens, uma por minuto, alternando entre Ana e Bia a cada três. */
async function abrirCanal(page: Page, total: number, ultimaLida: number | null): Promise<void> {
  // Only the last 50 messages are handed to abrir; older ones come from todas through
  // carregarAntes, which counts each request and throws while semLinha is set. The globals are
  // assigned before abrir, so a request made while opening finds pedidos at 0. The author follows
  // Math.floor(id / 3) % 2: 3 to 5 are ana, 6 to 8 are bia.
  await abrirBancada(
    page,
    `import { el } from './shared/client/dom.ts';
     import { controleChat } from './shared/client/conversa/mensagens/lista.ts';
     const mensagem = (id, extra = {}) => ({
       id, sala_id: 's', canal_id: 'c', texto: 'mensagem ' + id, criado_em: id * 60_000, resposta_id: null,
       usuario_id: Math.floor(id / 3) % 2 ? 'ana' : 'bia', usuario: 'x', cor: '#fff', avatar: null, reacoes: [], ...extra });
     const todas = Array.from({ length: ${total} }, (_, n) => mensagem(n + 1));
     const lidas = [];
     const chat = el('section', { class: 'chat' });
     document.body.append(chat);
     const lista = controleChat({
       chat,
       criarMensagem: (m, agrupada) => el('div', { class: agrupada ? 'msg agrupada' : 'msg' }, m.texto),
       pintarMensagem: (elemento, m, agrupada) => elemento.classList.toggle('agrupada', agrupada),
       carregarAntes: async ({ id }, quantas = 50) => {
         window.pedidos++;
         if (window.semLinha) throw new TypeError('Failed to fetch');
         return todas.filter((m) => m.id < id).slice(-quantas);
       },
       marcarLida: ({ id }) => lidas.push(id),
       vazio: () => el('p', { class: 'chat-vazio' }, 'vazio'),
       aoVoltarAoPresente: () => lista.abrir(todas.slice(-50), todas.length),
     });
     Object.assign(window, { lista, lidas, mensagem, chat, todas, pedidos: 0 });
     lista.abrir(todas.slice(-50), ${ultimaLida});`,
    { corpo: '<style>body { display: grid; height: 100vh } .chat { height: 600px } .msg { height: 40px }</style>' },
  );
}

/**
 * A scroll position can be fractional while the two heights are rounded, so less than 2 px from
 * the end counts as the end.
 */
const noFim = (page: Page) => page.evaluate('Math.abs(chat.scrollHeight - chat.scrollTop - chat.clientHeight) < 2');
/**
 * Measured from the top of the window, not of the content, so it tells whether a message moved on
 * screen. Without exact, 'mensagem 1' would also match 'mensagem 10'.
 */
const topoDe = (page: Page, texto: string) =>
  page.getByText(texto, { exact: true }).evaluate((elemento) => elemento.getBoundingClientRect().top);

test('um canal abre na primeira mensagem não lida, e só conta como lido quem chegou ao fim', async ({ page }) => {
  const botao = page.locator('.chat-descer');
  // Read up to 197 leaves 3 new messages, about 120 px, which fit: the chat opens at its end and
  // 200 is read. Read up to 160 leaves 40, about 1600 px, so it opens above the end and nothing is
  // read yet.
  const casos = [
    { lidaAte: null, barra: 0, fim: true, lidas: [200] },
    { lidaAte: 200, barra: 0, fim: true, lidas: [] },
    // O que é novo cabe na tela.
    { lidaAte: 197, barra: 1, fim: true, lidas: [200] },
    { lidaAte: 160, barra: 1, fim: false, lidas: [] },
    // Mais antiga que a primeira página: as anteriores vêm até ela.
    { lidaAte: 70, barra: 1, fim: false, lidas: [] },
  ];
  for (const { lidaAte, barra, fim, lidas } of casos) {
    await abrirCanal(page, 200, lidaAte);
    await expect(page.getByText('mensagem 200')).toBeAttached();
    await expect(page.locator('.chat-novas'), `lida até ${lidaAte}`).toHaveCount(barra);
    expect(await noFim(page), `lida até ${lidaAte}`).toBe(fim);
    expect(await page.evaluate('lidas')).toEqual(lidas);
    await expect(botao).toBeVisible({ visible: !fim });
    if (fim) continue;
    const [topoDoChat, topoDaBarra] = [
      await topoDe(page, 'Novas mensagens'),
      await page.locator('.chat').boundingBox(),
    ];
    // The difference is how far the 'Novas mensagens' text sits below the top edge of the chat; it
    // must not be glued to that edge.
    expect(topoDoChat - (topoDaBarra?.y ?? 0)).toBeGreaterThanOrEqual(47);
    // Only now does the reader reach the end, so lidas goes from empty to exactly one reading, of
    // 200.
    await botao.click();
    await expect.poll(() => page.evaluate('lidas')).toEqual([200]);
  }
});

test('o passado chega por cima sem tirar do lugar o que se lê', async ({ page }) => {
  // A animação de entrada também move as mensagens.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await abrirCanal(page, 200, 200);
  await page.evaluate('chat.scrollTo({ top: 500 })');
  const antes = await topoDe(page, 'mensagem 165');
  // Going from 500 to 390 lowers the content by 110 px and comes near enough to the top to bring
  // the page with 101. Message 165 must move by those 110 px alone, although 50 messages were put
  // in above it.
  await page.evaluate('chat.scrollTo({ top: 390 })');
  await expect(page.getByText('mensagem 101', { exact: true })).toBeAttached();
  expect((await topoDe(page, 'mensagem 165')) - antes).toBeCloseTo(110, 0);
  // A primeira da página antiga continua a fala da última que chegou antes dela.
  await expect(page.getByText('mensagem 151', { exact: true })).toHaveClass(/agrupada/);
});

test('quem lê o fim acompanha a conversa; quem lê o passado fica onde está e vê quantas chegaram', async ({ page }) => {
  const botao = page.locator('.chat-descer');
  await abrirCanal(page, 100, 100);
  // The reader is at the end, so 30 arrivals in a row must keep the chat there and leave 130 as
  // the last one read.
  await page.evaluate('for (let id = 101; id <= 130; id++) lista.adicionar(mensagem(id))');
  await expect.poll(() => noFim(page)).toBe(true);
  await expect.poll(() => page.evaluate('lidas.at(-1)')).toBe(130);

  await page.waitForTimeout(500);
  await page.evaluate('chat.scrollTo({ top: 800 })');
  await expect(botao).toHaveText('↓ Descer até a última mensagem');
  const antes = await topoDe(page, 'mensagem 80');
  await page.evaluate('lista.adicionar(mensagem(131))');
  await expect(botao).toHaveText('↓ 1 nova mensagem');
  // 133 comes twice and 132 comes after it. With 131 already counted, the button must say 3, not
  // 4.
  await page.evaluate('lista.adicionar(mensagem(133)); lista.adicionar(mensagem(133)); lista.adicionar(mensagem(132))');
  await expect(botao).toHaveText('↓ 3 novas mensagens');
  // Message 60 is above what is on screen, so its height has to be taken off the scroll; otherwise
  // 80 would jump up by 40 px.
  await page.evaluate('lista.remover(60)');
  expect(await topoDe(page, 'mensagem 80')).toBe(antes);
  // Fora de ordem ou em dobro, cada uma aparece uma vez e no seu lugar.
  expect(await page.locator('.msg').allTextContents()).toEqual(
    Array.from({ length: 83 }, (_, n) => `mensagem ${n + 51}`).filter((texto) => texto !== 'mensagem 60'),
  );
  // The reader is still up in the past here. A message marked as minha takes them to the end,
  // unlike the ones before it.
  await page.evaluate('lista.adicionar(mensagem(134), { minha: true })');
  await expect.poll(() => noFim(page)).toBe(true);
  // A caixa de texto que cresce, ou o teclado de um telefone, encolhe a conversa.
  await page.evaluate("chat.style.height = '200px'");
  await expect.poll(() => noFim(page)).toBe(true);
});

test('quem vê tudo o que há de novo continua a vê-lo numa tela que encolhe, e acompanha o que chega', async ({
  page,
}) => {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const encolher = {
    'o teclado de um telefone': () => page.setViewportSize({ width: 390, height: 300 }),
    'uma tela aberta no palco': () => page.evaluate("chat.style.height = '300px'"),
  };
  // Even 12 new messages, about 480 px, fit in the 600 px chat, so it opens at the end. After it
  // shrinks, 8 and 12 no longer fit, and the end must still be kept.
  for (const novas of [1, 8, 12]) {
    for (const [nome, mudar] of Object.entries(encolher)) {
      await page.setViewportSize({ width: 390, height: 800 });
      await abrirCanal(page, 100, 100 - novas);
      // Tied to the window, the height follows setViewportSize: 75vh is 600 px in a window of 800
      // and 225 px in one of 300.
      await page.evaluate("chat.style.height = '75vh'");
      await expect.poll(() => noFim(page)).toBe(true);
      await mudar();
      await page.waitForTimeout(100);
      expect(await noFim(page), `${novas} novas, ${nome}`).toBe(true);
      await page.evaluate('lista.adicionar(mensagem(101))');
      expect(await noFim(page), `${novas} novas, ${nome}`).toBe(true);
      expect(await page.evaluate('lidas.at(-1)')).toBe(101);
    }
  }

  // O cartão de um link que chega depois desce com a conversa, mas não leva embora a primeira nova.
  for (const altura of [600, 400]) {
    await abrirCanal(page, 100, 97);
    await page.evaluate(`chat.style.height = '${altura}px'`);
    await page.waitForTimeout(100);
    // Message 98 is the first new one, and 99 grows from 40 to 700 px, more than either chat
    // height. Going to the very end would push 98 off the screen, so the list has to stop before
    // that.
    await page.evaluate('lista.crescer(() => { chat.querySelector(\'[data-msg-id="99"]\').style.height = "700px" })');
    await page.waitForTimeout(100);
    await expect(page.getByText('mensagem 98', { exact: true }), `${altura}px`).toBeInViewport({ ratio: 1 });
  }
});

test('quem fica no fim de uma conversa longa não a carrega inteira, e o que saiu volta sem buracos', async ({
  page,
}) => {
  await abrirCanal(page, 100, 100);
  // Each message goes into todas as well as into the list, so that those dropped from the page can
  // be fetched again by carregarAntes.
  await page.evaluate(
    'for (let id = 101; id <= 600; id++) { todas.push(mensagem(id)); lista.adicionar(mensagem(id)); }',
  );
  await expect.poll(() => noFim(page)).toBe(true);
  // 550 messages have been shown by now, the first 50 and 500 more; fewer than 400 in the page
  // proves that old ones were let go.
  expect(await page.locator('.msg').count()).toBeLessThan(400);
  const primeira = await page.evaluate<number>('Number(chat.querySelector("[data-msg-id]").dataset.msgId)');
  await page.waitForTimeout(500);
  await page.evaluate('chat.scrollTo({ top: 100 })');
  await expect(page.getByText(`mensagem ${primeira - 1}`, { exact: true })).toBeAttached();
  const textos = await page.locator('.msg').allTextContents();
  // The texts must be consecutive and end at 600: with 300 of them, the first has to be 'mensagem
  // 301'. A gap or a repeat breaks the sequence.
  expect(textos).toEqual(textos.map((_, n) => `mensagem ${600 - textos.length + 1 + n}`));
});

test('uma mensagem que muda ou some leva junto as respostas, os grupos e a barra', async ({ page }) => {
  // Read up to 5, so the bar stands before 6. Removing 6 keeps it, as 7 is still new; removing 7
  // takes it away.
  await abrirCanal(page, 6, 5);
  await page.evaluate("lista.adicionar(mensagem(7, { resposta_id: 6, resposta: { texto: 'mensagem 6' } }))");
  await page.evaluate("lista.atualizar(mensagem(6, { texto: 'outra coisa' }))");
  expect(await page.evaluate('lista.mensagem(7).resposta.texto')).toBe('outra coisa');
  await page.evaluate('lista.remover(6)');
  expect(await page.evaluate('lista.mensagem(7).resposta')).toBeNull();
  await expect(page.locator('.chat-novas')).toHaveCount(1);
  await page.evaluate('lista.remover(7)');
  await expect(page.locator('.chat-novas')).toHaveCount(0);
  await page.evaluate('for (let id = 1; id <= 5; id++) lista.remover(id)');
  await expect(page.locator('.chat-vazio')).toHaveCount(1);
  await page.evaluate('lista.adicionar(mensagem(9)); lista.adicionar(mensagem(10))');
  await expect(page.locator('.chat-vazio')).toHaveCount(0);
  // Quem mudou de nome não continua a fala do nome antigo.
  await page.evaluate("lista.adicionar(mensagem(11, { usuario: 'y' }))");
  // 9, 10 and 11 share one usuario_id, as Math.floor(id / 3) is 3 for them. 10 follows 9 in the
  // same group, and only the different usuario keeps 11 out of it.
  await expect(page.locator('.agrupada')).toHaveText(['mensagem 10']);
});

test('num trecho antigo as novas só contam, e o Esc volta ao presente', async ({ page }) => {
  await abrirCanal(page, 200, 200);
  // Shows messages 20 to 69 around 44, a stretch that does not reach the present. That is why
  // ultimas gives null and 201 is only counted on the button.
  await page.evaluate('lista.abrirEm(Array.from({ length: 50 }, (_, n) => mensagem(n + 20)), 44)');
  await expect(page.getByText('mensagem 44', { exact: true })).toBeInViewport();
  await page.evaluate('lista.adicionar(mensagem(201))');
  await expect(page.locator('.chat-descer')).toHaveText('↓ Ir para as mensagens mais recentes (1 nova)');
  expect(await page.evaluate('lista.ultimas(5)')).toBeNull();
  expect(await page.evaluate('lista.esc()')).toBe(true);
  // 201 was never added to todas, so the channel reopened by aoVoltarAoPresente ends at 200. The
  // second esc has nothing left to leave and returns false.
  await expect(page.getByText('mensagem 200', { exact: true })).toBeInViewport();
  expect(await page.evaluate('lista.esc()')).toBe(false);
});

test('uma resposta que chega depois de outro canal abrir não desenha nada', async ({ page }) => {
  // Read up to 10 while only 151 to 200 are at hand, so opening has to ask for older pages. The
  // next abrir takes over, and a page that arrives late must not join its three messages.
  await abrirCanal(page, 200, 10);
  await page.evaluate('lista.abrir(Array.from({ length: 3 }, (_, n) => mensagem(n + 1)), 3)');
  await page.waitForTimeout(50);
  expect(await page.locator('.msg').allTextContents()).toEqual(['mensagem 1', 'mensagem 2', 'mensagem 3']);
});

test('quem lê acima do fim fica onde está, mude o que mudar', async ({ page }) => {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  // Cada caso muda tudo num quadro só, como o navegador ao virar um telefone.
  const casos = {
    'uma largura em que cada texto ocupa mais linhas': "chat.style.width = '300px'; crescer('.msg', 65)",
    'um telefone que se vira': "chat.style.height = '200px'; crescer('.msg', 25)",
    'um cartão que ninguém anunciou': 'crescer(\'[data-msg-id="70"]\', 330)',
    'um cartão anunciado': 'lista.crescer(() => crescer(\'[data-msg-id="70"]\', 330))',
  };
  for (const [nome, mudar] of Object.entries(casos)) {
    await abrirCanal(page, 100, 100);
    await page.evaluate(
      "window.crescer = (quais, px) => { for (const m of chat.querySelectorAll(quais)) m.style.height = px + 'px' }",
    );
    // The end is at about 1400, so this leaves the reader some 400 px above it, with 70 already
    // off the top: a card growing there would push down what is being read.
    await page.evaluate('chat.scrollTo({ top: 1000 })');
    await page.waitForTimeout(50);
    // Picks the first message whose top is inside the chat, the one whose place on screen must
    // survive the change.
    const lida = await page.evaluate<string>(
      "[...chat.querySelectorAll('.msg')].find((m) => m.getBoundingClientRect().top >= chat.getBoundingClientRect().top).textContent",
    );
    const antes = await topoDe(page, lida);
    await page.evaluate(mudar);
    await page.waitForTimeout(100);
    expect(Math.abs((await topoDe(page, lida)) - antes), nome).toBeLessThan(1);
    await expect(page.locator('.chat-descer'), nome).toBeVisible();
  }
});

test('um salto chega à mensagem, por mais que a conversa cresça no caminho', async ({ page }) => {
  // The three targets sit near the top, the middle and the end of 51 to 100. For 92, four of the
  // growing cards are above it and add 330 px each, 1320 px in all, so a destination computed once
  // would miss.
  for (const alvo of [55, 75, 92]) {
    await abrirCanal(page, 100, 100);
    await page.evaluate(`lista.destacar(${alvo})`);
    // Os cartões dos links chegam de uma linha lenta, acima e abaixo do alvo.
    for (const id of [99, 60, 85, 52, 95, 70]) {
      await page.evaluate(
        `lista.crescer(() => { chat.querySelector('[data-msg-id="${id}"]').style.height = '370px' })`,
      );
      // The pauses spread the growth over the smooth scroll, so that cards change while it is
      // still under way.
      await page.waitForTimeout(60);
    }
    await page.waitForTimeout(700);
    await expect(page.getByText(`mensagem ${alvo}`, { exact: true }), `${alvo}`).toBeInViewport({ ratio: 1 });
  }
});

test('quem mexe na conversa no meio de um salto fica onde o parou', async ({ page }) => {
  // O navegador não para a rolagem suave por causa de nenhum deles.
  for (const gesto of [
    "new WheelEvent('wheel', { deltaY: 100 })",
    "new Event('touchmove')",
    "new Event('pointerdown')",
  ]) {
    await abrirCanal(page, 100, 100);
    // The listener is in place before destacar starts the scroll up from about 1400. At the first
    // scroll event at 1300 or less it removes itself, sends the gesture and notes where 80 is,
    // with most of the way to 55 still to go.
    const parou = await page.evaluate<number>(`new Promise((pronto) => {
      chat.addEventListener('scroll', function mexer() {
        if (chat.scrollTop > 1300) return;
        chat.removeEventListener('scroll', mexer);
        chat.dispatchEvent(${gesto});
        pronto(chat.querySelector('[data-msg-id="80"]').getBoundingClientRect().top);
      });
      lista.destacar(55);
    })`);
    await page.waitForTimeout(900);
    expect(Math.abs((await topoDe(page, 'mensagem 80')) - parou), gesto).toBeLessThan(2);
  }
});

test('a conversa que cresce rola sozinha, e quem lia o fim continua nele', async ({ page }) => {
  await abrirCanal(page, 100, 100);
  // Opening out again from 500 to 600 px lowers the largest possible scroll by 100, so the browser
  // moves the chat with no gesture. Reading chat.scrollTop then forces that layout before 101 is
  // added.
  await page.evaluate("chat.style.height = '500px'");
  await page.waitForTimeout(100);
  // A barra da resposta se fecha, a rolagem se move com ela, e a mensagem chega; só depois o navegador conta que rolou.
  await page.evaluate(`
    chat.style.height = '600px';
    void chat.scrollTop;
    lista.adicionar(mensagem(101));
    chat.querySelector('[data-msg-id="101"]').style.height = '300px';
    chat.dispatchEvent(new Event('scroll'));
    lista.adicionar(mensagem(102));`);
  await expect.poll(() => noFim(page)).toBe(true);
  await expect(page.locator('.chat-descer')).toBeHidden();

  // Um gesto no mesmo quadro em que uma letra ou uma imagem chega não faz do lugar de antes o escolhido.
  await page.waitForTimeout(600);
  // 101 grows from 300 to 360 and then to 600 px. A dispatched wheel event scrolls nothing by
  // itself, so it must not be taken as a choice to leave the end.
  for (const altura of [360, 600]) {
    await page.evaluate(`
      chat.querySelector('[data-msg-id="101"]').style.height = '${altura}px';
      chat.dispatchEvent(new WheelEvent('wheel', { deltaY: 100 }));`);
    await expect.poll(() => noFim(page)).toBe(true);
  }
});

test('quem sai do fim devagar sai dele, por mais que se escreva, e perto dele nada o puxa de volta', async ({
  page,
}) => {
  await abrirCanal(page, 100, 100);
  const ateOFim = () => page.evaluate('Math.round(chat.scrollHeight - chat.scrollTop - chat.clientHeight)');
  // The wheel acts wherever the mouse is, so the pointer has to be over the chat first.
  await page.locator('.chat').hover();
  await page.mouse.wheel(0, -50);
  await expect.poll(ateOFim).toBe(50);
  // A caixa que cresce e um cartão que chega levam a conversa junto, e não ao fim.
  await page.evaluate("chat.style.height = '550px'; chat.querySelector('[data-msg-id=\"99\"]').style.height = '90px'");
  await page.waitForTimeout(100);
  // The chat lost 50 px and 99 gained 50, yet the distance to the end must still be 50: neither 0
  // nor 150.
  expect(await ateOFim()).toBe(50);
  // Parada ali, a pessoa ainda acompanha a conversa.
  await page.waitForTimeout(500);
  await page.evaluate('lista.adicionar(mensagem(101))');
  await expect.poll(ateOFim).toBe(0);

  // Each of the 18 rounds adds 15 px of wheel and a 40 px message, about 990 px if nothing pulls
  // the reader back. A single return to the end in the middle would lose what had built up, hence
  // the check for more than 700.
  for (let id = 102; id < 120; id++) {
    await page.mouse.wheel(0, -15);
    await page.evaluate(`lista.adicionar(mensagem(${id}))`);
    await page.waitForTimeout(50);
  }
  expect(await ateOFim()).toBeGreaterThan(700);
  await expect(page.locator('.chat-descer')).toHaveText(/novas mensagens/);
});

test('o passado vem a quem o procura, mesmo onde não há o que rolar', async ({ page }) => {
  const carregadas = () => page.locator('.msg').count();
  // The browser sends a wheel event even where nothing can scroll, and that is the only sign a
  // reader can give there.
  const rodaParaCima = async () => {
    await page.locator('.chat').hover();
    await page.mouse.wheel(0, -100);
  };
  // Há tanto por ler que a barra fica acima da mais antiga das que vieram.
  await abrirCanal(page, 600, 10);
  await expect(page.locator('.chat-novas')).toBeInViewport();
  await rodaParaCima();
  await expect.poll(carregadas).toBeGreaterThan(250);

  // A tela é mais alta do que uma página de mensagens.
  await abrirCanal(page, 120, 120);
  // The 50 messages take about 2000 px, so a 3000 px chat has nothing to scroll; older ones have
  // to come without a gesture.
  await page.evaluate("chat.style.height = '3000px'");
  await expect.poll(carregadas).toBeGreaterThan(75);

  // O pedido falhou no topo, onde a roda não rola mais nada.
  await abrirCanal(page, 70, 70);
  await page.evaluate('window.semLinha = true; chat.scrollTo({ top: 0 })');
  // pedidos goes up before the throw, so 1 means the failed request was made. Only then is the
  // connection restored, and the wheel has to bring the 20 messages left.
  await expect.poll(() => page.evaluate('pedidos')).toBe(1);
  await page.evaluate('window.semLinha = false');
  await rodaParaCima();
  await expect.poll(carregadas).toBe(70);

  // Uma conversa curta só pergunta uma vez, e quando alguém quer mais.
  await abrirCanal(page, 6, 6);
  await page.waitForTimeout(100);
  expect(await page.evaluate('pedidos')).toBe(0);
  for (let vez = 0; vez < 3; vez++) await rodaParaCima();
  await page.waitForTimeout(100);
  // Nothing is older than message 1, so the first request returns an empty list, and the other
  // turns of the wheel must not ask again.
  expect(await page.evaluate('pedidos')).toBe(1);
});
