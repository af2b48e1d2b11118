/*
 * Checks the two limits on unread output by silencing the replies on a line between client and
 * server while broadcasting large packets. A second client that keeps reading gets the same
 * traffic and must stay connected.
 */
import { io } from 'socket.io-client';
import { expect, test } from 'vitest';
import { abrirLinha } from '../../testes/linha.ts';
import { abrirSocket, entrar, subirTempoReal } from '../../testes/tempo-real.ts';

test('quem não lê o que recebe é cortado, e quem lê o mesmo continua', async () => {
  const tr = await subirTempoReal();
  const bia = await tr.ligar('bia');
  const conectada = () => tr.tempoReal.ganchos.conectado('ana');
  // Unread data sits in different places: a WebSocket also buffers what it has taken from the
  // queue, while polling leaves it in the queue.
  for (const transporte of ['websocket', 'polling']) {
    const linha = await abrirLinha(tr.porta);
    const opcoes = { auth: { token: tr.pessoa('ana') }, transports: [transporte], reconnection: false, forceNew: true };
    const ana = await entrar(io(`http://127.0.0.1:${linha.porta}`, opcoes));
    linha.emudecer({ soRespostas: true });
    // O sistema também guarda alguns megabytes antes de a fila do servidor crescer.
    for (let enviados = 0; enviados < 40 && conectada(); enviados++) {
      // With nothing flushed, four of these fit under 4 MiB and the fifth goes over.
      tr.io.emit('servidor:versao', 'x'.repeat(1_000_000));
      await bia.ouviu();
    }
    expect([conectada(), bia.socket.connected], transporte).toEqual([false, true]);
    ana.socket.close();
    await linha.fechar();
  }
  // Only the packet that crosses the limit schedules the cut, so each transport leaves one
  // warning.
  expect(tr.linhas).toEqual(Array(2).fill('warn conexão cortada: não lê o que recebe undefined'));
  await tr.fechar();
});

test('quem tem várias conexões paradas perde a que guarda mais, e continua na que lê', async () => {
  const tr = await subirTempoReal();
  const linha = await abrirLinha(tr.porta);
  const paradas = [];
  // Muitas: entre duas olhadas cada uma recebe pouco, e não chega sozinha ao que uma pode guardar.
  for (let n = 0; n < 24; n++) {
    paradas.push(await entrar(abrirSocket(`http://127.0.0.1:${linha.porta}`, { token: tr.pessoa('ana') })));
  }
  const viva = await tr.ligar('ana');
  const ligadas = () => tr.io.sockets.sockets.size;
  linha.emudecer({ soRespostas: true });
  for (let enviados = 0; enviados < 60 && ligadas() === 25; enviados++) {
    // Each round sends 25 × 300 KB = 7.5 MB, so the 64 MiB check comes around the ninth. By then a
    // stalled connection has been sent about 2.7 MB, under its own limit, but the 24 together far
    // exceed 8 MiB.
    tr.io.emit('servidor:versao', 'x'.repeat(300_000));
    await viva.ouviu();
  }
  expect(ligadas()).toBeLessThan(25);
  // Some stalled connections survive as well: the cut stops once the person fits the limit.
  expect(ligadas()).toBeGreaterThan(1);
  expect(viva.socket.connected).toBe(true);
  for (const { socket } of paradas) socket.close();
  await linha.fechar();
  await tr.fechar();
});
