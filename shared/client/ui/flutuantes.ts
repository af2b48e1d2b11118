import { el } from '../dom.ts';

const MARGEM = 10;
const AFASTAMENTO = 8;

/** Põe um elemento fixo ao lado da âncora, do lado em que couber, sem sair da janela. */
export function posicionarAncorado(elemento: HTMLElement, ancora: Element): void {
  const { offsetWidth: largura, offsetHeight: altura } = elemento;
  const { left, right, top } = ancora.getBoundingClientRect();
  const aoLado = right + AFASTAMENTO;
  const esquerda = aoLado + largura > innerWidth - MARGEM ? left - largura - AFASTAMENTO : aoLado;
  const maisADireita = innerWidth - largura - MARGEM;
  elemento.style.top = `${Math.max(Math.min(top, innerHeight - altura - MARGEM), AFASTAMENTO)}px`;
  elemento.style.left = `${Math.max(Math.min(esquerda, maisADireita), MARGEM)}px`;
}

/** Chama `aoClicar` no próximo clique da página, menos no que está acontecendo agora. Devolve como desistir. */
function vigiarCliques(aoClicar: (evento: MouseEvent) => void): () => void {
  const armar = setTimeout(() => document.addEventListener('click', aoClicar, true));
  return () => {
    clearTimeout(armar);
    document.removeEventListener('click', aoClicar, true);
  };
}

export interface Popover {
  abrir<Elemento extends HTMLElement>(elemento: Elemento, ancora: Element): Elemento;
  fechar(): void;
  reposicionar(): void;
  aberto(): HTMLElement | null;
}

/** Uma caixa aberta por vez, ao lado do que a abriu. A página tem uma só, que todos dividem. */
export function criarPopover(): Popover {
  let atual: { elemento: HTMLElement; ancora: Element; largar: () => void } | null = null;

  function fechar(): void {
    atual?.largar();
    atual?.elemento.remove();
    atual = null;
  }

  return {
    abrir(elemento, ancora) {
      fechar();
      elemento.dataset.popover = '1';
      document.body.append(elemento);
      posicionarAncorado(elemento, ancora);
      const largar = vigiarCliques(({ target }) => {
        // O clique de fora fecha e segue para onde ia.
        if (!elemento.contains(target as Node)) fechar();
      });
      atual = { elemento, ancora, largar };
      return elemento;
    },
    fechar,
    reposicionar() {
      if (atual?.ancora.isConnected) posicionarAncorado(atual.elemento, atual.ancora);
    },
    aberto: () => atual?.elemento ?? null,
  };
}

export interface ItemDeMenu {
  texto: string;
  classe?: string;
  aoClicar: () => void;
}

export interface MenuDeContexto {
  abrir(itens: readonly ItemDeMenu[], x: number, y: number): HTMLElement;
  fechar(): void;
}

export function criarMenuContexto(): MenuDeContexto {
  let atual: { menu: HTMLElement; largar: () => void } | null = null;

  function fechar(): void {
    atual?.largar();
    atual?.menu.remove();
    atual = null;
  }

  return {
    abrir(itens, x, y) {
      fechar();
      const botoes = itens.map(({ texto, classe, aoClicar }) => {
        const escolher = () => {
          // Um clique no mesmo instante da abertura chega antes da vigia.
          fechar();
          aoClicar();
        };
        return el('button', { type: 'button', class: classe, role: 'menuitem', onclick: escolher }, texto);
      });
      const menu = el('div', { class: 'menu-contexto', role: 'menu' }, ...botoes);
      document.body.append(menu);
      menu.style.left = `${Math.min(x, innerWidth - menu.offsetWidth - AFASTAMENTO)}px`;
      menu.style.top = `${Math.min(y, innerHeight - menu.offsetHeight - AFASTAMENTO)}px`;
      // Qualquer clique fecha, e o que caiu num item ainda chega a ele.
      atual = { menu, largar: vigiarCliques(fechar) };
      return menu;
    },
    fechar,
  };
}
