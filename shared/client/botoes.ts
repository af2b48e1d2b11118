import { type Atributos, type Conteudo, el } from './dom.ts';
import { icone } from './icones.ts';

type AoClicar = ((evento: MouseEvent) => void) | null;

/** Um botão com um texto, ou com um desenho e um texto. Sem outra `class`, é o discreto de todos os diálogos. */
export const botao = (
  conteudo: Conteudo | readonly Conteudo[],
  aoClicar: AoClicar,
  atributos: Atributos = {},
): HTMLButtonElement =>
  el('button', { type: 'button', class: 'btn btn-fantasma', onclick: aoClicar, ...atributos }, ...[conteudo].flat());

/** Um botão só com um desenho: o que ele faz é dito ao ponteiro e a quem ouve a tela. */
export const botaoDeIcone = (
  dica: string,
  desenho: string,
  aoClicar: AoClicar,
  atributos: Atributos = {},
): HTMLButtonElement =>
  botao(icone(desenho), aoClicar, { class: 'btn-icone', title: dica, 'aria-label': dica, ...atributos });

/** Um botão que muda com o estado diz o que faz agora. */
export function dizerNoBotao(alvo: HTMLElement, dica: string): void {
  alvo.title = dica;
  alvo.ariaLabel = dica;
}
