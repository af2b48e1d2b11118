import { el } from '../dom.ts';
import { faixaDe, nivelDe, tituloDe } from './experiencia.ts';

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
