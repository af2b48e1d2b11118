import { gravarLocal, lerLocal } from '../guardado.ts';

const CHAVE_ARMAZENAMENTO = 'quorbel.encoder.v1';

/** O que se escolhe numa transmissão: linhas e quadros por segundo. */
export interface Qualidade {
  altura: 720 | 1080;
  fps: 30 | 60;
}

/** Como cada cópia de uma transmissão é codificada. As taxas são em quilobits por segundo. */
export interface AjustesDeCodificacao {
  /** `auto` é H.264. */
  codec: 'auto' | 'H264' | 'VP9' | 'VP8' | 'AV1';
  /** As variantes de H.264 que uma placa de vídeo codifica vão na frente. */
  hwPreferred: boolean;
  cbr: boolean;
  scaleDownBy: number;
  /** O que sai daqui para todos juntos; sem isto, cada um recebe até `maxBitrate`. */
  uploadMaxKbps?: number;
  maxBitrate: number;
  minBitrate: number;
  startBitrate: number;
  maxFramerate: number;
  /** O que se perde primeiro quando a máquina ou a rede não dão conta. */
  degradation: 'maintain-framerate' | 'balanced';
  audioBitrate: number;
  stereo: boolean;
}

export interface AjustesDaTela extends AjustesDeCodificacao {
  outputHeight: number;
  contentHint: 'motion' | 'detail';
  /** Se a janela do computador captura também o som. */
  audio: boolean;
}

export const RESOLUCOES_RAPIDAS = [720, 1080] as const;
export const FPS_RAPIDOS = [30, 60] as const;

const FIXOS = {
  codec: 'auto',
  hwPreferred: true,
  cbr: false,
  scaleDownBy: 1,
  // Acima do que uma casa envia, os pacotes esperam no roteador, e a espera vira atraso.
  uploadMaxKbps: 25_000,
  audio: true,
  audioBitrate: 256,
  stereo: true,
  minBitrate: 300,
} as const;

const BITRATES_DA_QUALIDADE = {
  '720p30': { maxBitrate: 4500, startBitrate: 3000 },
  '720p60': { maxBitrate: 7000, startBitrate: 4500 },
  '1080p30': { maxBitrate: 7500, startBitrate: 5000 },
  '1080p60': { maxBitrate: 12_000, startBitrate: 7000 },
} as const;

/** O conjunto inteiro de uma qualidade. O que não existe vira 720 linhas ou 30 quadros, cada um por si. */
export function presetDeQualidade(altura: number | string, fps: number | string): AjustesDaTela {
  const outputHeight = Number(altura) === 1080 ? 1080 : 720;
  const maxFramerate = Number(fps) === 60 ? 60 : 30;
  const fluida = maxFramerate === 60;
  return {
    ...FIXOS,
    outputHeight,
    maxFramerate,
    contentHint: fluida ? 'motion' : 'detail',
    degradation: fluida ? 'maintain-framerate' : 'balanced',
    ...BITRATES_DA_QUALIDADE[`${outputHeight}p${maxFramerate}`],
  };
}

/** O que uma qualidade pede da captura, ao abri-la e com ela aberta. */
export const limitesDaCaptura = ({ outputHeight, maxFramerate }: AjustesDaTela) => ({
  // Sem largura, a imagem encolhe para caber na forma da tela em que a página está, que pode não ser a transmitida.
  width: { max: 4 * outputHeight },
  height: { max: outputHeight },
  frameRate: { ideal: maxFramerate, max: maxFramerate },
});

/** A qualidade mais parecida com estes ajustes, venham de onde vierem. */
export function qualidadeDe(ajustes: { outputHeight?: unknown; maxFramerate?: unknown } | null): Qualidade {
  const altura = RESOLUCOES_RAPIDAS.find((cada) => cada === Number(ajustes?.outputHeight));
  if (!altura) return { altura: 720, fps: 30 };
  return { altura, fps: Number(ajustes?.maxFramerate) > 30 ? 60 : 30 };
}

export const textoQualidade = ({ altura, fps }: Qualidade): string => `${altura}p · ${fps} FPS`;

/** A qualidade da última transmissão deste aparelho. */
export function carregar(): AjustesDaTela {
  const { altura, fps } = qualidadeDe(lerLocal(CHAVE_ARMAZENAMENTO, null));
  return presetDeQualidade(altura, fps);
}

/** Guarda só a qualidade: o resto vem dela. */
export function salvar<Ajustes extends AjustesDaTela>(ajustes: Ajustes): Ajustes {
  const { altura, fps } = qualidadeDe(ajustes);
  gravarLocal(CHAVE_ARMAZENAMENTO, { outputHeight: altura, maxFramerate: fps });
  return ajustes;
}

/** O mínimo aceita a imagem borrada antes do atraso. */
export const BITRATE_MIN_POR_ESPECTADOR_KBPS = 500;

/** A parte de cada espectador na subida. Nunca passa do máximo da qualidade. */
export function bitratePorEspectador(
  { maxBitrate, uploadMaxKbps }: Pick<AjustesDeCodificacao, 'maxBitrate' | 'uploadMaxKbps'>,
  espectadores: number,
): number {
  if (!uploadMaxKbps) return maxBitrate;
  const parte = uploadMaxKbps / Math.max(1, espectadores || 1);
  return Math.round(Math.min(maxBitrate, Math.max(BITRATE_MIN_POR_ESPECTADOR_KBPS, parte)));
}
