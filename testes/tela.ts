import { expect, type Page } from '@playwright/test';
import type { DesktopStream } from '../desktop/ponte.ts';

/** Os tons do som da tela, um em cada ouvido. */
export const TONS = [440, 1320];
const LISTRA_PX = 4;

/** O que a janela do aplicativo pode capturar, e a cor de cada um. */
export const FONTES = {
  'screen:1:0': { name: 'Tela 1', cor: [0, 0, 255] },
  'window:5:0': { name: 'Vale das Estrelas', cor: [0, 160, 0] },
} as const;

/** O que a casca responde sobre elas. */
export const listarFontesDeProva = ({ tipos = [] }: Parameters<DesktopStream['listSources']>[0] = {}) =>
  Object.entries(FONTES)
    .map(([id, { name }]) => ({ id, name, isScreen: id.startsWith('screen:'), thumbnail: null, appIcon: null }))
    .filter(({ isScreen }) => tipos.includes(isScreen ? 'screen' : 'window'));

/**
 * No lugar da tela do computador, listras finas com um quadrado que anda e um tom em cada ouvido: pelo que chega se
 * sabe se a imagem está nítida e o som, inteiro. Na janela do aplicativo cada fonte tem uma faixa da cor dela, e o som
 * do computador inteiro vem com os ouvidos trocados.
 */
export async function porTelaDeProva(page: Page, { altura = 720 } = {}): Promise<void> {
  await page.addInitScript(
    ({ altura, listra, tons, fontes }) => {
      function desenhar(linhas: number, quadros: number, cor: readonly number[]): MediaStreamTrack[] {
        const quadro = document.createElement('canvas');
        Object.assign(quadro, { width: (linhas * 16) / 9, height: linhas });
        const pincel = quadro.getContext('2d', { alpha: false }) as CanvasRenderingContext2D;
        for (let x = 0; x < quadro.width; x += listra) {
          pincel.fillStyle = (x / listra) % 2 === 0 ? '#fff' : '#000';
          pincel.fillRect(x, 0, listra, linhas);
        }
        const trilhas = quadro.captureStream(quadros).getVideoTracks();
        let passos = 0;
        const relogio = setInterval(() => {
          if (trilhas[0]?.readyState !== 'live') clearInterval(relogio);
          pincel.fillStyle = `rgb(${cor})`;
          pincel.fillRect(0, linhas - 64, quadro.width, 64);
          pincel.fillStyle = '#fff';
          pincel.fillRect((passos++ * 8) % quadro.width, linhas - 64, 64, 64);
        }, 1000 / quadros);
        return trilhas;
      }
      function tocar(tons: readonly number[]): MediaStreamTrack[] {
        const contexto = new AudioContext();
        const saida = new MediaStreamAudioDestinationNode(contexto, { channelCount: 2 });
        const juntar = new ChannelMergerNode(contexto, { numberOfInputs: 2 });
        for (const [lado, frequency] of tons.entries()) {
          const tom = new OscillatorNode(contexto, { frequency });
          tom.connect(new GainNode(contexto, { gain: 0.3 })).connect(juntar, 0, lado);
          tom.start();
        }
        juntar.connect(saida);
        return saida.stream.getAudioTracks();
      }
      const { mediaDevices } = navigator;
      mediaDevices.getDisplayMedia = async () => {
        const fluxo = new MediaStream([...desenhar(altura, 30, [124, 92, 255]), ...tocar(tons)]);
        Reflect.set(window, 'telaDeProva', fluxo);
        return fluxo;
      };
      const abrir = mediaDevices.getUserMedia.bind(mediaDevices);
      mediaDevices.getUserMedia = async (pedido) => {
        const { mandatory } = Object(pedido?.video);
        if (!mandatory) return abrir(pedido);
        const { chromeMediaSourceId: fonte, maxHeight, maxFrameRate } = mandatory;
        const { cor } = fontes[fonte as keyof typeof fontes];
        const fluxo = new MediaStream([
          ...desenhar(Math.min(altura, maxHeight), maxFrameRate, cor),
          ...(pedido?.audio ? tocar([...tons].reverse()) : []),
        ]);
        if (!pedido?.audio) Reflect.set(window, 'telaDeProva', fluxo);
        return fluxo;
      };
    },
    { altura, listra: LISTRA_PX, tons: TONS, fontes: FONTES },
  );
}

/** Na janela do aplicativo se escolhe também a fonte, pelo nome. */
export async function compartilharTela(page: Page, fonte?: string): Promise<void> {
  await page
    .getByRole('region', { name: 'Chamada' })
    .getByRole('button', { name: /^Compartilhar tela/ })
    .click();
  await irAoVivo(page, fonte);
}

