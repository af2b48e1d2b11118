/*
 * Hides an author from the reader's wall and offers two ways back: an undo button in the note left
 * where the post was, and a modal listing everyone hidden. Both go through the same request, with
 * sim telling hide from show. The note carries the author's id in data-autor-id, which lets the
 * modal find and remove it when that person is shown again.
 */
import type { AutorDaComunidade } from '../../protocolo/comunidade.ts';
import { textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { modal } from '../ui/index.ts';
import { guardarFoco } from './foco.ts';
import type { Cartao, Praca } from './praca.ts';

const esconder = ({ nucleo: { pedir, tentar } }: Praca, { id }: AutorDaComunidade, sim: boolean) =>
  tentar(pedir('POST', `/comunidade/ocultos/${encodeURIComponent(id)}`, { sim }));

/** Um botão que não responde duas vezes enquanto o pedido anda. */
function botaoQueEspera(texto: string, fazer: () => Promise<unknown>): HTMLButtonElement {
  const este = botao(texto, async () => {
    este.disabled = true;
    // Expected not to reject: a rejection would skip the next line and leave the button off.
    await fazer();
    este.disabled = false;
  });
  return este;
}

/** Não mostra mais nada de quem publicou. A pessoa não fica sabendo, e dá para voltar atrás. */
export async function esconderAutor(praca: Praca, cartao: Cartao): Promise<void> {
  const { autor } = cartao.post;
  if (!(await esconder(praca, autor, true))) return;
  praca.recemEscondidos.add(autor.id);
  const voltar = botaoQueEspera('Desfazer', async () => {
    if (!(await esconder(praca, autor, false))) return;
    // Looked up before the note is removed, because a detached element no longer has ancestors to
    // search.
    const corpo = nota.closest<HTMLElement>('.comunidade-corpo');
    nota.remove();
    guardarFoco(corpo);
    praca.nucleo.aviso(`As publicações de ${autor.usuario} voltam a aparecer.`);
  });
  const nota = el(
    'div',
    { class: 'cartao publicacao-nota', role: 'status', 'data-autor-id': autor.id },
    el('span', {}, `Você não verá mais publicações de ${autor.usuario} na Comunidade.`),
    voltar,
  );
  // The author's other cards leave without a note and only the clicked one hands it over, so one
  // note stands for all of them.
  for (const outro of praca.aVista()) if (outro !== cartao && outro.post.autor.id === autor.id) outro.sair();
  cartao.sair(nota);
}

/** Quem a pessoa escondeu, e como voltar a ver cada um. */
export async function abrirEscondidos(praca: Praca): Promise<void> {
  const { pedir, avatar } = praca.nucleo;
  const dizer = (texto: string) => el('p', { class: 'dica', role: 'status' }, texto);
  const lista = el('div', { class: 'lista-fixa' }, dizer('Carregando…'));
  // Opens at once with the loading text; the request below fills the same list element afterwards.
  modal({
    titulo: 'Pessoas escondidas do mural',
    sub: 'Você marcou "Não me interessa" numa publicação delas. Elas não ficam sabendo.',
    conteudo: lista,
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });

  function linha(pessoa: AutorDaComunidade): HTMLElement {
    const voltar = botaoQueEspera('Voltar a ver', async () => {
      if (!(await esconder(praca, pessoa, false))) return;
      item.remove();
      // O que o mural ainda diz dela deixou de ser verdade.
      document.querySelector(`[data-autor-id="${pessoa.id}"]`)?.remove();
    });
    const item = el(
      'div',
      { class: 'pessoa' },
      avatar(pessoa),
      el(
        'span',
        { class: 'pessoa-texto' },
        el('span', { class: 'pessoa-nome' }, el('b', {}, pessoa.usuario)),
        el('small', {}, `#${pessoa.codigo ?? ''}`),
      ),
      el('span', { class: 'pessoa-acoes' }, voltar),
    );
    return item;
  }
  try {
    // Uses pedir without tentar, so that a failure lands in the catch and its text takes the place
    // of the list.
    const { pessoas } = await pedir('GET', '/comunidade/ocultos');
    lista.replaceChildren(...(pessoas.length > 0 ? pessoas.map(linha) : [dizer('Você não escondeu ninguém.')]));
  } catch (erro) {
    lista.replaceChildren(dizer(textoDaFalha(erro)));
  }
}
