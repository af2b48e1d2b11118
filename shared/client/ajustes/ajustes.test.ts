/*
 * Checks three client behaviours of the settings screens: the wording of an invite's remaining
 * time, the merging of a role draft with outside changes, and the step-by-step move of a role. The
 * first two compare plain return values, while the last drives `moverCargo` against a fake screen
 * whose state lives in local variables.
 */
import { expect, test, vi } from 'vitest';
import { ErroApi } from '../api.ts';
import { criarTentar } from '../nucleo/nucleo.ts';
import { moverCargo } from './acoes-de-cargo.ts';
import { quando } from './convites.ts';
import { type DadosDoCargo, juntar } from './edicao.ts';
import type { Tela } from './secao.ts';

test('quanto falta para um convite vencer se diz em dias ou em horas, sempre ao menos uma', () => {
  const [MINUTO, HORA] = [60_000, 3_600_000];
  // The cases sit on the boundaries: exactly 12 hours already reads as a day, one millisecond less
  // reads as 12 hours.
  const casos = [
    [7 * 24 * HORA - MINUTO, 'em 7 dias'],
    [35 * HORA, 'em 1 dia'],
    [12 * HORA, 'em 1 dia'],
    [12 * HORA - 1, 'em 12 h'],
    [5 * HORA, 'em 5 h'],
    [20 * MINUTO, 'em 1 h'],
  ] as const;
  for (const [falta, texto] of casos) expect(quando(1000 + falta, 1000), texto).toBe(texto);
  expect(quando(null, 1000)).toBe('Nunca');
});

test('o que a pessoa não mexeu num cargo acompanha o que mudou por fora, permissão por permissão', () => {
  const antes: DadosDoCargo = { nome: 'Ajuda', cor: null, separar: false, permissoes: 0b0110 };
  const escrito = { ...antes, nome: 'Ajudantes', permissoes: 0b0011 };
  const porFora = { nome: 'Apoio', cor: '#e91e63', separar: true, permissoes: 0b1010 };
  // The draft turned bit 0 on and bit 2 off; applied to 0b1010 from outside, that gives 0b1011.
  expect(juntar(escrito, antes, porFora)).toEqual({ ...porFora, nome: 'Ajudantes', permissoes: 0b1011 });
  expect(juntar(antes, antes, porFora)).toEqual(porFora);
});

test('um cargo vai até onde o soltaram, mesmo que o servidor peça calma no caminho', async () => {
  vi.useFakeTimers();
  let cargos = Array.from({ length: 30 }, (_, n) => ({ id: `c${n}`, posicao: 30 - n }));
  let pedidos = 0;
  const ditos: string[] = [];
  const tela = {
    detalhe: () => ({ cargos }),
    mudarSala: (mudou: { cargos: typeof cargos }) => {
      cargos = mudou.cargos;
    },
    nucleo: {
      pedir: async () => {
        // Climbing from last to first takes 29 successful steps, so calls 10, 20 and 30 fail and
        // 32 are made in total.
        if (++pedidos % 10 === 0) throw new ErroApi('Calma aí.', 429, null);
        return { ok: true };
      },
      tentar: criarTentar((texto) => ditos.push(texto)),
    },
  } as unknown as Tela;
  const movido = moverCargo(tela, 'c29', { alvo: 'c0', lado: 'acima' });
  await vi.runAllTimersAsync();
  await movido;
  vi.useRealTimers();
  // The empty `ditos` proves that no refusal was reported along the way.
  expect([cargos[0]?.id, ditos]).toEqual(['c29', []]);
});
