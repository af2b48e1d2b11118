import type { Pedir } from '../../protocolo/pedir.ts';
import type { Previa } from '../../protocolo/registros.ts';
import { ErroApi } from '../api.ts';
import { el } from '../dom.ts';
import { partesComLinks } from '../links.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { cartaoPrevia } from './cartao.ts';

const MAX_PREVIAS = 500;
/** Link → o cartão dele, ou nada quando o site não tem o que mostrar. */
const prontas = new Map<string, Previa | null>();
const buscando = new Map<string, Promise<Previa | null>>();

/** Só o primeiro link de uma mensagem tem cartão. */
export const linkParaPrevia = (texto: string): string | null =>
  partesComLinks(texto).find((parte) => 'href' in parte)?.href ?? null;

function guardar(href: string, previa: Previa | null): void {
  const [maisAntiga] = prontas.keys();
  if (prontas.size >= MAX_PREVIAS && maisAntiga !== undefined) prontas.delete(maisAntiga);
  prontas.set(href, previa);
}

/** Um pedido por link. Uma recusa vale até a página fechar; a linha que caiu e o limite cheio, não. */
export function buscarPrevia(href: string, pedir: Pedir): Promise<Previa | null> {
  const pronta = prontas.get(href);
  if (pronta !== undefined) return Promise.resolve(pronta);
  const emCurso = buscando.get(href);
  if (emCurso) return emCurso;
  const nova = pedir('GET', `/previa?url=${encodeURIComponent(href)}`)
    .then(({ previa }) => {
      guardar(href, previa);
      return previa;
    })
    // Também a resposta que chegou pela metade.
    .catch((erro) => {
      if (erro instanceof ErroApi && erro.status !== 429) guardar(href, null);
      return null;
    })
    .finally(() => buscando.delete(href));
  buscando.set(href, nova);
  return nova;
}

/**
 * O lugar do cartão: já pintado se o link é conhecido, para um redesenho não piscar. O que muda nele depois passa por
 * `crescer`, e quem lê a conversa não sai do lugar.
 */
export function vagaDaPrevia(
  href: string,
  { pedir, trazer }: Pick<Nucleo, 'pedir' | 'trazer'>,
  crescer: (fazer: () => void) => void,
): HTMLElement {
  const vaga = el('div', { class: 'previa-vaga' });
  const pintar = (previa: Previa | null) => {
    if (previa) vaga.append(cartaoPrevia(previa, { crescer, trazer }));
    else vaga.remove();
  };
  const pronta = prontas.get(href);
  if (pronta) pintar(pronta);
  if (pronta !== undefined) return vaga;
  buscarPrevia(href, pedir).then((previa) => crescer(() => pintar(previa)));
  return vaga;
}
