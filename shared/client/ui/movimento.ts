/**
 * A pessoa pediu ao sistema menos movimento: nada se anima. A página de fora do Quorbel a pede direto daqui: o índice da
 * pasta levaria até ela os diálogos e os menus, que ela não tem.
 */
export const semMovimento = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Uma função só, para que recomeçar a animação no meio não junte ouvintes no elemento. */
function aoEntrar({ target, currentTarget }: AnimationEvent): void {
  // Animações de dentro também sobem até aqui.
  if (target !== currentTarget || !(currentTarget instanceof HTMLElement)) return;
  currentTarget.classList.remove('qb-entra');
  currentTarget.removeEventListener('animationend', aoEntrar);
}

/** Anima a entrada da tela que acabou de trocar. Dentro de outra que já entra, os deslocamentos se somariam. */
export function entrar(elemento: HTMLElement | null | undefined): void {
  if (!elemento || semMovimento() || elemento.parentElement?.closest('.qb-entra')) return;
  elemento.classList.remove('qb-entra');
  // Ler uma medida aplica a troca de classe, e a animação recomeça.
  void elemento.offsetWidth;
  elemento.classList.add('qb-entra');
  elemento.addEventListener('animationend', aoEntrar);
}

/** Esconde os controles de um vídeo quando o ponteiro para sobre ele. */
export function ligarControlesFlutuantes(elemento: HTMLElement | null | undefined, esperaMs = 2500): void {
  if (!elemento) return;
  let relogio = 0;
  const esconder = () => {
    // Um clique também deixa o foco no botão, e eles nunca mais sairiam de cima do vídeo: só o teclado os segura.
    if (!elemento.querySelector('.tx-menu, :focus-visible')) elemento.classList.add('tx-ocioso');
  };
  const mostrar = () => {
    clearTimeout(relogio);
    elemento.classList.remove('tx-ocioso');
  };
  const mexeu = () => {
    mostrar();
    relogio = window.setTimeout(esconder, esperaMs);
  };
  elemento.addEventListener('pointermove', mexeu);
  elemento.addEventListener('pointerdown', mexeu);
  // Um dedo que se levanta não saiu do vídeo.
  elemento.addEventListener('pointerleave', ({ pointerType }) => pointerType !== 'touch' && mostrar());
}
