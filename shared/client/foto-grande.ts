import { el } from './dom.ts';
import { abrirCamada } from './ui/index.ts';

/** A foto de alguém sobre a página inteira, até um clique ou o Esc. Devolve como fechar. */
export function abrirFoto({ url, nome = '' }: { url: string; nome?: string }): () => void {
  const foto = el('img', { class: 'visor-avatar', src: url, alt: nome, draggable: 'false' });
  const visor = el(
    'div',
    {
      class: 'visor visor-foto',
      role: 'dialog',
      'aria-modal': 'true',
      'aria-label': nome || 'Foto',
      tabindex: -1,
      onclick: () => tirar(),
    },
    foto,
    el('span', { class: 'visor-nome' }, nome),
  );

  const tirar = abrirCamada(visor, 'imagem', { aoEsc: () => tirar(), aoCeder: () => tirar() });
  return () => tirar();
}
