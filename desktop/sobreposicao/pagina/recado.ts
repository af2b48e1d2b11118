/*
 * Shows one temporary notice at a time, with module-level state holding the current element and
 * its pending timer so that a newer notice can displace both.
 */
import { type Conteudo, el } from '../../../shared/client/dom.ts';

interface Recado {
  icone?: string;
  titulo: string;
  corpo: readonly Conteudo[];
  duraMs?: number;
}

const SAIDA_MS = 260;
let atual: HTMLElement | undefined;
let relogio: ReturnType<typeof setTimeout>;

/** Um recado no canto, no lugar do que estiver lá. */
export function mostrarRecado({ icone = '💬', titulo, corpo, duraMs = 5000 }: Recado): void {
  // A leftover timer would overwrite relogio when it fired, and the new notice's own timer could
  // no longer be cancelled.
  clearTimeout(relogio);
  atual?.remove();
  const recado = el(
    'aside',
    { class: 'recado', role: 'status' },
    el('span', { 'aria-hidden': 'true' }, icone),
    el('div', {}, el('b', {}, titulo || 'Quorbel'), el('p', {}, ...corpo)),
  );
  atual = recado;
  document.body.append(recado);
  relogio = setTimeout(() => {
    recado.classList.add('saindo');
    relogio = setTimeout(() => recado.remove(), SAIDA_MS);
  }, duraMs);
}
