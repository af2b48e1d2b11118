/*
 * Opens a native context menu when the page reports a right click. The single listener turns
 * Electron's event details into a menu template, with the edit flags deciding which items are
 * enabled. Picking a spelling suggestion goes back to the same page, which replaces the misspelled
 * word.
 */
import type { Menu, MenuItemConstructorOptions, WebContents } from 'electron';

/** O botão direito onde se escreve e sobre um texto escolhido, que o navegador atende e o Electron não. */
export function ligarMenuDeTexto(pagina: WebContents, menu: Pick<typeof Menu, 'buildFromTemplate'>): void {
  pagina.on(
    'context-menu',
    (_evento, { isEditable, selectionText, dictionarySuggestions, editFlags, menuSourceType }) => {
      const copiar: MenuItemConstructorOptions = { role: 'copy', label: 'Copiar', enabled: editFlags.canCopy };
      const correcoes = dictionarySuggestions.map(
        (palavra): MenuItemConstructorOptions => ({ label: palavra, click: () => pagina.replaceMisspelling(palavra) }),
      );
      const deEscrever: MenuItemConstructorOptions[] = [
        ...correcoes,
        ...(correcoes.length > 0 ? [{ type: 'separator' } as const] : []),
        { role: 'cut', label: 'Recortar', enabled: editFlags.canCut },
        copiar,
        { role: 'paste', label: 'Colar', enabled: editFlags.canPaste },
        { role: 'selectAll', label: 'Selecionar tudo', enabled: editFlags.canSelectAll },
      ];
      // An editable field gets its menu even with nothing selected. Elsewhere, a selection of
      // blanks trims to an empty string and opens nothing.
      if (isEditable) menu.buildFromTemplate(deEscrever).popup({ sourceType: menuSourceType });
      else if (selectionText.trim()) menu.buildFromTemplate([copiar]).popup({ sourceType: menuSourceType });
    },
  );
}
