/** Uma foto que se clica é um botão também para o teclado e para quem ouve a tela. O clique não chega ao que está em volta. */
export function comoBotao(foto: HTMLElement, dica: string, aoClicar: () => void): void {
  foto.role = 'button';
  foto.tabIndex = 0;
  foto.title = dica;
  foto.ariaLabel = dica;
  foto.addEventListener('click', (evento) => {
    evento.stopPropagation();
    aoClicar();
  });
  foto.addEventListener('keydown', (evento) => {
    if (evento.key !== 'Enter' && evento.key !== ' ') return;
    evento.preventDefault();
    if (!evento.repeat) aoClicar();
  });
}
