const LETRAS = new Intl.Segmenter('pt-BR');

/** Um corte no limite pode partir um emoji ao meio; a metade que sobra não é nada. */
export function cortar(texto: string, limite: number): string {
  return texto.length > limite ? texto.slice(0, limite).replace(/[\ud800-\udbff]$/, '') : texto;
}

/** A primeira letra das duas primeiras palavras. Um emoji conta como uma letra inteira. */
export function iniciaisDe(nome: string | null | undefined): string {
  const palavras = (nome || '?').split(/\s+/).slice(0, 2);
  return palavras
    .map((palavra) => [...LETRAS.segment(palavra)][0]?.segment ?? '')
    .join('')
    .toUpperCase();
}

/** Dois nomes que só diferem em maiúsculas são o mesmo. */
export const minusculo = (nome: string): string => nome.toLocaleLowerCase('pt-BR');

const LINHA = /\r\n?|[\n\u0085\u2028\u2029]/;
/** Também a que só tem o que não se vê. */
const VAZIA = /^[\s\p{Default_Ignorable_Code_Point}\u2800]*$/u;

/**
 * Uma linha vazia separa; mil delas tirariam da tela a conversa dos outros. Linha a linha, um texto feito para isso não
 * demora.
 */
export function juntarVazias(texto: string): string {
  const linhas = texto.split(LINHA);
  return linhas.filter((linha, n) => !VAZIA.test(linha) || !VAZIA.test(linhas[n - 1] ?? '.')).join('\n');
}

/** Para procurar sem ligar para maiúsculas nem acentos. */
export const dobrar = (texto: string): string =>
  texto
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '');
