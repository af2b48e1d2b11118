/*
 * Moves the test server's clock by hand, calls contarTempo and compares the events ana receives.
 * One test follows experience and levels, the other the progress and prize of a seasonal event.
 */
import { expect, test } from 'vitest';
import { subirTempoReal } from '../../testes/tempo-real.ts';

test('o tempo de verdade em companhia vira experiência, até dois minutos por vez', async () => {
  const tr = await subirTempoReal();
  const sala = tr.criarSala('ana', 'bia', 'caio');
  const [ana, bia, caio] = [await tr.ligar('ana'), await tr.ligar('bia'), await tr.ligar('caio')];
  for (const quem of [ana, bia]) await quem.pedir('voz:entrar', { canalId: sala.voz });
  await caio.pedir('voz:entrar', { canalId: sala.voz, surdo: true });
  await Promise.all([ana.ouviu(), bia.ouviu(), caio.ouviu()]);
  const passar = async (ms: number) => {
    tr.avancar(ms);
    tr.tempoReal.contarTempo();
    return (await ana.ouviu()).map(([nome, dados]) => (nome === 'usuario:atualizado' ? nome : dados));
  };

  // 95 seconds at 10 points a minute is 15.83, rounded to 16.
  expect(await passar(95_000)).toEqual([{ xp: 16, vozSegundos: 95, nivel: 0 }]);
  // The 300 seconds are cut to 120, so the totals grow by 20 points and 120 seconds.
  expect(await passar(300_000)).toEqual([{ xp: 36, vozSegundos: 215, nivel: 0 }]);
  // A clock that goes back gives nothing, but the starting point moves back with it, so the next
  // 60 seconds count in full.
  expect(await passar(-5000)).toEqual([]);
  // Being deafened keeps caio from earning, even with company in the channel.
  expect(await caio.nomes()).toEqual([]);
  // 95 plus the next minute's 10 makes 105, enough to cross from level 0 to 1 and set off the
  // level and profile notices.
  tr.db.prepare(`UPDATE usuarios SET xp = 95 WHERE id = 'ana'`).run();
  expect(await passar(60_000)).toEqual([
    { xp: 105, vozSegundos: 275, nivel: 1 },
    { nivel: 1, titulo: expect.any(String), fundos: expect.any(Array) },
    'usuario:atualizado',
  ]);
  await tr.fechar();
});

test('durante um evento conta todo mundo em voz, mesmo sozinho, e a meta traz o prêmio uma vez', async () => {
  const tr = await subirTempoReal();
  const sala = tr.criarSala('ana');
  const ana = await tr.ligar('ana');
  // Alone and deafened she earns no experience, so only event notices should appear below.
  await ana.pedir('voz:entrar', { canalId: sala.voz, surdo: true });
  const fim = Date.now() + 600_000;
  const salvo = tr.eventos.salvar({ nome: 'Natal', inicio: 0, fim, minutos: 2, premio: 'dragao', icone: '🎄' });
  const eventoId = salvo.ok ? salvo.evento.id : '';
  await ana.ouviu();
  const passar = async () => {
    tr.avancar(60_000);
    tr.tempoReal.contarTempo();
    return (await ana.ouviu()).map(([nome, dados]) => (nome === 'usuario:atualizado' ? nome : dados));
  };
  expect(await passar()).toEqual([{ eventoId, segundos: 60, concluido: false }]);
  // Without its table the sum throws. That minute is lost, because the clock mark had already
  // moved: the next total is 120, not 180.
  tr.db.exec('ALTER TABLE evento_progresso RENAME TO guardado');
  expect(await passar()).toEqual([]);
  expect(tr.linhas.at(-1)).toContain('evento: não consegui somar o tempo');
  tr.db.exec('ALTER TABLE guardado RENAME TO evento_progresso');
  expect(await passar()).toEqual([
    { eventoId, segundos: 120, concluido: true },
    { evento: 'Natal', premio: 'dragao', icone: '🎄' },
    'usuario:atualizado',
  ]);
  // Once the goal is reached, another minute brings neither progress nor a second prize.
  expect(await passar()).toEqual([]);
  await tr.fechar();
});
