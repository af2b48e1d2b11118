import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Log } from '../shared/log.ts';

/**
 * No banco estão conversas particulares: do que o servidor cria, nenhuma outra conta da máquina lê nada. O que já
 * estava aberto fica como está, porque um backup pode contar com isso, e quem cuida da máquina fica sabendo.
 */
export function guardarSoParaSi(banco: string, log: Log): void {
  process.umask(0o077);
  const modo = (caminho: string) => statSync(caminho, { throwIfNoEntry: false })?.mode ?? 0;
  if (!(modo(dirname(banco)) & 0o001 && modo(banco) & 0o004)) return;
  log('warn', `qualquer conta desta máquina lê o banco de DB_PATH: feche a pasta dele com chmod 700 ${dirname(banco)}`);
}
