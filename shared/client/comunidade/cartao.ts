/*
 * Builds the card of one publication and keeps it current while it is on screen or its comment
 * sheet is open. Likes, reactions and comments go to the server; an updated post comes back
 * through cartao.atualizar, which copies it into the shared post object and repaints. The card and
 * its sheet work on the same actions, and each repaint of the card repaints the open sheet too.
 * The finished card is handed to praca.acrescentar last, once it has been painted.
 */
import type { Publicacao } from '../../protocolo/comunidade.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import { semEsticar } from '../imagens.ts';
import { textoComLinks } from '../links.ts';
import { escolher } from '../reacoes.ts';
import { comTeclado } from '../ui/index.ts';
import { cabecaDoPost } from './autor.ts';
import { caixaDeComentar } from './caixa.ts';
import { ligarCliques } from './cliques.ts';
import { compartilhar } from './compartilhar.ts';
import { botaoDeCurtir, criarCurtida } from './curtida.ts';
import { guardarFoco } from './foco.ts';
import { abrirFolha, type Folha } from './folha.ts';
import { fotoUrl, verFoto } from './fotos.ts';
import { botaoDeOpcoes } from './opcoes.ts';
import type { Cartao, Praca } from './praca.ts';
import { botaoDeReagir, pintarReacoes } from './reacoes.ts';

/** Um texto maior do que isto se lê como texto, e não como cartaz. */
const CARTAZ_MAX = 220;
const COR_PADRAO = '#7c5cff';

/**
 * Without a photo, the text itself fills the stage: 220 characters still show as a poster, 221 get
 * the 'longo' class. With a photo, the text is left to the caption below.
 */
function palcoDe({ nucleo }: Praca, post: Publicacao): HTMLElement {
  const { plataforma } = nucleo;
  if (!post.imagem) {
    return el(
      'div',
      { class: 'publicacao-palco so-texto', style: `--cor-autor:${post.autor.cor || COR_PADRAO}` },
      el('p', { class: post.texto.length > CARTAZ_MAX && 'longo' }, textoComLinks(post.texto)),
    );
  }
  // Serves errors as well, so a photo that fails does not leave the loading skeleton up for good.
  // It names palco before that is declared, which works because it only runs once src is set,
  // after palco exists.
  const chegou = () => palco.classList.remove('midia-esqueleto', 'carregando');
  const foto = el('img', {
    alt: `Foto publicada por ${post.autor.usuario}`,
    draggable: 'false',
    loading: 'lazy',
    onload: chegou,
    onerror: chegou,
  });
  semEsticar(foto);
  comTeclado(foto, () => verFoto(nucleo, post));
  const palco = el('div', { class: 'publicacao-palco midia-esqueleto carregando' }, foto);
  foto.src = fotoUrl(plataforma, post);
  return palco;
}

interface OpcoesDoCartao {
  /** Acabou de ser publicada por aqui. */
  chegando?: boolean;
  /** Depois de sair da tela. */
  aoSair?: (cartao: Cartao) => void;
}

