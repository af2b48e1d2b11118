/*
 * Draws the donor ranking with a switch between this month and all time. Each choice runs
 * carregar, which shows a loading line, asks through the caller's pedir and fills the same ol with
 * rows, an empty message or an error line. The first period is chosen before the element is
 * returned.
 */
import type { LinhaDoPlacar, PeriodoDoPlacar } from '../../protocolo/rotas.ts';
import { MEDALHAS, reais } from '../../regras/doadores.ts';
import { el } from '../dom.ts';
import { seloDoador } from '../selos.ts';
import { segmentos } from '../ui/um-de-varios.ts';

const VAZIO: Record<PeriodoDoPlacar, string> = {
  mes: 'Ninguém doou este mês ainda — o 🥇 pode ser seu!',
  geral: 'Ainda ninguém — seja a primeira pessoa! 💜',
};

/**
 * Positions beyond the medals fall back to the number and get no top class; a level of 0 adds no
 * badge.
 */
const linha = ({ posicao, usuario, anonimo, nivel, centavos }: LinhaDoPlacar): HTMLElement =>
  el(
    'li',
    { class: `doacao-placar-item${posicao <= MEDALHAS.length ? ` top${posicao}` : ''}` },
    el('span', {}, MEDALHAS[posicao - 1] ?? `#${posicao}`),
    el('span', { class: anonimo && 'anonimo' }, usuario),
    nivel > 0 && seloDoador(nivel),
    el('b', {}, reais(centavos)),
  );

/** Quem mais doou, no mês e desde sempre. A página inicial o mostra sem login, então quem chama diz como pedir. */
export function placar(
  pedir: (periodo: PeriodoDoPlacar) => Promise<{ ranking: LinhaDoPlacar[] }>,
  limite = 10,
): HTMLElement {
  const lista = el('ol');
  const dizer = (texto: string) => lista.replaceChildren(el('li', { class: 'vazio' }, texto));
  let vez = 0;
  async function carregar(periodo: PeriodoDoPlacar): Promise<void> {
    const minha = ++vez;
    dizer('Carregando…');
    const resposta = await pedir(periodo).catch(() => null);
    // Switching periods quickly can leave two requests running; the counter lets the latest choice
    // draw, whichever answers last.
    if (minha !== vez) return;
    // On failure the left side is undefined, so the class comes off and an error is not marked as
    // an empty ranking.
    lista.classList.toggle('sem-ninguem', resposta?.ranking.length === 0);
    if (!resposta) dizer('Não consegui carregar agora.');
    else if (resposta.ranking.length === 0) dizer(VAZIO[periodo]);
    else lista.replaceChildren(...resposta.ranking.slice(0, limite).map(linha));
  }
  const periodos = segmentos(
    'Período do placar',
    [
      ['mes', 'Este mês'],
      ['geral', 'De todos os tempos'],
    ],
    carregar,
  );
  periodos.escolher('mes');
  return el('div', { class: 'doacao-placar' }, periodos.faixa, lista);
}
