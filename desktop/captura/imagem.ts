import { anotarFalha } from '../../shared/client/transmissao/falhas.ts';
import { type AjustesDaTela, limitesDaCaptura, presetDeQualidade } from '../../shared/client/transmissao/qualidade.ts';

const FPS_MIN = 24;

/** O que se captura do computador só se pede por nomes antigos, que os tipos já não têm. */
export function doComputador(mais: object = {}): MediaTrackConstraints {
  const pedido: object = { mandatory: { chromeMediaSource: 'desktop', ...mais } };
  return pedido;
}

/** A imagem de uma fonte, na qualidade que `ajustes` tiver na hora. */
export function criarImagem(fonte: string, ajustes: AjustesDaTela, { wayland }: { wayland: boolean }) {
  /** A altura a que cada trilha já chegou, ou o mais perto que a fonte deixa. */
  const alturas = new WeakMap<MediaStreamTrack, number>();
  let copia: MediaStreamTrack | null = null;

  async function capturar(): Promise<MediaStreamTrack> {
    // No Wayland cada captura pode perguntar de novo à pessoa: pede-se logo a maior, e só ela.
    const { outputHeight, maxFramerate } = wayland ? presetDeQualidade(1080, 60) : ajustes;
    const video = doComputador({
      chromeMediaSourceId: fonte,
      maxFrameRate: maxFramerate,
      minFrameRate: Math.min(maxFramerate, FPS_MIN),
      maxHeight: outputHeight,
      maxWidth: 4 * outputHeight,
    });
    const [trilha] = (await navigator.mediaDevices.getUserMedia({ audio: false, video })).getVideoTracks();
    if (!trilha) throw new Error('sem imagem');
    alturas.set(trilha, outputHeight);
    if (wayland) {
      // Sem outra trilha ao lado, o navegador abaixaria a própria captura, que depois não se levanta.
      copia = trilha.clone();
      await trilha
        .applyConstraints(limitesDaCaptura(ajustes))
        .catch((erro) => anotarFalha('a captura ficou maior', erro));
    }
    return trilha;
  }

  return {
    capturar,
    /** Outra, quando a de agora não chega à qualidade pedida ou passa dela. */
    async recapturarVideo(agora: MediaStreamTrack): Promise<MediaStreamTrack | null> {
      const { outputHeight, maxFramerate } = ajustes;
      const { height = 0, frameRate = maxFramerate } = agora.getSettings();
      const subiu = outputHeight > (alturas.get(agora) ?? 0);
      const serve = height <= outputHeight + 8 && frameRate >= maxFramerate - 5 && (height >= outputHeight || !subiu);
      if (serve || wayland) {
        alturas.set(agora, outputHeight);
        return null;
      }
      try {
        return await capturar();
      } catch (erro) {
        anotarFalha('a imagem ficou na qualidade de antes', erro);
        return null;
      }
    },
    soltar: () => copia?.stop(),
  };
}
