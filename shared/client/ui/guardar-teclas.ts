import { el, lembrarFoco } from '../dom.ts';
import { CAMPO_DE_ESCREVER } from './campo.ts';

/**
 * Quem pede uma tela já escreve nela, e ela ainda vem: as letras cairiam na mensagem de antes, e o Enter a mandaria. O
 * que se digita nisso vai para o campo que a tela puser em foco. Nada quando a pessoa desiste com o Esc.
 */
export async function guardarTeclas<Tela>(vinda: Promise<Tela>): Promise<Tela | null> {
  const antes = document.activeElement;
  const devolverFoco = lembrarFoco();
  const campo = el('input', { class: 'guarda-teclas', 'aria-label': 'Carregando…' });
  function largar(): void {
    const estavaAqui = document.activeElement === campo;
    campo.remove();
    if (estavaAqui) devolverFoco();
  }
  campo.addEventListener('keydown', (evento) => {
    if (evento.key !== 'Escape') return;
    evento.stopPropagation();
    largar();
  });
  document.body.append(campo);
  campo.focus();

  const tela = await vinda;
  if (!campo.isConnected) return null;
  largar();
  if (campo.value) entregar();
  return tela;

  /** Há telas que só focam o campo delas um instante depois de abertas. */
  async function entregar(): Promise<void> {
    for (let vez = 0; vez < 2; vez++) await new Promise((passar) => setTimeout(passar));
    const destino = document.activeElement;
    if (destino === antes || !(destino instanceof HTMLInputElement) || !destino.matches(CAMPO_DE_ESCREVER)) return;
    destino.value = campo.value + destino.value;
    destino.dispatchEvent(new Event('input', { bubbles: true }));
  }
}
