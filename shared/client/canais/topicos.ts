/*
 * Draws one topic row and deletes a topic after a confirmation. The row holds no state: its caller
 * passes whether it is active, the unread count and both click actions, and builds a new row to
 * show a change.
 */
import type { Canal } from '../../protocolo/registros.ts';
import { botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { ate, comPorLer } from '../por-ler.ts';
import { confirmar } from '../ui/index.ts';

export async function excluirTopico({ pedir, tentar }: Nucleo, { id, nome }: Canal): Promise<void> {
  const sim = await confirmar({
    titulo: `Excluir o tópico "${nome}"?`,
    texto: 'As mensagens dele vão junto.',
    botao: 'Excluir',
    perigo: true,
  });
  // The row is not removed here; it goes when the page state changes and the lists are redrawn.
  if (sim) await tentar(pedir('DELETE', `/canais/${id}`));
}

export interface OpcoesDoTopico {
  ativo: boolean;
  /** Quantas mensagens por ler. */
  porLer: number;
  aoAbrir: () => void;
  /**
   * Called only from the delete button, which exists just when topico.gerenciar is true.
   */
  aoExcluir: () => void;
}

/** Um tópico na lista, embaixo do canal dele. */
export function itemDoTopico(topico: Canal, { ativo, porLer, aoAbrir, aoExcluir }: OpcoesDoTopico): HTMLElement {
  // Two sibling buttons in a div, because HTML does not allow one button inside another.
  return el(
    'div',
    { class: 'canal canal-topico' },
    el(
      'button',
      {
        type: 'button',
        class: ['linha item', ativo && 'ativa', porLer > 0 && 'nao-lida'].filter(Boolean).join(' '),
        title: `Tópico: ${topico.nome}`,
        'aria-label': comPorLer(`${topico.nome}, tópico`, porLer),
        'data-id': topico.id,
        'aria-current': ativo && 'true',
        onclick: aoAbrir,
      },
      el('span', { class: 'canal-simbolo', 'aria-hidden': 'true' }, '🧵'),
      el('span', { class: 'nome' }, topico.nome),
      porLer > 0 && el('span', { class: 'contador' }, ate(99, porLer)),
    ),
    topico.gerenciar &&
      botaoDeIcone('Excluir tópico', ICONES.fechar, aoExcluir, { 'aria-label': `Excluir tópico ${topico.nome}` }),
  );
}
