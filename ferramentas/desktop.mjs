/*
 * Prepares and builds everything, then runs Electron with any extra arguments and ends with its
 * exit code, or 1 if a signal killed it.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { construirAplicativo } from './aplicativo.mjs';
import { RAIZ } from './construir.mjs';
import { preparar } from './preparar.mjs';

await preparar();
await construirAplicativo();
// Na primeira vez ele traz o próprio programa da internet.
const electron = join(RAIZ, 'node_modules', 'electron', 'cli.js');
const aplicativo = spawn(process.execPath, [electron, '.', ...process.argv.slice(2)], { cwd: RAIZ, stdio: 'inherit' });
aplicativo.once('exit', (codigo) => process.exit(codigo ?? 1));
