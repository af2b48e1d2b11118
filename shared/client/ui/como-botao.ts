/** Enter e espaço fazem numa foto o que fazem num botão; o clique é de quem está em volta dela. */
export function comTeclado(foto: HTMLElement, fazer: () => unknown): void {
  foto.role = 'button';
  foto.tabIndex = 0;
  foto.addEventListener('keydown', (evento) => {
    if (evento.key !== 'Enter' && evento.key !== ' ') return;
    evento.preventDefault();
    if (!evento.repeat) fazer();
  });
}

/** Uma foto que se clica é um botão também para o teclado e para quem ouve a tela. O clique não chega ao que está em volta. */
export function comoBotao(foto: HTMLElement, dica: string, aoClicar: () => void): void {
  comTeclado(foto, aoClicar);
  foto.title = dica;
  foto.ariaLabel = dica;
  foto.addEventListener('click', (evento) => {
    evento.stopPropagation();
    aoClicar();
  });
}
