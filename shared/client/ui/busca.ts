import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';

/** Um campo de procurar; quem ouve recebe o texto já sem bordas, a cada tecla. */
export function busca(dica: string, aoBuscar: (texto: string) => void, nome = dica): HTMLElement {
  const campo = el('input', {
    type: 'search',
    placeholder: dica,
    'aria-label': nome,
    oninput: () => aoBuscar(campo.value.trim()),
  });
  return el('label', { class: 'aj-busca' }, icone(ICONES.lupa), campo);
}
