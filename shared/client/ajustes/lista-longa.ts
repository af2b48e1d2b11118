import { el, refazer } from '../dom.ts';

/** Quantas linhas se desenham de cada vez. */
const LOTE = 40;

/**
 * Uma lista de centenas de linhas, desenhada só até onde a pessoa rolou e um pouco além. Devolve como pô-la na tela, com
 * o que fica no alto dela; `deNovo` a recomeça, para outra procura.
 */
export function criarListaLonga<T>(lista: HTMLElement, desenhar: (item: T) => HTMLElement) {
  let itens: readonly T[] = [];
  let ate = LOTE;
  // Ocupa o fim do que está desenhado, sem tomar lugar: aparece antes de a lista acabar.
  const fim = el('div', { class: 'lista-longa-fim', 'aria-hidden': 'true' });
  const vigia = new IntersectionObserver((entradas) => {
    if (!entradas.at(-1)?.isIntersecting || ate >= itens.length) return;
    fim.before(...itens.slice(ate, ate + LOTE).map(desenhar));
    ate += LOTE;
    olhar();
  });
  /** Quem continua à vista só avisa de novo quando se volta a olhar. */
  function olhar(): void {
    vigia.disconnect();
    vigia.observe(fim);
  }
  return (
    novos: readonly T[],
    { noAlto = [], deNovo = false }: { noAlto?: readonly Node[]; deNovo?: boolean } = {},
  ) => {
    itens = novos;
    if (deNovo) ate = LOTE;
    refazer(lista, [...noAlto, ...itens.slice(0, ate).map(desenhar), fim]);
    if (deNovo) lista.scrollTop = 0;
    olhar();
  };
}
