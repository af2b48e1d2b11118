import { el } from '../dom.ts';

/** O que uma lista diz quando não tem nada. */
export const vazio = (simbolo: string, texto: string, ...acoes: HTMLElement[]): HTMLElement =>
  el('div', { class: 'vazio' }, el('span', { 'aria-hidden': 'true' }, simbolo), el('p', {}, texto), ...acoes);
