import { el } from './dom.ts';
import { prenderTeclado } from './ui/index.ts';

/** A foto de alguém sobre a página inteira, até um clique ou o Esc. Devolve como fechar. */
export function abrirFoto({ url, nome = '' }: { url: string; nome?: string }): () => void {
  const quemTinhaOFoco = document.activeElement;
  const vigia = new AbortController();
  const foto = el('img', { class: 'visor-avatar', src: url, alt: nome, draggable: 'false' });
  const visor = el(
    'div',
    {
      class: 'visor visor-foto',
      role: 'dialog',
      'aria-modal': 'true',
      'aria-label': nome || 'Foto',
      tabindex: -1,
      onclick: fechar,
      onclose: fechar,
    },
    foto,
    el('span', { class: 'visor-nome' }, nome),
  );

  function fechar(): void {
    if (!visor.isConnected) return;
    vigia.abort();
    visor.remove();
    prenderTeclado();
    if (quemTinhaOFoco instanceof HTMLElement) quemTinhaOFoco.focus({ preventScroll: true });
  }
  function aoTeclar(evento: KeyboardEvent): void {
    if (evento.key !== 'Escape') return;
    // O que está por baixo continua aberto.
    evento.stopImmediatePropagation();
    fechar();
  }
  document.addEventListener('keydown', aoTeclar, { capture: true, signal: vigia.signal });
  document.body.append(visor);
  prenderTeclado();
  visor.focus();
  return fechar;
}
