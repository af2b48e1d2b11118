/*
 * Builds the slider and the mute box for one person's sound. Both start from the stored
 * preferences, and a change is written back there before `aoMudar` runs, so the callback already
 * reads the new value.
 */
import { el } from '../dom.ts';
import type { Preferencias } from './preferencias.ts';

export interface OpcoesDoVolume {
  preferencias: Preferencias;
  aoMudar: () => void;
}

/** O volume de uma pessoa só para mim. */
export function criarControleDeVolume(usuarioId: string, { preferencias, aoMudar }: OpcoesDoVolume): HTMLElement {
  // Rounding keeps the label whole: 0.29 * 100 is 28.999999999999996 in floating point.
  const atual = Math.round(preferencias.volume(usuarioId) * 100);
  const leitura = el('span', {}, `${atual}%`);
  const volume = el('input', {
    type: 'range',
    min: 0,
    max: 100,
    value: atual,
    'aria-label': 'Volume do usuário',
    oninput() {
      leitura.textContent = `${volume.value}%`;
      // The slider counts in percent, the preferences from 0 to 1: 35 is kept as 0.35.
      preferencias.definirVolume(usuarioId, volume.valueAsNumber / 100);
      aoMudar();
    },
  });
  const silenciar = el('input', {
    type: 'checkbox',
    onchange() {
      preferencias.silenciar(usuarioId, silenciar.checked);
      aoMudar();
    },
  });
  silenciar.checked = preferencias.silenciada(usuarioId);
  return el(
    'div',
    { class: 'perfil-volume' },
    el('span', { class: 'perfil-rotulo' }, 'Volume do usuário'),
    el('div', { class: 'voz-popover-vol' }, volume, leitura),
    el('label', { class: 'voz-popover-chk' }, silenciar, 'Silenciar só para mim'),
  );
}
