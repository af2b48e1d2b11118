import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { Participante } from '../protocolo/registros.ts';
import type { Preferencias } from './preferencias.ts';

interface OpcoesDoVolume {
  preferencias: Preferencias;
  aoMudar: () => void;
}

/** O volume de uma pessoa só para mim. */
export function criarControleDeVolume(usuarioId: string, { preferencias, aoMudar }: OpcoesDoVolume): HTMLElement {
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

export function abrirPopoverVolume(
  { popover }: Nucleo,
  { usuarioId, usuario }: Pick<Participante, 'usuarioId' | 'usuario'>,
  ancora: HTMLElement,
  opcoes: OpcoesDoVolume,
): void {
  const caixa = el(
    'div',
    { class: 'voz-popover voz-volume', role: 'dialog', 'aria-label': `Volume de ${usuario}` },
    el('b', {}, usuario),
    criarControleDeVolume(usuarioId, opcoes),
  );
  caixa.addEventListener('keydown', (evento) => {
    if (evento.key !== 'Escape') return;
    evento.stopPropagation();
    popover.fechar();
    ancora.focus({ preventScroll: true });
  });
  popover.abrir(caixa, ancora).querySelector('input')?.focus();
}
