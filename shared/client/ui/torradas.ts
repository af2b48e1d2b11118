import { el } from '../dom.ts';

const DURACAO_TORRADA = 4200;
/** O que uma letra a mais pede a quem lê devagar. */
const POR_LETRA_MS = 70;

export type Aviso = (texto: string, erro?: boolean) => void;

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
    relogio = window.setTimeout(tirar, Math.max(DURACAO_TORRADA, texto.length * POR_LETRA_MS));
  };
}
