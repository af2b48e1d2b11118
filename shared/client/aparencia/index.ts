import type { Nucleo } from '../nucleo/nucleo.ts';
import { aplicarCursor } from './cursor.ts';
import { aplicarTema, conferirDoador } from './tema.ts';

/** As cores e o cursor que a pessoa escolheu neste aparelho. */
export function ligarAparencia({ pagina: { estado, observarJa } }: Nucleo): void {
  aplicarTema();
  aplicarCursor();
  observarJa(['eu'], () => {
    if (estado.eu) conferirDoador(estado.eu.doou);
  });
}
