const ENTRE_OLHADAS_MS = 500;
/** Quem escreve para um pouco no meio da frase, e quem manda uma mensagem já começa a outra. */
const PAUSA_MS = 8000;

let escreveuEm = Number.NEGATIVE_INFINITY;
/** A página chama uma vez, para se saber quando alguém escreve. */
export function vigiarEscrita(): void {
  const anotar = () => {
    escreveuEm = performance.now();
  };
  document.addEventListener('input', anotar, { capture: true });
}

const ocupada = () => document.fullscreenElement !== null || performance.now() - escreveuEm < PAUSA_MS;

/**
 * O que se abre sem ninguém ter pedido espera aqui: por baixo de uma tela inteira ninguém o veria, e nada mais nela
 * obedeceria; no meio de uma frase, ele levaria o teclado de quem escreve.
 */
export async function esperarSossego(): Promise<void> {
  while (ocupada()) await new Promise((olhar) => setTimeout(olhar, ENTRE_OLHADAS_MS));
}
