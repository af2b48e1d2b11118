import { el } from './dom.ts';

const FOLGA = 8;
const BORDA = 6;

/**
 * O balão de dicas da página: um só, para qualquer elemento com `data-dica` e, se quiser, `data-dica-sub`.
 * Um toque também conta como apontar.
 */
export function ligarDicas(): void {
  let balao: HTMLElement | null = null;

  function mostrar(alvo: HTMLElement): void {
    balao ??= el('div', { class: 'dica-balao', role: 'tooltip' });
    if (!balao.isConnected) document.body.append(balao);
    balao.replaceChildren(el('b', {}, alvo.dataset.dica ?? ''));
    if (alvo.dataset.dicaSub) balao.append(el('small', {}, alvo.dataset.dicaSub));
    balao.hidden = false;

    const doAlvo = alvo.getBoundingClientRect();
    const doBalao = balao.getBoundingClientRect();
    const meio = doAlvo.left + doAlvo.width / 2 - doBalao.width / 2;
    const maximo = document.documentElement.clientWidth - doBalao.width - BORDA;
    const acima = doAlvo.top - FOLGA - doBalao.height;
    balao.style.left = `${Math.max(Math.min(meio, maximo), BORDA)}px`;
    balao.style.top = `${acima < BORDA ? doAlvo.bottom + FOLGA : acima}px`;
  }

  const esconder = () => {
    if (balao) balao.hidden = true;
  };

  document.addEventListener(
    'pointerover',
    ({ target }) => {
      const alvo = target instanceof Element ? target.closest<HTMLElement>('[data-dica]') : null;
      if (alvo) mostrar(alvo);
      else esconder();
    },
    true,
  );
  document.addEventListener('scroll', esconder, true);
}
