import { texto } from '../protocolo/campos.ts';

const ESPACO = /\s/;
const DIGITO = /[0-9]/;

export interface Alvo {
  nome: string;
  codigo: string;
}

/**
 * Separa "maria#12345" em nome e código, com os espaços e o "#" que vierem. Lê do fim para o começo, à mão: uma
 * expressão regular levaria minutos num texto de espaços do tamanho máximo.
 */
export function interpretarAlvo(alvo: unknown): Alvo | undefined {
  const escrito = (texto(alvo) ?? '').trim();
  let comeco = escrito.length;
  while (comeco > 0 && escrito.length - comeco < 8 && DIGITO.test(escrito.charAt(comeco - 1))) comeco--;
  const codigo = escrito.slice(comeco);
  if (codigo.length < 4) return undefined;
  let fim = comeco;
  const pularEspacos = () => {
    while (fim > 0 && ESPACO.test(escrito.charAt(fim - 1))) fim--;
  };
  pularEspacos();
  if (escrito.charAt(fim - 1) === '#') fim--;
  pularEspacos();
  return { nome: escrito.slice(0, fim), codigo };
}
