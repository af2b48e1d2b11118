import { ABERTO_POR_CIMA } from './escape.ts';

/**
 * Há quem clique duas vezes em tudo. O segundo clique não desfaz o que o primeiro fez: ele fecharia o que acabou de
 * abrir, ou cairia no que estava embaixo do que fechou.
 */
export function segurarCliqueDuplo(): void {
  let antes: Element[] = [];
  const segurar = (evento: MouseEvent) => {
    const abertos = [...document.querySelectorAll(ABERTO_POR_CIMA)];
    if (evento.detail < 2) antes = abertos;
    else if (abertos.length !== antes.length || abertos.some((camada, lugar) => camada !== antes[lugar])) {
      evento.preventDefault();
      evento.stopImmediatePropagation();
    }
  };
  // Já ao apertar, ele tiraria o foco do campo que acabou de aparecer.
  for (const gesto of ['mousedown', 'click'] as const) document.addEventListener(gesto, segurar, true);
}
