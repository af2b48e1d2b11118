import type { Publicacao } from '../../protocolo/comunidade.ts';
import type { PaginaDePublicacoes } from '../../protocolo/rotas.ts';
import { textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { criarCartao } from './cartao.ts';
import type { Cartao } from './praca.ts';
import { criarPublicar } from './publicar.ts';
import type { CriarSecao } from './secao.ts';
import { CONTA_SUSPENSA } from './textos.ts';
import { vazio } from './vazio.ts';

/** A maior semente que o servidor distingue. */
const SEMENTES = 2_147_483_647;
/** A página seguinte já está aqui quando quem rola chega ao fim desta. */
const ADIANTE = '600px';

type Situacao = 'carregando' | 'falhou' | 'parada';

/** O mural: as publicações de todo mundo, embaralhadas de novo a cada visita. */
export const criarMural: CriarSecao = (praca, { corpo, girar }) => {
  const { pedir, pagina, aviso } = praca.nucleo;
  let semente = 0;
  let cartoes: Cartao[] = [];
  /** O que já esteve aqui desde que se embaralhou, e não volta com uma página que vinha quando saiu. */
  const vistas = new Set<number>();
  let temMais = false;
  let situacao: Situacao = 'parada';
  /** O pedido que vale. Um recarregar não espera pelo anterior, e a resposta dele já não interessa. */
  let atual: Promise<unknown> | null = null;
  let observador: IntersectionObserver | null = null;

  const lista = el('div', { class: 'publicacoes' });
  const pe = el('div', { class: 'publicacoes-pe' });
  const { form, termos } = criarPublicar(praca, (post) => {
    // Um recarregar no meio do envio já pode tê-la trazido.
    if (vistas.has(post.id)) return;
    vistas.add(post.id);
    const cartao = criar(post, true);
    cartoes.unshift(cartao);
    lista.prepend(cartao.elemento);
    pintarPe();
  });
  const suspensa = el('div', { class: 'caixa-aviso publicar-suspenso' }, CONTA_SUSPENSA);
  const coluna = el('div', { class: 'coluna' }, form, termos, suspensa, lista, pe);

  function criar(post: Publicacao, chegando = false): Cartao {
    return criarCartao(praca, post, {
      chegando,
      aoSair(este) {
        cartoes = cartoes.filter((outro) => outro !== este);
        pintarPe();
      },
    });
  }

  function conteudoDoPe(): HTMLElement {
    if (situacao === 'carregando') return el('small', { role: 'status' }, 'Carregando…');
    // Depois de uma falha quem decide tentar de novo é a pessoa.
    if (situacao === 'falhou' || temMais) {
      return botao('Carregar mais', carregarMais);
    }
    if (cartoes.length > 0) return el('small', {}, 'Você viu tudo por enquanto ✨');
    return vazio('🌱', 'Ainda não tem nada por aqui. Seja a primeira pessoa a publicar!');
  }

  function pintarPe(): void {
    observador?.disconnect();
    const conteudo = conteudoDoPe();
    pe.replaceChildren(conteudo);
    if (situacao !== 'parada' || !temMais) return;
    observador = new IntersectionObserver(
      (vistos) => {
        if (praca.visivel() && vistos.some(({ isIntersecting }) => isIntersecting)) carregarMais();
      },
      { root: corpo, rootMargin: ADIANTE },
    );
    observador.observe(conteudo);
  }

  function chegou({ posts, temMais: haMais }: PaginaDePublicacoes): void {
    const novas = posts.filter(({ id }) => !vistas.has(id));
    for (const { id } of novas) vistas.add(id);
    const novos = novas.filter(({ autor }) => !praca.recemEscondidos.has(autor.id)).map((post) => criar(post));
    cartoes.push(...novos);
    lista.append(...novos.map(({ elemento }) => elemento));
    temMais = haMais && novas.length > 0;
    situacao = 'parada';
  }

  async function carregar(): Promise<void> {
    const antes = pagina.estado.comunidade;
    praca.recemEscondidos.clear();
    const pedido = pedir('GET', `/comunidade/posts?semente=${semente}&pular=${cartoes.length}`);
    atual = pedido;
    situacao = 'carregando';
    girar(pedido);
    pintarPe();
    try {
      const { suspenso, moderador, denuncias, avisos, ...publicacoes } = await pedido;
      if (pedido !== atual) return;
      // O que se anunciou, leu ou decidiu enquanto a página vinha é mais novo do que ela.
      const agora = pagina.estado.comunidade;
      const contagens = agora === antes ? { denuncias, avisos } : {};
      pagina.mudar({ comunidade: { ...agora, suspenso, moderador, ...contagens } });
      coluna.classList.toggle('suspenso', suspenso);
      chegou(publicacoes);
    } catch (erro) {
      if (pedido !== atual) return;
      temMais = false;
      situacao = 'falhou';
      aviso(textoDaFalha(erro), true);
    }
    pintarPe();
  }
  function carregarMais(): void {
    if (situacao !== 'carregando') carregar();
  }

  return {
    area: coluna,
    carregar() {
      semente = Math.floor(Math.random() * SEMENTES);
      cartoes = [];
      vistas.clear();
      temMais = false;
      lista.replaceChildren();
      praca.aVista();
      corpo.scrollTop = 0;
      carregar();
    },
  };
};
