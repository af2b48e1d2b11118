/*
 * Draws a post's comments as threads: a top comment, a button that unfolds, and its replies.
 * carregar fetches the list and entrar adds what the person has just written, in either order,
 * even while the fetch is running. The set of drawn ids keeps a comment that comes both ways from
 * appearing twice, and comments written early are kept aside until the fetch ends. Deleting goes
 * through the callbacks given to each row, which update the thread and tell the caller.
 */
import type { Comentario, Publicacao } from '../../protocolo/comunidade.ts';
import { textoDaFalha } from '../api.ts';
import { el } from '../dom.ts';
import { linhaComentario } from './comentario.ts';
import { guardarFoco } from './foco.ts';
import type { Praca } from './praca.ts';
import { plural } from './textos.ts';

interface Fio {
  elemento: HTMLElement;
  juntar: (resposta: Comentario, abrir?: boolean) => HTMLElement;
}

interface OpcoesDosFios {
  aoResponder: (comentario: Comentario) => void;
  /** Foi apagado, com as respostas que tinha. */
  aoSumir: (comentario: Comentario) => void;
  rolagem: HTMLElement;
}

/** Os comentários de uma publicação: cada um abre um fio, e as respostas dele vêm dobradas embaixo. */
export function criarFios(praca: Praca, post: Publicacao, { aoResponder, aoSumir, rolagem }: OpcoesDosFios) {
  const lista = el('div', { class: 'comentarios' });
  const fios = new Map<number, Fio>();
  /** O que a pessoa escreveu enquanto a lista ainda vinha. */
  let adiantados: Comentario[] | null = [];
  /** A lista pode trazer o que a pessoa escreveu antes de o envio dela terminar. */
  const desenhados = new Set<number>();

  const nota = (texto: string) => el('p', { class: 'dica vazio', role: 'status' }, texto);
  const conferirVazio = () => {
    if (fios.size === 0) lista.replaceChildren(nota('Ainda sem comentários. Comece a conversa!'));
  };

  function novoFio(comentario: Comentario): Fio {
    let aberto = false;
    const respostas = el('div', { class: 'fio-respostas' });
    const abrir = el('button', {
      type: 'button',
      class: 'fio-abrir',
      onclick() {
        aberto = !aberto;
        pintar();
      },
    });
    function pintar(): void {
      // The count comes from the DOM itself, so pintar must run after every reply added or
      // removed. With none left, both the button and the block hide.
      const quantas = respostas.childElementCount;
      abrir.hidden = quantas === 0;
      respostas.hidden = !aberto || quantas === 0;
      abrir.ariaExpanded = String(aberto);
      abrir.textContent = aberto ? 'Ocultar respostas' : `Ver ${plural(quantas, 'resposta', 'respostas')}`;
    }

    desenhados.add(comentario.id);
    const linha = linhaComentario(praca, post, comentario, {
      aoResponder,
      aoApagar() {
        elemento.remove();
        fios.delete(comentario.id);
        aoSumir(comentario);
        conferirVazio();
        guardarFoco(rolagem);
      },
    });
    const elemento = el('div', { class: 'fio' }, linha, abrir, respostas);
    pintar();
    const fio: Fio = {
      elemento,
      juntar(resposta, mostrar = false) {
        desenhados.add(resposta.id);
        const nova = linhaComentario(praca, post, resposta, {
          aoResponder,
          aoApagar() {
            nova.remove();
            aoSumir(resposta);
            pintar();
            guardarFoco(rolagem);
          },
        });
        respostas.append(nova);
        // Can open a closed thread but never closes one the reader has opened.
        aberto ||= mostrar;
        pintar();
        return nova;
      },
    };
    fios.set(comentario.id, fio);
    lista.append(elemento);
    return fio;
  }

  function entrar(comentario: Comentario): void {
    if (desenhados.has(comentario.id)) return;
    // Once the fetch has ended this is null and nothing more is kept.
    adiantados?.push(comentario);
    // With no thread yet, the list holds only a note about loading or emptiness, which has to go.
    if (fios.size === 0) lista.replaceChildren();
    // A reply whose parent has no thread here gets a thread of its own, so it is still seen.
    const fio = comentario.pai_id === null ? undefined : fios.get(comentario.pai_id);
    if (fio) fio.juntar(comentario, true).scrollIntoView({ block: 'nearest' });
    else {
      novoFio(comentario);
      rolagem.scrollTop = rolagem.scrollHeight;
    }
  }

  async function carregar(): Promise<void> {
    lista.replaceChildren(nota('Carregando comentários…'));
    try {
      const { comentarios } = await praca.nucleo.pedir('GET', `/comunidade/posts/${post.id}/comentarios`);
      lista.replaceChildren();
      fios.clear();
      // Early comments were already marked as drawn. Without this, the loop would skip them after
      // their rows were thrown away.
      desenhados.clear();
      // If the server brings 7 and 8 while 8 and 9 were written early, 7, 8 and 9 are each drawn
      // once.
      for (const comentario of [...comentarios, ...(adiantados ?? [])]) {
        if (desenhados.has(comentario.id)) continue;
        if (comentario.pai_id === null) novoFio(comentario);
        else fios.get(comentario.pai_id)?.juntar(comentario);
      }
      conferirVazio();
    } catch (erro) {
      lista.replaceChildren(el('div', { class: 'caixa-erro', role: 'alert' }, textoDaFalha(erro)));
      // The error replaced every row, so the person's own comments are drawn again below it.
      for (const comentario of adiantados ?? []) novoFio(comentario);
    }
    adiantados = null;
  }

  return { lista, entrar, carregar };
}
