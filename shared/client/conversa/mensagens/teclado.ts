/** O que há para usar dentro de uma mensagem. */
const PARADA = ':is(a[href], button, input, audio, video)';

/** As paradas à vista de uma mensagem, na ordem em que aparecem. */
export const paradasDe = (mensagem: HTMLElement): HTMLElement[] =>
  [...mensagem.querySelectorAll<HTMLElement>(PARADA)].filter((parada) => parada.getClientRects().length > 0);

/**
 * Para o Tab, a conversa é uma parada só. Dentro dela as setas vão de uma mensagem à outra e, para os lados, ao que há
 * para usar numa delas.
 */
export function ligarTeclado(chat: HTMLElement): void {
  const mensagens = () => [...chat.querySelectorAll<HTMLElement>('[data-msg-id]')];

  function ir(elemento: HTMLElement | undefined): void {
    elemento?.focus({ preventScroll: true });
    elemento?.scrollIntoView({ block: 'nearest' });
  }

  /** Aonde cada tecla leva quem está em `foco`, que é a mensagem ou algo dentro dela. */
  function destinos(foco: HTMLElement, mensagem: HTMLElement): Record<string, HTMLElement | undefined | false> {
    const todas = mensagens();
    const lugar = todas.indexOf(mensagem);
    const umaTela = (outra: HTMLElement) => Math.abs(outra.offsetTop - mensagem.offsetTop) >= chat.clientHeight;
    const paradas = [mensagem, ...paradasDe(mensagem)];
    const parada = paradas.indexOf(foco);
    return {
      ArrowUp: todas[lugar - 1],
      ArrowDown: todas[lugar + 1],
      PageUp: todas.slice(0, lugar).findLast(umaTela) ?? todas[0],
      PageDown: todas.slice(lugar).find(umaTela) ?? todas.at(-1),
      Home: todas[0],
      End: todas.at(-1),
      ArrowLeft: paradas[parada - 1],
      ArrowRight: paradas[parada + 1],
      Enter: foco === mensagem && paradas[1],
      Escape: foco !== mensagem && mensagem,
    };
  }

  chat.tabIndex = 0;
  // Um anexo ou uma prévia também podem chegar depois da mensagem.
  new MutationObserver(() => {
    for (const parada of chat.querySelectorAll<HTMLElement>(`[data-msg-id] ${PARADA}:not([tabindex])`)) {
      parada.tabIndex = -1;
    }
  }).observe(chat, { childList: true, subtree: true });

  chat.addEventListener('focusin', ({ target }) => {
    if (target !== chat || !chat.matches(':focus-visible')) return;
    // Quem chega pelo teclado começa pela última mensagem à vista.
    const fim = chat.getBoundingClientRect().bottom;
    ir(mensagens().findLast((mensagem) => mensagem.getBoundingClientRect().top < fim));
  });

  const voltarAParar = () => {
    chat.tabIndex = 0;
  };
  // Quem aperta depressa volta antes de qualquer espera acabar.
  chat.addEventListener('focusout', voltarAParar);

  chat.addEventListener('keydown', (evento) => {
    const { target: foco, key, ctrlKey, altKey, metaKey, shiftKey } = evento;
    if (key === 'Tab') {
      // Senão Shift+Tab pararia na própria conversa, que devolve o foco à mensagem.
      chat.tabIndex = -1;
      setTimeout(voltarAParar);
    }
    if (!(foco instanceof HTMLElement) || ctrlKey || altKey || metaKey || shiftKey) return;
    const mensagem = foco.closest<HTMLElement>('[data-msg-id]');
    // Num campo ou num vídeo as setas são dele.
    const destino = mensagem && !foco.matches('input, audio, video') && destinos(foco, mensagem)[key];
    if (!destino) return;
    evento.preventDefault();
    ir(destino);
  });
}
