/*
 * Runs the built server during development and replaces it after each round of builds. A restart
 * only asks the running server to stop. Its exit handler starts the next one, so the two don't
 * overlap.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { RAIZ } from './construir.mjs';
import { preparar } from './preparar.mjs';

let servidor = null;
let reiniciar = false;
let espera;

function subir() {
  servidor = spawn(process.execPath, ['--enable-source-maps', join(RAIZ, 'dist', 'server.js')], {
    cwd: RAIZ,
    stdio: 'inherit',
  });
  servidor.once('exit', () => {
    servidor = null;
    if (!reiniciar) return;
    reiniciar = false;
    subir();
  });
}

/** Várias construções terminam quase juntas: um reinício serve a todas. */
function aoMudar() {
  clearTimeout(espera);
  espera = setTimeout(() => {
    if (!servidor) return subir();
    reiniciar = true;
    servidor.kill('SIGTERM');
  }, 150);
}

for (const sinal of ['SIGTERM', 'SIGINT']) {
  process.on(sinal, () => {
    // Cancels a pending restart, so the exit that follows ends this program too.
    reiniciar = false;
    if (!servidor) process.exit(0);
    servidor.once('exit', (codigo) => process.exit(codigo ?? 1));
    servidor.kill(sinal);
  });
}

await preparar({ aoMudar });
