import { criarFila } from './fila.ts';
import { type DoProcessador, type ParaOProcessador, PROCESSADOR } from './mensagens.ts';
import { criarPortao } from './portao.ts';
import { abrirRnnoise, lerBase64, type Rnnoise } from './rnnoise.ts';

// O que só existe no fio de áudio.
declare const sampleRate: number;
declare const rnnoiseEmBase64: string | undefined;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(
  nome: string,
  processador: new (opcoes: { processorOptions: ParaOProcessador }) => AudioWorkletProcessor,
): void;

/** Um para todos os microfones deste fio. */
let modulo: WebAssembly.Module | null = null;

function abrirFiltro(): Rnnoise {
  if (sampleRate !== 48_000) throw new Error(`a placa de som está em ${sampleRate} Hz (a IA precisa de 48 kHz)`);
  if (typeof rnnoiseEmBase64 !== 'string') throw new Error('rnnoise.js não foi carregado');
  modulo ??= new WebAssembly.Module(lerBase64(rnnoiseEmBase64));
  return abrirRnnoise(modulo);
}

/**
 * O microfone a caminho dos outros: tira o ruído, põe o volume e fecha no silêncio. Corre no fio de áudio porque numa
 * aba ao fundo os relógios da página andam de segundo em segundo.
 */
class ProcessadorDoMicrofone extends AudioWorkletProcessor {
  private ajustes = { ganho: 1, auto: true, limiarDb: -60, ruido: false, relatar: false };
  private filtro: Rnnoise | null = null;
  private fala = 0;
  private vivo = true;
  private bloco = new Float32Array(128);
  private readonly passarPeloFiltro = criarFila((entrando, limpo) => {
    if (this.filtro) this.fala = this.filtro.limpar(entrando, limpo);
  });
  private readonly passarPeloPortao = criarPortao(sampleRate, (nivel) => {
    if (this.ajustes.relatar) this.dizer({ tipo: 'nivel', ...nivel });
  });

  constructor({ processorOptions }: { processorOptions: ParaOProcessador }) {
    super();
    let erro: string | null = null;
    try {
      this.filtro = abrirFiltro();
    } catch (falha) {
      erro = falha instanceof Error ? falha.message : String(falha);
    }
    this.port.onmessage = ({ data }: MessageEvent<ParaOProcessador>) => this.ouvir(data);
    this.ouvir(processorOptions);
    this.dizer({ tipo: 'pronto', erro });
  }

  private dizer(mensagem: DoProcessador): void {
    this.port.postMessage(mensagem);
  }

  private ouvir(mensagem: ParaOProcessador): void {
    if (mensagem.tipo === 'ajustes') {
      this.ajustes = mensagem;
      return;
    }
    this.vivo = false;
    this.filtro?.fechar();
    this.filtro = null;
  }

  /** Chamado pelo navegador a cada bloco; falso termina o processador. */
  process([entrada]: Float32Array[][], [saida]: Float32Array[][]): boolean {
    const [microfone] = entrada ?? [];
    if (!this.vivo || !microfone || !saida) return this.vivo;
    if (this.bloco.length !== microfone.length) this.bloco = new Float32Array(microfone.length);
    this.bloco.set(microfone);
    const filtrando = this.ajustes.ruido && this.filtro !== null;
    if (filtrando) this.passarPeloFiltro(this.bloco);
    this.passarPeloPortao(this.bloco, this.ajustes, filtrando ? this.fala : null);
    for (const canal of saida) canal.set(this.bloco);
    return true;
  }
}

registerProcessor(PROCESSADOR, ProcessadorDoMicrofone);
