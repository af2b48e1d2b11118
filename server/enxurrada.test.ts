/*
 * Floods one connection at a time with 5000 copies of a small item and expects the server to cut
 * it, then checks that a busy but honest client stays connected. Raw sockets are used because a
 * normal client would not send such traffic.
 */
import { once } from 'node:events';
import { connect } from 'node:net';
import { expect, test } from 'vitest';
import { subirTempoReal } from '../testes/tempo-real.ts';

/** Um quadro de texto como um navegador o manda, com uma máscara que não muda nada. */
const quadro = (texto: string, tipo = 0x81) =>
  Buffer.concat([Buffer.from([tipo, 0x80 | texto.length, 0, 0, 0, 0]), Buffer.from(texto)]);

const WEBSOCKET = [
  'GET /socket.io/?EIO=4&transport=websocket HTTP/1.1',
  'Host: x',
  'Connection: Upgrade',
  'Upgrade: websocket',
  'Sec-WebSocket-Version: 13',
  'Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==',
  '\r\n',
].join('\r\n');

test('quem manda milhares de coisas por uma conexão só a perde, e uma página apressada não', async () => {
  const tr = await subirTempoReal({ EVENTOS_BURST: '300' });
  const ana = await tr.ligar('ana');

  const enxurradas = {
    'pedidos sem ler as respostas': ['', Buffer.from('GET /healthz HTTP/1.1\r\nHost: x\r\n\r\n')],
    'respostas a quem confere a linha': [WEBSOCKET, quadro('3')],
    'conferências da linha': [WEBSOCKET, quadro('', 0x89)],
    'o que não se entende': [WEBSOCKET, quadro('9')],
  } as const;
  for (const [caso, [abertura, cada]] of Object.entries(enxurradas)) {
    const linha = connect(tr.porta, '127.0.0.1').on('error', () => {});
    if (abertura) {
      linha.write(abertura);
      // Frames may only follow once the upgrade has been answered.
      await once(linha, 'data');
    }
    // Resuming discards incoming data, so unread replies do not hold back the close event.
    const fim = new Promise((pronto) => linha.resume().once('close', () => pronto('cortada')));
    linha.write(Buffer.concat(Array(5000).fill(cada)));
    const demora = new Promise((pronto) => setTimeout(pronto, 3000, 'de pé'));
    // Whichever settles first decides: a line still open after three seconds yields the other text
    // and fails.
    expect(await Promise.race([fim, demora]), caso).toBe('cortada');
    linha.destroy();
  }

  // Uma chamada grande se monta com centenas de sinais, e quem ouve que não insiste um pouco.
  for (let n = 0; n < 400; n++) ana.socket.emit('voz:sinal', { para: 'ninguém', dados: {} });
  for (let n = 0; n < 900; n++) ana.socket.emit('chat:digitando', {});
  // This request goes out after the 1300 events, so its reply shows the server got past them.
  await ana.pedir('som:tocar');
  expect(ana.socket.connected).toBe(true);
  await tr.fechar();
});
