let pararOutra = (): void => {};

/**
 * Cada tecla é só de quem grava: nem o Esc fecha o diálogo, nem o Tab leva o foco. Uma combinação por vez: quem gravava
 * outra para, por `parar`. Devolve como parar de ouvir.
 */
export function ouvirTeclas(aoTeclar: (evento: KeyboardEvent) => void, parar: () => void): () => void {
  pararOutra();
  pararOutra = parar;
  const vigia = new AbortController();
  const ouvir = (evento: KeyboardEvent) => {
    evento.preventDefault();
    evento.stopImmediatePropagation();
    aoTeclar(evento);
  };
  window.addEventListener('keydown', ouvir, { capture: true, signal: vigia.signal });
  // As teclas já vão para outro programa, e nele os atalhos precisam valer.
  window.addEventListener('blur', parar, { signal: vigia.signal });
  return () => vigia.abort();
}
