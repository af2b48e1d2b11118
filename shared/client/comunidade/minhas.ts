/*
 * Builds the column of a person's own posts: totals on top, cards in the middle, and a foot
 * holding the status, a notice or the button for the next page. carregar empties the list and the
 * cursor, then hands over to carregarMais, which fetches one page, moves the cursor and repaints
 * header and foot. A card that leaves the screen starts carregar again, so the totals come fresh
 * with the new first page.
 */
import type { Publicacao } from '../../protocolo/comunidade.ts';
import type { PaginaDoAutor } from '../../protocolo/rotas.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { criarCartao } from './cartao.ts';
import { type CriarSecao, criarLeitura } from './secao.ts';
import { CONTA_SUSPENSA } from './textos.ts';
import { vazio } from './vazio.ts';

const total = (quantos: number, um: string, muitos: string) =>
  el('span', {}, el('b', {}, String(quantos)), el('small', {}, quantos === 1 ? um : muitos));

/** Tudo o que a própria pessoa publicou, da mais nova à mais antiga. */
export const criarMinhas: CriarSecao = (praca, quadro) => {
  const { pedir, pagina, avatar } = praca.nucleo;
  const ler = criarLeitura(praca, quadro, 'minhas');
  const cabeca = el('header', { class: 'minhas-cabeca' });
  const lista = el('div', { class: 'publicacoes' });
  const pe = el('div', { class: 'publicacoes-pe' });
  let ultima: Publicacao | undefined;

  function pintarCabeca({ publicacoes, curtidas, comentarios }: PaginaDoAutor['resumo']): void {
    const { eu } = pagina.estado;
    if (!eu) return;
    cabeca.replaceChildren(
      avatar(eu, 'avatar avatar-g'),
      el('span', { class: 'pessoa-texto' }, el('b', {}, eu.usuario), el('small', {}, 'Suas publicações na Comunidade')),
      el(
        'div',
        { class: 'minhas-totais' },
        total(publicacoes, 'publicação', 'publicações'),
        total(curtidas, 'curtida', 'curtidas'),
        total(comentarios, 'comentário', 'comentários'),
      ),
    );
  }

  async function carregarMais(): Promise<void> {
    const eu = pagina.euId();
    if (!eu) return;
    pe.replaceChildren(el('small', { role: 'status' }, 'Carregando…'));
    // The cursor is the id of the last post received: after a page with ids 9, 7 and 4 the next
    // request carries ?antesDe=4. The first page sends no cursor.
    const antesDe = ultima ? (`?antesDe=${ultima.id}` as const) : '';
    const resposta = await ler(pedir('GET', `/comunidade/usuarios/${encodeURIComponent(eu)}/posts${antesDe}`));
    // undefined leaves the foot as it is; any other empty answer clears the loading text first and
    // then stops.
    if (resposta === undefined) return;
    pe.replaceChildren();
    if (!resposta) return;
    const { posts, temMais, resumo } = resposta;
    // An empty page keeps the old cursor, so ultima stays undefined only while no post has arrived
    // since carregar. The choice of foot below relies on that.
    ultima = posts.at(-1) ?? ultima;
    lista.append(...posts.map((post) => criarCartao(praca, post, { aoSair: carregar }).elemento));
    pintarCabeca(resumo);
    if (!ultima && resumo.publicacoes > 0) {
      // As de uma conta suspensa não aparecem nem para ela, mas ela publicou.
      pe.append(el('div', { class: 'caixa-aviso' }, CONTA_SUSPENSA));
    } else if (!ultima) {
      const publicar = botao('Publicar algo', () => quadro.abrir('mural'), { class: 'btn btn-primario' });
      pe.append(vazio('📝', 'Você ainda não publicou nada. Que tal começar agora?', publicar));
    } else if (temMais) {
      pe.append(botao('Carregar mais', carregarMais));
    }
  }

  function carregar(): void {
    ultima = undefined;
    lista.replaceChildren();
    carregarMais();
  }
  return { area: el('div', { class: 'coluna' }, cabeca, lista, pe), carregar };
};
