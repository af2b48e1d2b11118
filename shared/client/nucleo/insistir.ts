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
