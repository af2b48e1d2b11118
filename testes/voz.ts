import { type Browser, expect, type Page } from '@playwright/test';
import { abrirPessoa, pedirComo } from './pessoas.ts';

/** Sem nada que mexa no som: um tom puro é justamente o que o filtro de ruído tira. */
const SEM_FILTRO = { ruido: 'desligado', sensAuto: false, sensDb: -100, eco: false, ganhoAuto: false };

/** O tom de cada pessoa, em hertz: pelo som se sabe quem ouve quem. */
export const TONS = { Ana: 600, Bia: 900, Caio: 1300, Duda: 1900, Edu: 2500, Flor: 3300 } as const;
export type Nome = keyof typeof TONS;

/** Estas pessoas na mesma sala, cada uma com o seu tom no lugar do microfone. `em` leva alguém por outro endereço do servidor. */
export async function abrirTurma<const Nomes extends readonly Nome[]>(
  browser: Browser,
  raiz: string,
  nomes: Nomes,
  {
    em = {},
    antesDeAbrir,
  }: {
    em?: Partial<Record<Nome, string>>;
    antesDeAbrir?: (paginas: { [I in keyof Nomes]: Page }) => Promise<unknown>;
  } = {},
): Promise<{ [I in keyof Nomes]: Page }> {
  const paginas = await Promise.all(
    nomes.map(async (nome) => {
      const page = await abrirPessoa(browser, em[nome] ?? raiz, nome, '/version');
      await page.addInitScript(
        ([ajustes, hz]) => {
          if (!localStorage.getItem('quorbel.mic.v1')) localStorage.setItem('quorbel.mic.v1', ajustes);
          const { mediaDevices } = navigator;
          const abrir = mediaDevices.getUserMedia.bind(mediaDevices);
          mediaDevices.getUserMedia = async (pedido) => {
            // A câmera é a de mentira do navegador.
            if (pedido?.video) return abrir(pedido);
            const contexto = new AudioContext();
            const saida = contexto.createMediaStreamDestination();
            const tom = new OscillatorNode(contexto, { frequency: hz });
            tom.connect(new GainNode(contexto, { gain: 0.3 })).connect(saida);
            tom.start();
            // Um sopro em todas as frequências, como numa voz: é por elas que se vê quem fala.
            const sopro = new AudioBuffer({ length: 48_000, sampleRate: 48_000 });
            sopro.copyToChannel(
              Float32Array.from({ length: 48_000 }, () => 0.02 * (Math.random() - 0.5)),
              0,
            );
            const fonte = new AudioBufferSourceNode(contexto, { buffer: sopro, loop: true });
            fonte.connect(saida);
            fonte.start();
            return saida.stream;
          };
        },
        [JSON.stringify(SEM_FILTRO), TONS[nome]] as const,
      );
      return page;
    }),
  );
  const [dona, ...outras] = paginas as [Page, ...Page[]];
  const { sala } = await pedirComo<{ sala: { id: string } }>(dona, 'POST', '/salas', { nome: 'Turma' });
  const { convite } = await pedirComo<{ convite: { codigo: string } }>(dona, 'POST', `/salas/${sala.id}/convites`, {});
  await Promise.all(outras.map((outra) => pedirComo(outra, 'POST', `/convites/${convite.codigo}/aceitar`)));
  await antesDeAbrir?.(paginas as { [I in keyof Nomes]: Page });
  await Promise.all(paginas.map((page) => page.goto(new URL(`app?sala=${sala.id}`, page.url()).href)));
  return paginas as { [I in keyof Nomes]: Page };
}

export async function entrarNaVoz(...paginas: readonly Page[]): Promise<void> {
  for (const page of paginas) {
    await page.getByRole('navigation', { name: 'Canais' }).getByRole('button', { name: 'Geral, canal de voz' }).click();
    await expect(page.locator('#voz-conta')).toHaveText(/só você|pessoas/);
  }
}

/** De quem é o som que sai agora pelas caixas da página, com o volume e o silêncio de cada um. */
export function quemSeOuve(page: Page): Promise<string[]> {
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
    const ouvidos = Object.entries(tons).filter(([, hz]) =>
      analisadores.some((analisador) => {
        analisador.getFloatFrequencyData(niveis);
        const perto = Math.round((hz * 4096) / 48_000);
        return Math.max(...niveis.subarray(perto - 1, perto + 2)) > -50;
      }),
    );
    await contexto.close();
    return ouvidos.map(([nome]) => nome);
  }, TONS);
}

/** Espera até a página ouvir estas pessoas, e mais ninguém. */
export const ouve = (page: Page, nomes: readonly Nome[]): Promise<void> =>
  expect.poll(() => quemSeOuve(page), { timeout: 30_000, intervals: [50] }).toEqual(nomes);
