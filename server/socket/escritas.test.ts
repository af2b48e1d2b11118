/*
 * Runs a real server on a local port with clients in the same process to check how outgoing bytes
 * are grouped and ordered. The first two tests spy on the socket write methods and count calls per
 * server connection; the last sends a long burst over each transport. Each test gets its own
 * server in tr. Setup traffic is read off before counting starts, otherwise it would inflate the
 * totals.
 */
import { Socket } from 'node:net';
import { setImmediate as proximaVolta } from 'node:timers/promises';
import { io } from 'socket.io-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { entrar, subirTempoReal, type TempoRealDeTeste } from '../../testes/tempo-real.ts';

let tr: TempoRealDeTeste;
beforeEach(async () => {
  tr = await subirTempoReal();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await tr.fechar();
});

/** Quantas vezes este processo entrega bytes ao sistema pelo lado do servidor, por conexão. */
function contarEscritas(): Map<Socket, number> {
  const escritas = new Map<Socket, number>();
  // Node calls _writev instead of _write when several chunks are waiting, as after a cork, so
  // counting one method alone would miss writes.
  for (const metodo of ['_write', '_writev'] as const) {
    const escrever = Socket.prototype[metodo] as (...valores: unknown[]) => void;
    vi.spyOn(Socket.prototype, metodo).mockImplementation(function (this: Socket, ...valores: unknown[]) {
      // The clients' sockets pass through here too, but they have the server's port as their
      // remote port, so this keeps only the server side.
      if (this.localPort === tr.porta) escritas.set(this, (escritas.get(this) ?? 0) + 1);
      escrever.apply(this, valores);
    });
  }
  return escritas;
}

test('uma mensagem e o aviso dela são uma escrita só para cada pessoa', async () => {
  const sala = tr.criarSala('ana', 'bia', 'caio');
  const [ana, bia, caio] = [await tr.ligar('ana'), await tr.ligar('bia'), await tr.ligar('caio')];
  for (const quem of [ana, bia, caio]) await quem.pedir('sala:entrar', { salaId: sala.id });
  for (const quem of [ana, bia, caio]) await quem.ouviu();
  // The listeners go on before the message is sent, so the notice cannot slip past them.
  const chegou = Promise.all([bia, caio].map((quem) => new Promise((ok) => quem.socket.once('notif:mensagem', ok))));
  const escritas = contarEscritas();
  await ana.pedir('chat:enviar', { salaId: sala.id, texto: 'oi' });
  await chegou;
  // One entry per connection: ana's carries the reply to her request, while bia's and caio's each
  // carry two events in a single write.
  expect([...escritas.values()]).toEqual([1, 1, 1]);
  vi.restoreAllMocks();
  expect(await bia.nomes()).toEqual(['chat:mensagem', 'notif:mensagem']);
});

test('quem digita aparece com a próxima escrita a cada pessoa, ou meio segundo depois', async () => {
  const sala = tr.criarSala('ana', 'bia');
  const [ana, bia] = [await tr.ligar('ana'), await tr.ligar('bia')];
  for (const quem of [ana, bia]) await quem.pedir('sala:entrar', { salaId: sala.id });
  for (const quem of [ana, bia]) await quem.ouviu();
  const digitar = (canalId?: string) => ana.socket.emit('chat:digitando', { salaId: sala.id, canalId });
  const ouvir = (evento: string) => new Promise((ok) => bia.socket.once(evento, ok));

  const [escritas, chegou] = [contarEscritas(), ouvir('notif:mensagem')];
  // On its own this notice would wait; the message that follows puts the connection in line at
  // once, and both leave in buffer order.
  digitar();
  await ana.pedir('chat:enviar', { salaId: sala.id, texto: 'oi' });
  await chegou;
  expect([...escritas.values()]).toEqual([1, 1]);
  vi.restoreAllMocks();
  expect(await bia.nomes()).toEqual(['chat:digitando', 'chat:mensagem', 'notif:mensagem']);

  const antes = performance.now();
  digitar(sala.texto);
  await ouvir('chat:digitando');
  // Nothing else is going to bia now, so the notice leaves when its 500 ms run out; 400 leaves
  // some slack.
  expect(performance.now() - antes).toBeGreaterThan(400);
});

test.each([
  ['por WebSocket', ['websocket']],
  ['só perguntando', ['polling']],
  ['passando de um ao outro no meio', ['polling', 'websocket']],
])('%s, tudo chega uma vez e na ordem', async (_, transports) => {
  const auth = { token: tr.pessoa('ana') };
  const ana = await entrar(io(`http://127.0.0.1:${tr.porta}`, { auth, transports, forceNew: true }));
  await ana.ouviu();
  const enviados = Array.from({ length: 300 }, (_, n) => String(n));
  for (const versao of enviados) {
    tr.io.emit('servidor:versao', { versao, gitSha: '' });
    // Yielding after 0, 3, 6 and so on puts some packets in the same loop turn and others in later
    // ones, so grouped and separate writes are both exercised.
    if (Number(versao) % 3 === 0) await proximaVolta();
  }
  const ouvidos = await ana.ouviuDe('servidor:versao');
  expect(ouvidos.map(({ versao }) => versao)).toEqual(enviados);
  // In the mixed case this proves that the upgrade really happened, so the order was kept across
  // the change of transport.
  expect(ana.socket.io.engine.transport.name).toBe(transports.at(-1));
  ana.socket.close();
});
