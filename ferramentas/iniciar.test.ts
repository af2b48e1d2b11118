import { spawn } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

const RAIZ = join(import.meta.dirname, '..');
const DO_SERVIDOR = ['package.json', 'package-lock.json', 'server.ts', 'server', 'shared', 'public', 'ferramentas'];

/** `npm start` constrói antes de subir: numa cópia, não mexe no que os outros testes estão usando. */
function copiar(): string {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-npm-start-'));
  for (const nome of DO_SERVIDOR) cpSync(join(RAIZ, nome), join(pasta, nome), { recursive: true });
  // Um a um: se faltar instalar algo, a preparação esvazia a pasta desta cópia, e não a de todos.
  const pacotes = join(pasta, 'node_modules');
  mkdirSync(pacotes);
  for (const nome of readdirSync(join(RAIZ, 'node_modules'))) {
    symlinkSync(join(RAIZ, 'node_modules', nome), join(pacotes, nome));
  }
  return pasta;
}

/** O que roda na sessão de um processo, como foi chamado. */
function noArCom(sessao: number | undefined): string[] {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      const daSessao = /\) \S \d+ \d+ (\d+)/.exec(readFileSync(`/proc/${pid}/stat`, 'utf8'))?.[1];
      const comando = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim();
      return Number(daSessao) === sessao && comando ? comando : [];
    } catch {
      // Não é um processo, ou já não é.
      return [];
    }
  });
}

test('`npm start` não deixa nada ao lado do servidor, e SIGTERM a ele o encerra em ordem', async () => {
  const pasta = copiar();
  // Um grupo só deles: se o teste falhar, o servidor que sobrar vai junto.
  const npm = spawn('npm', ['start'], {
    cwd: pasta,
    detached: true,
    env: {
      ...{ PATH: process.env.PATH, HOME: pasta, PORT: '0', HOST: '127.0.0.1', DB_PATH: join(pasta, 'q.db') },
      MUSICA_ATIVA: '0',
    },
  });
  onTestFinished(() => {
    try {
      process.kill(-Number(npm.pid), 'SIGKILL');
    } catch {
      // Já não há ninguém no grupo.
    }
    rmSync(pasta, { recursive: true, force: true });
  });
  let escrito = '';
  for (const saida of [npm.stdout, npm.stderr]) saida.on('data', (parte) => (escrito += parte));
  const fim = new Promise((pronto) => npm.once('exit', (status, sinal) => pronto(sinal ?? status)));
  await expect.poll(() => escrito, { timeout: 60_000 }).toContain('ouvindo em');
  // As ferramentas que construíram tudo pesam mais do que o servidor.
  expect(noArCom(npm.pid)).toEqual([expect.stringMatching(/^npm/), 'node ferramentas/iniciar.mjs']);
  npm.kill('SIGTERM');
  expect(await fim).toBe(0);
  expect(escrito).toContain('[info] encerrado\n');
}, 90_000);
