import { cortar, juntarVazias } from '../regras/texto.ts';

// biome-ignore lint/suspicious/noControlCharactersInRegex: são justamente eles que saem
const SUJEIRA = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f\p{Surrogate}]/gu;

/**
 * A limpeza de todo texto que as pessoas escrevem: sem caracteres de controle, sem espaços nas pontas e até o
 * limite. Quebras de linha e tabulações de dentro ficam, e de linhas vazias seguidas, uma. Meio emoji sai: o banco
 * guardaria outro caractere no lugar, e o texto nunca mais seria igual ao que a pessoa mandou.
 */
export function limpar(texto: unknown, limite: number): string {
  const bruto = ['string', 'number', 'boolean'].includes(typeof texto) ? String(texto) : '';
  return cortar(juntarVazias(bruto.replace(SUJEIRA, '').trim()), limite);
}

/** Um nome ou uma frase, numa linha só e sem limite: quem chama diz quanto cabe. */
export const umaLinha = (texto: unknown): string => limpar(texto, Number.POSITIVE_INFINITY).replace(/\s+/g, ' ');

const EMOJI_MAX = 32;
const SO_EMOJI = /^[\p{Extended_Pictographic}\p{Emoji_Component}]+$/u;
/** Dígitos e "#" também são peças de emoji; sozinhos, não são nenhum. */
const TEM_DESENHO = /[\p{Extended_Pictographic}\u{1F1E6}-\u{1F1FF}\u{20E3}]/u;

/** Se o texto serve como uma reação. */
export const emojiValido = (emoji: unknown): emoji is string =>
  typeof emoji === 'string' && emoji.length <= EMOJI_MAX && SO_EMOJI.test(emoji) && TEM_DESENHO.test(emoji);
