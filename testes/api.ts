/*
 * Runs the server in the test's own process and creates people who call it over real HTTP or a
 * socket. The token made in `pessoa` authorises both `pedir` and `ligar`. Sockets opened by
 * `ligar` gather in one list shared by everyone, which `fechar` goes through before it stops the
 * server.
 */
import type { DeFora } from '../server/servicos.ts';
import { subirMontagem } from './montagem.ts';
import { abrirSocket, type Cliente, criarPessoa, entrar } from './tempo-real.ts';

export interface RespostaDaApi {
  status: number;
  // O corpo é o que o teste espera dele.
  corpo: Record<string, unknown> & { erro?: string };
  headers: Headers;
}

/** O servidor inteiro neste processo, e as pessoas que pedem coisas a ele. Toda pessoa se chama pelo próprio id. */
export async function subirApi(ambiente: Record<string, string> = {}, deFora: DeFora = {}) {
  // The spread comes after `ESCRITA_BURST`, so a test that passes its own value replaces the
  // 10000.
  const montagem = await subirMontagem({ ESCRITA_BURST: '10000', ...ambiente }, deFora);
  const { url } = montagem;
  const sockets: Cliente[] = [];

  return {
    ...montagem,
    pessoa(id: string) {
      const token = criarPessoa(montagem.db, id);
      async function pedir(
        metodo: string,
        caminho: string,
        corpo?: object | Buffer,
        cabecalhos: Record<string, string> = {},
      ): Promise<RespostaDaApi> {
        // A Buffer goes out as raw bytes with no JSON content type; any other object is
        // serialised. A caller's `cabecalhos` come last and can override even the authorization.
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
        // Without a JSON content type `corpo` is the plain text, whatever its declared type says.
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
      for (const { socket } of sockets) socket.close();
      await montagem.fechar();
    },
  };
}
