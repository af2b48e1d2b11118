import { colocar, type OndeFica } from './lugar.ts';

/** Chama `aoClicar` em cada clique da página, menos no que está acontecendo agora. Devolve como desistir. */
export function vigiarCliques(aoClicar: (evento: MouseEvent) => void): () => void {
  const armar = setTimeout(() => document.addEventListener('click', aoClicar, true));
  return () => {
    clearTimeout(armar);
    document.removeEventListener('click', aoClicar, true);
  };
}

export interface Popover {
  abrir<Elemento extends HTMLElement>(elemento: Elemento, ancora: Element, onde?: OndeFica): Elemento;
  fechar(): void;
  reposicionar(): void;
  aberto(): HTMLElement | null;
}

/** Põe um elemento fixo ao lado da âncora, do lado em que couber. */
export const posicionarAncorado = (elemento: HTMLElement, ancora: Element, onde: OndeFica = {}): void =>
  colocar(elemento, ancora, { lado: 'direita', folga: 8, margem: 10, ...onde });

/** Uma caixa aberta por vez, ao lado do que a abriu. A página tem uma só, que todos dividem. */
export function criarPopover(): Popover {
  let atual: { elemento: HTMLElement; ancora: Element; onde?: OndeFica; largar: () => void } | null = null;

  function fechar(): void {
    atual?.largar();
    atual?.elemento.remove();
    atual = null;
  }

  return {
    abrir(elemento, ancora, onde) {
      fechar();
      elemento.dataset.popover = '1';
      document.body.append(elemento);
      posicionarAncorado(elemento, ancora, onde);
      const largar = vigiarCliques(({ target }) => {
        // O clique de fora fecha e segue para onde ia.
        if (!elemento.contains(target as Node)) fechar();
      });
      atual = { elemento, ancora, onde, largar };
      return elemento;
    },
    fechar,
    reposicionar() {
      if (atual?.ancora.isConnected) posicionarAncorado(atual.elemento, atual.ancora, atual.onde);
    },
    aberto: () => atual?.elemento ?? null,
  };
}
