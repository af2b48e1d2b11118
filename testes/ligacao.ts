/*
 * Replaces the server connection with one held in memory: what the page sends is noted in pedidos,
 * and chegar hands a message to the listeners registered for its name.
 */
import type { Ligacao } from '../shared/client/nucleo/ligacao.ts';
import type { Anuncios, NomeDeAnuncio } from '../shared/protocolo/tempo-real.ts';

/** Uma conexão nas mãos do teste: ele diz o que chega do servidor e vê o que a página pediu. */
export function ligacaoDeTeste() {
  const ouvintes = new Map<string, ((dados: never) => void)[]>();
  const pedidos: [string, unknown][] = [];
  const anotar = (nome: string, dados: unknown) => pedidos.push([nome, dados]);
  const ligacao = {
    conectada: () => true,
    abrindo: () => null,
    contar: anotar,
    // A question is noted first and then answered as failed, so callers take their failure path.
    async perguntar(nome: string, dados: unknown) {
      anotar(nome, dados);
      return { ok: false, erro: '' };
    },
    // The list is replaced, not changed, so a listener added during a delivery waits for the next
    // one.
    ouvir: (nome: string, fazer: (dados: never) => void) => ouvintes.set(nome, [...(ouvintes.get(nome) ?? []), fazer]),
    id: () => null,
    aoConectar: () => {},
    aoCair: () => {},
    aoMudar: () => {},
  } as unknown as Ligacao;
  return {
    ligacao,
    pedidos,
    chegar<Nome extends NomeDeAnuncio>(nome: Nome, dados: Anuncios[Nome]): void {
      for (const fazer of ouvintes.get(nome) ?? []) fazer(dados as never);
    },
  };
}
