import { el } from '../dom.ts';
import { icone } from '../icones.ts';
import { darTecladoAoMenu } from '../ui/index.ts';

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

    const vigia = new AbortController();
    const tirar = darTecladoAoMenu(menu, fechar);
    function fechar(): void {
      vigia.abort();
      tirar();
      ancora.classList.remove('menu-aberto');
      fecharAberto = null;
    }

    // O clique na âncora fecha por ela mesma, ao pedir o menu outra vez.
    const aoApertar = ({ target }: PointerEvent) => {
      if (!menu.contains(target as Node) && !ancora.contains(target as Node)) fechar();
    };
    document.addEventListener('pointerdown', aoApertar, { capture: true, signal: vigia.signal });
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
