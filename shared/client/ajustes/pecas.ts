import { textoDaFalha } from '../api.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Aviso } from '../ui/index.ts';

/** Espera um pedido e diz se deu certo; uma recusa vira um aviso com o texto do servidor. */
export async function tentar(pedido: Promise<unknown>, aviso: Aviso): Promise<boolean> {
  try {
    await pedido;
    return true;
  } catch (erro) {
    aviso(textoDaFalha(erro), true);
    return false;
  }
}

/** Um campo de procurar; quem ouve recebe o texto já sem bordas e em minúsculas, a cada tecla. */
export function busca(dica: string, aoBuscar: (texto: string) => void): HTMLElement {
  const campo = el('input', {
    type: 'search',
    placeholder: dica,
    'aria-label': dica,
    oninput: () => aoBuscar(campo.value.trim().toLowerCase()),
  });
  return el('label', { class: 'aj-busca' }, icone(ICONES.lupa), campo);
}
