import type { Mensagem } from '../../protocolo/registros.ts';
import { el } from '../dom.ts';
import { comEsqueleto } from '../imagens.ts';
import type { Plataforma } from '../nucleo/plataforma.ts';

/** Uma figurinha numa conversa. A que a sala apagou perdeu o nome, e o lugar dela diz isso. */
export function figurinhaDaMensagem(
  { id, nome }: NonNullable<Mensagem['figurinha']>,
  { servidor }: Pick<Plataforma, 'servidor'>,
): HTMLElement {
  if (nome === null) return el('div', { class: 'msg-figurinha-removida' }, '🖼️ Figurinha removida');
  const src = `${servidor}/api/figurinhas/${encodeURIComponent(id)}`;
  const imagem = el('img', { class: 'msg-figurinha', alt: nome, title: nome, loading: 'lazy', src });
  return comEsqueleto(imagem, 'figurinha');
}
