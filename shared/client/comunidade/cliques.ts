import { el } from '../dom.ts';
import { icone } from '../icones.ts';
import { CORACAO } from './icones.ts';

const DUPLO_MS = 320;
/** Um pouco mais do que um duplo espera: só então o primeiro clique estava sozinho. */
const SOZINHO_MS = 330;
const ESTOURO_MS = 800;

function estourarCoracao(palco: HTMLElement): void {
  const coracao = el('span', { class: 'estouro', 'aria-hidden': 'true' }, icone(CORACAO));
  palco.append(coracao);
  setTimeout(() => coracao.remove(), ESTOURO_MS);
}

/** Dois cliques seguidos curtem. Um só faz outra coisa, depois de dar tempo ao segundo. */
export function ligarCliques(palco: HTMLElement, curtir: () => void, aoClicarUmaVez?: () => unknown): void {
  let ultimo = Number.NEGATIVE_INFINITY;
  palco.addEventListener('click', ({ target, timeStamp: agora }) => {
    if (target instanceof Element && target.closest('a')) return;
    if (agora - ultimo < DUPLO_MS) {
      ultimo = Number.NEGATIVE_INFINITY;
      estourarCoracao(palco);
      curtir();
      return;
    }
    ultimo = agora;
    if (!aoClicarUmaVez) return;
    setTimeout(() => {
      if (ultimo === agora) aoClicarUmaVez();
    }, SOZINHO_MS);
  });
}
