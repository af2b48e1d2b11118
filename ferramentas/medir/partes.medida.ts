/*
 * Compares a room full of images, videos, polls and link cards with a room of plain text, and
 * checks that late media does not move what is being read. Both rooms get the same number of
 * messages through one socket that uses the session of the browser page. The first measure divides
 * the script time of opening each room. The second opens the full room in a new page, holds back
 * cards and attachments, and releases them once a message in the middle has been placed at the
 * top.
 */
import { readFileSync } from 'node:fs';
import type { Page } from '@playwright/test';
import { COOKIE } from '../../server/sessao.ts';
import { abrirPessoa, pedirComo } from '../../testes/pessoas.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { abrirSocket } from '../../testes/tempo-real.ts';
import { abrirNavegador } from '../navegador.ts';
import { medir } from './quadro.ts';

const MENSAGENS = 50;
/** O que vem depois das mensagens: os cartões dos links e as imagens. */
const ASSENTAR_MS = 500;
/** Fica a vez mais rápida de cada sala: nas outras a máquina fazia também outra coisa. */
const VEZES = 4;

const servidor = await subirServidor({ CHAT_BURST: '1000', EVENTOS_BURST: '1000', ESCRITA_BURST: '1000' });
const navegador = await abrirNavegador();

/** Um vídeo curto de verdade: só com as medidas dele o tocador muda de tamanho. */
async function gravarVideo(page: Page): Promise<Buffer> {
  // What evaluate returns has to be serializable, so the recorded bytes cross from the page to
  // Node as base64 text.
  const base64 = await page.evaluate(async () => {
    const tela = Object.assign(document.createElement('canvas'), { width: 320, height: 480 });
    const pincel = tela.getContext('2d');
    const gravador = new MediaRecorder(tela.captureStream(30), { mimeType: 'video/webm' });
    const partes: Blob[] = [];
    gravador.ondataavailable = ({ data }) => partes.push(data);
    const fim = new Promise((pronto) => {
      // The recorder delivers its last data before the stop event, so once this promise resolves
      // partes is complete. The handler is set before recording starts.
      gravador.onstop = pronto;
    });
    gravador.start();
    for (let quadro = 0; quadro < 20; quadro++) {
      // Each frame paints a new strip 10 pixels wide, so the canvas keeps changing and the stream
      // has new frames to record.
      pincel?.fillRect(quadro * 10, 0, 10, 480);
      await new Promise(requestAnimationFrame);
    }
    gravador.stop();
    await fim;
    const bytes = new Uint8Array(await new Blob(partes).arrayBuffer());
    return btoa(String.fromCharCode(...bytes));
  });
  return Buffer.from(base64, 'base64');
}

/** O site de cada link, sem internet. */
async function responderCartoes(page: Page, antes: Promise<unknown> = Promise.resolve()): Promise<void> {
  await page.route('**/api/previa?*', async (rota) => {
    const url = new URL(rota.request().url()).searchParams.get('url');
    const imagem = `${servidor.url}/favicon.png`;
    const textos = { site: 'Jornal', titulo: 'Uma notícia', descricao: 'O que aconteceu hoje.' };
    // Each card waits for this promise. The default is already resolved and answers at once; the
    // last measure passes one that it resolves itself.
    await antes;
    await rota.fulfill({ json: { previa: { tipo: 'site', url, imagem, grande: true, ...textos } } });
  });
}

