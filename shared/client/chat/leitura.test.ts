/*
 * Checks with fake timers how juntarLeituras spaces its notices, so seconds pass without waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Mensagem } from '../protocolo/registros.ts';
import { juntarLeituras } from './leitura.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test('uma conversa agitada vira um aviso por segundo, e a última leitura de cada canal sempre sai', () => {
  const avisados: string[] = [];
  const ler = juntarLeituras((m) => avisados.push(`${m.canal_id}${m.id}`));
  const leu = (canal: string, id: number) => ler({ id, canal_id: canal } as Mensagem);
  for (let id = 1; id <= 50; id++) leu('a', id);
  expect(avisados).toEqual(['a1']);
  vi.advanceTimersByTime(1000);
  expect(avisados).toEqual(['a1', 'a50']);
  leu('a', 51);
  leu('b', 52);
  vi.advanceTimersByTime(5000);
  // Reading b52 pushed a51 out at once, and b52 left on the timer. After the idle seconds nothing
  // is pending, so b53 goes out immediately.
  leu('b', 53);
  expect(avisados).toEqual(['a1', 'a50', 'a51', 'b52', 'b53']);
});
