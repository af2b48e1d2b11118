/*
 * Runs the whole check in sequence: prepares the checkout, finds a Chromium, then goes through
 * types, style, unit tests and browser tests. Each step is a separate Node process, and the first
 * to fail ends the run with its exit code.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { RAIZ } from './construir.mjs';
import { preparar } from './preparar.mjs';

const NOMES_DO_CHROMIUM = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'];

/**
 * Follows the order of `PATH` and gives the first file that exists, or undefined.
 */
const noCaminho = (nome) =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .map((pasta) => join(pasta, nome))
    .find(existsSync);

/**
 * The environment variable wins over the search; with `||`, an empty one counts as unset.
 */
const achar = () => process.env.QUORBEL_CHROMIUM || NOMES_DO_CHROMIUM.map(noCaminho).find(Boolean);

/** O Chromium do sistema; no Debian, como root, instala o que faltar. */
function acharChromium() {
  const achado = achar();
  if (achado) return achado;
  // `getuid` does not exist on Windows, hence the optional call.
  if (process.getuid?.() === 0 && noCaminho('apt-get')) {
    console.log('Instalando o Chromium do Debian…');
    const ambiente = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    const opcoes = { stdio: ['ignore', 'ignore', 'inherit'], env: ambiente };
    spawnSync('apt-get', ['update', '-qq'], opcoes);
    spawnSync('apt-get', ['install', '-y', '-qq', '--no-install-recommends', 'chromium'], opcoes);
  }
  // The result of `apt-get` is not consulted; this second search decides whether there is a
  // browser.
  const instalado = achar();
  if (instalado) return instalado;
  console.error('Os testes de navegador precisam do Chromium: instale o pacote "chromium" e rode de novo.');
  process.exit(1);
}

/**
 * `comando` holds the path pieces below `node_modules`, so the tool runs from the installed copy
 * with this same Node. A null status, as when a signal kills it, becomes exit code 1.
 */
function rodar(titulo, comando, argumentos, ambiente = {}) {
  console.log(`\n── ${titulo}`);
  const fim = spawnSync(process.execPath, [join(RAIZ, 'node_modules', ...comando), ...argumentos], {
    cwd: RAIZ,
    stdio: 'inherit',
    env: { ...process.env, ...ambiente },
  });
  if (fim.status !== 0) process.exit(fim.status ?? 1);
}

// Must come first, because the steps below run tools that it installs.
await preparar();
const chromium = acharChromium();
const tsc = ['typescript', 'bin', 'tsc'];
rodar('Tipos do servidor', tsc, ['-p', 'tsconfig.servidor.json']);
rodar('Tipos das páginas', tsc, ['-p', 'tsconfig.paginas.json']);
rodar('Tipos do aplicativo', tsc, ['-p', 'tsconfig.casca.json']);
rodar('Tipos dos testes e das ferramentas', tsc, ['-p', 'tsconfig.json']);
rodar('Estilo', ['@biomejs', 'biome', 'bin', 'biome'], ['check', '--error-on-warnings']);
rodar('Unidades', ['vitest', 'vitest.mjs'], ['run']);
/**
 * Hands the browser found above to the tests through `QUORBEL_CHROMIUM`.
 */
const navegador = (titulo, ...opcoes) =>
  rodar(titulo, ['@playwright', 'test', 'cli.js'], ['test', ...opcoes], { QUORBEL_CHROMIUM: chromium });
// As chamadas medem som e imagem em tempo real: ao lado dos outros navegadores, mediriam a máquina.
navegador('Navegador', '--grep-invert', '@tempo-real');
navegador('Chamadas', '--grep', '@tempo-real', '--workers=1');
