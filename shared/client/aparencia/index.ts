import type { Nucleo } from '../nucleo/nucleo.ts';
import { aplicarCursor, CHAVE as CURSOR } from './cursor.ts';
import { aplicarTema, conferirDoador, relerTema, CHAVE as TEMA } from './tema.ts';

/** As cores e o cursor que a pessoa escolheu neste aparelho, em qualquer aba dele. */
export function ligarAparencia({ pagina: { estado, observarJa } }: Nucleo): void {
  aplicarTema();
  aplicarCursor();
  observarJa(['eu'], () => {
    if (estado.eu) conferirDoador(estado.eu.doou);
  });
  addEventListener('storage', ({ key }) => {
    if (key === TEMA) relerTema();
    else if (key === CURSOR) aplicarCursor();
  });
}
