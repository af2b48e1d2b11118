/*
 * Fills a layer over the page with nine copies of an emoji at random places, sizes and speeds, or
 * a single centred one when motion is to be avoided. Nothing has to be cleaned up by the caller.
 */
import { el } from '../dom.ts';
import { semMovimento } from '../ui/index.ts';

const BALOES = 9;

const entre = (menor: number, maior: number): number => menor + Math.random() * (maior - menor);

/** Um punhado do emoji sobe pela tela e some. */
export function soltarBaloes(emoji: string): void {
  if (!emoji) return;
  const parado = semMovimento();
  const baloes = Array.from({ length: parado ? 1 : BALOES }, () => {
    const balao = el('span', { class: 'sons-balao' }, emoji);
    balao.style.left = `${parado ? 50 : entre(58, 92)}%`;
    balao.style.fontSize = `${Math.round(entre(26, 46))}px`;
    balao.style.setProperty('--balanco', `${Math.round(entre(-60, 60))}px`);
    balao.style.animationDuration = `${entre(2.2, 3.4).toFixed(2)}s`;
    balao.style.animationDelay = `${parado ? 0 : entre(0, 0.7).toFixed(2)}s`;
    // Each balloon removes itself, and the last one takes the layer along. camada is declared
    // further down, but this runs long after it exists.
    balao.addEventListener('animationend', () => {
      balao.remove();
      if (camada.childElementCount === 0) camada.remove();
    });
    return balao;
  });
  const camada = el('div', { class: 'sons-baloes', 'aria-hidden': 'true' }, ...baloes);
  document.body.append(camada);
}
