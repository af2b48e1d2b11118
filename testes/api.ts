import { mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { montar } from '../server/montagem.ts';
import type { Buscar } from '../shared/atividades/index.ts';
import { loadConfig } from '../shared/config.ts';
import { abrirSocket, type Cliente, criarPessoa, entrar } from './tempo-real.ts';

export interface RespostaDaApi {
  status: number;
  // O corpo é o que o teste espera dele.
  corpo: Record<string, unknown> & { erro?: string };
  headers: Headers;
}

/** O servidor inteiro neste processo, com dados que somem no fim. Toda pessoa se chama pelo próprio id. */
export async function subirApi(ambiente: Record<string, string> = {}, deFora: { buscar?: Buscar } = {}) {
  // Com ponto, como `~/.local`: um servidor de arquivos distraído não entregaria nada daqui.
  const pasta = mkdtempSync(join(tmpdir(), '.quorbel-api-'));
  const config = loadConfig({ DB_PATH: join(pasta, 'q.db'), ESCRITA_BURST: '10000', ...ambiente });
  const montagem = montar(
    config,
    () => {},
    () => false,
    deFora,
  );
  await new Promise<void>((pronto) => montagem.server.listen(0, '127.0.0.1', pronto));
  const url = `http://127.0.0.1:${(montagem.server.address() as AddressInfo).port}`;
  const sockets: Cliente[] = [];

  return {
    ...montagem,
    url,
    pasta,
    pessoa(id: string) {
      const token = criarPessoa(montagem.db, id);
      async function pedir(
        metodo: string,
        caminho: string,
        corpo?: object | Buffer,
        cabecalhos: Record<string, string> = {},
      ): Promise<RespostaDaApi> {
        const cru = Buffer.isBuffer(corpo);
        const resposta = await fetch(`${url}/api${caminho}`, {
          method: metodo,
          headers: {
            authorization: `Bearer ${token}`,
            'x-quorbel': '1',
            ...(corpo && !cru && { 'content-type': 'application/json' }),
            ...cabecalhos,
          },
          body: cru ? new Uint8Array(corpo) : corpo && JSON.stringify(corpo),
        });
        const texto = await resposta.text();
        const json = resposta.headers.get('content-type')?.includes('json');
        return { status: resposta.status, corpo: json ? JSON.parse(texto) : texto, headers: resposta.headers };
      }
      return {
        id,
        token,
        pedir,
        async ligar(): Promise<Cliente> {
          const cliente = await entrar(abrirSocket(url, { token }));
          sockets.push(cliente);
          return cliente;
        },
      };
    },
    async fechar() {
      montagem.musica?.encerrarTudo();
      for (const { socket } of sockets) socket.close();
      for (const relogio of montagem.relogios) relogio.parar();
      await montagem.io.close();
      await montagem.fecharBanco();
      rmSync(pasta, { recursive: true });
    },
  };
}
