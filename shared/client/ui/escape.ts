import { CAMADAS } from './camadas.ts';
import { CAMPO_DE_ESCREVER } from './campo.ts';

/** O que está aberto por cima da conversa ou dentro dela: o Esc o fecha antes de poder levar ao Início. */
export const ABERTO_POR_CIMA = [
  CAMADAS,
  '.emoji-painel',
  '.comandos-sugestao:not([hidden])',
  '.compositor-barra:not([hidden])',
].join(',');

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
