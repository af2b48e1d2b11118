/*
 * Checks that remembered reads are kept while the data behind them stands still and dropped as
 * soon as it changes. Each test gets a fresh database with one room, two members and one role,
 * kept in a file so that a second connection can play another process. Two lists of SQL changes
 * run once through the same connection and once through the second, and the remembered answer is
 * then compared with a new read. The last two tests cover a rolled-back transaction and compare
 * the tables the queries open with the tables being watched.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { consultasDe } from '../../testes/cenario.ts';
import { Salas } from '../salas/index.ts';
import type { Banco } from './banco.ts';
import { abrir } from './index.ts';
import { lembrar, TABELAS_DAS_PESSOAS } from './lembrar.ts';
import { TABELAS_DAS_CONVERSAS } from './vigiar-conversas.ts';

let pasta: string;
let db: Banco;
beforeEach(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-lembrar-'));
  db = abrir(join(pasta, 'q.db'));
  // Caio has an account but no membership, so the case where someone joins has a person to insert.
  // Bia is both a member and a holder of the role, which gives the cascades from her account, the
  // room and the role something to remove.
  db.exec(`
    INSERT INTO usuarios (id, email, usuario, senha_hash, cor, criado_em)
      VALUES ('ana', 'a', 'Ana', '!', '#000', 0), ('bia', 'b', 'Bia', '!', '#000', 0), ('caio', 'c', 'Caio', '!', '#000', 0);
    INSERT INTO salas (id, nome, dono_id, cor, criado_em) VALUES ('s', 'Sala', 'ana', '#000', 0);
    INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES ('s', 'ana', 'dono', 0), ('s', 'bia', 'membro', 0);
    INSERT INTO cargos (id, sala_id, nome, cor, posicao, criado_em) VALUES ('g', 's', 'Mesa', '#fff', 1, 0);
    INSERT INTO membros_cargos VALUES ('s', 'bia', 'g');`);
});
// Close before deleting: the folder also holds the WAL files of the open connection, and some
// systems refuse to remove a file in use.
afterEach(() => {
  db.close();
  rmSync(pasta, { recursive: true });
});

/** A lista lembrada, ao lado da que o banco tem agora. */
function criarListas() {
  const salas = new Salas(db);
  const ler = (salaId: string) => [salas.membros.listarMembros(salaId), [...salas.cargos.niveisDaSala(salaId)]];
  const lembrada = lembrar(db, ler);
  // The first item may come out of memory; the second calls ler directly and goes around what
  // lembrar holds.
  return () => [lembrada('s'), ler('s')] as const;
}

/**
 * Each change must alter what ler returns for room s, or the final inequality fails. The REPLACE
 * fills the eight columns of cargos by position, so the colour goes from #fff to #abc and posicao
 * from 1 to 7.
 */
const MUDANCAS: [string, string][] = [
  ['alguém entra', `INSERT INTO membros (sala_id, usuario_id, entrou_em) VALUES ('s', 'caio', 0)`],
  ['alguém sai', `DELETE FROM membros WHERE usuario_id = 'bia'`],
  ['um papel muda', `UPDATE membros SET papel = 'admin' WHERE usuario_id = 'bia'`],
  ['um nome muda', `UPDATE usuarios SET usuario = 'Beatriz' WHERE id = 'bia'`],
  ['uma conta acaba, e sai das salas em cascata', `DELETE FROM usuarios WHERE id = 'bia'`],
  ['a sala acaba', 'DELETE FROM salas'],
  ['um cargo é trocado por cima', `REPLACE INTO cargos SELECT id, sala_id, nome, '#abc', 0, 0, 7, 0 FROM cargos`],
  ['um cargo acaba, e sai das pessoas em cascata', 'DELETE FROM cargos'],
  ['alguém perde um cargo', 'DELETE FROM membros_cargos'],
];
test.each(
  ['aqui', 'noutro processo'].flatMap((onde) => MUDANCAS.map(([nome, mudanca]) => [nome, onde, mudanca] as const)),
)('%s, %s: a lista lembrada é esquecida', (_, onde, mudanca) => {
  const listas = criarListas();
  const [antes] = listas();
  // toBe asks for the very same object. ler builds a new array on each call, so toEqual would pass
  // even if nothing were remembered.
  expect(listas()[0]).toBe(antes);
  const quem = onde === 'aqui' ? db : abrir(join(pasta, 'q.db'));
  quem.exec(mudanca);
  const [lembrada, certa] = listas();
  expect(lembrada).toEqual(certa);
  expect(lembrada).not.toEqual(antes);
  if (quem !== db) quem.close();
});

