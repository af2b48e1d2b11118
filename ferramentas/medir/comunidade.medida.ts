/*
 * Builds an in-memory community with SQL alone and times one page of its feed against a bare read
 * of the whole posts table. The filling has to finish first, because both timed functions read the
 * same database. The limit of 5 is then the ratio given to the comparison.
 */
import { Comunidade } from '../../shared/comunidade/index.ts';
import { Contas } from '../../shared/contas/index.ts';
import { transacao } from '../../shared/db/banco.ts';
import { abrir } from '../../shared/db/index.ts';
import { Salas } from '../../shared/salas/index.ts';
import { comparar } from './quadro.ts';

const PESSOAS = 2000;
const POSTS = 20_000;
const LEITOR = 'pessoa-1';

/** Uma praça de verdade: textos de tamanhos diversos, conversa em quase tudo, e um leitor que já escondeu gente. */
const db = abrir(':memory:');
/**
 * Opens a statement with a table n holding 1 up to the given number, so each INSERT can make its
 * rows inside SQLite instead of looping in JavaScript.
 */
const contar = (ate: number) => `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${ate})`;
transacao(db, () => {
  // Remainders spread the rows without randomness, so each run has the same shape. Post 1 belongs
  // to pessoa-8 with 87 characters; post 5 gets 5 likes, post 20 stops at 10 because n ends there,
  // and post 21 gets none. Reactions copy the likes, so they must come after them. The reader
  // hides multiples of 30 and is blocked by multiples of 31, 40 different people.
  db.exec(`
    ${contar(PESSOAS)} INSERT INTO usuarios (id, email, usuario, senha_hash, cor, criado_em, banido)
      SELECT 'pessoa-' || i, i, 'Pessoa ' || i, '!', '#fff', 0, iif(i % 500 = 0, 'comunidade', NULL) FROM n;
    ${contar(POSTS)} INSERT INTO posts (usuario_id, texto, criado_em)
      SELECT 'pessoa-' || (1 + i * 7 % ${PESSOAS}), substr(hex(zeroblob(500)), 1, 50 + i * 37 % 900),
        ${Date.now()} - i * 60000 FROM n;
    ${contar(10)} INSERT INTO post_curtidas (post_id, usuario_id, criado_em)
      SELECT p.id, 'pessoa-' || (1 + (p.id * 13 + n.i) % ${PESSOAS}), 0 FROM posts p, n WHERE n.i <= p.id % 21;
    ${contar(6)} INSERT INTO post_comentarios (post_id, usuario_id, texto, criado_em)
      SELECT p.id, 'pessoa-' || (1 + (p.id * 17 + n.i) % ${PESSOAS}), 'Muito bom!', 0 FROM posts p, n
      WHERE n.i <= p.id % 7;
    INSERT INTO post_reacoes (post_id, usuario_id, emoji, criado_em)
      SELECT post_id, usuario_id, '🎉', 0 FROM post_curtidas;
    ${contar(20)} INSERT INTO comunidade_ocultos (usuario_id, autor_id, criado_em)
      SELECT '${LEITOR}', 'pessoa-' || (i * 30), 0 FROM n;
    ${contar(20)} INSERT INTO amizades (de_id, para_id, estado, criado_em)
      SELECT 'pessoa-' || (i * 31), '${LEITOR}', 'bloqueado', 0 FROM n;
  `);
});

const comunidade = new Comunidade(db, { contas: new Contas(db), salas: new Salas(db) });
let semente = 0;

await comparar({
  nome: 'uma página do mural com 20.000 publicações, e a simples leitura delas',
  teto: 5,
  // A new seed on each call keeps one call from asking for exactly the same page as the one
  // before.
  nosso: () => comunidade.descoberta.mural(LEITOR, { semente: semente++, pular: 24 }),
  referencia: () => db.prepare('SELECT id, usuario_id, criado_em FROM posts').all(),
});
