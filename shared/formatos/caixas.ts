import type { Percurso } from './percurso.ts';

/** Um pedaço de um filme ou de uma foto HEIC. Começa em `em`, e o que ela traz, em `de`. */
export interface Caixa {
  nome: string;
  em: number;
  de: number;
  ate: number;
}

/** A caixa que começa aqui; nada quando não há uma inteira. */
export function* caixaEm(em: number, limite: number): Percurso<Caixa | null> {
  const bytes = yield { de: em, minimo: 16 };
  if (em + 8 > limite || bytes.length < 8) return null;
  const curto = bytes.readUInt32BE(0);
  const comprida = curto === 1;
  if (comprida && bytes.length < 16) return null;
  const de = em + (comprida ? 16 : 8);
  // Sem tamanho, ela vai até o fim.
  const ate = comprida ? em + Number(bytes.readBigUInt64BE(8)) : curto === 0 ? limite : em + curto;
  return ate < de || ate > limite ? null : { em, nome: bytes.toString('latin1', 4, 8), de, ate };
}
