/*
 * Runs criarAusencia on a fake clock, with a bare EventTarget as window, so the test decides when
 * time passes and when a gesture happens. It is one continuous story: avisos keeps growing, and
 * each step starts from the state the previous one left.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { criarAusencia } from './ausencia.ts';

const MINUTO = 60_000;
let janela: EventTarget;
beforeEach(() => {
  vi.useFakeTimers();
  janela = new EventTarget();
  vi.stubGlobal('window', janela);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('dez minutos parada na voz é ausência; um gesto, um som ou outro programa a desfaz', async () => {
  const avisos: boolean[] = [];
  const situacao = { emVoz: true, conectada: true, ocioso: Number.NaN };
  const ausencia = criarAusencia({
    emVoz: () => situacao.emVoz,
    avisar(ausente) {
      if (situacao.conectada) avisos.push(ausente);
      // Returning false leaves the absence untold, so the next check tries again.
      return situacao.conectada;
    },
    ociosoDoSistema: async () => situacao.ocioso,
  });
  // Checks run every five seconds, so the 120th falls exactly on the limit.
  await vi.advanceTimersByTimeAsync(10 * MINUTO - 1);
  expect(avisos).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(avisos).toEqual([true]);
  janela.dispatchEvent(new Event('pointermove'));
  expect(avisos).toEqual([true, false]);

  // Joga com a página ao fundo.
  situacao.ocioso = 30;
  await vi.advanceTimersByTimeAsync(20 * MINUTO);
  expect(avisos).toHaveLength(2);
  situacao.ocioso = Number.NaN;
  // O que não deu para contar vai depois.
  situacao.conectada = false;
  await vi.advanceTimersByTimeAsync(11 * MINUTO);
  situacao.conectada = true;
  await vi.advanceTimersByTimeAsync(5000);
  expect(avisos).toEqual([true, false, true]);
  ausencia.interagiu();
  expect(avisos.at(-1)).toBe(false);

  // Quem sai da voz, ou volta a ela, não tem o que contar.
  await vi.advanceTimersByTimeAsync(11 * MINUTO);
  situacao.emVoz = false;
  await vi.advanceTimersByTimeAsync(5000);
  situacao.emVoz = true;
  ausencia.entrou();
  await vi.advanceTimersByTimeAsync(5000);
  // Leaving the voice clears the absence without a notice, so no false follows the last true.
  expect(avisos).toEqual([true, false, true, false, true]);
});
