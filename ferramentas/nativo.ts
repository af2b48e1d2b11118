/*
 * Builds Windows modules and programs from the C++ sources in `native/procaudio` with a MinGW
 * cross-compiler. `compilar` takes the first compiler that answers, creates the output folder, and
 * turns a failed compilation into an exception. Run directly, it builds `procaudio.node` and
 * prints its path; when imported, it only offers its functions.
 */
import { spawn, spawnSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';

const RAIZ = dirname(import.meta.dirname);
export const PROCAUDIO = join(RAIZ, 'native', 'procaudio');

/** O que constrói para Windows aqui, com threads do próprio C++. */
const COMPILADORES = ['x86_64-w64-mingw32-g++-posix', 'x86_64-w64-mingw32-g++'];
const BIBLIOTECAS = ['ole32', 'mmdevapi', 'avrt', 'dwmapi'];

/**
 * A command that is not installed yields a null status rather than 0, so the search moves on;
 * undefined means none answered.
 */
export const acharCompilador = (): string | undefined =>
  COMPILADORES.find((nome) => spawnSync(nome, ['--version'], { stdio: 'ignore' }).status === 0);

/** Compila arquivos de `native/procaudio` num módulo (`.node`) ou programa de Windows que não pede mais nada. */
export async function compilar(fontes: string[], saida: string): Promise<void> {
  const compilador = acharCompilador();
  if (!compilador)
    throw new Error('Falta o compilador para Windows. No Debian: apt install g++-mingw-w64-x86-64-posix');
  mkdirSync(dirname(saida), { recursive: true });
  const opcoes = [
    ...['-std=c++20', '-O2', '-s', '-static', '-Wall', '-Wextra'],
    ...(saida.endsWith('.node') ? ['-shared'] : []),
    `-I${join(RAIZ, 'node_modules', 'node-api-headers', 'include')}`,
    ...fontes,
    ...['-o', saida],
    ...BIBLIOTECAS.map((nome) => `-l${nome}`),
  ];
  // Runs inside `PROCAUDIO`, which is why callers can pass bare source names such as
  // `captura.cpp`.
  const processo = spawn(compilador, opcoes, { cwd: PROCAUDIO, stdio: ['ignore', 'inherit', 'inherit'] });
  // The code is null when a signal killed the compiler, and the test below counts that as failure
  // too.
  const fim = await new Promise((pronto) => processo.on('close', pronto));
  if (fim !== 0) throw new Error(`Não consegui construir ${saida}.`);
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  const saida = join(PROCAUDIO, 'build', 'Release', 'procaudio.node');
  try {
    await compilar(['captura.cpp', 'janelas.cpp', 'modulo.cpp', 'processo.cpp'], saida);
    console.log(saida);
  } catch (erro) {
    console.error((erro as Error).message);
    process.exitCode = 1;
  }
}
