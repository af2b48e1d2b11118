/*
 * Checks how transmissions pass between server versions through `passagem.json`. The first test
 * gives several `criarPassagem` instances one temporary folder and a stopped clock, so the order
 * of saves and reads matters. The second follows, through the real-time server, what clients hear
 * when the owner stays away.
 */
import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { TransmissaoExportada } from '../shared/transmissoes.ts';
import { subirTempoReal } from '../testes/tempo-real.ts';
import { criarPassagem } from './passagem.ts';

test('cada transmissão passa uma vez, por cinco minutos, e a que acabou não passa de novo', () => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-passagem-'));
  onTestFinished(() => rmSync(pasta, { recursive: true }));
  const arquivo = join(pasta, 'passagem.json');
  const relogio = 1_000_000;
  /** Uma versão do servidor, com as transmissões que estão no ar nela. */
  const subir = (ids: string[] = [], dbPath = join(pasta, 'q.db')) => {
    // One array is both what `exportar` gives and where `importar` pushes, so taking an item out
    // of `noAr` is how a transmission ends here.
    const noAr = ids.map((id) => ({ id }) as TransmissaoExportada);
    const importar = (transmissao: unknown) => {
      noAr.push(transmissao as TransmissaoExportada);
      return null;
    };
    const transmissoes = { exportar: () => noAr, importar };
    return { noAr, ...criarPassagem({ dbPath, transmissoes, log: () => {}, agora: () => relogio }) };
  };
  const receber = (versao: ReturnType<typeof subir>) => {
    versao.receberPassagem();
    return versao.noAr.map(({ id }) => id);
  };

  const segunda = subir();
  expect(receber(segunda)).toEqual([]);
  subir(['t1'], ':memory:').salvarPassagem();
  expect(readdirSync(pasta)).toEqual([]);
  // `mode` counts only when a file is created: writing over this leftover would keep 0o644, and
  // the rename would carry it to the final file.
  writeFileSync(`${arquivo}.tmp`, 'resto de uma queda', { mode: 0o644 });
  subir(['t1', 't2']).salvarPassagem();
  expect([statSync(arquivo).mode & 0o777, readdirSync(pasta)]).toEqual([0o600, ['passagem.json']]);
  expect(receber(segunda)).toEqual(['t1', 't2']);
  segunda.noAr.shift();
  expect(receber(segunda)).toEqual(['t2']);

  // Duas trocas seguidas: a do meio leva adiante o que nem chegou a ler, e não deixa para trás o que acabou.
  subir().salvarPassagem();
  expect(receber(subir())).toEqual(['t1', 't2']);
  // Without `t2`, `segunda` has nothing live. Its save rereads the rewritten file but skips both
  // ids it already received, so the empty export deletes the file.
  segunda.noAr.pop();
  segunda.salvarPassagem();
  expect(readdirSync(pasta)).toEqual([]);

  // The age must stay below 300_000 ms: 299_999 enters, 300_000 does not.
  const comIdade = (ms: number) => `{"em":${relogio - ms},"transmissoes":[{"id":"t3"}]}`;
  for (const [conteudo, chega] of [
    [comIdade(299_999), true],
    [comIdade(300_000), false],
    ['{', false],
    ['null', false],
    [`{"em":${relogio},"transmissoes":{}}`, false],
    [`{"em":${relogio},"transmissoes":[null]}`, false],
  ] as const) {
    writeFileSync(arquivo, conteudo);
    // Each row needs a new version, since one that had already received `t3` would skip it.
    expect(receber(subir()).length > 0, conteudo).toBe(chega);
  }
});

test('quem assistia ouve que acabou quando o dono não volta da troca de versão, e ela não volta mais', async () => {
  const tr = await subirTempoReal();
  onTestFinished(() => tr.fechar());
  const sala = tr.criarSala('ana', 'bia', 'caio');
  const [ana, bia, caio] = [await tr.ligar('ana'), await tr.ligar('bia'), await tr.ligar('caio')];
  const deixada = { id: 't', salaId: sala.id, canalId: sala.voz, usuarioId: 'ana', tokenRetomada: 'x' };
  const passagem = { em: Date.now(), transmissoes: [{ ...deixada, espectadores: ['bia'] }] };
  writeFileSync(join(tr.pasta, 'passagem.json'), JSON.stringify(passagem));
  tr.tempoReal.coletar();
  // At exactly 45 seconds the transmission still waits for its owner; one more millisecond ends
  // it.
  tr.avancar(45_000);
  tr.tempoReal.coletar();
  expect(await bia.nomes()).not.toContain('stream:encerrada');
  tr.avancar(1);
  tr.tempoReal.coletar();
  // `bia` is in `espectadores`; `caio`, connected but not watching, hears nothing.
  expect([await bia.ouviuDe('stream:encerrada'), await caio.ouviuDe('stream:encerrada')]).toEqual([[{ id: 't' }], []]);
  expect(await ana.pedir('stream:retomar', { id: 't', tokenRetomada: 'x' })).toMatchObject({
    erro: 'Transmissão não encontrada.',
  });
});
