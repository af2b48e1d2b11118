/*
 * Checks the parts of the events that need neither page nor server: the texts, the wait between
 * questions, the template dates and the suggested prize. Times are passed in as arguments, so
 * results do not depend on the day the tests run.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { registrarItensLoja } from '../../regras/fundos.ts';
import { criarEspera, MAX_ESPERA } from './espera.ts';
import { MODELOS, modeloDaVez, paraCampo, premioSugerido } from './modelos.ts';
import { caminho, falta, meta, quando } from './textos.ts';

const MINUTO_MS = 60_000;
/**
 * Without a zone the text is read as local time, which is also how the tested functions write it,
 * so the expected values hold in the machine's own zone.
 */
const local = (texto: string) => new Date(texto).getTime();

// The catalogue is shared by the whole module: items registered by one test would otherwise change
// the prize suggested in another.
afterEach(() => {
  vi.unstubAllEnvs();
  registrarItensLoja([]);
});

test('datas, prazos e metas como se leem', () => {
  expect(quando(local('2026-12-25T00:00'))).toBe('25/12, 00:00');
  // Minutes are rounded down: 12.9 shows as 12, and 0.9 falls under the first minute.
  expect([0.9, 12.9, 60, 65, 150].map((minutos) => falta(minutos * MINUTO_MS))).toEqual([
    ...['menos de 1 min', '12 min', '1 h 00 min', '1 h 05 min', '2 h 30 min'],
  ]);
  // Only whole hours become hours: 1440 / 60 gives 24, while 90 stays in minutes.
  expect([1, 45, 60, 90, 1440].map(meta)).toEqual(['1 minuto', '45 minutos', '1 hora', '90 minutos', '24 horas']);
});

test('o caminho até a meta conta também os pedaços de minuto, e nunca passa dela', () => {
  const de = (segundos: number, concluido = false) => caminho(60, { segundos, concluido });
  expect(caminho(60, null).legenda).toBe('0 / 600 XP do evento · faltam ~1 h 00 min de call');
  expect(de(90).legenda).toMatch(/^15 \/ 600/);
  // 599 seconds are worth 99.8 XP, rounded down to 99. The 3001 seconds left are just over 50
  // minutes.
  expect(de(599).legenda).toBe('99 / 600 XP do evento · faltam ~50 min de call');
  expect(de(900)).toEqual({ pct: 25, legenda: '150 / 600 XP do evento · faltam ~45 min de call' });
  // 4000 seconds exceed the 3600 of the goal, so the percentage is cut at 100.
  expect(de(4000, true)).toEqual({ pct: 100, legenda: '600 / 600 XP do evento · completo!' });
});

test('a pergunta vem logo depois da hora, e se espaça enquanto a resposta é a mesma', () => {
  const espera = criarEspera();
  const agora = local('2026-10-31T12:00');
  // The 10 seconds left plus the 1.5 seconds of slack.
  expect(espera(agora + 10_000, agora)).toBe(11_500);
  // 40 days are about 3.46 billion ms, above the largest delay a browser timer takes.
  expect(espera(agora + 40 * 24 * 60 * MINUTO_MS, agora)).toBe(MAX_ESPERA);
  // O relógio deste aparelho está adiantado, e para o servidor a hora ainda não veio.
  const emVao = Array.from({ length: 8 }, () => espera(agora - 5000, agora));
  // The target is already past, so each repeated question doubles the wait: 64 seconds would come
  // after 32, but the ceiling is 60.
  expect(emVao).toEqual([1000, 2000, 4000, 8000, 16_000, 32_000, 60_000, 60_000]);
  // A different target starts again from the minimum, even if it is also past.
  expect(espera(agora - 4000, agora)).toBe(1000);
});

test('um modelo cai na próxima vez da data, e o de hoje ainda é o de hoje', () => {
  const [halloween, , anoNovo, outro] = MODELOS;
  const periodo = (modelo: (typeof MODELOS)[number] | undefined, agora: string) => {
    const { inicio = 0, fim = 0 } = modelo?.criar(local(agora)) ?? {};
    return [inicio, fim].map(paraCampo);
  };
  expect(periodo(halloween, '2026-10-31T15:00')).toEqual(['2026-10-31T00:00', '2026-10-31T23:59']);
  // Exactly 24 hours after the start still counts as this year's date; one minute later it moves
  // to the next year.
  expect(periodo(halloween, '2026-11-01T00:00')).toEqual(['2026-10-31T00:00', '2026-10-31T23:59']);
  expect(periodo(halloween, '2026-11-01T00:01')).toEqual(['2027-10-31T00:00', '2027-10-31T23:59']);
  expect(periodo(anoNovo, '2026-06-01T00:00')).toEqual(['2026-12-31T12:00', '2027-01-01T11:59']);
  // The free template uses tomorrow, which here crosses into the next year.
  expect(periodo(outro, '2026-12-31T09:00')).toEqual(['2027-01-01T00:00', '2027-01-01T23:59']);

  // In the last case New Year is computed from 2027 and starts on 31 December 2027, so Halloween
  // comes first.
  const daVez = ['2026-11-01T10:00', '2026-12-26T00:01', '2027-01-01T10:00'].map((dia) => modeloDaVez(local(dia)).nome);
  expect(daVez).toEqual(['Natal', 'Ano Novo', 'Halloween']);
});

test('o prêmio sugerido é a borda feita por último', () => {
  expect(premioSugerido()).toBe('dragao');
  // With no custom border the first special one is suggested; with several, the last registered.
  registrarItensLoja(['um', 'dois'].map((id) => ({ id, nome: id, arte: `${id}.webp` })));
  expect(premioSugerido()).toBe('dois');
});
