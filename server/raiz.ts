import { existsSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** A pasta da aplicação, tanto do código-fonte quanto do módulo construído em `dist/`. */
export const RAIZ = (() => {
  let pasta = dirname(fileURLToPath(import.meta.url));
  while (!existsSync(join(pasta, 'package.json')) && dirname(pasta) !== pasta) pasta = dirname(pasta);
  return pasta;
})();

/** Se este módulo é o programa que o Node foi mandado rodar, mesmo por um atalho como `atual -> versao-12`. */
export function ehPrograma(endereco: string): boolean {
  try {
    return realpathSync(process.argv[1] ?? '') === fileURLToPath(endereco);
  } catch {
    return false;
  }
}