/** Uma publicação, com tudo o que se faz com ela. */
export function criarCartao(praca: Praca, post: Publicacao, { chegando = false, aoSair }: OpcoesDoCartao = {}): Cartao {
  const { nucleo } = praca;
  let folha: Folha | null = null;

  // pintar is handed over here but uses coracao, quantos and others declared further down; calling
  // it before they exist would throw.
  const { curtir, chegou } = criarCurtida(praca, post, pintar);
  // For gestures that may repeat, such as several quick clicks on the photo: it can only add a
  // like, never take one back.
  const curtirDeVez = () => {
    if (!post.curti) curtir(true);
  };
  const reagir = (emoji: string) =>
    escolher(`publicação ${post.id} ${emoji}`, emoji, async () => {
      const resposta = await nucleo.tentar(nucleo.pedir('POST', `/comunidade/posts/${post.id}/reagir`, { emoji }));
      if (resposta) praca.atualizar(resposta.post);
    });
  function abrirComentarios(): void {
    // One sheet per card: a second call while it is open does nothing. aoFechar must clear folha,
    // or the comments could not be opened again and vivo would stay true.
    folha ??= abrirFolha(praca, cartao, {
      curtir,
      curtirDeVez,
      reagir,
      aoFechar() {
        folha = null;
      },
    });
  }

  const palco = palcoDe(praca, post);
  // Only a photo has something to enlarge, so a text stage passes no second action.
  ligarCliques(palco, curtirDeVez, post.imagem ? () => verFoto(nucleo, post) : undefined);
  const coracao = botaoDeCurtir(post, curtir, { comNumero: true });
  const quantos = el('span', { class: 'quantas' });
  const comentar = botao([icone(ICONES.mensagem), quantos], abrirComentarios, {
    class: 'publicacao-acao',
    title: 'Comentar',
  });
  const reacoes = el('div', { class: 'msg-reacoes' });
  const ver = el('button', { type: 'button', class: 'publicacao-ver', onclick: abrirComentarios });
  const previa = el('div', { class: 'publicacao-previa', onclick: abrirComentarios });
  const caixa = caixaDeComentar(praca, post, 'cartao');
  // A comment written on the card also enters the sheet if that is open; otherwise the count and
  // preview are enough.
  caixa.aoComentar = (comentario) => folha?.entrar(comentario);
  caixa.form.classList.add('rapida');

  const elemento = el(
    'article',
    { class: chegando ? 'cartao publicacao chegando' : 'cartao publicacao', 'data-post-id': post.id },
    cabecaDoPost(
      praca,
      post,
      botaoDeOpcoes(praca, () => cartao, 'Mais opções da publicação'),
    ),
    palco,
    el(
      'div',
      { class: 'publicacao-acoes' },
      coracao.botao,
      botaoDeReagir(nucleo, 'publicacao-acao', reagir),
      comentar,
      botao([icone(ICONES.enviar), 'Compartilhar'], () => compartilhar(praca, post), {
        class: 'publicacao-acao compartilhar',
        title: 'Compartilhar numa sala ou conversa',
      }),
    ),
    el(
      'div',
      { class: 'publicacao-corpo' },
      reacoes,
      post.imagem !== null &&
        post.texto !== '' &&
        el('p', { class: 'publicacao-legenda' }, el('b', {}, post.autor.usuario), ' ', textoComLinks(post.texto)),
      ver,
      previa,
    ),
    caixa.form,
  );

  /** Só o que muda: no que se está escrevendo ninguém mexe. */
  function pintar(): void {
    // The photo, the caption and the text are built once and not redrawn here, so a change to them
    // in post would not show. With 0 comments the link is hidden, with 1 it is singular, and from
    // 2 on it gives the total.
    const { comentarios } = post;
    coracao.pintar();
    quantos.textContent = comentarios > 0 ? String(comentarios) : '';
    comentar.ariaLabel = comentarios > 0 ? `Comentar: ${comentarios}` : 'Comentar';
    pintarReacoes(nucleo, reacoes, post.reacoes, reagir);
    ver.hidden = comentarios === 0;
    ver.textContent = comentarios === 1 ? 'Ver 1 comentário' : `Ver todos os ${comentarios} comentários`;
    previa.replaceChildren(
      ...post.previa.map(({ usuario, texto }) => el('span', {}, el('b', {}, usuario), ` ${texto}`)),
    );
    previa.hidden = post.previa.length === 0;
    folha?.pintar();
  }

  const cartao: Cartao = {
    elemento,
    post,
    // A card taken off the page still counts as alive while its sheet is open, as happens when a
    // publication is opened on its own and never put in a list.
    vivo: () => elemento.isConnected || folha !== null,
    atualizar(novo) {
      // Copies into the same object instead of replacing it: the like, the comment box and the
      // click handlers all hold this post and would otherwise go on reading old values.
      Object.assign(post, novo);
      chegou();
      pintar();
    },
    abrirComentarios,
    sair(nota) {
      folha?.fechar();
      // The container is looked up before the card leaves the page, because afterwards closest
      // would no longer reach it. Focus then goes to the note's button, or to the container when
      // there is none, so keyboard users keep their place.
      const corpo = elemento.closest<HTMLElement>('.comunidade-corpo');
      if (nota) elemento.replaceWith(nota);
      else elemento.remove();
      aoSair?.(cartao);
      if (corpo) guardarFoco(nota?.querySelector('button') ?? corpo);
    },
  };
  pintar();
  praca.acrescentar(cartao);
  return cartao;
}
