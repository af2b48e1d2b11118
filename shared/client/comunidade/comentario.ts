/*
 * Builds the row of one comment or reply, with its reply, react and delete actions. Reacting
 * changes the shared comment object and repaints from it. Deleting asks the server, hands the
 * returned post to praca, and leaves the removal of the row to the caller's aoApagar.
 */
import type { Comentario, Publicacao } from '../../protocolo/comunidade.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { textoComLinks } from '../links.ts';
import { escolher } from '../reacoes.ts';
import { quem } from './autor.ts';
import type { Praca } from './praca.ts';
import { abrirReacoes, pintarReacoes } from './reacoes.ts';
import { diaEHora, haQuanto } from './textos.ts';

export interface OuvintesDoComentario {
  aoResponder: (comentario: Comentario) => void;
  aoApagar: () => void;
}

/** Um comentário ou uma resposta, com o que se faz com ele. */
export function linhaComentario(
  praca: Praca,
  post: Publicacao,
  comentario: Comentario,
  { aoResponder, aoApagar }: OuvintesDoComentario,
): HTMLElement {
  const { nucleo } = praca;
  const { pedir, tentar } = nucleo;
  const { id, autor, texto, criado_em: criadoEm, possoApagar } = comentario;

  const reagir = (emoji: string) =>
    escolher(`comentário ${id} ${emoji}`, emoji, async () => {
      const resposta = await tentar(pedir('POST', `/comunidade/comentarios/${id}/reagir`, { emoji }));
      if (!resposta) return;
      // The object is replaced in part, not copied, because pintar reads comentario.reacoes afresh
      // on each call. Without an answer, both the object and the drawn reactions stay as they
      // were.
      comentario.reacoes = resposta.reacoes;
      pintar();
    });
  async function apagar(): Promise<void> {
    botaoDeApagar.disabled = true;
    const resposta = await tentar(pedir('DELETE', `/comunidade/comentarios/${id}`));
    // Enabled again before the result is looked at, so a deletion that failed can be tried once
    // more.
    botaoDeApagar.disabled = false;
    if (!resposta) return;
    // The answer may come without a post; the row still goes away through aoApagar.
    if (resposta.post) praca.atualizar(resposta.post);
    aoApagar();
  }

  const { foto, nome } = quem(praca, autor, 'avatar avatar-p');
  const reacoes = el('div', { class: 'msg-reacoes' });
  const acao = (escrito: string, aoClicar: () => unknown, classe?: string) =>
    botao(escrito, aoClicar, { class: classe });
  const botaoDeReagir = acao('Reagir', () => abrirReacoes(nucleo, botaoDeReagir, reagir));
  // Created in every case because apagar switches it off and on, but placed in the row only when
  // possoApagar is set or the post is the reader's own.
  const botaoDeApagar = acao('Apagar', apagar, 'perigo');
  const pintar = () => pintarReacoes(nucleo, reacoes, comentario.reacoes, reagir);
  pintar();
  return el(
    'div',
    { class: 'comentario' },
    foto,
    el(
      'div',
      { class: 'comentario-corpo' },
      el('p', {}, nome, ' ', textoComLinks(texto)),
      reacoes,
      el(
        'div',
        { class: 'comentario-meta' },
        el('span', { title: diaEHora(criadoEm) }, haQuanto(criadoEm)),
        acao('Responder', () => aoResponder(comentario)),
        botaoDeReagir,
        (possoApagar || post.meu) && botaoDeApagar,
      ),
    ),
  );
}
