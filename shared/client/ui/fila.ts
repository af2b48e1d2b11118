import { modal, type OpcoesDoModal } from './modal.ts';

/** A folga entre um diálogo que fecha e o próximo. */
const PAUSA_MS = 200;

/**
 * O que se anuncia em diálogos, um de cada vez, na ordem em que chegou. `preparar` faz o de cada um, ou diz que aquele
 * não se mostra.
 */
export function criarFila<Um>(preparar: (um: Um) => Promise<OpcoesDoModal | null>) {
  const esperando: Um[] = [];
  let ocupada = false;

  async function proximo(): Promise<void> {
    ocupada = true;
    while (esperando.length > 0) {
      const [um] = esperando.splice(0, 1) as [Um];
      const dialogo = await preparar(um).catch(() => null);
      if (!dialogo) continue;
      modal({ ...dialogo, aoFechar: () => setTimeout(proximo, PAUSA_MS) });
      return;
    }
    ocupada = false;
  }

  return {
    /** Termina quando o primeiro está na tela, ou quando não há nenhum a mostrar. */
    async por(...novos: Um[]): Promise<void> {
      for (const um of novos) if (!esperando.includes(um)) esperando.push(um);
      if (!ocupada) await proximo();
    },
    /** Os que ainda esperam não se mostram mais. */
    esvaziar(): void {
      esperando.length = 0;
    },
  };
}
