import { expect, test } from 'vitest';
import { quando } from './convites.ts';
import { type DadosDoCargo, juntar } from './edicao.ts';

test('quanto falta para um convite vencer se diz em dias ou em horas, sempre ao menos uma', () => {
  const [MINUTO, HORA] = [60_000, 3_600_000];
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
  expect(juntar(escrito, antes, porFora)).toEqual({ ...porFora, nome: 'Ajudantes', permissoes: 0b1011 });
  expect(juntar(antes, antes, porFora)).toEqual(porFora);
});
