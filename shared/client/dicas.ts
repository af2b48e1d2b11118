import { el } from './dom.ts';
import { colocar } from './ui/index.ts';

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

    colocar(balao, alvo, { lado: 'acima', alinhar: 'meio', folga: 8, margem: 6 });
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
