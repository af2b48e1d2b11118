import { type Browser, expect, type Page } from '@playwright/test';
import { abrirPessoa } from './pessoas.ts';

/** Sem nada que mexa no som: um tom puro é justamente o que o filtro de ruído tira. */
const SEM_FILTRO = { ruido: 'desligado', sensAuto: false, sensDb: -100, eco: false, ganhoAuto: false };

/** Alguém cujo microfone é um tom só dele, para se saber pelo som quem ouve quem. */
export async function abrirComTom(browser: Browser, raiz: string, nome: string, hz: number): Promise<Page> {
  const page = await abrirPessoa(browser, raiz, nome, '/termos');
  await page.addInitScript(
    ([ajustes, hz]) => {
      if (!localStorage.getItem('quorbel.mic.v1')) localStorage.setItem('quorbel.mic.v1', ajustes);
      navigator.mediaDevices.getUserMedia = async () => {
        const contexto = new AudioContext();
        const saida = contexto.createMediaStreamDestination();
        const tom = new OscillatorNode(contexto, { frequency: hz });
        tom.connect(new GainNode(contexto, { gain: 0.3 })).connect(saida);
        tom.start();
        return saida.stream;
      };
    },
    [JSON.stringify(SEM_FILTRO), hz] as const,
  );
  await page.goto(`${raiz}/app`);
  return page;
}

/** Quais destes tons saem agora pelas caixas da página, com o volume e o silêncio de cada pessoa. */
export function tonsOuvidos(page: Page, tons: readonly number[]): Promise<number[]> {
  return page.evaluate(async (tons) => {
    const contexto = new AudioContext({ sampleRate: 48_000 });
    const sons = [...document.querySelectorAll('audio')].filter((som) => !som.muted && som.volume > 0 && som.srcObject);
    const analisadores = sons.map((som) => {
      const analisador = new AnalyserNode(contexto, { fftSize: 4096, smoothingTimeConstant: 0 });
      contexto.createMediaStreamSource(som.srcObject as MediaStream).connect(analisador);
      return analisador;
    });
    await new Promise((pronto) => setTimeout(pronto, 200));
    const niveis = new Float32Array(2048);
    const ouvidos = tons.filter((hz) =>
      analisadores.some((analisador) => {
        analisador.getFloatFrequencyData(niveis);
        const perto = Math.round((hz * 4096) / 48_000);
        return Math.max(...niveis.subarray(perto - 1, perto + 2)) > -50;
      }),
    );
    await contexto.close();
    return ouvidos;
  }, tons);
}

export const esperarTons = (page: Page, tons: readonly number[], esperados: readonly number[], timeout = 15_000) =>
  expect.poll(() => tonsOuvidos(page, tons), { timeout, intervals: [50] }).toEqual(esperados);
