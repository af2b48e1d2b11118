import { mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { montar } from '../server/montagem.ts';
import type { DeFora } from '../server/servicos.ts';
import { loadConfig } from '../shared/config.ts';

/** O servidor inteiro neste processo, montado como o de verdade, com dados que somem no fim. */
export async function subirMontagem(ambiente: Record<string, string>, deFora: DeFora) {
  // Com ponto, como `~/.local`: um servidor de arquivos distraído não entregaria nada daqui.
  const pasta = mkdtempSync(join(tmpdir(), '.quorbel-'));
  const config = loadConfig({ DB_PATH: join(pasta, 'q.db'), ...ambiente });
  const linhas: string[] = [];
  const montagem = montar(
    config,
    (nivel, msg, extra) => linhas.push(`${nivel} ${msg} ${JSON.stringify(extra)}`),
    () => false,
    deFora,
  );
  await new Promise<void>((pronto) => montagem.server.listen(0, '127.0.0.1', pronto));
  // Um teste que ocupa o processo por mais de 5 s acharia a conexão dele já fechada.
  montagem.server.keepAliveTimeout = 60_000;
  linhas.splice(0);
  const { port: porta } = montagem.server.address() as AddressInfo;

  return {
    ...montagem,
    /** O que foi para o log desde que subiu. */
    linhas,
    porta,
    url: `http://127.0.0.1:${porta}`,
    pasta,
    async fechar() {
      montagem.musica?.encerrarTudo();
      for (const relogio of montagem.relogios) relogio.parar();
      await montagem.io.close();
      await montagem.fecharBanco();
      rmSync(pasta, { recursive: true, force: true });
    },
  };
}
