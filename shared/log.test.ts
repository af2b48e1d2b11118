/*
 * Checks both line formats of the log, with outputs and clock replaced by the test so that lines
 * can be compared whole.
 */
import { expect, test } from 'vitest';
import { criarLog } from './log.ts';

test('em produção cada linha é um JSON, e um campo de mesmo nome toma o lugar do padrão', () => {
  const linhas: string[] = [];
  const log = criarLog(true, { saida: (linha) => linhas.push(linha), agora: () => 0 });
  const ciclo: Record<string, unknown> = { msg: 'outra' };
  // The cycle makes JSON.stringify throw, so the line comes from the fallback that turns each
  // field into text.
  ciclo.eu = ciclo;
  log('info', 'oi', { level: 'x', n: 1 });
  log('info', 'oi', ciclo);
  expect(linhas[0]).toBe('{"t":"1970-01-01T00:00:00.000Z","level":"x","msg":"oi","n":1}\n');
  expect(JSON.parse(linhas[1] ?? '')).toMatchObject({ msg: 'outra' });
});

test('fora da produção a linha é para ler, e os erros têm saída própria', () => {
  const linhas: string[] = [];
  const erros: string[] = [];
  const log = criarLog(false, { saida: (linha) => linhas.push(linha), erros: (linha) => erros.push(linha) });
  log('info', 'oi');
  // An empty object is still truthy, so it is printed.
  log('warn', 'oi', {});
  log('error', 'ai', { err: 'x' });
  expect([linhas, erros]).toEqual([['[info] oi\n', '[warn] oi {}\n'], ['[error] ai {"err":"x"}\n']]);
});
