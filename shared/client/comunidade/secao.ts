import { el } from '../dom.ts';
import { criarLeitor } from '../lista.ts';
import type { Aba, Praca } from './praca.ts';

/** O conteúdo de uma aba: feito uma vez, e lido de novo do servidor cada vez que ela se abre. */
export interface Secao {
  area: HTMLElement;
  carregar: () => void;
}

/** O quadro em volta das abas. */
export interface Quadro {
  /** O que rola. */
  corpo: HTMLElement;
  /** Mostra que algo está sendo lido, até o pedido terminar. */
  girar: (pedido: Promise<unknown>) => void;
  abrir: (aba: Aba) => void;
}

export type CriarSecao = (praca: Praca, quadro: Quadro) => Secao;

/**
 * Lê a lista de uma aba. Vale o último pedido dela, e só enquanto a pessoa está na aba: fora disso não há o que fazer
 * com a resposta, e ela é `undefined`. Uma falha já foi dita, e é `null`. Uma `lista` que ainda não tem nada diz ela
 * mesma em que pé está.
 */
export function criarLeitura(praca: Praca, { girar }: Quadro, aba: Aba, lista?: HTMLElement) {
  function dizer(texto: string): void {
    if (lista?.querySelector(':scope > :not(.espera)') === null) {
      lista.replaceChildren(el('p', { class: 'dica espera', role: 'status' }, texto));
    }
  }
  function dizerFalha(texto: string): void {
    praca.nucleo.aviso(texto, true);
    dizer(texto);
  }
  const ler = criarLeitor(dizerFalha, () => praca.visivel() && praca.aba() === aba);
  return <T>(pedido: Promise<T>): Promise<T | null | undefined> => {
    girar(pedido);
    dizer('Carregando…');
    return ler(pedido);
  };
}
