import { criarAnel } from './anel.ts';

// O que só existe no fio de áudio.
declare const sampleRate: number;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(nome: string, processador: new () => AudioWorkletProcessor): void;

/** Toca as amostras que a página manda, no passo do fio de áudio. */
class TocadorPcm extends AudioWorkletProcessor {
  private readonly anel = criarAnel(sampleRate);

  constructor() {
    super();
    this.port.onmessage = ({ data }: MessageEvent<Int16Array | null>) => {
      if (data) this.anel.receber(data);
    };
  }

  /** Chamado pelo navegador a cada bloco; falso terminaria o processador. */
  process(_: Float32Array[][], [saida = []]: Float32Array[][]): boolean {
    const [esquerda, direita = esquerda] = saida;
    if (esquerda && direita) this.anel.tocar(esquerda, direita);
    return true;
  }
}

registerProcessor('pcm-player', TocadorPcm);
