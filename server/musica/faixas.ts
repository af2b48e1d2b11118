import type { Registro } from '../../shared/protocolo/campos.ts';
import { cortar } from '../../shared/regras/texto.ts';
import { umaLinha } from '../../shared/salas/texto.ts';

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

/** O que diz o download que alguém largou de propósito. */
export const CANCELADO = 'cancelado';

/** A faixa fica sem som, e nada dela no disco. Quem a quiser tocar depois baixa de novo. */
export function descartar(faixa: Faixa | null | undefined): void {
  if (!faixa?.download) return;
  const { download } = faixa;
  faixa.download = null;
  download.cancelar();
}

/** A faixa de um vídeo, com o que o yt-dlp disse dele. O texto vem de quem publicou, e vai para o chat. */
export function faixaDe({ title, uploader, channel, duration }: Registro, url: string): Faixa {
  const duracao = Number(duration);
  return {
    titulo: cortar(umaLinha(title), 150) || 'Sem título',
    autor: cortar(umaLinha(uploader) || umaLinha(channel), 80),
    url,
    duracao: Number.isFinite(duracao) ? duracao : 0,
    download: null,
  };
}

/** Uma promessa que outro cumpre, e que não reclama quando falha sem ninguém à espera. */
export function prometer<T>() {
  let cumprir: (valor: T) => void = () => {};
  let falhar: (texto: string) => void = () => {};
  const promessa = new Promise<T>((pronto, erro) => {
    cumprir = pronto;
    falhar = (texto) => erro(new Error(texto));
  });
  promessa.catch(() => {});
  return { promessa, cumprir, falhar };
}
