/*
 * Measures voice calls in a real browser: how long it takes to hear someone, what stays open after
 * leaving, the delay from mouth to ear, how sound returns after network trouble or a server
 * change, and the processor cost of larger calls. Where a bare figure would depend on the machine,
 * the same work is done over plain WebRTC connections and shown beside it. The steps share one
 * browser and one database, and each closes its pages before the next opens its own. The server is
 * replaced midway, and later steps use the new one.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as esperar } from 'node:timers/promises';
import type { Browser, Page } from '@playwright/test';
import { abrirLinha } from '../../testes/linha.ts';
import { abrirLinhaDeVoz } from '../../testes/linha-de-voz.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { abrirNavegadorDeChamadas } from '../navegador.ts';
import { abrirDupla, maiorSilencio, ouvirSeNua, quandoOuvir, recomecar } from './dupla.ts';
import { medir } from './quadro.ts';
import { abrirSalaDeVoz, canalDeVoz, ouvirTodas, sair } from './sala-de-voz.ts';

const SEGUNDOS = 6;
/** Mede-se a chamada em curso: a página que acabou de abrir e as conexões que se procuram gastam por fora dela, por segundos. */
const ASSENTAR_MS = 8000;
const CORTE_MS = 10_000;

const pasta = mkdtempSync(join(tmpdir(), 'quorbel-medir-'));
/**
 * Kept apart because the second server started later must use the same database, where the
 * accounts and rooms already are.
 */
const ambiente = { CADASTRO_BURST: '1000', DB_PATH: join(pasta, 'q.db') };
let servidor = await subirServidor(ambiente);
const navegador = await abrirNavegadorDeChamadas();

/**
 * The address is read at each call, so rooms opened after the server change go to the new server.
 */
const abrirSala = (quantas: number) => abrirSalaDeVoz(navegador, servidor.url, quantas);

/** Duas conexões nuas numa página só, do pedido do microfone ao som do outro lado. */
const ligarNuas = (page: Page) =>
  page.evaluate(async () => {
    const comeco = performance.now();
    const fluxo = await navigator.mediaDevices.getUserMedia({ audio: true });
    const [a, b] = [new RTCPeerConnection(), new RTCPeerConnection()];
    // Both ends live in one page, so candidates are handed over directly. The null candidate that
    // marks the end of the search is skipped.
    a.onicecandidate = ({ candidate }) => candidate && b.addIceCandidate(candidate);
    b.onicecandidate = ({ candidate }) => candidate && a.addIceCandidate(candidate);
    const som = new Audio();
    // Time advancing in the audio element is taken as the sign that sound is playing, not merely
    // that a connection exists.
    const soou = new Promise((pronto) => {
      som.ontimeupdate = () => som.currentTime > 0 && pronto(null);
    });
    b.ontrack = ({ streams: [recebido = null] }) => {
      som.srcObject = recebido;
      som.play();
    };
    for (const trilha of fluxo.getTracks()) a.addTrack(trilha, fluxo);
    // Called without arguments, setLocalDescription creates whatever the state needs: an offer
    // here, and an answer on the other side once the offer has been applied.
    await a.setLocalDescription();
    if (a.localDescription) await b.setRemoteDescription(a.localDescription);
    await b.setLocalDescription();
    if (b.localDescription) await a.setRemoteDescription(b.localDescription);
    await soou;
    const passou = performance.now() - comeco;
    // Connections and microphone are released each time, otherwise they would go on working in the
    // page while the real call is timed.
    a.close();
    b.close();
    som.srcObject = null;
    for (const trilha of fluxo.getTracks()) trilha.stop();
    return passou;
  });

/**
 * The number is the other person's position in the list of pages, and each page uses it to find
 * the connection it opened for that person.
 */
interface Nuas {
  ofertar(com: number): Promise<RTCSessionDescriptionInit>;
  responder(com: number, oferta: RTCSessionDescriptionInit): Promise<RTCSessionDescriptionInit>;
  aceitar(com: number, resposta: RTCSessionDescriptionInit): Promise<void>;
}

