/**
 * Enquanto um menu está aberto o teclado é dele: as setas andam nos itens, Esc e Tab fecham. Devolve como tirá-lo
 * da tela, com o foco de volta onde estava.
 */
export function darTecladoAoMenu(menu: HTMLElement, fechar: () => void): () => void {
  const quemTinhaOFoco = document.activeElement;
  const vigia = new AbortController();

  function aoTeclar(evento: KeyboardEvent): void {
    const itens = [...menu.querySelectorAll('button')];
    const atual = itens.findIndex((item) => item.matches(':focus'));
    const destinos: Record<string, number> = {
      ArrowDown: (atual + 1) % itens.length,
      ArrowUp: Math.max(atual, 0) - 1,
      Home: 0,
      End: -1,
    };
    const destino = destinos[evento.key];
    if (destino !== undefined) itens.at(destino)?.focus();
    else if (evento.key === 'Escape' || evento.key === 'Tab') fechar();
    else return;
    evento.preventDefault();
    evento.stopImmediatePropagation();
  }
  document.addEventListener('keydown', aoTeclar, { capture: true, signal: vigia.signal });

  return () => {
    const devolverFoco = menu.contains(document.activeElement);
    vigia.abort();
    menu.remove();
    if (devolverFoco && quemTinhaOFoco instanceof HTMLElement) quemTinhaOFoco.focus({ preventScroll: true });
  };
}
