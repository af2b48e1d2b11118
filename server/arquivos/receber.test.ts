/*
 * Exercises uploads over real HTTP where the disk or the connection gets in the way. The first two
 * tests set the disk reserve relative to what the machine can have free, and compare what happens
 * to files and to messages. The last two use darPrazo, first with a short window to tell a slow
 * upload from a stalled one, then to count the timers left behind by dropped connections.
 */
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as esperar } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { DISCO_CHEIO, livreEm } from '../../shared/arquivos.ts';
import { subirApi } from '../../testes/api.ts';
import { png } from '../../testes/fotos.ts';
import { darPrazo } from './prazo.ts';

const PNG = png(8, 8);

test('um disco quase cheio recusa arquivos, nunca mensagens', async () => {
  // A reserve of 2 ** 40 MB is beyond any real disk, so the free space is below it on whatever
  // machine runs the test.
  const cheio = await subirApi({ RESERVA_DISCO_MB: String(2 ** 40) });
  onTestFinished(() => cheio.fechar());
  const ana = cheio.pessoa('ana');
  const { id } = (await ana.pedir('POST', '/salas', { nome: 'Sala' })).corpo.sala as { id: string };
  const mandar = async (caminho: string) => {
    const { status, corpo } = await ana.pedir('POST', caminho, PNG, { 'content-type': 'image/png', 'x-final': '1' });
    return [status, corpo.erro];
  };
  expect(await mandar(`/salas/${id}/anexos`)).toEqual([507, DISCO_CHEIO]);
  expect(await mandar(`/salas/${id}/anexos/partes`)).toEqual([507, DISCO_CHEIO]);
  expect(await mandar('/perfil/avatar')).toEqual([400, DISCO_CHEIO]);
  const post = (await ana.pedir('POST', '/comunidade/posts', { comFoto: true })).corpo.post as { id: number };
  expect(await mandar(`/comunidade/posts/${post.id}/foto`)).toEqual([507, DISCO_CHEIO]);
  expect(await mandar(`/comunidade/posts/${post.id}/foto/partes`)).toEqual([507, DISCO_CHEIO]);
  expect(cheio.salas.mensagens.enviarMensagem(id, 'ana', 'ainda cabe').ok).toBe(true);
  for (const pasta of ['anexos', 'midia']) {
    // Polled because a temporary file can outlive the reply that refused it for a moment.
    await expect.poll(() => readdirSync(join(cheio.pasta, pasta, '.tmp'))).toEqual([]);
  }
});

test('com os arquivos parados na reserva do disco ainda se escreve à vontade, até o último quarto dela', async () => {
  // Twice the free space as reserve leaves half of it free, above the last quarter, so a long
  // message fits; eight times leaves an eighth, below it. Both refuse the attachment, and the
  // distance from four tolerates some change in free space during the run.
  for (const [vezesOQueHaLivre, cabeLonga] of [
    [2, true],
    [8, false],
  ] as const) {
    const reservaMb = Math.round((vezesOQueHaLivre * livreEm(tmpdir())) / 1024 ** 2);
    const api = await subirApi({ RESERVA_DISCO_MB: String(reservaMb) });
    onTestFinished(() => api.fechar());
    const ana = api.pessoa('ana');
    const { id } = (await ana.pedir('POST', '/salas', { nome: 'Sala' })).corpo.sala as { id: string };
    expect((await ana.pedir('POST', `/salas/${id}/anexos`, PNG)).status).toBe(507);
    expect(api.salas.mensagens.enviarMensagem(id, 'ana', 'a'.repeat(2000)).ok).toBe(cabeLonga);
  }
});

test('o que continua chegando tem tempo, e o que parou ouve que parou', async () => {
  const api = await subirApi();
  onTestFinished(() => api.fechar());
  expect(api.server.requestTimeout).toBeGreaterThanOrEqual(3_600_000);
  darPrazo(api.server, 500);
  const ana = api.pessoa('ana');
  const { id } = (await ana.pedir('POST', '/salas', { nome: 'Sala' })).corpo.sala as { id: string };
  const mandar = async (partes: number) => {
    // With no content-length, Node sends the body in chunks; temCorpo recognises it by the
    // transfer-encoding header.
    const envio = request(`${api.url}/api/salas/${id}/anexos`, {
      method: 'POST',
      headers: { authorization: `Bearer ${ana.token}`, 'x-quorbel': '1' },
    });
    const resposta = new Promise<[number | undefined, object]>((pronto) => {
      // Listening starts before the body is written because a refusal can arrive while the upload
      // is still open.
      envio.on('response', async (res) => pronto([res.statusCode, JSON.parse(String(await res.toArray()))]));
    });
    for (let parte = 0; parte < partes; parte++) {
      envio.write(Buffer.alloc(16 * 1024));
      await esperar(50);
    }
    return { envio, resposta };
  };
  // Thirty parts 50 ms apart take about 1.5 seconds, some three windows of 500 ms. Each window
  // sees roughly ten parts of 16 KiB, well over the minimum of one.
  const lento = await mandar(30);
  lento.envio.end();
  expect(await lento.resposta).toMatchObject([201, { anexo: { tamanho: 30 * 16 * 1024 } }]);
  // One part and then silence, with the request never ended: by the second window at the latest no
  // bytes arrive, which brings the 408.
  const parado = await mandar(1);
  expect(await parado.resposta).toEqual([408, { erro: 'O envio parou no caminho. Tente de novo.' }]);
  await expect.poll(() => readdirSync(join(api.pasta, 'anexos', '.tmp'))).toEqual([]);
});

test('de um envio recusado e depois cortado não sobra um relógio', async () => {
  const server = createServer((_req, res) => res.writeHead(401).end());
  onTestFinished(() => void server.close());
  darPrazo(server);
  await new Promise<void>((pronto) => server.listen(0, pronto));
  const { port } = server.address() as AddressInfo;
  const relogios = () => process.getActiveResourcesInfo().filter((recurso) => recurso === 'Timeout').length;
  const antes = relogios();
  const cortados = Array.from({ length: 100 }, async () => {
    const envio = request({ port, method: 'POST', headers: { 'content-length': 100_000 } });
    envio.write('metade');
    // The response proves that the server has handled the request, and darPrazo's listener runs
    // ahead of the one that answers, so the timer already exists when the connection is cut.
    await once(envio, 'response');
    envio.destroy();
  });
  await Promise.all(cortados);
  // The default window is a minute, so timers that were not cleared would still be counted, up to
  // 100 of them. The limit of 50 leaves room for unrelated timers in the process.
  await expect.poll(() => relogios() - antes).toBeLessThan(50);
});
