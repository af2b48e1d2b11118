import { ErroApi } from '../api.ts';

const DE_NOVO_MS = 2000;

/** Uma linha que falha e um servidor que reinicia passam; uma recusa já é a resposta. */
const passageira = (falha: unknown): boolean => !(falha instanceof ErroApi) || falha.status >= 500;

/** Repete um pedido até haver resposta, ou até ele deixar de interessar: aí não há nenhuma. */
export async function insistir<T>(pedir: () => Promise<T>, interessa = () => true): Promise<T | null> {
  while (interessa()) {
    try {
      return await pedir();
    } catch (falha) {
      if (!passageira(falha)) throw falha;
      await new Promise((pronto) => setTimeout(pronto, DE_NOVO_MS));
    }
  }
  return null;
}

const CALMA_MS = 1000;

/** Para muitas mudanças seguidas: quando o servidor pede calma, espera a vez e continua. */
export async function comCalma<T>(pedir: () => Promise<T>): Promise<T> {
  for (;;) {
    try {
      return await pedir();
    } catch (falha) {
      if (!(falha instanceof ErroApi && falha.status === 429)) throw falha;
      await new Promise((pronto) => setTimeout(pronto, CALMA_MS));
    }
  }
}
