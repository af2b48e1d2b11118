/*
 * Drives a chat list in a real browser page and checks that updating a message redraws only what
 * changed in it. The page first records its own short clip, which the route then serves as the
 * attachment of message 1, while message 2 carries a poll. Each step calls the list's update on
 * window and then looks at what must have survived: playback, a click in progress, or keyboard
 * focus. The steps run in order on the same page, so later ones start from the messages the
 * earlier ones left.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../../testes/bancada.ts';

test('o que muda numa mensagem não para o vídeo dela nem come o clique de ninguém', async ({ page }) => {
  // Um vídeo de verdade, gravado aqui mesmo.
  let video = Buffer.alloc(0);
  // The handler reads the variable on each request, so the route can be set up while the buffer is
  // still empty. The recording has to be in it before the messages are shown.
  await page.route('**/api/anexos/*', (rota) => rota.fulfill({ contentType: 'video/webm', body: video }));
  await abrirBancada(
    page,
    `import { el } from './shared/client/dom.ts';
     import { controleChat } from './shared/client/conversa/mensagens/lista.ts';
     import { criarMensagem, pintarMensagem } from './shared/client/conversa/mensagens/mensagem.ts';
     const m = { id: 1, sala_id: 's', canal_id: 'c', usuario_id: 'ana', usuario: 'Ana', cor: '#ff0000', cor_cargo: null,
       avatar: null, fundo: null, doador: 0, texto: 'olha o gol', criado_em: 0, editado_em: null, fixada_em: null,
       encaminhada: false, resposta_id: null, resposta: null, enquete: null, figurinha: null, reacoes: [],
       anexo_id: 'gol', anexo_tipo: 'video/webm', anexo_nome: 'gol.webm', anexo_tamanho: 9, anexo_expirado: null };
     const enquete = (votos) => ({ multipla: false, terminaEm: Date.now() + 9e6, opcoes: [{ texto: 'sim', votos }, { texto: 'não', votos: [] }] });
     const pessoas = ['bia', 'caio'].map((id) => ({ id, usuario: id }));
     const reacoes = (quantas) => [{ emoji: '👍', usuarios: pessoas.slice(0, quantas) }];
     const votos = [];
     const acoes = { euId: () => 'bia', votar: (_, opcao) => votos.push(opcao) };
     const nucleo = { plataforma: { servidor: '', token: () => null }, trazer: (pedido) => pedido };
     const opcoes = { avatar: () => el('i'), hora: () => '14:05', acoes, nucleo, aoEntrar() {}, abrirPerfil() {} };
     const chat = el('section', { class: 'chat' });
     document.body.append(chat);
     const lista = controleChat({
       chat,
       criarMensagem: (m, agrupada) => criarMensagem(m, agrupada, opcoes),
       pintarMensagem: (elemento, m, agrupada) => pintarMensagem(elemento, m, agrupada, opcoes),
       carregarAntes: async () => [],
       marcarLida() {},
       vazio: () => el('p'),
     });
     const mostrar = () => lista.abrir([m, { ...m, id: 2, texto: 'Foi gol?', anexo_id: null, enquete: enquete([]) }], 2);
     Object.assign(window, { lista, m, enquete, reacoes, votos, mostrar });`,
    { corpo: '<style>body { display: grid; height: 100vh } .chat { height: 700px }</style>' },
  );
  const base64 = await page.evaluate(async () => {
    const tela = Object.assign(document.createElement('canvas'), { width: 64, height: 64 });
    const gravador = new MediaRecorder(tela.captureStream(30), { mimeType: 'video/webm' });
    // Without a time slice, the recorder hands over its data once, after stop, so the first event
    // carries the whole clip.
    const fim = new Promise<Blob>((pronto) => {
      gravador.ondataavailable = ({ data }) => pronto(data);
    });
    const pincel = tela.getContext('2d');
    gravador.start();
    // A canvas stream gets a new frame only when something is painted, hence one fresh column per
    // animation frame.
    for (let quadro = 0; quadro < 60; quadro++) {
      pincel?.fillRect(quadro, 0, 1, 64);
      await new Promise(requestAnimationFrame);
    }
    gravador.stop();
    const bytes = new Uint8Array(await (await fim).arrayBuffer());
    // The result of evaluate is serialized on its way back to the test, so the bytes travel as
    // text.
    return btoa(String.fromCharCode(...bytes));
  });
  video = Buffer.from(base64, 'base64');
  await page.evaluate('mostrar()');

  const tocador = page.locator('video');
  await tocador.evaluate(async (elemento: HTMLVideoElement) => {
    // Muted, it may play without a user gesture; looping, so short a clip never reaches its end,
    // which would count as a stop.
    Object.assign(elemento, { muted: true, loop: true });
    await elemento.play();
    Object.assign(window, { paradas: 0 });
    // The mark stays at 1 once set, so a video that stopped and resumed is caught too, which
    // looking at paused alone would miss.
    for (const fim of ['pause', 'emptied']) elemento.addEventListener(fim, () => Object.assign(window, { paradas: 1 }));
  });
  await page.evaluate(
    "lista.atualizar({ ...m, reacoes: [{ emoji: '👍', usuarios: [{ id: 'bia', usuario: 'Bia' }] }] })",
  );
  await expect(page.locator('.reacao-n')).toHaveText('1');
  // Spreading the original m also empties the reactions again, but the attachment fields stay
  // equal, so the video's element is kept.
  await page.evaluate("lista.atualizar({ ...m, texto: 'que gol!', editado_em: 5, fixada_em: 5 })");
  await expect(page.locator('.msg').first()).toContainText('que gol! (editada)');
  await expect(page.locator('.msg-fixada')).toHaveCount(1);
  expect(await tocador.evaluate((elemento: HTMLVideoElement) => elemento.paused)).toBe(false);
  expect(await page.evaluate('paradas')).toBe(0);

  // Alguém vota entre o apertar e o soltar de outro.
  await page.getByTitle('Votar em "não"').hover();
  await page.mouse.down();
  // The poll is a new object, so it counts as changed while the button is still pressed. A button
  // replaced now would lose its click.
  await page.evaluate("lista.atualizar({ ...lista.mensagem(2), enquete: enquete(['caio']) })");
  await page.waitForTimeout(100);
  await page.mouse.up();
  // Options are reported by index: "não" is the second, so 1. The stub only records the vote, and
  // the footer's single vote is caio's.
  expect(await page.evaluate('votos')).toEqual([1]);
  await expect(page.locator('.enquete-rodape')).toContainText('1 voto');

  // Vale o ponteiro: nem todo navegador diz `:active` de um botão que não leva o foco.
  await page.evaluate(
    "document.querySelector('.enquete button').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))",
  );
  await page.evaluate("lista.atualizar({ ...lista.mensagem(2), enquete: enquete(['caio', 'duda']) })");
  // The old count is already on screen, so the next check would pass at once; the pause gives a
  // premature redraw time to show.
  await page.waitForTimeout(100);
  await expect(page.locator('.enquete-rodape')).toContainText('1 voto');
  await page.evaluate("window.dispatchEvent(new Event('pointerup'))");
  await expect(page.locator('.enquete-rodape')).toContainText('2 votos');

  // O foco do teclado continua na reação de que é, e não na igual de outra mensagem.
  await page.evaluate(`for (const id of [1, 2]) lista.atualizar({ ...lista.mensagem(id), reacoes: reacoes(1) })`);
  const daSegunda = page.locator('.msg').nth(1).locator('[data-id="👍"]');
  await daSegunda.focus();
  await page.evaluate('lista.atualizar({ ...lista.mensagem(2), reacoes: reacoes(2) })');
  // Waiting for the new count first makes the focus check look at the row after its redraw, not
  // before.
  await expect(daSegunda).toHaveText('👍2');
  await expect(daSegunda).toBeFocused();
});
