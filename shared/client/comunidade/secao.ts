import { textoDaFalha } from '../api.ts';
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
 * com a resposta, e ela é `undefined`. Uma falha já foi dita, e é `null`.
 */
export function criarLeitura(praca: Praca, { girar }: Quadro, aba: Aba) {
  let atual: Promise<unknown> | null = null;
  return async <T>(pedido: Promise<T>): Promise<T | null | undefined> => {
    const vale = () => pedido === atual && praca.visivel() && praca.aba() === aba;
    atual = pedido;
    girar(pedido);
    try {
      const resposta = await pedido;
      return vale() ? resposta : undefined;
    } catch (erro) {
      if (!vale()) return undefined;
      praca.nucleo.aviso(textoDaFalha(erro), true);
      return null;
    }
  };
}
