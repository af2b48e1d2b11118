import { el } from '../dom.ts';

/** Onde um diálogo diz por que não deu; sem nada a dizer, não ocupa lugar. */
export function caixaDeErro() {
  const elemento = el('div', { class: 'caixa-erro', role: 'alert', hidden: true });
  return {
    elemento,
    dizer(texto: string): void {
      elemento.textContent = texto;
      elemento.hidden = false;
    },
    calar(): void {
      elemento.hidden = true;
      elemento.textContent = '';
    },
  };
}
