/** O que uma imagem pesa em quem a vê. */
export interface Medidas {
  /** Zero quando o arquivo não diz: nenhum navegador o mostra. */
  pixels: number;
  /** Tem mais de um quadro, e cada um se desenha inteiro de novo. */
  mexe: boolean;
}

/** O que não é uma imagem, ou é uma que os navegadores não mostram. */
export const SEM_MEDIDAS: Medidas = { pixels: 0, mexe: false };

/** Um arquivo que não acaba de se ler é grande demais para todos. */
export const SEM_FIM: Medidas = { pixels: Number.POSITIVE_INFINITY, mexe: false };
