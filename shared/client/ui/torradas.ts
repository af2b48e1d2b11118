import { el } from '../dom.ts';

const DURACAO_TORRADA = 4200;
/** O que uma letra a mais pede a quem lê devagar. */
const POR_LETRA_MS = 70;

export type Aviso = (texto: string, erro?: boolean) => void;

/** Lê-se por cima até de um vídeo em tela cheia e de uma chamada que toca, que o navegador põe acima da página. */
function erguer(lugar: HTMLElement): void {
  if (!('popover' in lugar)) return;
  lugar.popover = 'manual';
  // Quem já está lá em cima só passa à frente entrando de novo.
  lugar.hidePopover();
  lugar.showPopover();
}

/** Um aviso por vez no canto da tela; avisos fixos da página, no mesmo lugar, ficam como estão. */
export function criarTorradas(lugar: HTMLElement | null | undefined): Aviso {
  let atual: HTMLElement | null = null;
  let relogio = 0;
  const tirar = () => {
    clearTimeout(relogio);
    atual?.remove();
    atual = null;
  };
  return function aviso(texto, erro = false) {
    if (!lugar) return;
    tirar();
    atual = el('div', { class: erro ? 'torrada erro' : 'torrada', role: erro ? 'alert' : 'status' }, texto);
    lugar.append(atual);
    erguer(lugar);
    relogio = window.setTimeout(tirar, Math.max(DURACAO_TORRADA, texto.length * POR_LETRA_MS));
  };
}