/** As mesmas pessoas ligadas umas às outras sem mais nada: o que toda chamada custa. */
async function ligarTodasNuas(paginas: readonly Page[]): Promise<void> {
  // This function runs inside each page, so it can use nothing from this module. What it prepares
  // stays on the window for the later calls.
  const prepararNuas = async () => {
    const fluxo = await navigator.mediaDevices.getUserMedia({ audio: true });
    const ligacoes = new Map<number, RTCPeerConnection>();
    const abrir = (com: number) => {
      const pc = new RTCPeerConnection();
      ligacoes.set(com, pc);
      for (const trilha of fluxo.getTracks()) pc.addTrack(trilha, fluxo);
      pc.ontrack = ({ streams: [recebido = null] }) => {
        const som = new Audio();
        som.srcObject = recebido;
        som.play();
        document.body.append(som);
      };
      return pc;
    };
    const descrever = async (pc: RTCPeerConnection) => {
      await pc.setLocalDescription();
      // The pages have no channel for passing candidates one by one, so the description is handed
      // out only when it already contains them all.
      while (pc.iceGatheringState !== 'complete') await new Promise((pronto) => setTimeout(pronto, 20));
      // The description has to travel between pages through this process, so it becomes a plain
      // object.
      return (pc.localDescription as RTCSessionDescription).toJSON();
    };
    const nuas: Nuas = {
      ofertar: (com) => descrever(abrir(com)),
      async responder(com, oferta) {
        const pc = abrir(com);
        await pc.setRemoteDescription(oferta);
        return descrever(pc);
      },
      // The answer goes to the connection that ofertar stored under the same number, so the offer
      // must have come first.
      aceitar: async (com, resposta) => ligacoes.get(com)?.setRemoteDescription(resposta),
    };
    Object.assign(window, { nuas });
  };
  await Promise.all(paginas.map((page) => page.evaluate(prepararNuas)));
  // The call is assembled as text. An offer to person 2 becomes nuas.ofertar(2, undefined), and a
  // description goes in as JSON, which is also a valid expression.
  const pedir = (page: Page, oQue: keyof Nuas, com: number, dado?: RTCSessionDescriptionInit) =>
    page.evaluate<RTCSessionDescriptionInit>(`nuas.${oQue}(${com}, ${JSON.stringify(dado)})`);
  for (const [a, uma] of paginas.entries()) {
    for (const [b, outra] of paginas.entries()) {
      // The nested calls run from the inside out: one page offers, the other answers, the first
      // accepts. Taking only b above a links each pair once, 15 links for six people.
      if (b > a) await pedir(uma, 'aceitar', b, await pedir(outra, 'responder', a, await pedir(uma, 'ofertar', b)));
    }
  }
  await Promise.all(paginas.map((page) => ouvirTodas(page, paginas.length - 1)));
}

async function gasto(browser: Browser): Promise<number> {
  // Adds up the processor seconds of all the browser's processes since each one started, so only
  // the difference between two readings is useful. A process that ended in between would drop out
  // of the second sum, so pages should stay open during a measurement.
  const cdp = await browser.newBrowserCDPSession();
  const { processInfo } = await cdp.send('SystemInfo.getProcessInfo');
  await cdp.detach();
  return processInfo.reduce((soma, { cpuTime }) => soma + cpuTime, 0);
}

