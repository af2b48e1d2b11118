import { dobrar } from '../../regras/texto.ts';
import { el } from '../dom.ts';
import { icone, svgIcone } from '../icones.ts';
import type { GrupoDeMenu, MenuDeContexto } from '../ui/index.ts';

const PEQUENO = { lado: 18, traco: 2 };
export const ESCUDO = svgIcone('<path d="M12 3.5 19 6v5.5c0 4.5-3 7.5-7 9-4-1.5-7-4.5-7-9V6z"/>', PEQUENO);
export const PESSOA = svgIcone(
  '<circle cx="12" cy="8.5" r="4"/><path d="M4.5 20c.7-4 3.7-6 7.5-6s6.8 2 7.5 6"/>',
  PEQUENO,
);
export const ALCA = svgIcone('<path d="M9 6v.01M15 6v.01M9 12v.01M15 12v.01M9 18v.01M15 18v.01"/>', PEQUENO);
export const VOLTAR = svgIcone('<path d="M19 12H5M11 6l-6 6 6 6"/>', PEQUENO);

/** O título de uma seção e, embaixo, para que ela serve. */
export const cabeca = (titulo: string, explicacao: string | Node): Node[] => [
  el('h1', {}, titulo),
  el('p', { class: 'dica' }, explicacao),
];

/** A cor de um cargo; sem cor, a do texto apagado. */
export const ponto = (cor: string | null): HTMLElement => el('i', { class: 'ponto', style: cor && `--cor:${cor}` });

export const vazio = (desenho: string, titulo: string, texto: string): HTMLElement =>
  el('div', { class: 'vazio' }, icone(desenho), el('b', {}, titulo), el('p', {}, texto));

/** Uma linha que se liga e desliga. */
export function interruptor(titulo: string, explicacao: string, aoMudar: (ligado: boolean) => void) {
  const marca = el('input', { type: 'checkbox', role: 'switch', onchange: () => aoMudar(marca.checked) });
  const texto = el('span', { class: 'ajuste-texto' }, el('b', {}, titulo), explicacao && el('small', {}, explicacao));
  return { marca, linha: el('label', { class: 'ajuste' }, texto, marca) };
}

/** O menu de um botão da tela, embaixo dele e sem passar da sua direita. */
export const abrirPop = (menu: MenuDeContexto, ancora: HTMLElement, grupos: readonly GrupoDeMenu[]): void =>
  menu.abrir(grupos, ancora, 'aj-pop', { alinhar: 'fim', folga: 6 });

/** Por onde se acha alguém: o nome que aparece na sala e o da conta. */
export const nomeDe = ({ usuario, nome_conta: conta }: { usuario: string; nome_conta: string }): string =>
  dobrar(`${usuario} ${conta}`);
