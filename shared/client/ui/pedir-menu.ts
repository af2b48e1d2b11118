/** Menos que isto é um toque. */
const SEGURAR_MS = 500;
/** Um dedo parado também treme. */
const TREMOR_PX = 10;

/** Sem ponteiro que paire não há botão direito, e um toque faz as vezes de apontar. */
export const soToca = (): boolean => matchMedia('(hover: none)').matches;

/** Até o próximo toque: o clique de soltar cairia no botão, ou no que acabou de se abrir por cima dele. */
function engolirOClique(): void {
  const vigia = new AbortController();
  const ouvir = { capture: true, signal: vigia.signal };
  const largar = () => vigia.abort();
  const engolir = (evento: MouseEvent) => {
    // O teclado também clica.
    if (evento.detail === 0) return;
    evento.preventDefault();
    evento.stopImmediatePropagation();
    largar();
  };
  window.addEventListener('click', engolir, ouvir);
  window.addEventListener('pointerdown', largar, ouvir);
}

/**
 * Chama `abrir` com o botão direito, com a tecla de menu e com um dedo que segura. Deste, um iPhone não avisa como de
 * um clique direito.
 */
export function aoPedirMenu(elemento: HTMLElement, abrir: (onde: MouseEvent) => void): void {
  let segurou = false;
  function segurar(onde: MouseEvent): void {
    if (segurou) return;
    segurou = true;
    engolirOClique();
    abrir(onde);
  }

  elemento.classList.add('de-segurar');
  elemento.addEventListener('pointerdown', (toque) => {
    segurou = false;
    if (toque.pointerType !== 'touch') return;
    const vigia = new AbortController();
    const ouvir = { capture: true, signal: vigia.signal };
    const relogio = setTimeout(segurar, SEGURAR_MS, toque);
    const largar = () => {
      clearTimeout(relogio);
      vigia.abort();
    };
    const mover = ({ clientX: x, clientY: y }: PointerEvent) => {
      if (!segurou && Math.hypot(x - toque.clientX, y - toque.clientY) > TREMOR_PX) largar();
    };
    // Um menu fecha quando a página rola, e o dedo que o abriu ainda está nela.
    const rolar = (evento: TouchEvent) => {
      if (!segurou) return;
      evento.preventDefault();
      evento.stopPropagation();
    };
    window.addEventListener('pointermove', mover, ouvir);
    window.addEventListener('touchmove', rolar, { ...ouvir, passive: false });
    for (const fim of ['pointerup', 'pointercancel']) window.addEventListener(fim, largar, ouvir);
  });
  elemento.addEventListener('contextmenu', (evento) => {
    evento.preventDefault();
    if (evento.pointerType === 'touch') segurar(evento);
    else abrir(evento);
  });
}
