/*
 * Runs a whole broadcast inside one browser page: a host session and its viewers exchange signals
 * over an in-memory link, and a canvas animation with a tone travels through real WebRTC
 * connections. The test drives the page with short scripts and judges the result by the logged
 * SDP, the measured traffic and the viewer counts. The steps share one session, so later ones rely
 * on the viewer and settings left by earlier ones.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/**
 * This text runs in the page, so the test reaches only what the final Object.assign puts on
 * window. The link logs a cloned signal at once and delivers it 30 ms later; perguntar adds the
 * viewer to the host 30 ms before answering, so signalling can start before the viewer has its
 * reply. getSettings hands out the same ajustes object, so changing it in place changes the
 * quality.
 */
const codigo = `
  import { presetDeQualidade } from './shared/client/transmissao/qualidade.ts';
  import { createHostSession } from './shared/client/transmissao/transmissor.ts';
  import { createViewer } from './shared/client/transmissao/espectador.ts';

  const esperar = (ms) => new Promise((pronto) => setTimeout(pronto, ms));
  const ajustes = presetDeQualidade(720, 30);
  const receber = new Map();
  const sinais = [];
  /** O que um manda chega ao outro um pouco depois, como pela rede. */
  const ligacaoDe = (eu) => ({
    conectada: () => true,
    async contar(nome, { para, dados }) {
      if (nome !== 'signal') return;
      const copia = structuredClone(dados);
      sinais.push({ de: eu, para, ...copia });
      await esperar(30);
      receber.get(para)?.(eu, copia);
    },
    async perguntar(nome, { id }, aoResponder) {
      await esperar(30);
      sessao.addViewer(eu);
      await esperar(30);
      const resposta = { ok: true, transmissao: { id }, hostSocket: 'dona' };
      aoResponder(resposta);
      return resposta;
    },
  });

  const quadro = Object.assign(document.createElement('canvas'), { width: 1280, height: 720 });
  const pincel = quadro.getContext('2d');
  let passo = 0;
  setInterval(() => {
    pincel.fillStyle = '#222';
    pincel.fillRect(0, 0, 1280, 720);
    pincel.fillStyle = '#fff';
    pincel.fillRect((passo++ * 9) % 1280, 300, 90, 90);
  }, 33);
  const fluxo = quadro.captureStream(30);
  const audio = new AudioContext();
  document.addEventListener('pointerdown', () => audio.resume());
  const saida = audio.createMediaStreamDestination();
  const tom = new OscillatorNode(audio);
  tom.connect(saida);
  tom.start();
  fluxo.addTrack(saida.stream.getAudioTracks()[0]);

  let demora = 0;
  const getRtcConfig = async () => {
    await esperar(demora);
    return { iceServers: [] };
  };
  const contagens = [];
  const sessao = createHostSession({
    ligacao: ligacaoDe('dona'),
    getRtcConfig,
    getSettings: () => ajustes,
    getStream: () => fluxo,
    getTid: () => 't1',
    onViewerCount: (quantos) => contagens.push(quantos),
  });
  receber.set('dona', sessao.handleSignal);

  const situacoes = [];
  function assistir(nome) {
    const video = Object.assign(document.createElement('video'), { autoplay: true, muted: true });
    document.body.append(video);
    const espectador = createViewer({
      ligacao: ligacaoDe(nome),
      videoEl: video,
      setStatus: (texto) => situacoes.push(texto),
      getRtcConfig,
    });
    receber.set(nome, espectador.handleSignal);
    return { video, espectador, resposta: espectador.assistir('t1') };
  }
  const trafego = async () => {
    const { videoBps, audioBps } = await sessao.collectStats();
    return { imagem: videoBps > 1000, som: audioBps > 1000 };
  };
  Object.assign(window, {
    sessao, ajustes, sinais, situacoes, contagens, assistir, trafego, esperar, presetDeQualidade,
    demorar: (ms) => (demora = ms),
  });`;

