import { expect, test } from '@playwright/test';
import { abrirBancada, pararRelogio } from '../../../testes/bancada.ts';

const codigo = `
  import { criarPares } from './shared/client/voz/pares.ts';

  const audio = new AudioContext();
  const tom = (hz) => {
    const saida = audio.createMediaStreamDestination();
    const fonte = new OscillatorNode(audio, { frequency: hz });
    fonte.connect(new GainNode(audio, { gain: 0.3 })).connect(saida);
    fonte.start();
    return saida.stream;
  };
  /** Um microfone aberto em que ninguém fala. */
  window.silencio = () => {
    const saida = audio.createMediaStreamDestination();
    const fonte = new ConstantSourceNode(audio, { offset: 0 });
    fonte.connect(saida);
    fonte.start();
    return saida.stream;
  };
  const pessoas = new Map();
  const esperar = (ms) => new Promise((pronto) => setTimeout(pronto, ms));

  /** Alguém na chamada; o que manda chega ao outro um pouco depois, como pela rede. */
  window.esperar = esperar;
  window.criar = (id, hz) => {
    const pessoa = { sinais: [], voz: hz ? tom(hz) : null, ouvidos: new Map() };
    pessoa.pares = criarPares({
      obterIce: async () => ({ iceServers: [] }),
      async enviar(para, sinal) {
        const dados = structuredClone(sinal);
        pessoa.sinais.push(dados.tipo);
        await esperar(window.atrasoMs ?? 50);
        pessoas.get(para)?.pares.receber(id, dados);
      },
      eu: () => id,
      presente: (quem) => pessoas.has(quem),
      voz: () => pessoa.voz,
      acertarSom: () => {},
      aoOuvir(de, fluxo) {
        const analisador = new AnalyserNode(audio, { fftSize: 4096, smoothingTimeConstant: 0 });
        audio.createMediaStreamSource(fluxo).connect(analisador);
        pessoa.ouvidos.set(de, analisador);
      },
      aoLigar: () => {},
      aoPerder: () => {},
      aoFechar: (de) => pessoa.ouvidos.delete(de),
    });
    pessoas.set(id, pessoa);
    return pessoa;
  };
  window.abrir = (de, para, como = { ofertante: true }) => pessoas.get(de).pares.abrir(para, como);
  window.pessoa = (id) => pessoas.get(id);
  window.tom = tom;
  window.ouve = (id, de, hz) => {
    const niveis = new Float32Array(2048);
    pessoas.get(id).ouvidos.get(de)?.getFloatFrequencyData(niveis);
    const perto = Math.round((hz * 4096) / audio.sampleRate);
    return Math.max(...niveis.subarray(perto - 1, perto + 2)) > -50 && niveis[perto] !== 0;
  };`;

test.describe.configure({ timeout: 120_000 });

