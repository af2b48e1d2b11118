/*
 * Builds the badges that tell who a person is, in two forms. The exported seloX builders return a
 * full badge with emoji or drawing, words and a title. selos picks the ones a person has and
 * passes each through soIcone, which strips the words and moves the explanation to the tooltip
 * data. Donor levels go through nivelOuPrimeiro, so text, class and icon agree even for an unknown
 * level.
 */
import { infoNivel, NIVEIS_DOADOR, type NivelDeDoador, reais } from '../regras/doadores.ts';
import { el } from './dom.ts';

/** O que se lê de uma pessoa para escolher os selos. Mensagens trazem `steamTag` como 0 ou 1. */
export interface PessoaComSelos {
  bot?: boolean;
  fundador?: boolean;
  doador?: number | boolean | null;
  parceiro?: boolean;
  steamTag?: boolean | number;
}

/**
 * Shapes made with plain createElement would be unknown HTML elements and draw nothing, hence the
 * namespace.
 */
const SVG = 'http://www.w3.org/2000/svg';

type Traco = readonly [nome: 'path' | 'circle' | 'polygon', atributos: Record<string, string | number>];

/**
 * The class goes in through setAttribute because className is not a writable string on SVG
 * elements. The drawing is hidden from screen readers, so its wrapper has to carry the meaning.
 */
function desenho(classe: string, tracos: readonly Traco[]): SVGSVGElement {
  const svg = document.createElementNS(SVG, 'svg');
  svg.setAttribute('viewBox', '0 0 24 24');
  svg.setAttribute('class', classe);
  svg.setAttribute('aria-hidden', 'true');
  for (const [nome, atributos] of tracos) {
    const traco = document.createElementNS(SVG, nome);
    for (const [atributo, valor] of Object.entries(atributos)) traco.setAttribute(atributo, String(valor));
    svg.append(traco);
  }
  return svg;
}

const CORACAO =
  'M12 20.6C12 20.6 4.7 16.2 2.7 11.7C1.3 8.3 3.4 4.6 7 4.6C9 4.6 10.5 5.6 12 7.5C13.5 5.6 15 4.6 17 4.6C20.6 4.6 22.7 8.3 21.3 11.7C19.3 16.2 12 20.6 12 20.6Z';
const CHAMA =
  'M12.2 2C12.9 5.3 11.3 7.3 9.7 9.1C8.2 10.8 6.6 12.6 6.6 15.3A5.4 5.4 0 0 0 17.4 15.3C17.4 13.2 16.4 11.5 15.2 10.2C15.3 11.8 14.6 13 13.5 13.5C14 9.6 13.4 5.1 12.2 2Z';
const FACETAS = 'M2.5 9.1H21.5M9.3 9.1L12 20.8L14.7 9.1M11.1 3.5L9.3 9.1M12.9 3.5L14.7 9.1';

/**
 * Position is the level minus one, so this order must follow NIVEIS_DOADOR. The facet lines set
 * fill to none themselves, otherwise they would inherit the fill that iconeDoador puts on the
 * whole drawing.
 */
const ICONES_DE_DOADOR: readonly (readonly Traco[])[] = [
  [['path', { d: CORACAO }]],
  [['polygon', { points: '13.6,2 4.5,13.4 10.8,13.4 9.9,22 19.5,10.1 13.1,10.1' }]],
  [['path', { d: CHAMA }]],
  [
    ['polygon', { points: '6.6,3.5 17.4,3.5 21.5,9.1 12,20.8 2.5,9.1' }],
    [
      'path',
      {
        d: FACETAS,
        fill: 'none',
        stroke: '#000',
        'stroke-opacity': 0.28,
        'stroke-width': 1.1,
        'stroke-linejoin': 'round',
      },
    ],
  ],
  [['polygon', { points: '12,2.6 14.8,8.4 21.2,9.2 16.5,13.6 17.7,19.9 12,16.8 6.3,19.9 7.5,13.6 2.8,9.2 9.2,8.4' }]],
];

/** Um nível que não existe desenha o primeiro. */
const nivelOuPrimeiro = (nivel: number): NivelDeDoador => infoNivel(nivel) ?? (NIVEIS_DOADOR[0] as NivelDeDoador);

export function iconeDoador(nivel: number): SVGSVGElement {
  // Level 4 reads index 3; level 7 does not exist, becomes level 1 and reads index 0. A level
  // without a drawing here yields an empty SVG instead of an error.
  const icone = desenho('icone-doador', ICONES_DE_DOADOR[nivelOuPrimeiro(nivel).nivel - 1] ?? []);
  icone.setAttribute('fill', 'currentColor');
  return icone;
}