// The first picture may take 30 s and each of the three traffic polls 20 s, which together exceed
// Playwright's default limit of 30 s.
test.describe.configure({ timeout: 120_000 });

test('cada espectador recebe a sua cópia, e só quem olha recebe imagem', { tag: '@tempo-real' }, async ({ page }) => {
  await abrirBancada(page, codigo, { corpo: '<style>video { width: 320px; height: 180px }</style>' });
  const fazer = <T>(texto: string): Promise<T> => page.evaluate(`(async () => { ${texto} })()`);
  // Sem um gesto não há som.
  await page.mouse.click(900, 500);
  const inteira = (qual: string) =>
    page.waitForFunction(`${qual}.video.videoHeight === 720`, null, { polling: 50, timeout: 30_000 });

  // A oferta chega durante a espera pela lista de servidores, e não se perde.
  await fazer('demorar(400); window.bia = assistir("bia"); await bia.resposta; demorar(0)');
  await inteira('bia');
  expect(await fazer('return situacoes.at(-1)')).toBe('ao vivo');
  const oferta = await fazer<string>('return sinais.find(({ type }) => type === "offer").sdp.sdp');
  // The first payload number on the m=video line is the preferred codec; the checks below require
  // it to be H.264.
  const [, primeiro] = oferta.match(/^m=video \S+ \S+ (\d+)/m) ?? [];
  expect(oferta).toMatch(new RegExp(`a=rtpmap:${primeiro} H264/`));
  expect(oferta).toMatch(new RegExp(`a=fmtp:${primeiro} .*packetization-mode=1;.*x-google-start-bitrate=3000`));

  // Outra qualidade: as taxas de antes dão lugar às novas, também na resposta.
  await fazer('Object.assign(ajustes, presetDeQualidade(1080, 30)); await sessao.renegotiateAll()');
  const ultima = (tipo: string) => fazer<string>(`return sinais.findLast(({ type }) => type === "${tipo}").sdp.sdp`);
  // The answer comes back only after the offer has crossed the delayed link, so it is polled. Once
  // it carries the new maximum, the new offer is already in the log and can be read directly.
  await expect.poll(() => ultima('answer')).toContain('x-google-max-bitrate=7500');
  expect(await ultima('offer')).not.toContain('x-google-max-bitrate=4500');

  // Fora da tela por mais de 3 s, a imagem para e o som segue.
  await fazer('bia.video.style.marginTop = "5000px"');
  // The viewer's "vendo" signal only switches the video encoding off; the audio sender keeps its
  // rate. Polling is needed because the measured rates take time to fall.
  await expect.poll(() => fazer('return trafego()'), { timeout: 20_000 }).toEqual({ imagem: false, som: true });
  await fazer('bia.video.style.marginTop = ""');
  await expect.poll(() => fazer('return trafego()'), { timeout: 20_000 }).toEqual({ imagem: true, som: true });

  // Quem transmite voltou de uma queda e começa de novo com a mesma pessoa.
  await fazer('sinais.length = 0; sessao.addViewer("bia")');
  await page.waitForFunction('sinais.some(({ type }) => type === "answer")');
  await expect.poll(() => fazer('return trafego()'), { timeout: 20_000 }).toEqual({ imagem: true, som: true });
  // The second addViewer for the same id first removes the old connection, which reports 0, and
  // then registers the new one. Renegotiating reports nothing.
  expect(await fazer('return contagens')).toEqual([1, 0, 1]);

  // Quem desiste enquanto a lista vem não deixa nada aberto.
  await fazer('demorar(300); sessao.addViewer("caio"); sessao.removeViewer("caio"); await esperar(600); demorar(0)');
  // removeViewer cleared the pending arrival, so addViewer stops after its 300 ms wait without
  // creating a connection. The 600 ms pause outlasts that wait, and the one left is bia.
  expect(await fazer('return sessao.size')).toBe(1);
  // Um sinal de outra transmissão é de outro.
  expect(await fazer('return sessao.handleSignal("bia", { type: "vendo", vendo: false, tid: "t2" })')).toBe(false);
});
