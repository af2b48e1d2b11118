import type { Faixa } from './faixas.ts';

export interface Achado {
  faixas: Faixa[];
  /** O título, quando o que se pediu foi uma playlist. */
  playlist?: string;
}

/** O YouTube, pelo yt-dlp do servidor. As falhas têm o texto que se mostra a quem pediu. */
export interface Youtube {
  buscar(texto: string): Promise<Achado>;
  /** O caminho do som da faixa, que começa a ser baixado se ainda não foi. */
  preparar(faixa: Faixa): Promise<string>;
  descartar(faixa: Faixa | null | undefined): void;
  /** Nenhum yt-dlp continua, nenhum começa mais, e os arquivos deste processo somem. */
  encerrar(): void;
}
