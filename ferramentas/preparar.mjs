/*
 * Gets a checkout ready to run: checks the Node version, installs the npm dependencies if their
 * fingerprint changed, then builds. A failed check or installation exits the process, so the build
 * is not reached.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { construir, RAIZ } from './construir.mjs';

/**
 * Living inside `node_modules`, the mark disappears with that folder, which forces a new
 * installation.
 */
const MARCA = join(RAIZ, 'node_modules', '.quorbel-instalado');

/**
 * Node version and architecture enter the hash because a natively compiled driver depends on them.
 */
function impressaoDasDependencias() {
  const resumo = createHash('sha256').update(`${process.version} ${process.arch}\n`);
  for (const nome of ['package.json', 'package-lock.json']) resumo.update(readFileSync(join(RAIZ, nome)));
  return resumo.digest('hex');
}

/** Instala o que o lock manda, só quando falta ou mudou. O driver do SQLite se compila na instalação. */
function instalar() {
  const atual = impressaoDasDependencias();
  if (existsSync(MARCA) && readFileSync(MARCA, 'utf8') === atual) return;
  console.log('Instalando as dependências…');
  const npm = spawnSync('npm', ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: RAIZ,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (npm.status !== 0) process.exit(npm.status ?? 1);
  // Written only after `npm ci` succeeds, since that command deletes `node_modules` first.
  writeFileSync(MARCA, atual);
}

/** Deixa uma cópia recém-clonada pronta para rodar. */
export async function preparar(opcoes) {
  // So 20.14 is refused, while 20.15 and 21.0 pass.
  const [maior = 0, menor = 0] = process.versions.node.split('.').map(Number);
  if (maior < 20 || (maior === 20 && menor < 15)) {
    console.error(`O Quorbel precisa do Node 20.15 ou mais novo; este é o ${process.versions.node}.`);
    process.exit(1);
  }
  instalar();
  await construir(opcoes);
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) await preparar();
