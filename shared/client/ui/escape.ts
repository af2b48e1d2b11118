/** O que está aberto por cima da conversa: o Esc o fecha antes de poder levar ao Início. */
export const ABERTO_POR_CIMA = [
  '.modal-fundo',
  '.visor',
  '.aj-fundo',
  '.aj-menu',
  '.aj-pop',
  '.comu-menu',
  '.comu-folha-fundo',
  '[data-popover]',
  '.emoji-painel',
  '.menu-contexto',
  '.comandos-sugestao:not([hidden])',
  '.compositor-barra:not([hidden])',
].join(',');

/** Os campos em que se escreve. Uma caixa de marcar também tem valor, mas ninguém o escreveu. */
export const CAMPO_DE_ESCREVER = 'input:not([type=checkbox], [type=radio], [type=range])';

function textoEmFoco(): string {
  const foco = document.activeElement;
  if (foco instanceof HTMLTextAreaElement) return foco.value;
  if (foco instanceof HTMLInputElement) return foco.matches(CAMPO_DE_ESCREVER) ? foco.value : '';
  return foco instanceof HTMLElement && foco.isContentEditable ? (foco.textContent ?? '') : '';
}

/** Se este Esc pode levar a pessoa ao Início: nada aberto por cima e nada escrito pela metade. */
export function escVaiAoInicio(evento: KeyboardEvent): boolean {
  const { key, defaultPrevented, repeat, ctrlKey, altKey, metaKey } = evento;
  if (key !== 'Escape' || defaultPrevented || repeat || ctrlKey || altKey || metaKey) return false;
  if (document.fullscreenElement || document.querySelector(ABERTO_POR_CIMA)) return false;
  return textoEmFoco().trim() === '';
}
