import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';

/** Um campo de procurar; quem ouve recebe o texto já sem bordas, a cada tecla. */
export function busca(dica: string, aoBuscar: (texto: string) => void): HTMLElement {
  const campo = el('input', {
    type: 'search',
    placeholder: dica,
    'aria-label': dica,
    oninput: () => aoBuscar(campo.value.trim()),
  });
  return el('label', { class: 'aj-busca' }, icone(ICONES.lupa), campo);
}
