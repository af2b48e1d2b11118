import type { Mensagem } from '../../protocolo/registros.ts';
import { el } from '../dom.ts';
import { comEsqueleto, srcAutenticado } from '../imagens.ts';
import type { Plataforma } from '../nucleo/plataforma.ts';

/** Uma figurinha numa conversa. A que a sala apagou perdeu o nome, e o lugar dela diz isso. */
export function figurinhaDaMensagem(
  { id, nome }: NonNullable<Mensagem['figurinha']>,
  { servidor, token }: Pick<Plataforma, 'servidor' | 'token'>,
): HTMLElement {
  if (nome === null) return el('div', { class: 'msg-figurinha-removida' }, '🖼️ Figurinha removida');
  const imagem = el('img', { class: 'msg-figurinha', alt: nome, title: nome, loading: 'lazy' });
  const url = `${servidor}/api/figurinhas/${encodeURIComponent(id)}`;
  srcAutenticado(imagem, url, token() ?? undefined, { cache: true });
  return comEsqueleto(imagem, 'figurinha');
}
