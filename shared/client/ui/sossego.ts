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

const ocupada = () =>
  document.hidden || document.fullscreenElement !== null || performance.now() - escreveuEm < PAUSA_MS;

/**
 * O que se abre sem ninguém ter pedido espera aqui: numa aba escondida contaria como visto sem que ninguém olhasse; por
 * baixo de uma tela inteira também, e nada mais nela obedeceria; no meio de uma frase, levaria o teclado de quem escreve.
 */
export async function esperarSossego(): Promise<void> {
  while (ocupada()) await new Promise((olhar) => setTimeout(olhar, ENTRE_OLHADAS_MS));
}
