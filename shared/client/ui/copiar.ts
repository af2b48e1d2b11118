/*
 * Copies text to the clipboard; a refused write becomes a failure notice, not a rejection.
 */
import type { Aviso } from './torradas.ts';

export async function copiarTexto(texto: string, aviso: Aviso, feito = 'Copiado.'): Promise<void> {
  try {
    await navigator.clipboard.writeText(texto);
    aviso(feito);
  } catch {
    aviso('Não consegui copiar.', true);
  }
}
