import { type ChildProcess, spawn } from 'node:child_process';
import { createSocket, type Socket } from 'node:dgram';
import { EventEmitter } from 'node:events';
import { porLinha } from '../../shared/linhas.ts';
import { type Log, mensagemDe } from '../../shared/log.ts';
import { FluxoRtp, type OpcoesDoFluxo } from './fluxo.ts';

/** Só som e imagem: um arquivo que fosse uma lista faria o ffmpeg abrir o que ela manda. */
const FORMATOS = 'matroska,mov,mpegts,ogg,mp3,aac,wav';
/** O índice de três horas de música ocupa metade disto. O de uma falsa pediria memória sem fim. */
const BLOCO_MAX = String(32 * 1024 ** 2);
/** A música, a capa, e mais alguma coisa. */
const TRILHAS_MAX = '4';
/** O compasso é o das amostras: os tempos escritos no arquivo podem mandar tocar uma hora num segundo. */
const NO_COMPASSO = 'asetpts=N/SR/TB,arealtime';
const NAO_TOCA = 'Não consegui tocar essa música.';

interface Opcoes extends OpcoesDoFluxo {
  binario?: string;
  log: Log;
  lancar?: typeof spawn;
}

interface OQueTocar {
  arquivo: string;
  /** Em segundos. */
  inicio?: number;
  /** 1 deixa o som como está. */
  volume?: number;
}

interface Eventos {
  /** Um pacote para quem ouve. */
  rtp: [pacote: Buffer];
  /** A música acabou. */
  fim: [];
  /** Não deu para tocar; o texto é para a sala. */
  erro: [texto: string];
}

/**
 * Toca um arquivo de cada vez. Quem lê e codifica é um ffmpeg, no compasso da música; pausar, mudar o volume e pular
 * são matá-lo e começar outro no mesmo ponto.
 */
export class Tocador extends EventEmitter<Eventos> {
  private readonly binario: string;
  private readonly log: Log;
  private readonly lancar: typeof spawn;
  private readonly fluxo: FluxoRtp;
  private udp: Socket | null = null;
  private porta: Promise<number> | null = null;
  private proc: ChildProcess | null = null;
  /** Muda a cada começo e a cada fim: o que acontece a uma rodada anterior já não importa. */
  private rodada = 0;
  private inicio = 0;
  private segundos = 0;
  private fechado = false;
  /** O que toca, ou está pausado. Um volume escrito aqui vale quando o som recomeçar. */
  atual: { arquivo: string; volume: number } | null = null;

  constructor({ binario = 'ffmpeg', log, lancar = spawn, agora, sortear }: Opcoes) {
    super();
    this.binario = binario;
    this.log = log;
    this.lancar = lancar;
    this.fluxo = new FluxoRtp({ agora, sortear });
  }

  get tocando(): boolean {
    return this.proc !== null;
  }

  /** Em segundos, a do último pacote que saiu. */
  posicao(): number {
    return this.segundos;
  }

  /** Começa, ou recomeça. Volta com o ffmpeg lançado; o que lhe acontecer vem depois, pelos eventos. */
  async tocar(oQue: OQueTocar): Promise<void> {
    this.segurar(oQue);
    await this.comecar();
  }

  /** Uma música que começa pausada: `retomar` toca dali. */
  segurar({ arquivo, inicio = 0, volume = 1 }: OQueTocar): void {
    this.matar();
    this.atual = { arquivo, volume };
    this.segundos = Math.max(0, inicio);
  }

  pausar(): void {
    this.matar();
  }

  async retomar(): Promise<void> {
    if (this.atual && !this.tocando) await this.comecar();
  }

  async definirVolume(volume: number): Promise<void> {
    if (this.atual) this.atual.volume = volume;
    if (this.tocando) await this.comecar();
  }

  async irPara(segundos: number): Promise<void> {
    if (this.atual) this.segundos = Math.max(0, segundos);
    if (this.tocando) await this.comecar();
  }

  parar(): void {
    this.matar();
    this.atual = null;
    this.segundos = 0;
  }

  fechar(): void {
    this.parar();
    this.fechado = true;
    this.removeAllListeners();
    this.udp?.close();
    this.udp = null;
  }

