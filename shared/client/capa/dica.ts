import { el } from '../dom.ts';

/** O balão de um gráfico: um número e a que ele se refere, sem sair do cartão. `x` e `y` são pixels dentro de `dono`. */
export function criarDica(dono: HTMLElement) {
  const dica = el('span', { class: 'numero-dica', hidden: true });
  dono.append(dica);
  return {
    mostrar(titulo: string, texto: string, x: number, y: number): void {
      dica.replaceChildren(el('b', {}, titulo), texto);
      dica.hidden = false;
      const metade = dica.offsetWidth / 2;
      dica.style.left = `${Math.min(Math.max(x, metade), Math.max(metade, dono.clientWidth - metade))}px`;
      dica.style.top = `${y}px`;
    },
    esconder(): void {
      dica.hidden = true;
    },
  };
}
