import { appendFileSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { App } from 'electron';
import type { Log } from './tipos.ts';

interface Opcoes {
  app: Pick<App, 'getPath'>;
  /** Onde escrever quando o sistema não diz onde ficam os dados do aplicativo. */
  senao: string;
  saida?: NodeJS.WriteStream;
}

/** O registro do aplicativo, que acompanha quem conta um problema. Ele nunca derruba quem só queria registrar. */
export function criarRegistro({ app, senao, saida = process.stdout }: Opcoes): { log: Log; logFile: () => string } {
  // O terminal que abriu o aplicativo pode fechar antes dele.
  saida.on('error', () => {});

  function logFile(): string {
    try {
      return join(app.getPath('userData'), 'quorbel.log');
    } catch {
      return join(senao, 'quorbel.log');
    }
  }
  return {
    logFile,
    log(...partes) {
      const linha = `${partes.map(String).join(' ')}\n`;
      saida.write(linha);
      try {
        const arquivo = logFile();
        mkdirSync(dirname(arquivo), { recursive: true });
        appendFileSync(arquivo, `[${new Date().toISOString()}] ${linha}`);
      } catch {
        // Disco cheio ou só de leitura: o aplicativo continua.
      }
    },
  };
}