  private matar(): void {
    this.rodada++;
    this.proc?.kill('SIGKILL');
    this.proc = null;
  }

  private async comecar(): Promise<void> {
    this.matar();
    if (this.fechado) return;
    const { rodada } = this;
    try {
      const porta = await this.abrirPorta();
      // Enquanto a porta se abria, alguém parou ou pediu outra coisa.
      if (rodada === this.rodada && this.atual) this.codificar(porta, this.atual);
    } catch {
      this.acabar(rodada, () => this.emit('erro', NAO_TOCA));
    }
  }

  private codificar(porta: number, { arquivo, volume }: { arquivo: string; volume: number }): void {
    const { rodada, segundos: inicio } = this;
    this.inicio = inicio;
    const emissor = String(this.fluxo.novoEmissor());
    const argumentos = [
      ...['-hide_banner', '-loglevel', 'error', '-nostdin', '-max_alloc', BLOCO_MAX],
      ...(inicio > 0 ? ['-ss', inicio.toFixed(2)] : []),
      // Um som que mudasse de forma a cada instante recomeçaria o compasso de cada vez.
      ...['-re', '-reinit_filter', '0', '-max_streams', TRILHAS_MAX, '-format_whitelist', FORMATOS, '-i', arquivo],
      ...['-vn', '-af', `${NO_COMPASSO},volume=${Math.min(2, Math.max(0, volume)).toFixed(2)}`],
      ...['-c:a', 'libopus', '-b:a', '96k', '-ar', '48000', '-ac', '2'],
      ...['-application', 'audio', '-frame_duration', '20', '-payload_type', '111', '-ssrc', emissor],
      // Ligado à porta, ele acaba sozinho quando ninguém mais a ouve: também depois de o servidor cair de repente.
      ...['-f', 'rtp', `rtp://127.0.0.1:${porta}?rtcpport=${porta}&pkt_size=1200&connect=1`],
    ];
    const naoAbriu = (erro: unknown) =>
      this.acabar(rodada, () => {
        this.log('error', 'ffmpeg não abriu', { err: mensagemDe(erro) });
        this.emit('erro', 'O tocador não está instalado no servidor.');
      });
    try {
      const proc = this.lancar(this.binario, argumentos, { stdio: ['ignore', 'ignore', 'pipe'], windowsHide: true });
      proc.unref();
      this.proc = proc;
      let ultima = '';
      porLinha(proc.stderr, (linha) => {
        ultima = linha;
      });
      proc.on('error', naoAbriu);
      proc.on('close', (status) =>
        this.acabar(rodada, () => {
          if (status === 0) {
            this.emit('fim');
            return;
          }
          this.log('warn', 'ffmpeg terminou com erro', { status, erro: ultima });
          this.emit('erro', NAO_TOCA);
        }),
      );
    } catch (erro) {
      naoAbriu(erro);
    }
  }

  /** Uma rodada que terminou sozinha. Quem pediu para tocar só fica sabendo depois de ter a resposta ao pedido. */
  private acabar(rodada: number, contar: () => void): void {
    if (rodada !== this.rodada) return;
    this.proc = null;
    const parado = ++this.rodada;
    setImmediate(() => {
      if (parado === this.rodada) contar();
    });
  }

  private abrirPorta(): Promise<number> {
    if (this.porta) return this.porta;
    const udp = createSocket('udp4').unref();
    this.udp = udp;
    const porta = new Promise<number>((pronto, falhar) => {
      udp.on('error', (erro) => {
        this.log('warn', 'udp do tocador', { err: mensagemDe(erro) });
        falhar(erro);
      });
      udp.on('close', () => falhar(new Error('o tocador fechou')));
      udp.on('message', (pacote) => this.receber(pacote));
      udp.bind(0, '127.0.0.1', () => pronto(udp.address().port));
    });
    // Da próxima vez se tenta outra.
    porta.catch(() => {
      this.porta = null;
    });
    this.porta = porta;
    return porta;
  }

  private receber(pacote: Buffer): void {
    const passou = this.proc && this.fluxo.acertar(pacote);
    if (passou === null) return;
    this.segundos = this.inicio + passou;
    this.emit('rtp', pacote);
  }
}
