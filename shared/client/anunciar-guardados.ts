import type { Nucleo } from './nucleo/nucleo.ts';

/** Anuncia o que a conta guardou de quando a pessoa estava fora, e depois o que ela ganhar durante uma queda. */
export function anunciarGuardados({ pagina }: Pick<Nucleo, 'pagina'>, anunciar: () => void): void {
  anunciar();
  pagina.observar(['eu'], anunciar);
}
