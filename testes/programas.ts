import { spawnSync } from 'node:child_process';

/** Se este programa está instalado, para os testes que precisam de um de verdade. */
export const temPrograma = (nome: string): boolean => !spawnSync(nome, ['--version'], { stdio: 'ignore' }).error;
