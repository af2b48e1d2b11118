/*
 * Exercises `atenderPorVez` through a real HTTP server on the local address, with clients that
 * leave answers unread, requests unfinished or several requests on one connection. Each test gives
 * `subir` a handler that records what reaches it or gets closed, and mostly judges by that record.
 * The sizes and counts depend on the limits in `vez.ts`.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type RequestListener, request, type ServerResponse } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { Readable } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import { loadConfig } from '../shared/config.ts';
import type { Contas } from '../shared/contas/index.ts';
import { criarTurnos } from '../shared/turnos.ts';
import { atenderPorVez } from './vez.ts';

async function subir(atender: RequestListener): Promise<number> {
  const server = createServer(atender);
  // Quem pede é quem o token diz.
  const contas = { sessoes: { donoDaSessao: (token: string) => token } } as unknown as Contas;
  // Comes after `createServer` was given `atender`, because `atenderPorVez` takes over the
  // listeners already on the server.
  atenderPorVez(server, { contas, config: loadConfig({}), turnos: criarTurnos() });
  await new Promise<void>((pronto) => server.listen(0, '127.0.0.1', pronto));
  onTestFinished(() => void server.close().closeAllConnections());
  return (server.address() as AddressInfo).port;
}

function* semFim() {
  for (;;) yield Buffer.alloc(65_536);
}

test('as respostas que alguém pede e não lê não se juntam na memória, e as dos outros chegam', async () => {
  const grande = Buffer.alloc(20 * 1024 ** 2);
  const cortadas: string[] = [];
  const port = await subir((req, res) => {
    req.socket.once('close', () => cortadas.push(req.url ?? ''));
    if (!/comprimida|nova|aos-poucos/.test(req.url ?? '')) return res.end(grande);
    // O que se comprime espera ao lado: na fila da resposta há só um pedaço.
    res.setHeader('Content-Encoding', 'gzip');
    return Readable.from(semFim()).pipe(res);
  });
  // Resolves at the headers and leaves the body unread, which is what makes answers pile up.
  // Without the empty `error` listener, a cut answer would bring the test down.
  const pedir = async (de: string, path: string): Promise<IncomingMessage> => {
    const pedido = request({ port, path, headers: { authorization: `Bearer ${de}` } }).end();
    const [resposta] = (await once(pedido, 'response')) as [IncomingMessage];
    return resposta.on('error', () => {});
  };

  for (let n = 0; n < 8; n++) await pedir('ana', '/grande');
  // Das que guardam o mesmo tanto, ficam a que alguém lê, ainda que devagar, e as últimas.
  const aosPoucos = await pedir('bia', '/aos-poucos');
  // Each one still queued counts more than 1 MiB, so 80 pass the 32 MiB of an account. The reads
  // in between drain `/aos-poucos`, which makes it the last candidate to be cut.
  for (let n = 0; n < 80; n++) {
    await pedir('bia', '/comprimida');
    for (let parte = 0; parte < 20; parte++) aosPoucos.read() ?? (await once(aosPoucos, 'readable'));
  }
  await expect.poll(() => new Set(cortadas)).toEqual(new Set(['/grande', '/comprimida']));
  for (const path of ['/nova', '/comprimida']) await pedir('bia', path);
  expect(cortadas).not.toContain('/nova');
  let lidos = 0;
  for await (const parte of await pedir('ana', '/lida')) lidos += parte.length;
  expect(lidos).toBe(grande.length);
});

test('o que se pede de uma vez na mesma conexão só se prepara quando chega a hora de o mandar', async () => {
  const preparadas: string[] = [];
  const port = await subir((req, res) => {
    preparadas.push(req.url ?? '');
    // `/parada` never ends, so `/nunca`, behind it on the same connection, waits for a turn that
    // doesn't come.
    if (req.url !== '/parada') res.end();
  });
  const conexao = connect(port, '127.0.0.1');
  for (const path of ['/a', '/b', '/parada', '/nunca']) conexao.write(`GET ${path} HTTP/1.1\r\nHost: x\r\n\r\n`);
  await expect.poll(() => preparadas).toContain('/parada');
  conexao.destroy();
  await once(request({ port, path: '/outra' }).end(), 'response');
  expect(preparadas).toEqual(['/a', '/b', '/parada', '/outra']);
});

test('muitas páginas que se comprimem ao mesmo tempo chegam todas: ninguém ainda deixou de as ler', async () => {
  const comecadas: ServerResponse[] = [];
  const port = await subir((_req, res) => {
    res.setHeader('Content-Encoding', 'gzip');
    // Nothing ends until the 200th arrives. With empty queues they weigh 0; at 1 MiB each they
    // would pass the 128 MiB allowed without an account.
    if (comecadas.push(res) === 200) for (const cada of comecadas) cada.end();
  });
  const pedir = () => once(request({ port }).end(), 'response');
  expect(await Promise.all(Array.from({ length: 200 }, pedir))).toHaveLength(200);
});

test('de muitos pedidos que não acabam de chegar, cada novo não faz olhar para todos', async () => {
  let chegaram = 0;
  let olhadas = 0;
  const port = await subir((_req, res) => {
    chegaram++;
    Object.defineProperty(res, 'writableLength', { get: () => 0 * ++olhadas });
  });
  const pedidos = Array.from({ length: 600 }, () => request({ port, method: 'POST' }).on('error', () => {}));
  for (const pedido of pedidos) pedido.write('metade');
  await expect.poll(() => chegaram).toBe(pedidos.length);
  // Looking at all on each arrival would take about 600 × 599 / 2 = 179,700 reads. Looking only
  // once more than a fiftieth are new costs about 50 per request, under the 60 allowed.
  expect(olhadas).toBeLessThan(60 * pedidos.length);
});