const PAGINA: [string, string][] = [
  [
    'alguém escreve',
    `INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em) VALUES ('s', 'c', 'bia', 'x', 0)`,
  ],
  ['uma mensagem muda', `UPDATE mensagens SET texto = 'outra' WHERE id = 1`],
  ['a mensagem respondida some', 'DELETE FROM mensagens WHERE id = 1'],
  ['alguém reage', `INSERT INTO reacoes VALUES (1, 'bia', '🦫', 0)`],
  ['uma reação é tirada', 'DELETE FROM reacoes'],
  ['alguém vota', `INSERT INTO enquete_votos VALUES (2, 'bia', 0, 0)`],
  ['um arquivo vence', 'UPDATE anexos SET expirado_em = 9'],
  ['um arquivo some', 'DELETE FROM anexos'],
  ['uma figurinha some', 'DELETE FROM figurinhas'],
  ['alguém troca de nome', `UPDATE usuarios SET usuario = 'Beatriz' WHERE id = 'bia'`],
  ['um cargo troca de cor', `UPDATE cargos SET cor = '#abc'`],
];
test.each(
  ['aqui', 'noutro processo'].flatMap((onde) => PAGINA.map(([nome, mudanca]) => [nome, onde, mudanca] as const)),
)('%s, %s: a página mais nova do canal é lida de novo', (_, onde, mudanca) => {
  // The rows give each change a target: message 1 carries the file and a reaction, message 2
  // answers message 1 and holds the poll, and message 3 is the sticker.
  db.exec(`
    INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em) VALUES ('c', 's', 'geral', 'texto', 0, 0);
    INSERT INTO anexos (id, sala_id, usuario_id, nome, tipo, tamanho, arquivo, criado_em)
      VALUES ('a', 's', 'bia', 'a.txt', 'text/plain', 1, 'a', 0);
    INSERT INTO figurinhas (id, sala_id, nome, tipo, tamanho, arquivo, criado_em)
      VALUES ('f', 's', 'pato', 'image/png', 1, 'f', 0);
    INSERT INTO mensagens (id, sala_id, canal_id, usuario_id, texto, criado_em, resposta_id, anexo_id, figurinha_id) VALUES
      (1, 's', 'c', 'bia', 'oi', 0, NULL, 'a', NULL), (2, 's', 'c', 'bia', 'qual?', 0, 1, NULL, NULL),
      (3, 's', 'c', 'bia', '', 0, NULL, NULL, 'f');
    INSERT INTO reacoes VALUES (1, 'ana', '🦫', 0);
    INSERT INTO enquetes VALUES (2, '["sim"]', 0, 9)`);
  const salas = new Salas(db);
  const pagina = (servico = salas) => servico.leituras.historico('s', 'ana', { canalId: 'c' });
  const antes = pagina();
  expect(pagina()).toBe(antes);
  const quem = onde === 'aqui' ? db : abrir(join(pasta, 'q.db'));
  quem.exec(mudanca);
  expect(pagina()).toEqual(pagina(new Salas(db)));
  expect(pagina()).not.toEqual(antes);
  if (quem !== db) quem.close();
});

test('o que uma transação leu e desfez não fica lembrado', () => {
  const listas = criarListas();
  const [antes] = listas();
  // The transaction stays open after exec, so lembrar sees inTransaction, reads directly and
  // stores nothing.
  db.exec(`BEGIN; UPDATE usuarios SET usuario = 'Beatriz' WHERE id = 'bia'`);
  const [dentro, certa] = listas();
  expect(dentro).toEqual(certa);
  expect(dentro).not.toEqual(antes);
  db.exec('ROLLBACK');
  // toEqual, not toBe: the content must be the old one again, whether or not it was read anew.
  expect(listas()[0]).toEqual(antes);
});

test('o que se lembra só vem de tabelas que o banco vigia', () => {
  const salas = new Salas(db);
  const raizes = db
    .prepare<{ raiz: number; tabela: string }>('SELECT rootpage AS raiz, tbl_name AS tabela FROM sqlite_master')
    .all();
  const lidasPor = (fazer: () => unknown) =>
    new Set(
      consultasDe(db, fazer).flatMap((sql) => {
        // EXPLAIN lists an OpenRead for each table or index opened, with its root page in p2.
        // Since tbl_name of an index is its table, a read served by an index alone still counts
        // for that table.
        const passos = db.prepare<{ opcode: string; p2: number }>(`EXPLAIN ${sql}`).all();
        const abertas = passos.filter(({ opcode }) => opcode === 'OpenRead').map(({ p2 }) => p2);
        return raizes.filter(({ raiz }) => abertas.includes(raiz)).map(({ tabela }) => tabela);
      }),
    );
  const listas = lidasPor(() => {
    criarListas()();
    salas.idsDosMembros('s');
  });
  // Set equality works both ways: a table read but not watched fails, and so does one watched but
  // not read.
  expect(listas).toEqual(new Set(TABELAS_DAS_PESSOAS));
  db.exec(`
    INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em) VALUES ('c', 's', 'geral', 'texto', 0, 0);
    INSERT INTO mensagens (id, sala_id, canal_id, usuario_id, texto, criado_em) VALUES (1, 's', 'c', 'bia', 'qual?', 0);
    INSERT INTO enquetes VALUES (1, '["sim"]', 0, 9)`);
  const pagina = lidasPor(() => salas.mensagens.buscarMensagem(1));
  expect(pagina).toEqual(new Set([...TABELAS_DAS_PESSOAS, ...Object.keys(TABELAS_DAS_CONVERSAS)]));
});
