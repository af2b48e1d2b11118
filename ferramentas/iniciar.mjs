import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { RAIZ } from './construir.mjs';

/**
 * A preparação roda noutro processo, que ao terminar leva embora a memória das ferramentas dela. Depois este mesmo
 * processo passa a ser o servidor: é a ele que os sinais chegam, e é dele o status com que tudo termina.
 */
async function servir() {
  const { status } = spawnSync(process.execPath, [join(RAIZ, 'ferramentas', 'preparar.mjs')], { stdio: 'inherit' });
  if (status !== 0) process.exit(status ?? 1);
  const servidor = join(RAIZ, 'dist', 'server.js');
  process.chdir(RAIZ);
  process.setSourceMapsEnabled(true);
  // O servidor só sobe sozinho quando ele é o programa, e não uma peça de outro.
  process.argv[1] = servidor;
  await import(pathToFileURL(servidor).href);
}

await (process.argv.includes('--dev') ? import('./desenvolver.mjs') : servir());
