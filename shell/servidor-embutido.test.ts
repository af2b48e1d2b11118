/*
 * Starts the embedded server with a fake loader and checks what it logs and which database path is
 * set by the time the server loads. One helper does each start with an environment object of its
 * own, so a path filled in by one case does not reach the next.
 */
import { expect, test } from 'vitest';
import { startEmbeddedServer } from './servidor-embutido.ts';

async function subir(ambiente: NodeJS.ProcessEnv, listen: () => Promise<unknown>, banco?: string) {
  const linhas: string[] = [];
  let comBanco: string | undefined;
  await startEmbeddedServer({
    ambiente,
    async carregar() {
      // O servidor lê a configuração ao ser carregado.
      comBanco = ambiente.DB_PATH;
      return { config: { port: 4000 }, listen };
    },
    banco,
    log: (...partes) => void linhas.push(partes.join(' ')),
  });
  return { linhas, comBanco };
}

test('o servidor embutido só sobe quando pedido, e guarda os dados onde se pode escrever', async () => {
  const certo = async () => {};
  expect((await subir({}, certo)).linhas).toEqual([
    expect.stringMatching(/^servidor embutido desativado \(usando VPS\)/),
  ]);
  const pedido = { QUORBEL_LOCAL_SERVER: '1' };
  expect(await subir({ ...pedido }, certo, '/dados/q.db')).toEqual({
    linhas: ['servidor de sinalização embutido iniciado na porta 4000'],
    comBanco: '/dados/q.db',
  });
  // A DB_PATH already in the environment wins, because the starter fills it in with ||=.
  expect((await subir({ ...pedido, DB_PATH: '/meu.db' }, certo, '/dados/q.db')).comBanco).toBe('/meu.db');
  const errado = () => Promise.reject(new Error('sem porta'));
  // The failed listen ends up in the log, and the awaited start still resolves.
  expect((await subir({ ...pedido }, errado)).linhas).toEqual([
    expect.stringMatching(/^servidor embutido não iniciou: Error: sem porta/),
  ]);
});
