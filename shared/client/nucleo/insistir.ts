import { ErroApi } from '../api.ts';

const DE_NOVO_MS = 2000;

/** Uma linha que falha, um servidor que reinicia ou pede calma passam; uma recusa já é a resposta. */
const passageira = (falha: unknown): boolean =>
  !(falha instanceof ErroApi) || falha.status >= 500 || falha.status === 429;

/**
 * Repete um pedido até haver resposta, ou até ele deixar de interessar: aí não há nenhuma. `aoDemorar` corre uma vez, se
 * a primeira tentativa falhar.
 */
export async function insistir<T>(
  pedir: () => Promise<T>,
  interessa = () => true,
  aoDemorar = () => {},
): Promise<T | null> {
  for (let vez = 0; interessa(); vez++) {
    try {
      return await pedir();
    } catch (falha) {
      if (!passageira(falha)) throw falha;
      if (vez === 0 && interessa()) aoDemorar();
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
