import { copyFileSync, existsSync, linkSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/**
 * No Linux o instalador apaga o aplicativo antes de pôr `novo` no lugar dele: com o disco cheio, não sobraria nenhum.
 * Devolve o que se chama depois, e que põe o antigo de volta quando o novo não chegou.
 */
export function guardarAppImage(appImage: string | undefined, novo: string): () => void {
  if (!appImage) return () => {};
  const reserva = `${appImage}.antes`;
  rmSync(reserva, { force: true });
  try {
    linkSync(appImage, reserva);
  } catch {
    // Um pendrive não sabe dar dois nomes a um arquivo.
    copyFileSync(appImage, reserva);
  }
  return () => {
    // O novo sai de onde estava só depois de chegar inteiro.
    if (existsSync(novo)) {
      // Com outro nome, a parte dele que coube ficou ao lado.
      if (!existsSync(appImage)) rmSync(join(dirname(appImage), basename(novo)), { force: true });
      renameSync(reserva, appImage);
    }
    rmSync(reserva, { force: true });
  };
}
