/*
 * Checks the calculations behind the day line and the week map, with no page involved. Times are
 * written without a zone, so they are read as local, just as resumirSemana reads them.
 */
import { expect, test } from 'vitest';
import { hora, linhaDoDia, maisPerto, pessoas, resumirSemana } from './serie.ts';

const HORA_MS = 3_600_000;
const fim = new Date('2026-10-31T21:30').getTime();

test('a linha do dia termina na hora dos números, e o pico é o primeiro entre iguais', () => {
  const ultimas24h: [number, number][] = [
    [fim - 30 * HORA_MS, 2],
    [fim - 12 * HORA_MS, 20],
    [fim - 6 * HORA_MS, 20],
  ];
  const dia = linhaDoDia({ ultimas24h, online: 5, atualizadoEm: fim });
  // The point from 30 hours ago is held at the left edge, 12 and 6 hours give 300 and 450, and the
  // current count is added at 600.
  expect(dia?.pontos.map(({ x }) => x)).toEqual([0, 300, 450, 600]);
  expect(dia?.pico).toBe(dia?.pontos[1]);
  // The top of the scale is the peak of 20 times 1.15, that is 23.
  expect(dia?.pico.y).toBeCloseTo(160 - (20 / 23) * 150);
  // 375 is halfway between 300 and 450, so the earlier point wins.
  expect(maisPerto(dia?.pontos ?? [], 375)).toBe(dia?.pontos[1]);

  // O ponto de agora conta, mas com um só antes dele ainda não há linha.
  expect(linhaDoDia({ ultimas24h: ultimas24h.slice(1, 2), online: 5, atualizadoEm: fim })).toBeNull();
  expect(linhaDoDia({ ultimas24h: [], online: 5 })).toBeNull();
  expect(linhaDoDia({ ultimas24h: ultimas24h.slice(1), online: 5, atualizadoEm: fim })?.pontos).toHaveLength(3);
});

test('a semana guarda o maior pico de cada hora, e a mais movimentada é a de maior média', () => {
  const meiaNoite = new Date('2026-10-26T00:00').getTime();
  const em = (horas: number, quantas: number): [number, number] => [meiaNoite + horas * HORA_MS, quantas];
  const vazia = Array.from({ length: 12 }, (_, qual) => em(qual, 0));
  // Eleven hours are one short of the minimum; twelve are enough, even if all are zero.
  expect(resumirSemana(vazia.slice(1))).toBeNull();
  expect(resumirSemana(vazia)?.movimentada).toBeNull();

  // Às 20h houve mais gente uma vez; às 21h há sempre.
  const semana = resumirSemana([...vazia, em(20, 30), em(44, 2), em(21, 18), em(45, 18), em(45 + 5 * 24, 18)]);
  // 20h averages 16, from 30 and 2, and 21h averages 18, so 21 wins although the largest peak is
  // at 20h.
  expect(semana).toMatchObject({ maior: 30, movimentada: 21 });
  expect([semana?.picoEm(1, 20), semana?.picoEm(2, 20), semana?.picoEm(3, 20)]).toEqual([30, 2, undefined]);
  expect([hora(23), hora(24), pessoas(1), pessoas(1200)]).toEqual(['23h', '00h', '1 pessoa', '1.200 pessoas']);
});
