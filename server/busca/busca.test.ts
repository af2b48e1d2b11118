import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as proximaVolta } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { abrir } from '../../shared/db/index.ts';
import { Salas } from '../../shared/salas/index.ts';
import { criarPessoa, criarSala } from '../../testes/tempo-real.ts';
import { procurarNoutroFio } from './index.ts';

test('duas palavras comuns que nunca se encontram não param o servidor, e a última busca da pessoa é a que vale', async () => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-busca-'));
  const arquivo = join(pasta, 'q.db');
  const db = abrir(arquivo);
  const busca = procurarNoutroFio(arquivo);
  onTestFinished(async () => {
    await busca.fechar();
    db.close();
    rmSync(pasta, { recursive: true });
  });
  criarPessoa(db, 'ana');
  const sala = criarSala(db, 'ana');
  db.prepare(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 40000)
     INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em)
     SELECT ?, ?, 'ana', iif(i % 2, 'cachorro', 'gatinho'), i FROM n`,
  ).run(sala.id, sala.texto);

  const salas = new Salas(db, { procurar: busca.procurar });
  const achar = async (q: string) => (await salas.busca.buscarMensagens('ana', { q }))?.map(({ texto }) => texto);
  // O que acaba de ser gravado já se acha.
  salas.mensagens.enviarMensagem(sala.id, 'ana', 'o Ônibus chegou');
  expect(await achar('onibus')).toEqual(['o Ônibus chegou']);

  let voltas = 0;
  let achadas: unknown;
  achar('cachorro gatinho').then((textos) => {
    achadas = textos;
  });
  while (achadas === undefined) {
    await proximaVolta();
    voltas++;
  }
  expect(achadas).toEqual([]);
  expect(voltas).toBeGreaterThan(5);

  // No mesmo fio as três começam juntas; noutro, a primeira pode acabar antes de a segunda chegar lá.
  const noMesmoFio = new Salas(db).busca;
  const buscas = ['cachorro gatinho', 'gatinho cachorro', 'onibus'].map((q) =>
    noMesmoFio.buscarMensagens('ana', { q }),
  );
  expect(await Promise.all(buscas)).toMatchObject([null, null, [{ texto: 'o Ônibus chegou' }]]);

  // Um fio que cai leva só as buscas que estavam com ele. A que chega quando ele já para nunca acaba antes dele.
  const fechado = busca.fechar();
  await expect(achar('cachorro gatinho')).rejects.toThrow('a busca foi encerrada');
  await fechado;
  expect(await achar('onibus')).toEqual(['o Ônibus chegou']);
});
