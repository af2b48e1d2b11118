import { faixaDe, nivelDe, tituloDe } from '../../regras/niveis.ts';
import { el } from '../dom.ts';

/** O selo do nível: a cor diz a faixa. `classe` é a de um tamanho, como "grande". */
export function selo(xp: unknown, classe = ''): HTMLElement {
  const nivel = nivelDe(xp);
  return el(
    'span',
    {
      class: `nivel-selo${classe && ` ${classe}`}`,
      title: `Nível ${nivel} · ${tituloDe(nivel)}`,
      'data-faixa': faixaDe(nivel),
    },
    `Nv ${nivel}`,
  );
}
