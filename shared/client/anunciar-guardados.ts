import type { Nucleo } from './nucleo/nucleo.ts';

/** Anuncia o que a conta guardou de quando a pessoa estava fora, e depois o que ela ganhar durante uma queda. */
export async function anunciarGuardados(
  { pagina }: Pick<Nucleo, 'pagina'>,
  anunciar: () => Promise<void>,
): Promise<void> {
  await anunciar();
  pagina.observar(['eu'], anunciar);
}
