import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Valor } from '../shared/db/banco.ts';
import { abrir } from '../shared/db/index.ts';

const RAIZ = join(import.meta.dirname, '..');

export interface ServidorDeTeste {
  url: string;
  porta: number;
  dbPath: string;
  /** O que o servidor escreveu até agora. */
  log(): string;
  /** Muda por fora o que nenhuma tela muda: quem já doou, uma conta antiga. */
  gravar(sql: string, ...valores: Valor[]): void;
  processo: ChildProcess;
  /** Espera o processo terminar e diz com que status. */
  fim: Promise<number | null>;
  parar(): Promise<void>;
}

/** Sobe o servidor construído, num processo de verdade, com uma porta livre e dados que somem no fim. */
export async function subirServidor(ambiente: Record<string, string> = {}): Promise<ServidorDeTeste> {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-teste-'));
  const processo = spawn(process.execPath, ['--enable-source-maps', join(RAIZ, 'dist', 'server.js')], {
    env: { PATH: process.env.PATH, TZ: 'UTC', PORT: '0', HOST: '127.0.0.1', DB_PATH: join(pasta, 'q.db'), ...ambiente },
  });
  // Um teste que falha no meio nunca chega a pará-lo.
  const matar = () => processo.kill('SIGKILL');
  process.once('exit', matar);
  const dbPath = ambiente.DB_PATH ?? join(pasta, 'q.db');
  let escrito = '';
  const fim = new Promise<number | null>((pronto) =>
    processo.once('exit', (status) => {
      process.off('exit', matar);
      pronto(status);
    }),
  );
  const porta = await new Promise<number>((pronto, falhar) => {
    const ler = (parte: Buffer) => {
      escrito += parte;
      const achada = /ouvindo em http:\/\/[^ ]+:(\d+)/.exec(escrito)?.[1];
      if (achada) pronto(Number(achada));
    };
    processo.stdout.on('data', ler);
    processo.stderr.on('data', ler);
    fim.then((status) => falhar(new Error(`o servidor terminou com ${status}:\n${escrito}`)));
  });
  return {
    url: `http://127.0.0.1:${porta}`,
    porta,
    dbPath,
    log: () => escrito,
    gravar(sql, ...valores) {
      const db = abrir(dbPath);
      db.prepare(sql).run(...valores);
      db.close();
    },
    processo,
    fim,
    async parar() {
      if (processo.exitCode === null) processo.kill('SIGKILL');
      await fim;
      rmSync(pasta, { recursive: true, force: true });
    },
  };
}
