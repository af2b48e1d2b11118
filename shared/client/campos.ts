import { el } from './dom.ts';

/** Um campo de formulário com o nome em cima e, embaixo, o que ajuda a preenchê-lo. */
export const campo = (nome: string, controle: HTMLElement, ajuda?: string): HTMLElement =>
  el('label', { class: 'campo' }, el('span', {}, nome), controle, ajuda !== undefined && el('small', {}, ajuda));

/** Um campo de uma linha, já com um valor. */
export function entrada(valor: string | number, atributos: Parameters<typeof el>[1] = {}): HTMLInputElement {
  const input = el('input', atributos);
  input.value = String(valor);
  return input;
}

export function area(valor: string, atributos: Parameters<typeof el>[1]): HTMLTextAreaElement {
  const texto = el('textarea', atributos);
  texto.value = valor;
  return texto;
}

/** Uma caixa de marcar com o que ela liga. */
export function marca(texto: string, marcada: boolean): { linha: HTMLElement; caixa: HTMLInputElement } {
  const caixa = el('input', { type: 'checkbox' });
  caixa.checked = marcada;
  return { linha: el('label', { class: 'marcar' }, caixa, texto), caixa };
}

export const ladoALado = (...campos: (HTMLElement | false)[]): HTMLElement =>
  el('div', { class: 'campos-lado' }, ...campos);
