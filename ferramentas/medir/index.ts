import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';

/** `npm run medir` roda tudo; `npm run medir banco` roda só `banco.medida.ts`. */
const pedidas = process.argv.slice(2);
const todas = readdirSync(import.meta.dirname)
  .filter((arquivo) => arquivo.endsWith('.medida.ts'))
  .map((arquivo) => arquivo.replace('.medida.ts', ''));

const desconhecida = pedidas.find((nome) => !todas.includes(nome));
if (desconhecida !== undefined) {
  console.error(`Não há medida "${desconhecida}". Há: ${todas.join(', ')}.`);
  process.exit(1);
}

// O que se mede é o que está escrito agora.
const construcao = spawnSync(process.execPath, [join(import.meta.dirname, '..', 'construir.mjs')], {
  stdio: 'inherit',
});
if (construcao.status !== 0) process.exit(1);
for (const nome of pedidas.length > 0 ? pedidas : todas) {
  // Um processo para cada arquivo: o que um aqueceu ou encheu não pesa no seguinte.
  const argumentos = [...process.execArgv, join(import.meta.dirname, `${nome}.medida.ts`)];
  const { status } = spawnSync(process.execPath, argumentos, { stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
