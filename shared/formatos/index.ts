import { stat } from 'node:fs/promises';
import { GIF, JPEG, MENOR_ARQUIVO, PNG, temAssinatura, WEBP } from '../arquivos.ts';
import { limparFilme } from './filme.ts';
import { limparGif } from './gif.ts';
import { limparHeic } from './heic.ts';
import { limparJpeg } from './jpeg.ts';
import { type Medidas, SEM_FIM, SEM_MEDIDAS } from './medidas.ts';
import { naMemoria, noDisco, type Percurso } from './percurso.ts';
import { limparPng } from './png.ts';
import { limparWebp } from './webp.ts';

const IMAGENS = [
  [JPEG, limparJpeg],
  [PNG, limparPng],
  [WEBP, limparWebp],
  [GIF, limparGif],
] as const;
/** As formas de foto entre os arquivos que começam como um filme, que são fotos HEIC e AVIF. */
const HEIC = /^(he[iv]|mif1|msf1|avi)/;
/** Uma música tem anotações que se querem, como o nome e a capa, e uma foto crua só tem sentido com elas. */
const INTEIROS = /^(M4[ABP]|crx)/;

/** Nem o maior dos arquivos de verdade precisa de tantos. Um feito para isso ocuparia o servidor por um minuto. */
const PEDIDOS_MAX = 100_000;

function* limpar(tamanho: number): Percurso<Medidas> {
  const cabeca = Buffer.from((yield { de: 0, minimo: MENOR_ARQUIVO }).subarray(0, MENOR_ARQUIVO));
  const [, limparImagem] = IMAGENS.find(([tipo]) => temAssinatura(tipo, cabeca)) ?? [];
  if (limparImagem) return yield* limparImagem();
  const [tipo, forma] = [cabeca.toString('latin1', 4, 8), cabeca.toString('latin1', 8)];
  if (tipo === 'ftyp' && !INTEIROS.test(forma)) yield* HEIC.test(forma) ? limparHeic(tamanho) : limparFilme(tamanho);
  return SEM_MEDIDAS;
}

function* semDemora(percurso: Percurso<Medidas>): Percurso<Medidas> {
  let passo = percurso.next();
  for (let pedidos = 0; !passo.done; pedidos++) {
    if (pedidos === PEDIDOS_MAX) return SEM_FIM;
    passo = percurso.next(yield passo.value);
  }
  return passo.value;
}

/**
 * Apaga de uma foto o lugar onde ela foi tirada e o mais que a câmera anotou, sem tocar na imagem, e responde o que
 * ela pesa.
 */
export const limparConteudo = (conteudo: Buffer): Medidas => naMemoria(semDemora(limpar(conteudo.length)), conteudo);

export type { Medidas } from './medidas.ts';

/** Um arquivo que chegou inteiro e já não tem anotações. */
export interface ArquivoLimpo extends Medidas {
  temporario: string;
  bytes: number;
}

/** O mesmo num arquivo de qualquer tipo e tamanho. De um vídeo também saem as anotações. */
export async function limparArquivo(temporario: string): Promise<ArquivoLimpo> {
  const { size } = await stat(temporario);
  return { temporario, bytes: size, ...((await noDisco(semDemora(limpar(size)), temporario)) ?? SEM_FIM) };
}
