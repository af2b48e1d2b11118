/*
 * Finds a publication's address in a message and shows that publication as a button. The button is
 * returned at once and filled in by mostrar when the request ends. aoTocar holds what a tap does
 * at each stage: nothing while loading, open when ready, try again after a failure.
 */
import { ErroApi } from '../api.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { fotoUrl } from './fotos.ts';

/**
 * The closing \b makes an id of 13 digits match nothing instead of being cut to its first 12.
 * Twelve digits also fit a Number exactly.
 */
const RE_PUBLICACAO = /\/app\?post=(\d{1,12})\b/;

/** A primeira publicação de que um texto dá o endereço. */
export function postNoTexto(texto: string): number | null {
  const id = RE_PUBLICACAO.exec(texto)?.[1];
  return id ? Number(id) : null;
}

/** Uma publicação mandada numa conversa. Tem a mesma altura enquanto vem, pronta ou indisponível. */
export function cartaoNoChat(
  id: number,
  { pedir, plataforma, avatar }: Pick<Nucleo, 'pedir' | 'plataforma' | 'avatar'>,
  { aoAbrir }: { aoAbrir: (id: number) => unknown },
): HTMLElement {
  const nome = el('b');
  const texto = el('span');
  const linha = el('span', { class: 'cartao-post-linha' }, el('span', { class: 'cartao-post-texto' }, nome, texto));
  const pe = el('small');
  let aoTocar = () => {};
  const cartao = el(
    'button',
    { type: 'button', class: 'cartao cartao-post', onclick: () => aoTocar() },
    el('span', { class: 'cartao-convite-rotulo' }, 'Publicação na Comunidade'),
    linha,
    pe,
  );

  async function mostrar(): Promise<void> {
    // Clears the retry before asking again, so a second tap while loading starts no second
    // request.
    aoTocar = () => {};
    nome.textContent = 'Carregando…';
    texto.textContent = '';
    try {
      const { post } = await pedir('GET', `/comunidade/posts/${id}`);
      nome.textContent = post.autor.usuario;
      texto.textContent = post.texto || 'Publicou uma foto';
      linha.prepend(avatar(post.autor));
      if (post.imagem) linha.append(el('img', { alt: '', loading: 'lazy', src: fotoUrl(plataforma, post) }));
      pe.textContent = `♥ ${post.curtidas} · 💬 ${post.comentarios} · toque para abrir`;
      aoTocar = () => aoAbrir(id);
    } catch (erro) {
      // Uma linha que caiu não diz nada da publicação.
      if (!(erro instanceof ErroApi) || erro.status !== 404) {
        nome.textContent = 'Não consegui carregar.';
        texto.textContent = 'Toque para tentar de novo.';
        aoTocar = mostrar;
        return;
      }
      // A 404 is final: the button is disabled and no retry is set. Any other failure has already
      // returned above.
      nome.textContent = 'Publicação indisponível';
      texto.textContent = 'Ela foi apagada ou não está visível para você.';
      cartao.classList.add('invalido');
      cartao.disabled = true;
    }
  }
  mostrar();
  return cartao;
}