test('negociações que se cruzam, recomeçam ou ganham um microfone depois terminam em som', {
  tag: '@tempo-real',
}, async ({ page }) => {
  await abrirBancada(page, codigo);
  const fazer = (texto: string) => page.evaluate(`(async () => { ${texto} })()`);
  const ouvem = (texto: string) => page.waitForFunction(texto, null, { polling: 50, timeout: 20_000 });

  // As duas ofertam ao mesmo tempo.
  await fazer("criar('a', 600); criar('b', 900); abrir('a', 'b'); abrir('b', 'a')");
  await ouvem("ouve('a', 'b', 900) && ouve('b', 'a', 600)");

  // Uma recomeça sem dizer: a outra percebe pela oferta.
  await fazer("pessoa('a').pares.fechar('b'); abrir('a', 'b')");
  await ouvem("ouve('a', 'b', 900) && ouve('b', 'a', 600)");

  // Uma recomeça antes de a outra responder: a resposta atrasada não estraga a conexão nova, que se liga sem conserto.
  const ofertasDeA = "pessoa('a').sinais.filter((tipo) => tipo === 'oferta').length";
  const antes = await page.evaluate<number>(ofertasDeA);
  await fazer(`
    for (let vez = 0; vez < 3; vez++) {
      pessoa('a').pares.fechar('b');
      abrir('a', 'b', { ofertante: true, recriar: true });
      await esperar(80);
    }`);
  await ouvem("ouve('a', 'b', 900) && ouve('b', 'a', 600)");
  expect(await page.evaluate(ofertasDeA)).toBeLessThanOrEqual(antes + 3);

  // Ela se refaz enquanto o navegador ainda lê a resposta: o que ficou por ler não segura os sinais seguintes.
  await fazer(`
    const { prototype } = RTCPeerConnection;
    const ler = prototype.setRemoteDescription;
    prototype.setRemoteDescription = function (sdp) {
      const lida = ler.call(this, sdp);
      if (sdp.type === 'answer') {
        prototype.setRemoteDescription = ler;
        recomecar();
      }
      return lida;
    };
    const recomecar = () => {
      pessoa('a').pares.fechar('b');
      abrir('a', 'b', { ofertante: true, recriar: true });
    };
    recomecar();`);
  await ouvem("ouve('a', 'b', 900) && ouve('b', 'a', 600)");

  // Uma saiu e voltou com a oferta a caminho, e responde a ela em vez de ofertar; a outra já espera a oferta de quem volta.
  await fazer(`
    pessoa('a').pares.fechar('b');
    pessoa('b').pares.fechar('a');
    await abrir('a', 'b');
    pessoa('a').pares.fechar('b');
    abrir('a', 'b', { ofertante: false });
    await esperar(60);
    abrir('b', 'a');`);
  // Antes do prazo em que uma delas pediria conserto.
  await page.waitForFunction("ouve('a', 'b', 900) && ouve('b', 'a', 600)", null, { polling: 50, timeout: 12_000 });

  // O microfone abriu entre a chegada de alguém e a oferta dele.
  await fazer(`
    const { pares } = criar('e');
    await abrir('e', 'a', { ofertante: false });
    pessoa('e').voz = tom(1600);
    await pares.porVoz(pessoa('e').voz.getAudioTracks()[0]);
    abrir('a', 'e');`);
  await ouvem("ouve('a', 'e', 1600) && ouve('e', 'a', 600)");

  // Quem entrou sem microfone guardou o lugar dele, dos dois lados, e ninguém negocia de novo.
  await fazer("criar('c'); criar('d'); abrir('d', 'c')");
  await page.waitForFunction("pessoa('c').pares.conexoes()[0]?.connectionState === 'connected'");
  const ofertas = await fazer(`
    const antes = pessoa('c').sinais.length + pessoa('d').sinais.length;
    for (const [id, hz] of [['c', 600], ['d', 900]]) {
      pessoa(id).voz = tom(hz);
      await pessoa(id).pares.porVoz(pessoa(id).voz.getAudioTracks()[0]);
    }
    return pessoa('c').sinais.length + pessoa('d').sinais.length - antes;`);
  expect(ofertas).toBe(0);
  await ouvem("ouve('d', 'c', 600) && ouve('c', 'd', 900)");

  // O bot nunca responde: à oferta ele devolve uma nova, e ela vale mesmo com a daqui em aberto.
  await fazer(`
    const { pares } = criar('bot-musica:s', 1300);
    const { receber } = pares;
    pares.receber = (de, sinal) => {
      if (sinal.tipo !== 'oferta') return receber(de, sinal);
      pares.fechar(de);
      pares.abrir(de, { ofertante: true, recriar: true });
    };
    abrir('a', 'bot-musica:s');`);
  await ouvem("ouve('a', 'bot-musica:s', 1300)");

  // O último sinal de quem já saiu não abre nada.
  await fazer("pessoa('a').pares.receber('saiu', { tipo: 'reconectar' })");
  await page.waitForTimeout(200);
  expect(await page.locator('audio').count()).toBe(8);
  await fazer("for (const id of ['a', 'b', 'c', 'd', 'e', 'bot-musica:s']) pessoa(id).pares.fecharTodos()");
  expect(await page.locator('audio').count()).toBe(0);
});

test('entre máquinas tão ocupadas que a resposta passa do prazo, uma tentativa não desfaz a outra', async ({
  page,
}) => {
  await abrirBancada(page, codigo);
  await pararRelogio(page);
  await page.evaluate(`
    window.atrasoMs = 9000;
    criar('a', 600);
    criar('b', 900);
    abrir('b', 'a', { ofertante: false });
    abrir('a', 'b');
    0`);
  const seOuvem = () => page.evaluate("ouve('a', 'b', 900) && ouve('b', 'a', 600)");
  for (let segundos = 0; segundos < 120 && !(await seOuvem()); segundos++) {
    await page.clock.runFor(1000);
    // O navegador negocia no tempo dele.
    await page.waitForTimeout(100);
  }
  expect(await seOuvem()).toBe(true);
});

test('enquanto alguém se cala, quase nada se manda', async ({ page }) => {
  await abrirBancada(page, codigo);
  await page.evaluate("criar('a', 600); criar('b'); pessoa('b').voz = silencio(); abrir('a', 'b'); 0");
  await page.waitForFunction("ouve('b', 'a', 600)");
  const pacotesPorSegundo = (de: string) =>
    page.evaluate<number>(`(async () => {
      const [pc] = pessoa('${de}').pares.conexoes();
      const contar = async () => [...(await pc.getStats()).values()].find(({ type }) => type === 'outbound-rtp').packetsSent;
      const antes = await contar();
      await esperar(2000);
      return ((await contar()) - antes) / 2;
    })()`);
  const [falando, calada] = [await pacotesPorSegundo('a'), await pacotesPorSegundo('b')];
  expect(falando).toBeGreaterThan(40);
  expect(calada).toBeLessThan(10);
});
