/*
 * Wires three independent behaviours: a class on the header past 8 pixels of scroll, a menu opened
 * by its button and closed by a link or Escape, and a class given to blocks as they come into
 * view.
 */
import { porId } from '../dom.ts';

/** O cabeçalho que ganha fundo ao rolar, o menu dele num telefone, e o que aparece quando se chega lá. */
export function ligarRolagem(): void {
  const [topo, menu, botao] = [porId('topo'), porId('menu'), porId('btn-menu')];

  const aoRolar = () => topo.classList.toggle('rolado', scrollY > 8);
  addEventListener('scroll', aoRolar, { passive: true });
  // Run once now, since a page can open already scrolled.
  aoRolar();

  const abrir = (aberto: boolean) => {
    menu.classList.toggle('aberto', aberto);
    botao.ariaExpanded = String(aberto);
  };
  botao.addEventListener('click', () => abrir(!menu.classList.contains('aberto')));
  menu.addEventListener('click', ({ target }) => target instanceof HTMLAnchorElement && abrir(false));
  document.addEventListener('keydown', ({ key }) => {
    if (key !== 'Escape' || !menu.classList.contains('aberto')) return;
    abrir(false);
    // Focus goes back to the button, since it may have been on something inside the menu just
    // closed.
    botao.focus();
  });

  const vigia = new IntersectionObserver(
    (entradas) => {
      for (const { isIntersecting, target } of entradas) {
        if (!isIntersecting) continue;
        target.classList.add('visto');
        vigia.unobserve(target);
      }
    },
    { rootMargin: '0px 0px -10% 0px' },
  );
  for (const bloco of document.querySelectorAll('.revela')) vigia.observe(bloco);
}