try {
  const [ana, bia] = (await abrirSala(2)) as [Page, Page];
  // Ana stays in the channel through the first two measures, so that Bia has someone to hear
  // whenever she enters.
  await canalDeVoz(ana).click();
  await medir({
    nome: 'do clique no canal até se ouvir alguém, ao lado de duas conexões nuas',
    teto: 2.5,
    unidade: '×',
    async rodada() {
      const nua = await ligarNuas(bia);
      const comeco = performance.now();
      await canalDeVoz(bia).click();
      await ouvirTodas(bia, 1);
      const nossa = performance.now() - comeco;
      // Bia leaves so that the next round starts from outside the channel again.
      await sair(bia);
      return nossa / nua;
    },
  });
  await medir({
    nome: 'o que fica aberto depois de entrar e sair',
    teto: 0,
    unidade: '',
    async rodada() {
      // Entering four times makes anything left behind on each pass add up.
      for (let vez = 0; vez < 4; vez++) {
        await canalDeVoz(bia).click();
        await ouvirTodas(bia, 1);
        await sair(bia);
      }
      await bia.waitForTimeout(300);
      return bia.evaluate(() => {
        const { conexoes, sons, trilhas } = Reflect.get(window, 'abertos');
        // Connections not closed, live tracks and audio elements each count as one. One audio
        // context is forgiven, so a single open context gives 0 and an open connection beside it
        // gives 1; the lower bound of 0 covers a page with no context.
        const vivas = [
          ...conexoes.filter((pc: RTCPeerConnection) => pc.connectionState !== 'closed'),
          ...trilhas.filter((trilha: MediaStreamTrack) => trilha.readyState === 'live'),
          ...document.querySelectorAll('audio'),
        ];
        // Os sons da página têm o deles, que fica.
        return vivas.length + Math.max(0, sons.filter((som: AudioContext) => som.state !== 'closed').length - 1);
      });
    },
  });
  await sair(ana);

  for (const page of [ana, bia]) await page.close();

  const [boca, orelha] = await abrirDupla(navegador, [servidor.url, servidor.url]);
  for (const page of [boca, orelha]) await canalDeVoz(page).click();
  await quandoOuvir(orelha);
  // A página de quem fala também se ouve, por duas conexões nuas.
  const desligarNuas = await ouvirSeNua(boca);
  const nuas: number[] = [];
  await medir({
    nome: 'da boca de uma pessoa ao ouvido da outra',
    teto: 150,
    unidade: ' ms',
    async rodada() {
      // The voice stops and 700 ms pass before the detectors are reset, so sound still on its way
      // is not taken for the next word.
      for (const page of [boca, orelha]) await page.evaluate('dupla.falar(false)');
      await orelha.waitForTimeout(700);
      for (const page of [boca, orelha]) await recomecar(page);
      const falou = await boca.evaluate<number>('dupla.falar(true)');
      // The speaker's page reports when the bare loop sounded and the listener's when the call
      // did. Both are measured from the same moment of speaking, so the two delays can be
      // compared.
      const [nua, nossa] = await Promise.all([boca, orelha].map(quandoOuvir));
      nuas.push((nua ?? 0) - falou);
      return (nossa ?? 0) - falou;
    },
  });
  console.log(`  por uma conexão nua, dentro de uma página só: ${nuas.map(Math.round).join(', ')} ms`);
  await desligarNuas();
  for (const page of [boca, orelha]) await page.close();

  const daRede = await abrirLinha(servidor.porta);
  // Assigned inside the callback that receives the pages, which is why later uses allow for it
  // being undefined.
  let som: Awaited<ReturnType<typeof abrirLinhaDeVoz>> | undefined;
  const porLinha = `http://127.0.0.1:${daRede.porta}`;
  const [fala, ouvido] = await abrirDupla(navegador, [porLinha, porLinha], async (paginas) => {
    som = await abrirLinhaDeVoz(paginas);
  });
  for (const page of [fala, ouvido]) await canalDeVoz(page).click();
  await quandoOuvir(ouvido);
  await medir({
    nome: `da volta de uma linha cortada por ${CORTE_MS / 1000} s até se ouvir`,
    teto: 1,
    unidade: ' s',
    async rodada() {
      som?.cortar();
      await ouvido.waitForTimeout(CORTE_MS);
      // The reset happens while the line is still cut and the clock is read just before it is
      // restored, so the next sound heard marks the recovery.
      await recomecar(ouvido);
      const voltou = Date.now();
      som?.religar();
      return ((await quandoOuvir(ouvido)) - voltou) / 1000;
    },
  });
  await medir({
    nome: 'silêncio de quem troca de rede',
    teto: 12,
    unidade: ' s',
    async rodada() {
      await recomecar(ouvido);
      // Both lines go mute together, the one for the pages' traffic and the one for voice, as when
      // a device changes network.
      som?.emudecer();
      daRede.emudecer();
      // Só se sabe quanto durou quando o som volta.
      while ((await maiorSilencio(ouvido)) < 2) await ouvido.waitForTimeout(100);
      return maiorSilencio(ouvido);
    },
  });
  await medir({
    nome: 'silêncio quando o servidor troca de versão',
    teto: 1,
    unidade: ' s',
    async rodada() {
      // The new server is running and the line points to it before the old one is told to stop, so
      // reconnections have somewhere to go. The variable already holds the new server, which is
      // the one the final cleanup stops.
      const antiga = servidor;
      servidor = await subirServidor(ambiente);
      daRede.apontar(servidor.porta);
      await recomecar(ouvido);
      antiga.processo.kill('SIGTERM');
      await antiga.fim;
      await antiga.parar();
      // The extra 3 seconds let a gap that begins after the old server is gone show up too.
      await ouvido.waitForTimeout(3000);
      return maiorSilencio(ouvido);
    },
  });
  for (const page of [fala, ouvido]) await page.close();
  som?.fechar();
  await daRede.fechar();

  const seis = await abrirSala(6);
  // Returns the processor seconds spent by the whole browser over 6 seconds, after 8 seconds left
  // out for settling.
  const gastoEm = async () => {
    await esperar(ASSENTAR_MS);
    const antes = await gasto(navegador);
    await esperar(SEGUNDOS * 1000);
    return (await gasto(navegador)) - antes;
  };
  await medir({
    nome: 'processador de uma chamada de seis, ao lado das conexões nuas',
    teto: 1.6,
    unidade: '×',
    async rodada() {
      for (const pessoa of seis) await canalDeVoz(pessoa).click();
      await Promise.all(seis.map((pessoa) => ouvirTodas(pessoa, 5)));
      const nossa = await gastoEm();
      // Everyone leaves the real call before the bare one is built on the same pages, so the two
      // costs do not overlap.
      for (const pessoa of seis) await sair(pessoa);
      await ligarTodasNuas(seis);
      const nua = await gastoEm();
      // Reloading discards the bare connections and audio elements, which nothing else closes.
      await Promise.all(seis.map((pessoa) => pessoa.reload()));
      return nossa / nua;
    },
  });
  // The reading covers the whole browser, so these six pages must be gone before the twelve are
  // measured.
  for (const pessoa of seis) await pessoa.close();

  const doze = await abrirSala(12);
  const comeco = performance.now();
  for (const pessoa of doze) await canalDeVoz(pessoa).click();
  await Promise.all(doze.map((pessoa) => ouvirTodas(pessoa, 11)));
  console.log(`  doze pessoas se ouvem em ${((performance.now() - comeco) / 1000).toFixed(1)} s`);
  // Doze computadores num só: o que cada uma gasta só diz algo ao lado das conexões nuas.
  const porPessoa = async () => Math.round((100 * (await gastoEm())) / SEGUNDOS / doze.length);
  // Read while the call is still on. The result is a percentage of one core per person: 7.2
  // processor seconds over 6 seconds among 12 people give 10 %.
  const nossas = await porPessoa();
  for (const pessoa of doze) await sair(pessoa);
  await ligarTodasNuas(doze);
  console.log(`  cada uma gasta ${nossas} % de um núcleo; com conexões nuas, ${await porPessoa()} %`);
} finally {
  await navegador.close();
  await servidor.parar();
  rmSync(pasta, { recursive: true, force: true });
}
