import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, type Page } from '@playwright/test';
import type { ServidorIce } from '../shared/ice.ts';
import type { SinalDeVoz } from '../shared/protocolo/sinais-de-voz.ts';
import { abrirBancada } from './bancada.ts';

/** Um tom em cada lado, em hertz: um som só, ou os lados trocados, não passam por estéreo. */
export type Tons = readonly [esquerda: number, direita: number];

export async function gravarTons(arquivo: string, tons: Tons, segundos: number): Promise<void> {
  const lados = tons.map((hz) => `0.3*sin(2*PI*${hz}*t)`).join('|');
  const onda = `aevalsrc=${lados}:s=48000:d=${segundos}`;
  await promisify(execFile)('ffmpeg', ['-y', '-loglevel', 'error', '-f', 'lavfi', '-i', onda, '-b:a', '128k', arquivo]);
}

interface ComoOuvir {
  /** O que a página diz ao bot. */
  aoSinal: (sinal: SinalDeVoz) => void;
  /** Os tons que podem tocar. */
  tons: readonly number[];
  /** Quem não deu o microfone esconde os endereços da máquina atrás de nomes. */
  microfone?: boolean;
  iceServers?: readonly ServidorIce[];
}

const codigo = ({ tons, microfone, iceServers }: object & Omit<Required<ComoOuvir>, 'aoSinal'>) => `
  import { criarPares } from './shared/client/voz/pares.ts';

  if (${microfone}) await navigator.mediaDevices.getUserMedia({ audio: true });
  const BOT = 'bot-musica:sala';
  const audio = new AudioContext();
  // Sem microfone, o navegador só deixa ouvir depois de um gesto.
  addEventListener('click', () => audio.resume());
  let lados = [];
  const pares = criarPares({
    obterIce: async () => ({ iceServers: ${JSON.stringify(iceServers)} }),
    enviar: (_, sinal) => dizerAoBot(sinal),
    eu: () => 'ana',
    presente: () => true,
    voz: () => null,
    acertarSom: () => {},
    aoOuvir(_, fluxo) {
      const divisor = new ChannelSplitterNode(audio, { numberOfOutputs: 2 });
      audio.createMediaStreamSource(fluxo).connect(divisor);
      lados = [0, 1].map((lado) => {
        const analisador = new AnalyserNode(audio, { fftSize: 8192, smoothingTimeConstant: 0 });
        divisor.connect(analisador, lado);
        return analisador;
      });
    },
    aoPerder: () => {},
    aoFechar: () => { lados = []; },
  });
  window.ouvido = {
    receber: (sinal) => pares.receber(BOT, sinal),
    ofertar: () => pares.abrir(BOT, { ofertante: true }),
    tons: () => lados.map((analisador) => {
      const niveis = new Float32Array(analisador.frequencyBinCount);
      analisador.getFloatFrequencyData(niveis);
      return ${JSON.stringify(tons)}.filter((hz) => niveis[Math.round((hz * analisador.fftSize) / audio.sampleRate)] > -60);
    }),
    async perdidos() {
      const [pc] = pares.conexoes();
      return [...(await pc.getStats()).values()].find(({ type }) => type === 'inbound-rtp').packetsLost;
    },
  };`;

/** Uma página que ouve o bot: as conexões da chamada, sem a chamada em volta. */
export async function abrirOuvido(page: Page, { aoSinal, tons, microfone = true, iceServers = [] }: ComoOuvir) {
  await page.exposeFunction('dizerAoBot', aoSinal);
  await abrirBancada(page, codigo({ tons, microfone, iceServers }), { seguro: microfone });
  await page.waitForFunction('window.ouvido');
  await page.mouse.click(1, 1);
  const fazer = <T>(oQue: string) => page.evaluate<T>(`ouvido.${oQue}`);
  return {
    receber: (sinal: SinalDeVoz) => fazer<void>(`receber(${JSON.stringify(sinal)})`),
    /** Quem chega oferta primeiro. */
    ofertar: () => fazer<void>('ofertar() && 0'),
    perdidos: () => fazer<number>('perdidos()'),
    /** Espera até se ouvir isto, e só isto, de cada lado. */
    ouve: (certos: Tons | null) =>
      expect
        .poll(() => fazer<number[][]>('tons()'), { timeout: 15_000, intervals: [50] })
        .toEqual(certos ? certos.map((hz) => [hz]) : [[], []]),
  };
}
