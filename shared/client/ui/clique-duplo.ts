import { ABERTO_POR_CIMA } from './escape.ts';

/**
 * Há quem clique duas vezes em tudo. O segundo clique não desfaz o que o primeiro fez: ele fecharia o que acabou de
 * abrir, ou cairia no que estava embaixo do que fechou, ou na linha que subiu para o lugar da que saiu.
 */
export function segurarCliqueDuplo(): void {
  let antes: Element[] = [];
  let apertado: HTMLElement | null = null;
  const botaoDe = ({ target }: MouseEvent) => (target instanceof Element ? target.closest('button') : null);
  const segurar = (evento: MouseEvent) => {
    const abertos = [...document.querySelectorAll(ABERTO_POR_CIMA)];
    if (evento.detail < 2) {
      antes = abertos;
      apertado = botaoDe(evento);
      return;
    }
    const outraCamada = abertos.length !== antes.length || abertos.some((camada, lugar) => camada !== antes[lugar]);
    // Refeito, um botão continua sendo o mesmo se tem o mesmo id.
    const saiu = apertado?.isConnected === false && apertado.dataset.id !== botaoDe(evento)?.dataset.id;
    if (!outraCamada && !saiu) return;
    evento.preventDefault();
    evento.stopImmediatePropagation();
  };
  // Já ao apertar, ele tiraria o foco do campo que acabou de aparecer.
  for (const gesto of ['mousedown', 'click'] as const) document.addEventListener(gesto, segurar, true);
}
