/*
 * Runs the sign-up rules over sample inputs and compares names, ages and messages. The birth date
 * test passes in the current instant, so its results don't change with the day it runs.
 */
import { expect, test } from 'vitest';
import { conferirDados, conferirNascimento, conferirNomeCompleto } from './cadastro.ts';

const dizer = (resultado: { ok: boolean; erro?: string; nome?: string }) => resultado.nome ?? resultado.erro;

test('o nome completo sai arrumado, ou com o motivo da recusa', () => {
  // Some rows mark where a rule stops: `Joao JOAO` falls because two equal names are all there is,
  // while `Joao Joao Silva` passes with a third. `Ana ` and 77 letters make 81 characters, one
  // over the limit.
  const casos = {
    '  maria   da silva ': 'Maria da Silva',
    'JOÃO DAS NEVES': 'João das Neves',
    'De Souza Lima': 'de Souza Lima',
    "ana-maria d'ávila": "Ana-maria D'ávila",
    'Joao Joao Silva': 'Joao Joao Silva',
    'Jo Silva': 'Jo Silva',
    '': 'Informe seu nome completo.',
    [`Ana ${'b'.repeat(77)}`]: 'Nome muito longo.',
    'Maria da': 'Informe nome e sobrenome.',
    'J Silva': 'Escreva o nome e o sobrenome por extenso.',
    'Teste Silva': 'Informe seu nome verdadeiro.',
    'Aaaron Silva': 'Informe seu nome verdadeiro.',
    'Joao JOAO': 'Informe seu nome verdadeiro.',
    'Brtt Grnt': 'Informe seu nome verdadeiro.',
    'Ana 2 Silva': 'O nome completo só pode ter letras (sem números ou símbolos).',
    // O "é" escrito com o acento separado.
    'Jose\u0301 Silva': 'O nome completo só pode ter letras (sem números ou símbolos).',
  };
  for (const [nome, esperado] of Object.entries(casos)) expect(dizer(conferirNomeCompleto(nome)), nome).toBe(esperado);
  // The missing value and the object read as empty, while the number 2 is read as text and stopped
  // by the letters rule.
  expect([undefined, { toString: 1 }, 2].map((nome) => dizer(conferirNomeCompleto(nome)))).toEqual([
    casos[''],
    casos[''],
    casos['Ana 2 Silva'],
  ]);
});

test('a idade vira no dia de Brasília', () => {
  const em = (instante: string, nascimento: string) => {
    const resultado = conferirNascimento(nascimento, Date.parse(instante));
    return resultado.ok ? resultado.idade : (resultado.menor ?? resultado.erro);
  };
  // 02:59 UTC is still 23:59 of the 9th in Brasília, so the person is 17; one minute later the
  // 10th begins and they are 18.
  expect(em('2026-05-10T02:59:00Z', '2008-05-10')).toBe(true);
  expect(em('2026-05-10T03:00:00Z', '2008-05-10')).toBe(18);
  // Someone born on 29 February turns a year older on 1 March when the year has no 29th.
  expect(em('2026-02-28T12:00:00Z', '2004-02-29')).toBe(21);
  expect(em('2026-03-01T12:00:00Z', '2004-02-29')).toBe(22);
  expect(em('2026-05-10T12:00:00Z', '1916-05-10')).toBe(110);
  expect(em('2026-05-10T12:00:00Z', '1915-05-10')).toBe('Confira a data de nascimento: ela não parece real.');
  expect(em('2026-05-10T12:00:00Z', '2027-05-10')).toBe('Confira a data de nascimento: ela não parece real.');
  expect(em('2026-05-10T12:00:00Z', '2001-02-30')).toBe('Data de nascimento inválida.');
  expect(em('2026-05-10T12:00:00Z', '0099-01-01')).toBe('Data de nascimento inválida.');
  expect(em('2026-05-10T12:00:00Z', '10/05/2000')).toBe('Informe sua data de nascimento.');
});

test('a primeira falha responde, e o aceite só vale como sim de verdade', () => {
  const dados = { nomeCompleto: 'ana lima', nascimento: '1990-01-01', aceite: true };
  expect(conferirDados(dados)).toEqual({ ok: true, nomeCompleto: 'Ana Lima', nascimento: '1990-01-01' });
  expect(conferirDados({ ...dados, aceite: 'true' })).toMatchObject({ ok: false, erro: /aceitar os Termos/ });
  // The name, the date and the missing acceptance would all be refused; the name is checked first
  // and gives the message.
  expect(conferirDados({ nomeCompleto: 'ana', nascimento: 'x' })).toMatchObject({ erro: 'Informe nome e sobrenome.' });
});
