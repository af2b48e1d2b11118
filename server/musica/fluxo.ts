/** O relógio do RTP para o Opus: 48 kHz. */
const AMOSTRAS_POR_MS = 48;
/** Um quadro de 20 ms, nas mesmas amostras. */
const QUADRO = 960;
const CABECALHO = 12;

const modulo32 = (valor: number): number => valor >>> 0;
const sorteado = (ate: number): number => Math.floor(Math.random() * ate);

export interface OpcoesDoFluxo {
  agora?: () => number;
  /** Um inteiro, de 0 até antes de `ate`. */
  sortear?: (ate: number) => number;
}

/**
 * Cada ffmpeg começa com um relógio e uma contagem dele. Quem ouve recebe um fluxo só: os números continuam de um para
 * o outro, e o relógio anda também enquanto ninguém toca.
 */
export class FluxoRtp {
  private readonly agora: () => number;
  private readonly sortear: (ate: number) => number;
  private seq: number;
  private ts: number;
  private ultimoEnvio: number | null = null;
  private ssrc = 0;
  private baseEntrada: number | null = null;
  private baseSaida = 0;

  constructor({ agora = Date.now, sortear = sorteado }: OpcoesDoFluxo) {
    this.agora = agora;
    this.sortear = sortear;
    this.seq = sortear(65_535);
    this.ts = sortear(4_294_967_295);
  }

  /** O emissor do próximo ffmpeg. O que ainda chegar do anterior se reconhece por ele. */
  novoEmissor(): number {
    this.ssrc = 1 + this.sortear(2_147_483_646);
    this.baseEntrada = null;
    return this.ssrc;
  }

  /** Acerta um pacote do ffmpeg de agora e responde em que segundo da rodada ele está; nada para qualquer outro. */
  acertar(pacote: Buffer): number | null {
    if (pacote.length < CABECALHO || pacote.readUInt8(0) >> 6 !== 2) return null;
    const tipo = pacote.readUInt8(1);
    // Os relatórios do ffmpeg chegam à mesma porta.
    if ((tipo >= 200 && tipo <= 204) || pacote.readUInt32BE(8) !== this.ssrc) return null;

    const entrada = pacote.readUInt32BE(4);
    const agora = this.agora();
    if (this.baseEntrada === null) {
      this.baseEntrada = entrada;
      this.baseSaida = modulo32(this.ts + this.silencio(agora));
    }
    const passou = modulo32(entrada - this.baseEntrada);
    this.ts = modulo32(this.baseSaida + passou);
    this.seq = (this.seq + 1) % 65_536;
    this.ultimoEnvio = agora;
    pacote.writeUInt8(tipo & 0x7f, 1);
    pacote.writeUInt16BE(this.seq, 2);
    pacote.writeUInt32BE(this.ts, 4);
    return passou / (AMOSTRAS_POR_MS * 1000);
  }

  private silencio(agora: number): number {
    if (this.ultimoEnvio === null) return 0;
    return Math.max(QUADRO, Math.round((agora - this.ultimoEnvio) * AMOSTRAS_POR_MS));
  }
}
