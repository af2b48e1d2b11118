/*
 * Builds the card that shows a donor's progress from a ResumoDoDoador, or a bare showcase of the
 * levels when given null. jornada draws one step per level, then picks the opening sentence by the
 * current level and the progress bar by whether a next level exists. porcentagem supplies the
 * bar's width, and lugarNoMes the closing line about the monthly ranking.
 */
import type { ResumoDoDoador } from '../../protocolo/registros.ts';
import { infoNivel, MEDALHAS, NIVEIS_DOADOR, reais } from '../../regras/doadores.ts';
import { el } from '../dom.ts';
import { emblemaDoador, seloDoador } from '../selos.ts';

const valor = (centavos: number) => el('b', {}, reais(centavos));

/** O quanto do caminho entre o nível de agora e o próximo já foi doado. */
function porcentagem({ centavos, nivel, proximo }: ResumoDoDoador): number {
  // A level without an entry, such as 0, starts its stretch at zero. With a base of 1000 and a
  // next level at 1500, a total of 1200 gives 200 / 500, or 40.
  const base = infoNivel(nivel)?.centavos ?? 0;
  if (!proximo) return 100;
  return Math.min(100, Math.round(((centavos - base) / (proximo.centavos - base)) * 100));
}

function lugarNoMes({ posicao, paraPassar }: ResumoDoDoador['mes']): HTMLElement | null {
  // el drops null children, so someone with no position this month gets no empty paragraph.
  if (posicao === null) return null;
  return el(
    'p',
    {},
    `${MEDALHAS[posicao - 1] ?? '🏅'} Você está em `,
    el('b', {}, `#${posicao}`),
    ' no Top do mês',
    ...(paraPassar
      ? [' — doe ', valor(paraPassar.faltam), ` para passar ${paraPassar.usuario}!`]
      : [' — é o número 1! 🏆']),
  );
}

/** A escada dos níveis de doador, e onde a pessoa está nela. Sem ninguém é uma vitrine, com todos os degraus acesos. */
export function jornada(resumo: ResumoDoDoador | null): HTMLElement {
  const degraus = NIVEIS_DOADOR.map(({ nivel, nome, centavos }) => {
    // Stays false in the showcase, where the class still lights the step but the title keeps
    // telling the price.
    const chegou = resumo !== null && resumo.nivel >= nivel;
    return el(
      'div',
      {
        class: `doacao-degrau selo-doador-${nivel}${chegou || !resumo ? ' conquistado' : ''}`,
        title: chegou ? 'Conquistado!' : `Libera com ${reais(centavos)} doados no total`,
      },
      emblemaDoador(nivel, 'doacao-degrau-emblema'),
      el('b', {}, nome),
      el('small', {}, reais(centavos)),
    );
  });
  const escada = el('div', { class: 'doacao-degraus' }, ...degraus);
  if (!resumo) return el('div', { class: 'doacao-jornada cartao' }, escada);
  // Level 0 is falsy and takes the invitation to donate, which starts from the first level's
  // price.
  const comeco = resumo.nivel
    ? ['Você já doou ', valor(resumo.centavos), ' — nível ', seloDoador(resumo.nivel), '.']
    : [
        'Doe a partir de ',
        valor(NIVEIS_DOADOR[0]?.centavos ?? 0),
        ' e ganhe a tag ',
        seloDoador(1),
        '. Cada doação soma e sobe o seu nível.',
      ];
  const caminho = resumo.proximo
    ? [
        el('div', { class: 'trilho' }, el('i', { style: `width:${porcentagem(resumo)}%` })),
        el('p', {}, 'Doe ', valor(resumo.proximo.faltam), ' para virar ', seloDoador(resumo.proximo.nivel)),
      ]
    : [el('p', {}, '🌟 Nível máximo! Agora a disputa é o Top doadores do mês.')];
  return el(
    'div',
    { class: 'doacao-jornada cartao' },
    escada,
    el('p', {}, ...comeco),
    ...caminho,
    lugarNoMes(resumo.mes),
  );
}
