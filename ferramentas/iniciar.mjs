import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { RAIZ } from './construir.mjs';
import { preparar } from './preparar.mjs';

const desenvolvimento = process.argv.includes('--dev');
let servidor = null;
let reiniciar = false;
let espera;

function subir() {
  servidor = spawn(process.execPath, ['--enable-source-maps', join(RAIZ, 'dist', 'server.js')], {
    cwd: RAIZ,
    stdio: 'inherit',
  });
  servidor.once('exit', (codigo, sinal) => {
    servidor = null;
    if (reiniciar) {
      reiniciar = false;
      subir();
    } else if (!desenvolvimento) {
      process.exit(codigo ?? (sinal ? 1 : 0));
    }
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
    reiniciar = false;
    if (!servidor) process.exit(0);
    servidor.once('exit', (codigo) => process.exit(codigo ?? 1));
    servidor.kill(sinal);
  });
}

await preparar(desenvolvimento ? { aoMudar } : undefined);
if (!desenvolvimento) subir();
