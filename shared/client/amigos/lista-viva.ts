import { insistir } from '../nucleo/insistir.ts';

interface Lugar<T> {
  pedir: () => Promise<T>;
  atual: () => T | null;
  mostrar: (lista: T) => void;
}

/**
 * Uma lista lida do servidor uma vez e mantida pelo que ele conta depois. Uma resposta que estava a caminho quando algo
 * mudou pode ser de antes da mudança.
 */
export function listaViva<T>({ pedir, atual, mostrar }: Lugar<T>) {
  let lendo: Promise<void> | null = null;
  let deNovo = false;
  let noCaminho: ((lista: T) => T)[] = [];

  async function lerAteValer(): Promise<void> {
    do {
      deNovo = false;
      noCaminho = [];
      const lida: T | null = await insistir(pedir).catch(() => null);
      // Recusada, fica o que se sabia; e o que se sabe vale mais do que uma resposta já vencida.
      if (lida === null || (deNovo && atual() !== null)) continue;
      mostrar(noCaminho.reduce<T>((lista, mudar) => mudar(lista), lida));
    } while (deNovo);
  }

  /** Pedida durante outra leitura, faz mais uma no fim dela. */
  function ler(): Promise<void> {
    if (lendo) deNovo = true;
    lendo ??= lerAteValer().finally(() => {
      lendo = null;
    });
    return lendo;
  }

  return {
    ler,
    /** Espera a leitura que o aviso de uma mudança já começou; sem nenhuma, faz uma. */
    emDia: (): Promise<void> => lendo ?? ler(),
    /** Uma mudança que serve tanto ao que está na tela quanto à resposta que ainda vem. */
    mudar(fazer: (lista: T) => T): void {
      if (lendo) noCaminho.push(fazer);
      const lista = atual();
      if (lista !== null) mostrar(fazer(lista));
    },
    /** O que só se soma uma vez: uma leitura em curso pode já tê-lo contado ou não, e se repete. */
    somar(fazer: (lista: T) => T): void {
      if (lendo) deNovo = true;
      const lista = atual();
      if (lista !== null) mostrar(fazer(lista));
    },
  };
}