const traco = (d: string, largura: number): Traco => [
  'path',
  { d, fill: 'none', stroke: 'currentColor', 'stroke-width': largura, 'stroke-linecap': 'round' },
];

/**
 * Nothing sets a fill on the root here, so each shape brings its own colour settings.
 */
const iconeSteam = (): SVGSVGElement =>
  desenho('icone-steam', [
    ['circle', { cx: 15.5, cy: 8.5, r: 4.2, fill: 'none', stroke: 'currentColor', 'stroke-width': 2.2 }],
    ['circle', { cx: 15.5, cy: 8.5, r: 1.7, fill: 'currentColor' }],
    traco('M3 13.2L9.6 16', 2.4),
    traco('M9.3 16.6L12.6 11.5', 2.2),
    ['circle', { cx: 8.6, cy: 17.2, r: 2.7, fill: 'currentColor' }],
  ]);

/**
 * The emoji sits in its own span and the words are a bare text node beside it. soIcone depends on
 * that split: it drops text nodes and keeps elements.
 */
const selo = (classe: string, titulo: string, emoji: string, texto: string): HTMLElement =>
  el('span', { class: classe, title: titulo }, el('span', { class: 'selo-emoji' }, emoji), texto);

export function seloDoador(nivel = 1): HTMLElement {
  // From here on numero is used, not the argument: seloDoador(9) gets the class selo-doador-1 and
  // the text of level 1.
  const { nivel: numero, emoji, nome, centavos } = nivelOuPrimeiro(nivel);
  const titulo = `Doador nível ${numero} do Quorbel (${reais(centavos)} ou mais doados)`;
  return selo(`selo-doador selo-doador-${numero}`, titulo, emoji, ` ${nome}`);
}

export const seloFundador = (): HTMLElement => selo('selo-fundador', 'Criador do Quorbel', '👑', ' CEO - Founder');
export const seloParceiro = (): HTMLElement =>
  selo('selo-parceiro', 'Mandou um feedback que ajudou a melhorar o Quorbel', '🤝', ' Feedback Parceiro');
export const seloBot = (): HTMLElement =>
  selo('selo-bot', 'Conta automática do Quorbel — atende /play no chat', '🤖', ' BOT');
/**
 * The word is a direct text node, so the icon form is left with the drawing alone.
 */
export const seloSteam = (): HTMLElement =>
  el('span', { class: 'selo-steam', title: 'Conectou a Steam ao Quorbel' }, iconeSteam(), 'Steam');

export function emblemaDoador(nivel: number, classe = ''): HTMLElement {
  const { nivel: numero, nome } = nivelOuPrimeiro(nivel);
  // The extra class brings its space along only when there is one: 'atual' gives 'emblema-doador
  // emblema-doador-1 atual', and an empty one leaves no trailing space.
  const classes = `emblema-doador emblema-doador-${numero}${classe && ` ${classe}`}`;
  return el('span', { class: classes, title: `Doador ${nome}` }, iconeDoador(numero));
}

/** Ao lado de um nome o selo é só o ícone; o resto vai para o balão. */
function soIcone(marca: HTMLElement, nome: string): HTMLElement {
  // childNodes is live, and removing while walking it would skip nodes, so a copy is walked.
  for (const filho of [...marca.childNodes]) if (filho.nodeType === Node.TEXT_NODE) filho.remove();
  marca.classList.add('selo-icone');
  marca.dataset.dica = nome;
  if (marca.title) marca.dataset.dicaSub = marca.title;
  // A title left in place would bring up the browser's own tooltip beside the balloon.
  marca.removeAttribute('title');
  // With the words gone, the role and label are what gives the badge a name for screen readers.
  marca.setAttribute('role', 'img');
  marca.setAttribute('aria-label', nome);
  return marca;
}

/** Os selos de uma pessoa, na ordem em que aparecem depois do nome. */
export function selos(pessoa: PessoaComSelos | null | undefined): HTMLElement[] {
  if (!pessoa) return [];
  // Undefined becomes NaN and then 0, and null and false become 0 as well; 0 means no donor badge.
  const nivel = pessoa.doador === true ? 1 : Number(pessoa.doador) || 0;
  // A condition that fails leaves false, 0 or undefined in its place, and the filter drops those
  // without disturbing the order.
  return [
    pessoa.bot && soIcone(seloBot(), 'Bot'),
    pessoa.fundador && soIcone(seloFundador(), 'CEO - Founder'),
    nivel && soIcone(seloDoador(nivel), `Doador ${nivelOuPrimeiro(nivel).nome}`),
    pessoa.parceiro && soIcone(seloParceiro(), 'Feedback Parceiro'),
    pessoa.steamTag && soIcone(seloSteam(), 'Steam'),
  ].filter((marca): marca is HTMLElement => Boolean(marca));
}
