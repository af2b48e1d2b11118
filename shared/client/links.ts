import { el } from './dom.ts';

/** Um endereço escrito no meio de um texto. Colado a uma letra, é parte de uma palavra. */
const RE_LINK = /(?<![\p{L}\p{N}_])(?:https?:\/\/|www\.)[^\s<>"'`]+/giu;
const PONTUACAO_FINAL = new Set('.,;:!?)]}>\'"*_~');

export type ParteDoTexto = { texto: string } | { link: string; href: string };

/** A pontuação do fim é da frase, menos o parêntese que fecha um aberto dentro do próprio endereço. */
function semPontuacaoFinal(achado: string): string {
  let fim = achado.length;
  while (PONTUACAO_FINAL.has(achado.charAt(fim - 1))) fim--;
  const fechaOProprio = achado.charAt(fim) === ')' && achado.includes('(');
  return achado.slice(0, fechaOProprio ? fim + 1 : fim);
}

function enderecoDe(link: string): string | null {
  const completo = /^https?:\/\//i.test(link) ? link : `https://${link}`;
  if (!URL.canParse(completo)) return null;
  const { hostname, href } = new URL(completo);
  return hostname.includes('.') || hostname === 'localhost' ? href : null;
}

/** Separa um texto em pedaços comuns e links. */
export function partesComLinks(texto: string): ParteDoTexto[] {
  const partes: ParteDoTexto[] = [];
  let lido = 0;
  for (const { 0: achado, index } of texto.matchAll(RE_LINK)) {
    const link = semPontuacaoFinal(achado);
    const href = enderecoDe(link);
    if (!href) continue;
    if (index > lido) partes.push({ texto: texto.slice(lido, index) });
    partes.push({ link, href });
    lido = index + link.length;
  }
  if (lido < texto.length) partes.push({ texto: texto.slice(lido) });
  return partes;
}

/** O texto de uma pessoa com os links prontos para clicar. Nada dele vira marcação. */
export function textoComLinks(texto: string): DocumentFragment {
  const fragmento = document.createDocumentFragment();
  for (const parte of partesComLinks(texto)) {
    if ('texto' in parte) fragmento.append(parte.texto);
    else {
      const { link, href } = parte;
      const atributos = { class: 'msg-link', href, title: href, target: '_blank', rel: 'noopener noreferrer nofollow' };
      fragmento.append(el('a', atributos, link));
    }
  }
  return fragmento;
}
