import { soToca } from '../../ui/index.ts';
import { paradasDe } from './teclado.ts';

const mensagemDe = (alvo: EventTarget | null): HTMLElement | null =>
  alvo instanceof Element ? alvo.closest<HTMLElement>('[data-msg-id]') : null;

/**
 * A mensagem para a qual a pessoa aponta, com o ponteiro, o teclado ou um toque. A barra de ações é uma só e vai com
 * ela; o estilo a mostra enquanto a pessoa está ali.
 */
export function ligarApontada(chat: HTMLElement, criarBarra: (mensagem: HTMLElement) => HTMLElement | null) {
  let barra: HTMLElement | null = null;

  function levarBarra(mensagem: HTMLElement | null, { outra = false } = {}): void {
    // Com um menu aberto nela, a barra espera.
    if (!mensagem || (mensagem.contains(barra) && !outra) || barra?.querySelector('.menu-aberto')) return;
    // O teclado não se perde com o botão em que estava.
    if (barra?.contains(document.activeElement)) mensagemDe(barra)?.focus({ preventScroll: true });
    barra?.remove();
    barra = criarBarra(mensagem);
    if (barra) mensagem.append(barra);
  }

  // O ponteiro conta quando anda: parado, é a conversa que passa por baixo dele.
  for (const gesto of ['pointermove', 'focusin', 'keydown']) {
    chat.addEventListener(gesto, ({ target }) => levarBarra(mensagemDe(target)));
  }

  let jaEstava = false;
  chat.addEventListener('pointerdown', ({ target }) => {
    jaEstava = mensagemDe(target)?.matches(':focus-within') ?? false;
  });
  // O segundo toque fecha a barra, na mensagem ou num botão. Na captura: a ação pode levar o foco a outro lugar.
  chat.addEventListener(
    'click',
    ({ target }) => {
      if (!soToca()) return;
      if (jaEstava) chat.querySelector<HTMLElement>(':focus')?.blur();
      else mensagemDe(target)?.scrollIntoView({ block: 'nearest' });
    },
    true,
  );

  return {
    /** A pessoa passou a poder outra coisa, e a barra que está na tela é de antes. */
    refazer: () => levarBarra(mensagemDe(barra), { outra: true }),
    /** Muda uma mensagem na tela. Quem estava num botão dela que saiu passa ao que ficou no lugar. */
    mudar(mensagem: HTMLElement, fazer: () => void): void {
      const foco = document.activeElement as HTMLElement;
      const paradas = mensagem.contains(foco) ? paradasDe(mensagem) : [];
      fazer();
      // A barra também mostra como a mensagem está: fixada, por exemplo.
      if (mensagem.contains(barra)) levarBarra(mensagem, { outra: true });
      if (foco.isConnected) return;
      // Contado do fim: uma reação a mais entra antes da barra.
      const doFim = paradas.indexOf(foco) - paradas.length;
      paradasDe(mensagem).at(doFim)?.focus({ preventScroll: true });
    },
    /** Tira uma mensagem apagada. Quem estava nela passa à vizinha. */
    tirar(mensagem: HTMLElement): void {
      const vizinha = [mensagem.nextElementSibling, mensagem.previousElementSibling].find((uma) => mensagemDe(uma));
      if (mensagem.contains(document.activeElement)) mensagemDe(vizinha ?? null)?.focus({ preventScroll: true });
      mensagem.remove();
    },
  };
}
