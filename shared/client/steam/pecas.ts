import folha from '../../../public/css/steam.css?solto';
import { el } from '../dom.ts';
import { carregarFolha } from '../folha-solta.ts';

/** Estas telas pouco se abrem, e trazem a sua folha. Sem ela o texto ainda se lê. */
export const trazerEstilo = () => carregarFolha(new URL(folha, import.meta.url).href).catch(() => {});

/** Uma imagem da Steam. Se ela não vier, o lugar fica, vazio. */
export function arte(endereco: string | null, classe: string): HTMLElement {
  const imagem = el('img', {
    alt: '',
    class: classe,
    loading: 'lazy',
    draggable: 'false',
    referrerpolicy: 'no-referrer',
    onerror: () => {
      imagem.style.visibility = 'hidden';
    },
  });
  if (endereco) imagem.src = endereco;
  else imagem.style.visibility = 'hidden';
  return imagem;
}

export const linkDeFora = (href: string, texto: string): HTMLElement =>
  el('a', { href, target: '_blank', rel: 'noopener noreferrer' }, texto);

/** Só o que se sabe, numa linha. */
export const juntar = (...partes: (string | null | false | 0)[]): string => partes.filter(Boolean).join(' · ');
