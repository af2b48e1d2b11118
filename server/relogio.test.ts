/*
 * Moves Date.now 40 days ahead and back, and checks that the periodic cleaning deletes nothing on
 * the strength of such a jump. The function guardado photographs rows and files, and each stage
 * compares its result with antes. The last stage starts new servers over the same database with
 * the clock already wrong.
 */
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { subirApi } from '../testes/api.ts';

afterEach(() => {
  vi.restoreAllMocks();
});

test('um relógio adiantado por alguns segundos não apaga nada, nem tira ninguém da conta', async () => {
  // The real function is kept before the spy replaces it; calling Date.now inside the mock would
  // call the mock itself.
  const { now } = Date;
  let adiantado = 0;
  vi.spyOn(Date, 'now').mockImplementation(() => now() + adiantado);
  const api = await subirApi();
  const ana = api.pessoa('ana');
  const { sala } = (await ana.pedir('POST', '/salas', { nome: 'Sala' })).corpo as { sala: { id: string } };
  const enviado = await ana.pedir('POST', `/salas/${sala.id}/anexos`, Buffer.from('olá'), { 'x-nome': 'a.txt' });
  const { id: anexoId } = enviado.corpo.anexo as { id: string };
  api.salas.mensagens.enviarMensagem(sala.id, 'ana', 'oi', anexoId);
  // This file is never attached to a message. Like the post still waiting for its photo and the
  // half-written file below, it is a leftover that age could condemn.
  await ana.pedir('POST', `/salas/${sala.id}/anexos`, Buffer.from('ainda por mandar'), { 'x-nome': 'b.txt' });
  await ana.pedir('POST', '/comunidade/posts', { texto: 'com a foto a caminho', comFoto: true });
  api.estatisticas.amostrar();
  writeFileSync(join(api.pasta, 'midia', '.tmp', 'chegando'), 'metade');
  const guardado = () => {
    const linhas = (tabela: string) => api.db.prepare(`SELECT * FROM ${tabela}`).all().length;
    return [
      ['sessoes', 'anexos', 'posts'].map(linhas),
      api.db.prepare('SELECT * FROM anexos WHERE expirado_em IS NOT NULL').all(),
      readdirSync(join(api.pasta, 'anexos', sala.id)).length,
      existsSync(join(api.pasta, 'midia', '.tmp', 'chegando')),
    ];
  };
  const antes = guardado();

  // Forty days exceed the 30 that files are kept, so trusting this clock would expire the
  // attachment.
  adiantado = 40 * 24 * 3_600_000;
  api.tempoReal.coletar();
  api.estatisticas.amostrar();
  const noMural = await ana.pedir('GET', '/comunidade/posts');
  expect([noMural.status, guardado()]).toEqual([200, antes]);

  adiantado = 0;
  api.tempoReal.coletar();
  expect([(await ana.pedir('GET', '/auth/eu')).status, guardado()]).toEqual([200, antes]);
  // One sample dates from before the jump and one from during it; both must remain.
  expect(api.db.prepare('SELECT count(*) AS n FROM online_amostras').get()).toEqual({ n: 2 });

  // Um servidor que já sobe adiantado não viu o relógio saltar.
  adiantado = 40 * 24 * 3_600_000;
  for (const vez of ['a primeira', 'outra, com o relógio ainda errado']) {
    const seguinte = await subirApi({ DB_PATH: join(api.pasta, 'q.db') });
    seguinte.tempoReal.coletar();
    seguinte.estatisticas.amostrar();
    // O envio que chegava morreu com o outro servidor.
    expect(guardado().slice(0, 3), vez).toEqual(antes.slice(0, 3));
    await seguinte.fechar();
  }
  await api.fechar();
});
