import { el } from './dom.ts';

/** Um token não vai no que o próprio tocador baixaria, e se salvaria uma recusa: quem baixa é a página. */
export const semBaixar = (token: string | null): string | null => token && 'nodownload';

/** Quantas vezes uma imagem se estica sem virar um borrão. */
const ESTICA = 1.5;

/** O lugar de uma imagem é marcado antes de ela chegar. A que é bem menor fica nele do tamanho que tem. */
export function semEsticar(imagem: HTMLImageElement): void {
  imagem.addEventListener('load', () => {
    const { clientWidth, naturalWidth, clientHeight, naturalHeight } = imagem;
    const vezes = Math.max(clientWidth / naturalWidth, clientHeight / naturalHeight);
    imagem.classList.toggle('pequena', vezes > ESTICA);
  });
}

/** O lugar de uma imagem que ainda vem; `tamanho` é o de uma figurinha. */
export function comEsqueleto(imagem: HTMLImageElement, tamanho = ''): HTMLElement {
  semEsticar(imagem);
  const lugar = el('div', { class: `midia-esqueleto carregando${tamanho && ` ${tamanho}`}` }, imagem);
  for (const fim of ['load', 'error']) {
    imagem.addEventListener(fim, () => lugar.classList.remove('carregando'), { once: true });
  }
  return lugar;
}
