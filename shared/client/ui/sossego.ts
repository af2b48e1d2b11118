import { textoEmFoco } from './escape.ts';

const ENTRE_OLHADAS_MS = 500;
/** Quem acaba de mandar uma mensagem costuma já começar a outra. */
const OLHADAS_CALMAS = 4;

const ocupada = () => document.fullscreenElement !== null || textoEmFoco().trim() !== '';

/**
 * O que se abre sem ninguém ter pedido espera aqui: por baixo de uma tela inteira ninguém o veria, e nada mais nela
 * obedeceria; no meio de uma frase, ele levaria o teclado de quem escreve.
 */
export async function esperarSossego(): Promise<void> {
  if (!ocupada()) return;
  for (let calmas = 0; calmas < OLHADAS_CALMAS; calmas = ocupada() ? 0 : calmas + 1) {
    await new Promise((olhar) => setTimeout(olhar, ENTRE_OLHADAS_MS));
  }
}
