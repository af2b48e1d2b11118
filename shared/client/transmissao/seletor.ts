/*
 * Builds the two button rows for picture height and frame rate from one generic helper, so each
 * row can only offer values of its field's type. A click goes through `segmentos`, is written to
 * the shared object and then reaches `aoMudar`, which gets that same object.
 */
import { el } from '../dom.ts';
import { segmentos } from '../ui/index.ts';
import { FPS_RAPIDOS, type Qualidade, RESOLUCOES_RAPIDAS } from './qualidade.ts';

/** Os botões de resolução e de quadros. Mudam a própria `qualidade` recebida. */
export function criarSeletorQualidade(qualidade: Qualidade, aoMudar?: (qualidade: Qualidade) => void): HTMLElement {
  function grupo<Campo extends keyof Qualidade>(
    titulo: string,
    campo: Campo,
    valores: readonly Qualidade[Campo][],
    unidade: string,
  ): HTMLElement {
    const opcoes = valores.map((valor) => [valor, `${valor}${unidade}`] as const);
    const { faixa, marcar } = segmentos(titulo, opcoes, (valor) => {
      // Picking the value already in force stops here, so `aoMudar` hears only real changes.
      if (qualidade[campo] === valor) return;
      qualidade[campo] = valor;
      aoMudar?.(qualidade);
    });
    marcar(qualidade[campo]);
    return el('div', { class: 'fontes-qualidade-grupo' }, titulo, faixa);
  }
  return el(
    'div',
    { class: 'fontes-qualidade' },
    grupo('Resolução', 'altura', RESOLUCOES_RAPIDAS, 'p'),
    grupo('Taxa de quadros', 'fps', FPS_RAPIDOS, ' FPS'),
  );
}