/** Do diálogo aberto ao ar. */
export async function irAoVivo(page: Page, fonte?: string): Promise<void> {
  const dialogo = page.getByRole('dialog', { name: 'Compartilhar tela' });
  if (fonte) {
    if (!fonte.startsWith('Tela')) await dialogo.getByRole('button', { name: 'Janelas' }).click();
    await dialogo.getByRole('button', { name: fonte }).click();
  }
  await dialogo.getByRole('button', { name: 'Transmitir ao vivo' }).click();
  await expect(page.getByRole('region', { name: 'Sua transmissão' })).toBeVisible();
}

export const assistirA = (page: Page, dona: string): Promise<void> =>
  page.getByRole('button', { name: `${dona} está transmitindo — clique para assistir`, exact: true }).click();

/** O que chega a uma janela do palco: as linhas da imagem, e quanto o claro e o escuro das listras diferem, até 255. */
export const imagemDe = (page: Page, dona: string): Promise<{ linhas: number; contraste: number }> =>
  page
    .locator('.mural-item', { hasText: dona })
    .locator('video')
    .evaluate((video: HTMLVideoElement, listra) => {
      const { videoWidth: largura, videoHeight: linhas } = video;
      if (linhas === 0) return { linhas, contraste: 0 };
      const quadro = new OffscreenCanvas(largura, linhas);
      const pincel = quadro.getContext('2d') as OffscreenCanvasRenderingContext2D;
      pincel.drawImage(video, 0, 0);
      const { data } = pincel.getImageData(0, Math.round(linhas / 2), largura, 1);
      const noMeio = (qual: number) => data[4 * (qual * listra + listra / 2)] ?? 0;
      const pares = Array.from(
        { length: Math.floor(largura / listra / 2) },
        (_, i) => noMeio(2 * i) - noMeio(2 * i + 1),
      );
      return { linhas, contraste: Math.round(pares.reduce((soma, cada) => soma + cada, 0) / pares.length) };
    }, LISTRA_PX);

/** De que fonte é a imagem que chega a uma janela do palco, pela cor da faixa dela. */
export const fonteDe = (page: Page, dona: string): Promise<string | undefined> =>
  page
    .locator('.mural-item', { hasText: dona })
    .locator('video')
    .evaluate((video: HTMLVideoElement, fontes) => {
      const quadro = new OffscreenCanvas(1, 1);
      const pincel = quadro.getContext('2d') as OffscreenCanvasRenderingContext2D;
      pincel.drawImage(video, 8, video.videoHeight - 32, 1, 1, 0, 0, 1, 1);
      const { data } = pincel.getImageData(0, 0, 1, 1);
      return Object.values(fontes).find(({ cor }) => cor.every((tom, i) => Math.abs(tom - (data[i] ?? 0)) < 40))?.name;
    }, FONTES);

/** Se a imagem de alguém anda: uma parada também é nítida. */
export const passou = (page: Page, dona: string): Promise<boolean> =>
  page
    .locator('.mural-item', { hasText: dona })
    .locator('video')
    .evaluate(async (video: HTMLVideoElement) => {
      const quadros = () => video.getVideoPlaybackQuality().totalVideoFrames;
      const antes = quadros();
      await new Promise((pronto) => setTimeout(pronto, 500));
      return quadros() > antes;
    });

/** Espera a tela de alguém chegar inteira e nítida. */
export const seVeNitida = (page: Page, dona: string, linhas = 720): Promise<void> =>
  expect
    .poll(
      async () => {
        const imagem = await imagemDe(page, dona);
        return { linhas: imagem.linhas, nitida: imagem.contraste > 200 };
      },
      { timeout: 30_000, intervals: [100] },
    )
    .toEqual({ linhas, nitida: true });

/** Quantos decibéis o tom de cada ouvido está acima do tom do outro, no som que chega de uma tela. */
export const separacaoDoSom = (page: Page, dona: string): Promise<number[]> =>
  page
    .locator('.mural-item', { hasText: dona })
    .locator('video')
    .evaluate(async (video: HTMLVideoElement, tons) => {
      const contexto = new AudioContext({ sampleRate: 48_000 });
      const separar = new ChannelSplitterNode(contexto, { numberOfOutputs: 2 });
      contexto.createMediaStreamSource(video.srcObject as MediaStream).connect(separar);
      const ouvidos = [0, 1].map((lado) => {
        const analisador = new AnalyserNode(contexto, { fftSize: 4096, smoothingTimeConstant: 0 });
        separar.connect(analisador, lado);
        return analisador;
      });
      await new Promise((pronto) => setTimeout(pronto, 500));
      const diferencas = ouvidos.map((ouvido, lado) => {
        const niveis = new Float32Array(2048);
        ouvido.getFloatFrequencyData(niveis);
        const [dele = 0, doOutro = 0] = [tons[lado], tons[1 - lado]].map((hz = 0) => {
          const perto = Math.round((hz * 4096) / 48_000);
          return Math.max(...niveis.subarray(perto - 1, perto + 2));
        });
        return Math.round(dele - doOutro);
      });
      await contexto.close();
      return diferencas;
    }, TONS);
