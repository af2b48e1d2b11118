/*
 * Runs as a child process that hosts one chat server and reports its own processor and memory use
 * to its parent. The first argument chooses between the project's real-time server and a bare
 * socket.io one that replays sampled packets; the second says how many people to create. The first
 * message sent to the parent carries the port and the tokens, and after that each request by name
 * gets one number back.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Server } from 'socket.io';
import { subirTempoReal } from '../../testes/tempo-real.ts';

/** O servidor medido, num processo só dele: `nosso`, ou um transporte nu que manda os mesmos pacotes. */
const [, , qual, quantas = '0'] = process.argv;
const pessoas = Array.from({ length: Number(quantas) }, (_, numero) => `pessoa-${numero}`);

async function nosso() {
  const tr = await subirTempoReal({ CHAT_BURST: '1000000' });
  const sala = tr.criarSala(...pessoas);
  const restrito = tr.canais.criar(sala.id, pessoas[0] ?? '', { nome: 'restrito', tipo: 'texto' });
  const cargo = tr.cargos.criar(sala.id, pessoas[0] ?? '', { nome: 'Mesa' });
  if (!restrito.ok || !cargo.ok) throw new Error('a sala não ficou pronta');
  const cargos = [cargo.cargo.id];
  // Everyone receives the role before the channel is limited to it, so the restricted channel
  // still reaches the same people as the open one.
  for (const id of pessoas) tr.cargos.atribuir(sala.id, pessoas[0] ?? '', id, cargo.cargo.id, true);
  tr.canais.definirPermissoes(restrito.canal.id, pessoas[0] ?? '', { verRestrito: true, ver: cargos, acessar: cargos });
  return {
    porta: tr.porta,
    salaId: sala.id,
    canais: [sala.texto, restrito.canal.id],
    tokens: pessoas.map((id) => tr.pessoa(id)),
  };
}

async function nu() {
  const http = createServer();
  const io = new Server(http);
  let amostras: [{ mensagem?: object } | null, unknown] = [null, null];
  // Measurement requests arrive on this same channel as plain strings. They have no amostras
  // property, so the samples already held stay in place.
  process.on('message', (recebido: { amostras?: typeof amostras }) => {
    amostras = recebido.amostras ?? amostras;
  });
  io.on('connection', (conexao) => {
    // The author is recognised by being the first to connect, so the parent must finish that
    // connection before opening others. The author stays out of 'membros', which keeps the
    // notification for everyone else.
    const autor = io.sockets.sockets.size === 1;
    conexao.join(autor ? ['sala'] : ['sala', 'membros']);
    conexao.on('chat:enviar', ({ texto }, responder) => {
      const [amostra, aviso] = amostras;
      const mensagem = { ...amostra, mensagem: { ...amostra?.mensagem, texto } };
      io.to('sala').emit('chat:mensagem', mensagem);
      responder({ ok: true, ...mensagem });
      io.to('membros').emit('notif:mensagem', aviso);
    });
    conexao.on('sala:entrar', (_pedido, responder) => responder({ ok: true }));
  });
  await new Promise<void>((pronto) => http.listen(0, '127.0.0.1', pronto));
  return { porta: (http.address() as AddressInfo).port, salaId: '', canais: [], tokens: pessoas };
}

// Quem mede pode sair de qualquer jeito; este servidor não fica para trás.
process.on('disconnect', () => process.exit());
process.on('message', (recebido) => {
  if (recebido === 'processador') {
    const { user, system } = process.cpuUsage();
    // Both values are microseconds of processor time since the process started, so the parent has
    // to subtract two readings.
    process.send?.(user + system);
  }
  if (recebido === 'memoria') {
    // gc exists only when the process is started with --expose-gc. Without it the call is skipped,
    // and uncollected garbage would count as memory in use.
    globalThis.gc?.();
    const { heapUsed, external } = process.memoryUsage();
    process.send?.(heapUsed + external);
  }
});
// The handlers above are registered before this first message goes out, so a request sent as soon
// as the parent hears from the child finds them ready.
process.send?.(await (qual === 'nosso' ? nosso() : nu()));
