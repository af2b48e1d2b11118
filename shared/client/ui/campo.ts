/** Os campos em que se escreve. Uma caixa de marcar também tem valor, mas ninguém o escreveu. */
export const CAMPO_DE_ESCREVER = 'input:not([type=checkbox], [type=radio], [type=range])';

/** Se o teclado está num campo em que se escreve, e que ainda está à vista. */
export function escrevendo(): boolean {
  const foco = document.activeElement;
  return (foco?.matches(`textarea, ${CAMPO_DE_ESCREVER}`) && foco.checkVisibility()) ?? false;
}
