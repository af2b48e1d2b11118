/** Uma música, com o que se diz dela e o som que um dia ela terá. */
export interface Faixa {
  titulo: string;
  autor: string;
  url: string;
  /** Em segundos; 0 quando não se sabe. */
  duracao: number;
  /** O único download dela, depois de começado. */
  download: DownloadDaFaixa | null;
  /** Quem a pediu, desde que entrou numa fila. */
  pedidoPor?: { id: string; usuario: string };
}

/** Um som a caminho. Nenhuma das duas promessas reclama quando falha sem ninguém à espera. */
export interface DownloadDaFaixa {
  dados: Promise<Faixa>;
  /** O caminho do arquivo pronto. */
  arquivo: Promise<string>;
  /** Para tudo e apaga o que já foi escrito; o que ainda se espera falha com "cancelado". */
  cancelar(): void;
  /** É o aplicativo de alguém que baixa. */
  remoto?: boolean;
  /** O começo do nome dos arquivos de um download do próprio servidor. */
  prefixo?: string;
}

/** O que diz quem largou um download de propósito. */
export const CANCELADO = 'cancelado';

/** A faixa fica sem som, e nada dela no disco. Quem a quiser tocar depois baixa de novo. */
export function descartar(faixa: Faixa | null | undefined): void {
  if (!faixa?.download) return;
  const { download } = faixa;
  faixa.download = null;
  download.cancelar();
}
