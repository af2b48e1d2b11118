import { stat } from 'node:fs/promises';
import { GIF, JPEG, MENOR_ARQUIVO, PNG, temAssinatura, WEBP } from '../arquivos.ts';
import { limparFilme } from './filme.ts';
import { limparGif } from './gif.ts';
import { limparHeic } from './heic.ts';
import { limparJpeg } from './jpeg.ts';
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

function* limpar(tamanho: number): Percurso<number> {
  const cabeca = Buffer.from((yield { de: 0, minimo: MENOR_ARQUIVO }).subarray(0, MENOR_ARQUIVO));
  const [, limparImagem] = IMAGENS.find(([tipo]) => temAssinatura(tipo, cabeca)) ?? [];
  if (limparImagem) return yield* limparImagem();
  const [tipo, forma] = [cabeca.toString('latin1', 4, 8), cabeca.toString('latin1', 8)];
  if (tipo === 'ftyp' && !INTEIROS.test(forma)) yield* HEIC.test(forma) ? limparHeic(tamanho) : limparFilme(tamanho);
  return 0;
}

/** Um arquivo que não acaba de se ler tem pixels demais. */
function* semDemora(percurso: Percurso<number>): Percurso<number> {
  let passo = percurso.next();
  for (let pedidos = 0; !passo.done; pedidos++) {
    if (pedidos === PEDIDOS_MAX) return Number.POSITIVE_INFINITY;
    passo = percurso.next(yield passo.value);
  }
  return passo.value;
}

/**
 * Apaga de uma foto o lugar onde ela foi tirada e o mais que a câmera anotou, sem tocar na imagem. Responde quantos
 * pixels ela tem, ou zero: o que não diz o tamanho, nenhum navegador mostra.
 */
export const limparConteudo = (conteudo: Buffer): number => naMemoria(semDemora(limpar(conteudo.length)), conteudo);

/** Um arquivo que chegou inteiro e já não tem anotações. */
export interface ArquivoLimpo {
  temporario: string;
  bytes: number;
  pixels: number;
}

/** O mesmo num arquivo de qualquer tipo e tamanho. De um vídeo também saem as anotações. */
export async function limparArquivo(temporario: string): Promise<ArquivoLimpo> {
  const { size } = await stat(temporario);
  return { temporario, bytes: size, pixels: await noDisco(semDemora(limpar(size)), temporario) };
}
