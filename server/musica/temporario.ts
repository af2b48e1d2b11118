import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * Um lugar só desta conta na pasta temporária, que é de todos: onde o servidor rodou uma vez como root, outra conta já não
 * escreveria.
 */
export const lugarTemporario = (nome: string, temporaria = tmpdir()): string =>
  join(temporaria, `${nome}-${process.getuid?.() ?? 'windows'}`);
