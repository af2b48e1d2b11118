import { camadaAberta } from './camadas.ts';

const ENTRE_OLHADAS_MS = 500;
/** Quem escreve para um pouco no meio da frase, e quem manda uma mensagem já começa a outra. */
const PAUSA_MS = 3000;

let escreveuEm = Number.NEGATIVE_INFINITY;
/** A página chama uma vez, para se saber quando alguém escreve. */
export function vigiarEscrita(): void {
  const anotar = () => {
    escreveuEm = performance.now();
  };
  document.addEventListener('input', anotar, { capture: true });
}

/** Há quanto tempo ninguém escreve nada. */
export const escreveuHaMs = (): number => performance.now() - escreveuEm;

/** Se a pessoa vê algo na janela inteira, ou alguém liga: um diálogo tomaria o lugar disso. */
export const coberta = (): boolean => document.fullscreenElement !== null || camadaAberta('imagem', 'chamada');

/**
 * Se o que se abre sem ninguém ter pedido espera: numa aba escondida, ou atrás de uma imagem, de um menu ou de uma tela
 * inteira, contaria como visto sem que ninguém olhasse, e o clique seguinte o fecharia; no meio de uma frase, levaria o
 * teclado de quem escreve.
 */
export const ocupada = (): boolean =>
  document.hidden || coberta() || camadaAberta('solta') || escreveuHaMs() < PAUSA_MS;

export async function esperarSossego(): Promise<void> {
  while (ocupada()) await new Promise((olhar) => setTimeout(olhar, ENTRE_OLHADAS_MS));
}
