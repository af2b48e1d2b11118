let vigia: AbortController | null = null;

/**
 * Quem chama acaba de pôr outra coisa debaixo do teclado. A tecla que a pessoa ainda segura não vale ali até subir: a
 * repetição dela responderia a uma pergunta que ninguém leu.
 */
export function soltarTecla(): void {
  vigia?.abort();
  vigia = new AbortController();
  const aoTeclar = (evento: KeyboardEvent) => {
    if (!evento.repeat) return vigia?.abort();
    evento.preventDefault();
    evento.stopImmediatePropagation();
  };
  window.addEventListener('keydown', aoTeclar, { capture: true, signal: vigia.signal });
}
