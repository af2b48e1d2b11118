/*
 * Tests the cap on unfinished uploads at two levels: criarEmCurso alone, with fake requests that
 * only record being destroyed, and a running API with real connections. The first shows which
 * upload is cut and when, the second that one person's count spans several routes.
 */
import { request } from 'node:http';
import type { Request } from 'express';
import { expect, onTestFinished, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { criarEmCurso } from './em-curso.ts';

test('quem começa mais um envio perde o que está calado há mais tempo', () => {
  const acompanhar = criarEmCurso();
  const cortados: string[] = [];
  const mandar = (dono: string, nome: string) =>
    acompanhar(dono, { destroy: () => void cortados.push(nome) } as unknown as Request);
  const [primeiro, segundo] = ['1', '2', '3', '4', '5', '6', '7', '8'].map((nome) => mandar('ana', nome));
  mandar('bia', 'de outra pessoa');
  expect(cortados).toEqual([]);
  // Speaking moves '1' to the end of ana's queue, so '2' is now the quietest and goes when '9'
  // arrives.
  primeiro?.falou();
  mandar('ana', '9');
  expect(cortados).toEqual(['2']);
  // O que já foi cortado ainda pode ter um pedaço a caminho, e não volta a contar.
  segundo?.falou();
  segundo?.acabou();
  primeiro?.acabou();
  // With '1' finished, seven remain, so '10' fits as the eighth without a cut; '11' then pushes
  // out '3'.
  mandar('ana', '10');
  expect(cortados).toEqual(['2']);
  mandar('ana', '11');
  expect(cortados).toEqual(['2', '3']);
});

test('uma pessoa não enche a memória com envios pela metade', async () => {
  const api = await subirApi();
  onTestFinished(() => api.fechar());
  const ana = api.pessoa('ana');
  const { id } = (await ana.pedir('POST', '/salas', { nome: 'Sala' })).corpo.sala as { id: string };
  const post = (await ana.pedir('POST', '/comunidade/posts', { comFoto: true })).corpo.post as { id: number };
  const caminhos = [`/salas/${id}/anexos/partes`, `/comunidade/posts/${post.id}/foto/partes`, '/perfil/avatar'];
  let abertos = 0;
  // Ten uploads per route, each announcing 700,000 bytes but sending 1,000, so none can finish. A
  // separate count per route would leave 24 open instead of 8.
  const envios = Array.from({ length: 30 }, (_, n) => {
    const envio = request(`${api.url}/api${caminhos[n % 3]}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${ana.token}`, 'x-quorbel': '1', 'content-length': 700_000 },
    });
    envio.on('error', () => {}).on('close', () => abertos--);
    envio.write(Buffer.alloc(1000));
    return envio;
  });
  abertos = envios.length;
  await expect.poll(() => abertos).toBe(8);
  await ana.pedir('GET', '/auth/eu');
  expect(abertos).toBe(8);
  for (const envio of envios) envio.destroy();
});
