/*
 * Toggles an emoji panel inside the text box's form, loading the panel's module on demand and
 * putting each pick where the cursor is.
 */
import { botaoDeIcone } from '../botoes.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { cederTambem, vigiarSaida } from '../ui/index.ts';

/** O botão que abre o seletor de emoji em cima da caixa de texto. Escolher não o fecha. */
export function criarBotaoDeEmoji({ trazer }: Pick<Nucleo, 'trazer'>, entrada: HTMLTextAreaElement): HTMLElement {
  // Doubles as the open flag: null means closed.
  let fechar: (() => void) | null = null;

  function inserir(emoji: string): void {
    entrada.setRangeText(emoji, entrada.selectionStart, entrada.selectionEnd, 'end');
    // setRangeText fires no input event, so listeners would miss the change without this one.
    entrada.dispatchEvent(new Event('input', { bubbles: true }));
    entrada.focus();
  }

  async function alternar(): Promise<void> {
    if (fechar) return fechar();
    const modulo = await trazer(import('./painel.ts'));
    // Two quick clicks can both wait for the import; the later one finds fechar set and adds no
    // second panel.
    if (!modulo || fechar) return;
    const painel = modulo.criarPainelEmoji(inserir);
    const largar = vigiarSaida(painel, () => fechar?.(), botao);
    fechar = () => {
      fechar = null;
      largar();
      // Has to be read before remove, which takes the focus away from whatever was inside.
      const devolverFoco = painel.contains(document.activeElement);
      painel.remove();
      if (devolverFoco) botao.focus();
    };
    entrada.form?.append(painel);
  }

  cederTambem(() => fechar?.());

  const botao = botaoDeIcone('Emojis', ICONES.reagir, alternar);
  return botao;
}
