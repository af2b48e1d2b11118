/*
 * Checks that deletion work is spread over turns of the event loop, that a deleted account loses
 * access at once, and that abandoned images leave the disk. The file services are stubs, so what
 * is observed is the database and the calls to midia.
 */
import { setImmediate as proximaVolta } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { criarPessoa, criarSala } from '../testes/tempo-real.ts';
import { Contas } from './contas/index.ts';
import { abrir } from './db/index.ts';
import { Exclusoes } from './exclusoes.ts';
import { Salas } from './salas/index.ts';

const nada = async () => {};
/**
 * apagarDe returns 0 because the account deletion repeats that step until nothing is left, and any
 * other fixed number would loop forever.
 */
const servicos = {
  anexos: { apagarDe: () => 0, apagarDaSala: nada },
  figurinhas: { apagarDaSala: nada },
  sons: { apagarDaSala: nada, removerEntrada() {} },
  midia: { remover() {} },
  log() {},
};

test('muitas salas excluídas juntas não param o servidor mais do que uma', async () => {
  const db = abrir(':memory:');
  const salas = new Salas(db);
  criarPessoa(db, 'ana');
  for (let i = 0; i < 5; i++) {
    const { id, texto } = criarSala(db, 'ana');
    db.prepare(
      `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 300)
       INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em) SELECT ?, ?, 'ana', 'oi', i FROM n`,
    ).run(id, texto);
    salas.fechar(id);
  }
  const guardadas = () => db.prepare<{ n: number }>('SELECT count(*) AS n FROM mensagens').get()?.n ?? 0;

  // Not awaited yet: the loop below has to watch the deletion while it runs.
  const fim = new Exclusoes(db, servicos).continuar();
  const porVolta: number[] = [];
  for (let antes = 1500; antes > 0; antes = guardadas()) {
    await proximaVolta();
    porVolta.push(antes - guardadas());
  }
  // Five rooms of 300 messages share a single step of 100 rows per turn. If each room took its
  // own, a turn could remove 500.
  expect(Math.max(...porVolta)).toBe(100);
  await fim;
  expect(db.prepare('SELECT 1 FROM salas').all()).toEqual([]);
  db.close();
});

test('uma conta excluída já não entra nem recebe notificações, antes de o resto dela sair', () => {
  const db = abrir(':memory:');
  const token = criarPessoa(db, 'ana');
  db.exec(`INSERT INTO push_inscricoes VALUES ('https://entrega.test/a', 'ana', 'x', 'x', 1)`);
  const contas = new Contas(db);
  // No Exclusoes is created in this test, so both effects have to come from this call alone.
  contas.registro.excluir('ana');
  expect(contas.sessoes.usuarioPorToken(token)).toBeUndefined();
  expect(db.prepare('SELECT 1 FROM push_inscricoes').all()).toEqual([]);
  db.close();
});

test('uma imagem que ninguém mais mostra sai do disco, mesmo que quem a largou tenha caído antes', async () => {
  const db = abrir(':memory:');
  criarPessoa(db, 'ana');
  db.exec(`
    UPDATE usuarios SET avatar = 'perfil/velha.png';
    INSERT INTO posts (usuario_id, texto, criado_em, imagem, original) VALUES ('ana', '', 0, 'post/a.jpg', 'post/b.jpg');
    UPDATE usuarios SET avatar = 'perfil/nova.png', bio = 'oi';
    UPDATE usuarios SET avatar = 'perfil/nova.png', xp = 1;
    DELETE FROM posts;`);
  // Just SQL ran above, so the database itself must have marked the images. The avatar set again
  // to the same path is still in use and must not appear here.
  const removidas: unknown[] = [];
  const midia = { remover: (caminho: unknown) => removidas.push(caminho) };
  await new Exclusoes(db, { ...servicos, midia }).continuar();
  expect(removidas.sort()).toEqual(['perfil/velha.png', 'post/a.jpg', 'post/b.jpg']);
  // The marks go away once the work is done, so a later run doesn't repeat it.
  expect(db.prepare('SELECT 1 FROM exclusoes').all()).toEqual([]);
  db.close();
});
