/*
 * Draws the day's online counts as an SVG line with a filled area, and lets the pointer pick a
 * point from it. The returned function takes each new summary, turns it into points through
 * linhaDoDia and stores them in pontos, which the pointer handler reads. Points are kept in
 * LARGURA by ALTURA units and become percentages or pixels only when an HTML mark or the balloon
 * is placed.
 */
import type { ResumoDeEstatisticas } from '../../protocolo/registros.ts';
import { el } from '../dom.ts';
import { criarDica } from './dica.ts';
import { ALTURA, LARGURA, linhaDoDia, maisPerto, type Ponto, pessoas } from './serie.ts';

const SVG = 'http://www.w3.org/2000/svg';
const QUARTO_DE_HORA_MS = 15 * 60 * 1000;
const RELOGIO = new Intl.DateTimeFormat('pt-BR', { hour: '2-digit', minute: '2-digit' });
export const relogio = (ms: number): string => RELOGIO.format(ms);

function desenho(nome: string, atributos: Record<string, string>): SVGElement {
  const elemento = document.createElementNS(SVG, nome);
  for (const [atributo, valor] of Object.entries(atributos)) elemento.setAttribute(atributo, valor);
  return elemento;
}

/** Quantas pessoas estiveram online nas últimas 24 horas. Apontar para a linha diz quantas e quando. */
export function criarGrafico(lugar: HTMLElement) {
  const area = desenho('polygon', { class: 'grafico-area' });
  const linha = desenho('polyline', { class: 'grafico-linha' });
  // The 150 matches the height serie.ts uses for the line; the grid lines fall at y 122.5, 85 and
  // 47.5.
  const grade = [0.25, 0.5, 0.75].map((parte) => `M0 ${ALTURA - parte * 150}h${LARGURA}`).join('');
  const svg = desenho('svg', {
    viewBox: `0 0 ${LARGURA} ${ALTURA}`,
    preserveAspectRatio: 'none',
    role: 'img',
    'aria-label': 'Pessoas online nas últimas 24 horas',
  });
  svg.append(desenho('path', { class: 'grafico-grade', d: grade }), area, linha);
  // HTML elements laid over the drawing: inside the svg, preserveAspectRatio "none" would stretch
  // the marks with it.
  const mira = el('i', { class: 'grafico-mira', hidden: true });
  const marcaDoPico = el('i', { class: 'grafico-marca pico' });
  const marca = el('i', { class: 'grafico-marca', hidden: true });
  lugar.append(svg, mira, marcaDoPico, marca);
  const dica = criarDica(lugar);
  let pontos: Ponto[] = [];

  const por = ({ style }: HTMLElement, { x, y }: Ponto) => {
    style.left = `${(x / LARGURA) * 100}%`;
    style.top = `${(y / ALTURA) * 100}%`;
  };
  function esconder(): void {
    mira.hidden = true;
    marca.hidden = true;
    dica.esconder();
  }
  function mirar({ clientX }: PointerEvent): void {
    const { left, width, height } = svg.getBoundingClientRect();
    // In a drawing 300 pixels wide, a pointer 150 pixels in gives 0.5 and so x 300; beyond the
    // edges it is held at 0 or 600.
    const ponto = maisPerto(pontos, Math.min(1, Math.max(0, (clientX - left) / width)) * LARGURA);
    if (!ponto) return;
    mira.hidden = false;
    marca.hidden = false;
    mira.style.left = `${(ponto.x / LARGURA) * 100}%`;
    por(marca, ponto);
    // A quarter of an hour from the point, but not past the last one: if that is five minutes
    // later, the range ends there.
    const ate = Math.min(ponto.inicio + QUARTO_DE_HORA_MS, pontos.at(-1)?.inicio ?? 0);
    const quando = ponto === pontos.at(-1) ? 'agora' : `${relogio(ponto.inicio)} – ${relogio(ate)}`;
    dica.mostrar(pessoas(ponto.quantas), quando, (ponto.x / LARGURA) * width, (ponto.y / ALTURA) * height);
  }
  for (const gesto of ['pointermove', 'pointerdown'] as const) svg.addEventListener(gesto, mirar);
  svg.addEventListener('pointerleave', esconder);

  /** Falso quando ainda há história de menos. */
  return (resumo: ResumoDeEstatisticas): boolean => {
    const dia = linhaDoDia(resumo);
    esconder();
    // Emptied when there is no line, so that the pointer finds no old point.
    pontos = dia?.pontos ?? [];
    if (!dia) return false;
    const cantos = pontos.map(({ x, y }) => `${x.toFixed(1)},${y.toFixed(1)}`);
    linha.setAttribute('points', cantos.join(' '));
    const [primeiro, ultimo] = [pontos[0]?.x ?? 0, pontos.at(-1)?.x ?? LARGURA];
    // The two bottom corners sit under the first and last points, so the area closes straight down
    // even when the line starts midway.
    area.setAttribute('points', [`${primeiro},${ALTURA}`, ...cantos, `${ultimo},${ALTURA}`].join(' '));
    por(marcaDoPico, dia.pico);
    return true;
  };
}
