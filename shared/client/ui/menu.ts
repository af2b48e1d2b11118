import { el, lembrarFoco } from '../dom.ts';
import { icone } from '../icones.ts';
import { cederTambem, marcarCamada } from './camadas.ts';
import { colocar, type OndeFica } from './lugar.ts';
import { soltarTecla } from './tecla-presa.ts';

export interface ItemDeMenu {
  texto: string;
  /** Um desenho da tabela de ícones. */
  icone?: string;
  /** Um emoji no lugar do desenho. */
  simbolo?: string;
  /** A cor de um cargo, antes do texto; `null` é um cargo sem cor. */
  cor?: string | null;
  /** O que o texto quer dizer, quando ele é só um símbolo. */
  dica?: string;
  classe?: string;
  /** Corre com o menu já fechado. */
  aoClicar: () => unknown;
}

/** Itens que andam juntos, um embaixo do outro ou numa linha só. O que não vale agora fica de fora. */
export type GrupoDeMenu =
  | readonly (ItemDeMenu | { cabecalho: string } | false | null | undefined)[]
  | { emLinha: readonly ItemDeMenu[]; classe?: string };

export interface MenuDeContexto {
  /**
   * Abre os grupos, separados por uma linha, no ponto do clique ou embaixo de uma âncora. Pedido de novo na mesma
   * âncora, fecha.
   */
  abrir(grupos: readonly GrupoDeMenu[], onde: MouseEvent | HTMLElement, classe?: string, lugar?: OndeFica): void;
  fechar(): void;
  aberto(): boolean;
}

/** O menu da página: um só, e enquanto está aberto o teclado é dele. */
export function criarMenuContexto(): MenuDeContexto {
  let atual: { ancora: HTMLElement | null; fechar: () => void } | null = null;

  const desenharItem = ({ texto, icone: desenho, simbolo, cor, dica, classe, aoClicar }: ItemDeMenu) =>
    el(
      'button',
      { type: 'button', class: classe, role: 'menuitem', title: dica, 'aria-label': dica, onclick: () => aoClicar() },
      desenho && icone(desenho),
      simbolo && el('span', { class: 'menu-simbolo', 'aria-hidden': 'true' }, simbolo),
      cor !== undefined && el('i', { class: 'ponto', style: cor && `--cor:${cor}` }),
      texto,
    );

  function desenharGrupo(grupo: GrupoDeMenu): HTMLElement[] {
    if ('emLinha' in grupo) return [el('div', { class: grupo.classe }, ...grupo.emLinha.map(desenharItem))];
    return grupo.flatMap((item) => {
      if (!item) return [];
      return 'cabecalho' in item ? el('div', { class: 'menu-cabecalho' }, item.cabecalho) : desenharItem(item);
    });
  }

  function aoTeclar(menu: HTMLElement, fechar: () => void, evento: KeyboardEvent): void {
    const itens = [...menu.querySelectorAll('button')];
    const com = itens.findIndex((item) => item.matches(':focus'));
    // Para cima e para baixo, os que estão lado a lado contam como um.
    const grupo = itens[com]?.parentElement;
    const naLinha = (item: HTMLElement) => item === itens[com] || (grupo !== menu && item.parentElement === grupo);
    const destinos: Record<string, number> = {
      ArrowDown: (itens.findLastIndex(naLinha) + 1) % itens.length,
      ArrowUp: Math.max(itens.findIndex(naLinha), 0) - 1,
      ArrowRight: (com + 1) % itens.length,
      ArrowLeft: Math.max(com, 0) - 1,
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

  cederTambem(() => atual?.fechar());

  return {
    abrir(grupos, onde, classe, lugar) {
      const ancora = onde instanceof HTMLElement ? onde : null;
      const deNovo = ancora !== null && atual?.ancora === ancora;
      atual?.fechar();
      if (deNovo) return;

      const devolverFoco = lembrarFoco();
      const vigia = new AbortController();
      const partes = grupos.map(desenharGrupo).filter((itens) => itens.length > 0);
      const menu = el(
        'div',
        { class: classe ? `menu-contexto ${classe}` : 'menu-contexto', role: 'menu' },
        ...partes.flatMap((itens, posicao) => (posicao > 0 ? [el('hr'), ...itens] : itens)),
      );
      function fechar(): void {
        const estavaAqui = menu.contains(document.activeElement);
        vigia.abort();
        menu.remove();
        ancora?.classList.remove('menu-aberto');
        atual = null;
        soltarTecla();
        if (estavaAqui) devolverFoco();
      }
      // Na captura, antes do próprio item: a ação encontra o menu já fechado, e pode abrir outra coisa.
      menu.addEventListener('click', fechar, true);

      const ouvir = { capture: true, signal: vigia.signal };
      const seFora = ({ target }: Event) => {
        const dentro = target instanceof Node && (menu.contains(target) || ancora?.contains(target));
        if (!dentro) fechar();
      };
      // Só o que a própria pessoa rola o fecha: a conversa também rola sozinha, quando alguém escreve.
      for (const gesto of ['pointerdown', 'wheel', 'touchmove']) {
        document.addEventListener(gesto, seFora, { ...ouvir, passive: true });
      }
      document.addEventListener('keydown', (evento) => aoTeclar(menu, fechar, evento), ouvir);
      window.addEventListener('blur', fechar, { signal: vigia.signal });

      ancora?.classList.add('menu-aberto');
      if (ancora) menu.style.setProperty('--largura-da-ancora', `${ancora.offsetWidth}px`);
      marcarCamada(menu, 'solta');
      document.body.append(menu);
      if (onde instanceof MouseEvent) colocar(menu, onde);
      else colocar(menu, onde, { folga: 4, ...lugar });
      atual = { ancora, fechar };
      soltarTecla();
      // Aberto pelo teclado, continua no teclado.
      if (ancora || (onde instanceof MouseEvent && onde.button !== 2)) menu.querySelector('button')?.focus();
    },
    fechar: () => atual?.fechar(),
    aberto: () => atual !== null,
  };
}
