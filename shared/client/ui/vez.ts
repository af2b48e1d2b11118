/**
 * Um pedido de cada vez num diálogo: enquanto ele vai, os botões de baixo esperam, e depois o foco volta para onde
 * estava. Um pedido feito no meio de outro não acontece.
 */
export function criarVez(conteudo: Element) {
  let esperando = false;
  return async <T>(pedido: () => Promise<T>): Promise<T | undefined> => {
    if (esperando) return undefined;
    esperando = true;
    const botoes = conteudo.parentElement?.querySelectorAll<HTMLButtonElement>('.modal-acoes button') ?? [];
    const foco = document.activeElement;
    for (const um of botoes) um.disabled = true;
    try {
      return await pedido();
    } finally {
      for (const um of botoes) um.disabled = false;
      esperando = false;
      // Desligado, o botão perdeu o foco de quem usa o teclado; um campo recusado já pode tê-lo pedido.
      if (document.activeElement === document.body && foco instanceof HTMLElement) foco.focus();
    }
  };
}
