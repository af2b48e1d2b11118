/*
 * Checks that the in-memory list of posts follows the database, using a real file in a temporary
 * folder. A second connection to the same file plays the other process. Most cases compare a list
 * that was already loaded with a brand new one, which has to read everything. The remaining tests
 * cover the wait between full reads and a transaction that is undone.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Banco, transacao } from '../db/banco.ts';
import { abrir } from '../db/index.ts';
import { PostsNoAr } from './no-ar.ts';

let pasta: string;
let db: Banco;
beforeEach(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-no-ar-'));
  db = abrir(join(pasta, 'q.db'));
  // Posts 1 and 2 are on the air and 3 is still pending. Post 1 has one like and one comment, so
  // its conversa is 0.12 * log2(1 + 1 + 2) = 0.24.
  db.exec(`
    INSERT INTO usuarios (id, email, usuario, senha_hash, cor, criado_em)
      VALUES ('ana', 'a', 'Ana', '!', '#000', 0), ('bia', 'b', 'Bia', '!', '#000', 0);
    INSERT INTO posts (id, usuario_id, texto, criado_em, pendente) VALUES (1, 'ana', '', 5, 0), (2, 'bia', '', 6, 0), (3, 'bia', '', 7, 1);
    INSERT INTO post_curtidas VALUES (1, 'bia', 0);
    INSERT INTO post_comentarios (id, post_id, usuario_id, texto, criado_em) VALUES (1, 1, 'bia', '', 0);`);
});
afterEach(() => {
  db.close();
  rmSync(pasta, { recursive: true });
});

/**
 * Sorted by id because a post read again moves to the end of the Map, and that order is not under
 * test.
 */
const ler = (noAr: PostsNoAr) => [...noAr.todos().values()].toSorted((um, outro) => um.id - outro.id);

const MUDANCAS: [string, string][] = [
  ['alguém publica', "INSERT INTO posts (usuario_id, texto, criado_em) VALUES ('ana', '', 8)"],
  ['a foto chega', 'UPDATE posts SET pendente = 0'],
  ['denúncias tiram do ar', 'UPDATE posts SET oculto = 1 WHERE id = 1'],
  ['alguém apaga', 'DELETE FROM posts WHERE id = 2'],
  ['alguém curte', "INSERT INTO post_curtidas VALUES (2, 'ana', 0)"],
  ['alguém descurte', 'DELETE FROM post_curtidas'],
  ['alguém comenta', "INSERT INTO post_comentarios (post_id, usuario_id, texto, criado_em) VALUES (2, 'ana', '', 0)"],
  ['um comentário sai', 'DELETE FROM post_comentarios'],
  ['uma conta acaba, e leva em cascata o que fez', "DELETE FROM usuarios WHERE id = 'bia'"],
];
test.each(
  ['aqui', 'noutro processo'].flatMap((onde) => MUDANCAS.map(([nome, mudanca]) => [nome, onde, mudanca] as const)),
)('%s, %s: o mural sabe', (_, onde, mudanca) => {
  const noAr = new PostsNoAr(db);
  // This first read fills the memory; without it the later one would load everything and prove
  // nothing about updates.
  const antes = ler(noAr);
  const quem = onde === 'aqui' ? db : abrir(join(pasta, 'q.db'));
  quem.exec(mudanca);
  if (quem !== db) quem.close();
  expect(ler(noAr)).toEqual(ler(new PostsNoAr(db)));
  // Guards against a change that has no effect, which would pass the comparison above for free.
  expect(ler(noAr)).not.toEqual(antes);
});

test('outro processo que não para de escrever faz ler tudo só a cada poucos segundos', () => {
  let agora = 0;
  const noAr = new PostsNoAr(db, { agora: () => agora });
  const outro = abrir(join(pasta, 'q.db'));
  const ids = () => ler(noAr).map(({ id }) => id);
  expect(ids()).toEqual([1, 2]);
  outro.exec('DELETE FROM posts WHERE id = 1');
  // The first load does not start the wait, so this change is seen at once, and this second full
  // read starts it at 0.
  expect(ids()).toEqual([2]);
  outro.exec('UPDATE posts SET pendente = 0');
  // Post 3 is now on the air, but 0 ms have passed out of 5000, so it is still missing.
  expect(ids()).toEqual([2]);
  db.exec("INSERT INTO posts (id, usuario_id, texto, criado_em) VALUES (9, 'ana', '', 8)");
  // A write through this connection marks post 9 as changed, and it is read alone without waiting.
  expect(ids()).toEqual([2, 9]);
  agora = 5000;
  expect(ids()).toEqual([2, 3, 9]);
  outro.close();
});

test('o que uma transação desfaz não fica, mesmo lido no meio dela', () => {
  const noAr = new PostsNoAr(db);
  const antes = ler(noAr);
  const desfeita = () =>
    transacao(db, () => {
      db.exec('DELETE FROM posts WHERE id = 1');
      // Reading here drops post 1 from memory. It has to stay marked as changed, so that the read
      // after the rollback brings it back.
      expect(ler(noAr).map(({ id }) => id)).toEqual([2]);
      throw new Error('desfaz');
    });
  expect(desfeita).toThrow('desfaz');
  expect(ler(noAr)).toEqual(antes);
});