try {
  const ana = await abrirPessoa(navegador, servidor.url, 'Ana');
  await responderCartoes(ana);
  // The socket borrows the session cookie of the page, so its messages are sent as the same
  // person.
  const token = (await ana.context().cookies()).find(({ name }) => name === COOKIE)?.value;
  const socket = abrirSocket(servidor.url, { token });

  const arquivos = [
    { nome: 'foto.png', tipo: 'image/png', data: readFileSync('public/favicon.png') },
    { nome: 'gol.webm', tipo: 'video/webm', data: await gravarVideo(ana) },
  ];
  async function anexar(salaId: string, qual: number): Promise<string> {
    const { nome, tipo, data } = arquivos[qual % arquivos.length] ?? { nome: '', tipo: '' };
    const headers = { 'X-Quorbel': '1', 'X-Nome': nome, 'Content-Type': tipo };
    const resposta = await ana.request.post(`${servidor.url}/api/salas/${salaId}/anexos`, { headers, data });
    if (!resposta.ok()) throw new Error(await resposta.text());
    return (await resposta.json()).anexo.id;
  }
  const ENQUETE = { pergunta: 'Quando?', opcoes: ['sexta', 'sábado', 'domingo'], multipla: false, horas: 24 };
  /** O servidor aceita uma dúzia de arquivos seguidos de cada pessoa: um em cada cinco mensagens cabe. */
  async function comPartes(salaId: string, n: number): Promise<object> {
    // Over 50 messages this gives 10 attachments (0, 5, 10 and so on, photo and video in turn), 20
    // polls on the remaining even numbers and 20 links on the remaining odd ones.
    if (n % 5 === 0) return { anexoId: await anexar(salaId, n / 5) };
    return n % 2 === 0
      ? { texto: ENQUETE.pergunta, enquete: ENQUETE }
      : { texto: `olha isto https://jornal.test/${n}` };
  }

  async function encherSala(nome: string, mensagem: (salaId: string, n: number) => object | Promise<object>) {
    const { sala } = await pedirComo<{ sala: { id: string } }>(ana, 'POST', '/salas', { nome });
    await socket.emitWithAck('sala:entrar', { salaId: sala.id });
    for (let n = 0; n < MENSAGENS; n++) {
      // The empty text comes first so that the spread can replace it; an attachment brings no text
      // and keeps it empty.
      const dados = { salaId: sala.id, texto: '', ...(await mensagem(sala.id, n)) };
      // Waiting for each acknowledgement keeps the messages in order and stops at the first
      // refusal.
      const { ok, erro } = await socket.emitWithAck('chat:enviar', dados);
      if (!ok) throw new Error(erro);
    }
    return sala.id;
  }
  const simples = await encherSala('Texto', (_, n) => ({ texto: `mensagem ${n}` }));
  const cheia = await encherSala('Partes', comPartes);
  socket.close();

  const depurador = await ana.context().newCDPSession(ana);
  await depurador.send('Performance.enable');
  async function tempoDeScript(): Promise<number> {
    // ScriptDuration is a total that grows as the page runs scripts, so callers subtract two
    // readings. If the metric is absent, NaN goes through to medir, where it is never within the
    // ceiling and the measure fails.
    const { metrics } = await depurador.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? Number.NaN;
  }
  /** Quanto a página trabalha do clique até tudo o que a sala tem estar na tela. */
  async function abrir(salaId: string): Promise<number> {
    const antes = await tempoDeScript();
    await ana.evaluate((id) => document.querySelector<HTMLElement>(`[data-sala-id="${id}"]`)?.click(), salaId);
    await ana.waitForTimeout(ASSENTAR_MS);
    const passou = (await tempoDeScript()) - antes;
    // A click that found no room, or a room still incomplete, would look very fast; the count
    // turns that into an error.
    if ((await ana.locator('.msg').count()) < MENSAGENS) throw new Error('faltam mensagens');
    return passou;
  }
  await ana.reload();
  await ana.locator(`[data-sala-id="${cheia}"]`).waitFor();
  // Both rooms are opened once without measuring, so the cost of a first visit after the reload
  // stays out of the rounds.
  for (const sala of [simples, cheia]) await abrir(sala);
  await medir({
    nome: `abrir ${MENSAGENS} mensagens com imagens, vídeos, enquetes e cartões, contra as de texto`,
    teto: 1.5,
    unidade: '×',
    async rodada() {
      let [deTexto, deTudo] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
      for (let vez = 0; vez < VEZES; vez++) {
        // The two rooms take turns, so a slow spell of the machine can touch both. With best times
        // of 0.020 and 0.026 seconds the round gives 1.3.
        deTexto = Math.min(deTexto, await abrir(simples));
        deTudo = Math.min(deTudo, await abrir(cheia));
      }
      return deTudo / deTexto;
    },
  });

  await medir({
    nome: 'o quanto sai do lugar o que se lê quando chegam as imagens, os vídeos e os cartões de cima',
    // A rolagem só para em pixels inteiros, e uma linha de texto não tem um número inteiro deles.
    teto: 0.5,
    unidade: ' px',
    async rodada() {
      let soltar = () => {};
      // The function given to Promise runs immediately, so soltar is already the real resolver
      // when it is called below. That one call frees both the cards and the attachments.
      const solto = new Promise<void>((pronto) => {
        soltar = pronto;
      });
      const page = await ana.context().newPage();
      await responderCartoes(page, solto);
      await page.route('**/api/anexos/*', async (rota) => {
        await solto;
        await rota.continue();
      });
      // Attachments are being held, and a page load that waits for them would not finish, so
      // navigation counts as done as soon as the response is committed.
      await page.goto(`${servidor.url}/app?sala=${cheia}`, { waitUntil: 'commit' });
      await page
        .locator('.msg')
        .nth(MENSAGENS - 1)
        .waitFor();
      // Message 25 of 50 goes to the top of the view, which leaves 25 above it whose media can
      // still change height.
      const lida = page.locator('.msg').nth(MENSAGENS / 2);
      await lida.evaluate((mensagem) => mensagem.scrollIntoView({ block: 'start', behavior: 'instant' }));
      await page.waitForTimeout(ASSENTAR_MS);
      const topo = () => lida.evaluate((mensagem) => mensagem.getBoundingClientRect().top);
      const antes = await topo();
      soltar();
      await page.locator('.previa').first().waitFor({ state: 'attached' });
      await page.waitForTimeout(ASSENTAR_MS);
      // Movement up or down counts alike: from 80 to 79.6 is 0.4 px, within the ceiling.
      const andou = Math.abs((await topo()) - antes);
      await page.close();
      return andou;
    },
  });
} finally {
  await navegador.close();
  await servidor.parar();
}
