/** Menos que isto é um toque. */
const SEGURAR_MS = 500;
/** Um dedo parado também treme. */
const TREMOR_PX = 10;

/** Sem ponteiro que paire não há botão direito, e um toque faz as vezes de apontar. */
export const soToca = (): boolean => matchMedia('(hover: none)').matches;

/**
 * Chama `abrir` com o botão direito, com a tecla de menu e com um dedo que segura. Deste, um iPhone não avisa como de
 * um clique direito, e depois ainda manda um clique: ele não é para o botão.
 */
export function aoPedirMenu(elemento: HTMLElement, abrir: (onde: MouseEvent) => void): void {
  let largar = () => {};
  let segurou = false;

  elemento.classList.add('de-segurar');
  elemento.addEventListener('pointerdown', (toque) => {
    largar();
    segurou = false;
    if (toque.pointerType !== 'touch') return;
    const vigia = new AbortController();
    const ouvir = { capture: true, signal: vigia.signal };
    const relogio = setTimeout(() => {
      if (segurou) return;
      segurou = true;
      abrir(toque);
    }, SEGURAR_MS);
    largar = () => {
      clearTimeout(relogio);
      vigia.abort();
    };
    const andou = ({ clientX, clientY }: PointerEvent) =>
      Math.hypot(clientX - toque.clientX, clientY - toque.clientY) > TREMOR_PX;
    window.addEventListener('pointermove', (evento) => !segurou && andou(evento) && largar(), ouvir);
    // Um menu fecha quando a página rola, e o dedo que o abriu ainda está nela.
    const parar = (evento: TouchEvent) => {
      if (!segurou) return;
      evento.preventDefault();
      evento.stopPropagation();
    };
    window.addEventListener('touchmove', parar, { ...ouvir, passive: false });
    for (const fim of ['pointerup', 'pointercancel']) window.addEventListener(fim, () => largar(), ouvir);
  });
  elemento.addEventListener('contextmenu', (evento) => {
    evento.preventDefault();
    const doDedo = evento.pointerType === 'touch';
    if (doDedo && segurou) return;
    segurou = doDedo;
    abrir(evento);
  });
  elemento.addEventListener(
    'click',
    (evento) => {
      // O teclado também clica.
      if (!segurou || evento.detail === 0) return;
      segurou = false;
      evento.preventDefault();
      evento.stopImmediatePropagation();
    },
    true,
  );
}
