/*
 * Draws a message as a standalone card, used by both the search results and the pinned list. The
 * card itself acts as one large button that calls aoAbrir, by click or by Enter, while optional
 * action buttons sit inside it. The two event handlers keep those inner buttons from also opening
 * the message.
 */
import type { Mensagem } from '../../protocolo/registros.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { pintarNome } from '../nomes.ts';
import type { Avatar } from '../nucleo/nucleo.ts';
import { textoDestacado } from './destaque.ts';

/**
 * Built once and reused for every card.
 */
const QUANDO = new Intl.DateTimeFormat('pt-BR', {
  day: '2-digit',
  month: '2-digit',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});

export interface OpcoesDoAchado {
  avatar: Avatar;
  aoAbrir: () => void;
  /** Onde a mensagem está, quando não é óbvio. */
  lugar?: string;
  /**
   * Words to highlight in the text; when absent, nothing is marked.
   */
  termos?: readonly string[];
  acoes?: readonly { texto: string; aoClicar: () => void }[];
}

/** Uma mensagem fora da conversa dela. Abrir o cartão leva até ela. */
export function cartaoDoAchado(m: Mensagem, opcoes: OpcoesDoAchado): HTMLElement {
  const { avatar, aoAbrir, lugar, termos = [], acoes = [] } = opcoes;
  const { usuario_id: id, usuario, cor, avatar: foto, fundo, texto, anexo_nome: anexo } = m;
  const botoes = acoes.map(({ texto: nome, aoClicar }) => botao(nome, aoClicar));
  const cartao = el(
    'div',
    {
      class: 'achado',
      tabindex: 0,
      'data-id': m.id,
      // Clicks on inner buttons bubble up to the card. Without this test, an action such as
      // unpinning would also open the message.
      onclick: ({ target }: MouseEvent) => {
        if (!(target instanceof Element && target.closest('button'))) aoAbrir();
      },
      onkeydown(evento: KeyboardEvent) {
        // Enter pressed on an inner button bubbles here too, with that button as target, and is
        // left for the button to handle.
        if (evento.key !== 'Enter' || evento.target !== cartao) return;
        // O foco volta à caixa de texto, e o Enter não é para ela.
        evento.preventDefault();
        aoAbrir();
      },
    },
    avatar({ id, usuario, cor, avatar: foto, fundo }, 'avatar avatar-p'),
    el(
      'div',
      { class: 'achado-corpo' },
      el(
        'div',
        { class: 'achado-topo' },
        pintarNome(el('b', {}, usuario), cor),
        el('small', {}, [lugar, QUANDO.format(m.criado_em)].filter(Boolean).join(' · ')),
      ),
      el(
        'div',
        { class: 'achado-texto' },
        texto ? textoDestacado(texto, termos) : anexo ? `📎 ${anexo}` : '(sem texto)',
      ),
    ),
    botoes.length > 0 && el('span', { class: 'achado-acoes' }, ...botoes),
  );
  return cartao;
}
