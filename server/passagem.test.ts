import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { TransmissaoExportada } from '../shared/streams.ts';
import { criarPassagem } from './passagem.ts';

test('a versão nova herda cada transmissão uma vez por leitura, só para o dono, por cinco minutos', () => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-passagem-'));
  const arquivo = join(pasta, 'passagem.json');
  const vivas = [{ id: 't1', usuarioId: 'ana', tokenRetomada: 'x' }] as TransmissaoExportada[];
  let relogio = 1_000_000;
  const criar = (exportadas = vivas, dbPath = join(pasta, 'q.db')) =>
    criarPassagem({ dbPath, transmissoes: { exportar: () => exportadas }, log: () => {}, agora: () => relogio });
  const velha = criar();
  const nova = criar([]);
  const herdar = (usuarioId = 'ana') => nova.herdarTransmissao('t1', usuarioId) !== undefined;

  nova.salvarPassagem();
  criar(vivas, ':memory:').salvarPassagem();
  expect([herdar(), readdirSync(pasta)]).toEqual([false, []]);

  writeFileSync(`${arquivo}.tmp`, 'resto de uma queda', { mode: 0o644 });
  velha.salvarPassagem();
  expect([statSync(arquivo).mode & 0o777, readdirSync(pasta)]).toEqual([0o600, ['passagem.json']]);
  expect(herdar()).toBe(false);
  relogio += 2001;
  expect([herdar('bia'), herdar(), herdar()]).toEqual([false, true, false]);
  relogio += 297_998;
  expect([herdar(), herdar()]).toEqual([true, false]);
  relogio += 2001;
  expect(herdar()).toBe(false);
  for (const estranho of [
    '{',
    'null',
    '[]',
    `{"em":${relogio},"transmissoes":{}}`,
    `{"em":${relogio},"transmissoes":[null]}`,
  ]) {
    writeFileSync(arquivo, estranho);
    relogio += 2001;
    expect(herdar(), estranho).toBe(false);
  }
  rmSync(pasta, { recursive: true });
});
