import { el } from '../dom.ts';
import { icone } from '../icones.ts';

const RECUO = 8;
const FOLGA = 4;
const LARGURA_MINIMA = 220;

export interface ItemDoMenuDaSala {
  texto: string;
  icone: string;
  classe?: 'destaque' | 'perigo';
  aoClicar: () => void;
}

/** O menu que desce do nome da sala. Cada lista é um bloco, separado do seguinte por uma linha. */
export function criarMenuDaSala() {
  let fecharAberto: (() => void) | null = null;

  function abrir(ancora: HTMLElement, blocos: readonly (readonly ItemDoMenuDaSala[])[]): void {
    const desenharItem = ({ texto, icone: desenho, classe, aoClicar }: ItemDoMenuDaSala) => {
      const escolher = () => {
        fechar();
        aoClicar();
      };
      return el(
        'button',
        { type: 'button', class: classe, role: 'menuitem', onclick: escolher },
        texto,
        icone(desenho),
      );
    };
    const partes = blocos.flatMap((bloco, posicao) => [...(posicao > 0 ? [el('hr')] : []), ...bloco.map(desenharItem)]);
    const menu = el('div', { class: 'aj-menu', role: 'menu' }, ...partes);
    const { left, bottom, width } = ancora.getBoundingClientRect();
    menu.style.left = `${left + RECUO}px`;
    menu.style.top = `${bottom + FOLGA}px`;
    menu.style.width = `${Math.max(width - 2 * RECUO, LARGURA_MINIMA)}px`;

    const quemTinhaOFoco = document.activeElement;
    const vigia = new AbortController();
    const ouvir = { capture: true, signal: vigia.signal };

    function fechar(): void {
      const devolverFoco = menu.contains(document.activeElement);
      vigia.abort();
      menu.remove();
      ancora.classList.remove('menu-aberto');
      fecharAberto = null;
      if (devolverFoco && quemTinhaOFoco instanceof HTMLElement) quemTinhaOFoco.focus({ preventScroll: true });
    }

    function aoTeclar(evento: KeyboardEvent): void {
      const itens = [...menu.querySelectorAll('button')];
      const atual = itens.findIndex((item) => item.matches(':focus'));
      const destinos: Record<string, number> = {
        ArrowDown: (atual + 1) % itens.length,
        ArrowUp: Math.max(atual, 0) - 1,
        Home: 0,
        End: -1,
      };
      const destino = destinos[evento.key];
      if (destino !== undefined) itens.at(destino)?.focus();
      else if (evento.key === 'Escape' || evento.key === 'Tab') fechar();
      else return;
      evento.preventDefault();
      evento.stopImmediatePropagation();
    }

    // O clique na âncora fecha por ela mesma, ao pedir o menu outra vez.
    const aoApertar = ({ target }: PointerEvent) => {
      if (!menu.contains(target as Node) && !ancora.contains(target as Node)) fechar();
    };
    document.addEventListener('pointerdown', aoApertar, ouvir);
    document.addEventListener('keydown', aoTeclar, ouvir);
    document.body.append(menu);
    ancora.classList.add('menu-aberto');
    menu.querySelector('button')?.focus();
    fecharAberto = fechar;
  }

  return {
    abrir,
    fechar: () => fecharAberto?.(),
    aberto: () => fecharAberto !== null,
  };
}
