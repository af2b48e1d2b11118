import type { Previa } from '../../protocolo/registros.ts';
import { PIXELS_MAX } from '../../regras/imagens.ts';
import { el } from '../dom.ts';
import { comEsqueleto } from '../imagens.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { verMidia } from '../visor/index.ts';

const FORA = { target: '_blank', rel: 'noopener noreferrer nofollow' };

/**
 * Uma imagem que não vem leva embora o lugar dela, e uma imensa também: ela só ocupa memória quando se mostra. Se ela se
 * mexe daqui não se sabe, e seis que se mexiam, das maiores que alguém pode mandar, ocuparam dois gigabytes. O site que a
 * hospeda não sabe onde ela apareceu.
 */
function imagemDeFora(endereco: string, classe: string | null, semImagem: () => void): HTMLImageElement {
  const conferir = () => {
    if (imagem.naturalWidth * imagem.naturalHeight > PIXELS_MAX.aVista.parada) semImagem();
  };
  const imagem = el('img', {
    class: classe,
    alt: '',
    loading: 'lazy',
    referrerpolicy: 'no-referrer',
    onload: conferir,
    onerror: semImagem,
  });
  imagem.src = endereco;
  return imagem;
}

/** O cartão de um link. Tudo nele veio de outro site, e entra como texto. */
export function cartaoPrevia(
  previa: Previa,
  { crescer, trazer }: { crescer: (fazer: () => void) => void; trazer: Nucleo['trazer'] },
): HTMLElement {
  const { tipo, url, imagem, grande, cor, site, autor, titulo, descricao } = previa;
  if (tipo === 'imagem' && imagem) {
    const abrir = (evento: MouseEvent) => {
      evento.preventDefault();
      verMidia(trazer, imagem, 'image/', '', null, { externo: url });
    };
    const link = el('a', { class: 'previa-so-imagem', href: url, ...FORA, onclick: abrir });
    link.append(comEsqueleto(imagemDeFora(imagem, 'anexo-imagem', () => crescer(() => link.remove()))));
    return link;
  }
  const classes = ['previa', imagem && grande && 'grande', tipo === 'youtube' && 'youtube'];
  const cartao = el(
    'div',
    { class: classes.filter(Boolean).join(' ') },
    el(
      'div',
      { class: 'previa-texto' },
      site && el('span', { class: 'previa-site' }, site),
      autor && el('span', { class: 'previa-autor' }, autor),
      titulo && el('a', { class: 'previa-titulo', href: url, title: url, ...FORA }, titulo),
      descricao && el('span', { class: 'previa-desc' }, descricao),
    ),
  );
  if (cor) cartao.style.setProperty('--previa-cor', cor);
  if (!imagem) return cartao;
  // O título já leva ao mesmo lugar, para quem usa o teclado ou ouve a tela.
  const link = el('a', { class: 'previa-imagem', href: url, tabindex: -1, 'aria-hidden': 'true', ...FORA });
  const semImagem = () =>
    crescer(() => {
      link.remove();
      cartao.classList.remove('grande');
    });
  link.append(imagemDeFora(imagem, null, semImagem));
  if (tipo === 'youtube') link.append(el('span', { class: 'previa-play' }));
  cartao.append(link);
  return cartao;
}
