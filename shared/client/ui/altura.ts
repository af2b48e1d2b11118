const ALTURA_MAX = 160;

/** A caixa cresce com o texto até um limite, e então rola. */
export function ajustarAltura(entrada: HTMLTextAreaElement, maxima = ALTURA_MAX): void {
  entrada.style.height = '';
  if (entrada.scrollHeight <= entrada.clientHeight) return;
  entrada.style.height = `${Math.min(entrada.scrollHeight, maxima)}px`;
}
