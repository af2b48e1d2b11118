import { modal, type OpcoesDoModal } from './modal.ts';
import { esperarSossego } from './sossego.ts';

/** A folga entre um diálogo que fecha e o próximo. */
const PAUSA_MS = 200;

/**
 * O que se anuncia em diálogos, um de cada vez, na ordem em que chegou. `preparar` faz o de cada um, ou diz que aquele
 * não se mostra.
 */
export function criarFila<Um>(preparar: (um: Um) => Promise<OpcoesDoModal | null>) {
  const esperando: Um[] = [];
  const recebidos = new Set<string>();
  const marca = (um: Um) => JSON.stringify(um);
  let ocupada = false;

  async function proximo(): Promise<void> {
    ocupada = true;
    if (esperando.length > 0) await esperarSossego();
    while (esperando.length > 0) {
      const [um] = esperando.splice(0, 1) as [Um];
      const dialogo = await preparar(um).catch(() => null);
      if (!dialogo) continue;
      modal({ ...dialogo, aoFechar: () => setTimeout(proximo, PAUSA_MS) });
      return;
    }
    ocupada = false;
  }

  /** Termina quando o primeiro está na tela, ou quando não há nenhum a mostrar. */
  async function por(...novos: Um[]): Promise<void> {
    for (const um of novos) {
      recebidos.add(marca(um));
      if (!esperando.includes(um)) esperando.push(um);
    }
    if (!ocupada) await proximo();
  }

  return {
    por,
    /** Os que a conta guardou de quando a pessoa estava fora; o que também chegou ao vivo não se anuncia de novo. */
    porGuardados: (guardados: Um[] = []) => por(...guardados.filter((um) => !recebidos.has(marca(um)))),
    /** Os que ainda esperam não se mostram mais. */
    esvaziar(): void {
      esperando.length = 0;
    },
  };
}
