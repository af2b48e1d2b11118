/*
 * Turns an XP total into a progress bar with a caption, taking its figures from one `progresso`
 * call so that the filled width and the text agree.
 */
import { duracao, numero, progresso } from '../../regras/niveis.ts';
import { el } from '../dom.ts';

/** O quanto falta para o próximo nível. */
export function barra(xp: unknown): HTMLElement {
  const { nivel, noNivel, tamanhoDoNivel, pct, minutosParaSubir } = progresso(xp);
  // `duracao` takes seconds, hence the 60.
  const tempo = duracao(minutosParaSubir * 60);
  return el(
    'div',
    { class: 'nivel-barra' },
    el(
      'div',
      { class: 'nivel-barra-trilho', 'aria-hidden': 'true' },
      el('div', { class: 'nivel-barra-cheio', style: `width:${pct}%` }),
    ),
    el(
      'small',
      { class: 'nivel-barra-legenda' },
      `${numero(noNivel)} / ${numero(tamanhoDoNivel)} XP · nível ${nivel + 1} em ~${tempo} de call`,
    ),
  );
}
