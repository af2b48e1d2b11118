/*
 * Runs the migrations on real SQLite databases, in memory or in a temporary file, and checks both
 * the schema they produce and what they do to existing rows. Old databases are made by applying
 * the first migrations, inserting rows and then applying the rest. Child processes open the same
 * file to test concurrent start-up and waiting for the write lock. The remaining tests cover query
 * plans, nested transactions and the reuse of prepared statements.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { consultasDe } from '../../testes/cenario.ts';
import { Salas } from '../salas/index.ts';
import { type Banco, transacao } from './banco.ts';
import { abrir, MIGRACOES, migrar, versao } from './index.ts';

let pasta = '';
let arquivo = '';
// The "dados" folder is not created here, so opening the file also depends on abrir creating it.
beforeEach(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-banco-'));
  arquivo = join(pasta, 'dados', 'quorbel.db');
});
afterEach(() => rmSync(pasta, { recursive: true, force: true }));

/** Cada tabela com as colunas na ordem: tipo, chave, obrigatória, padrão e o que acontece com a referência. */
function descrever(db: Banco): string {
  interface Coluna {
    name: string;
    type: string;
    notnull: number;
    pk: number;
    dflt_value: string | null;
  }
  // A foreign key gives one row per column, and the rows of a composite key share the same id.
  interface Referencia {
    id: number;
    from: string;
    table: string;
    on_delete: string;
  }
  // Leaves out SQLite's own tables and those of the search index. The fixed order keeps the
  // comparison stable.
  const tabelas = db
    .prepare<{ name: string }>(
      `SELECT name FROM sqlite_master
       WHERE type = 'table' AND name NOT GLOB 'sqlite_*' AND name NOT GLOB 'mensagens_fts*' ORDER BY name`,
    )
    .all();
  const descricoes = tabelas.map(({ name: tabela }) => {
    const colunas = db.prepare<Coluna>(`PRAGMA table_info(${tabela})`).all();
    const referencias = db.prepare<Referencia>(`PRAGMA foreign_key_list(${tabela})`).all();
    // References whose id appears once, meaning a single column. Composite ones are left out of
    // the description.
    const simples = referencias.filter(({ id }) => referencias.filter((outra) => outra.id === id).length === 1);
    // The mark for a key is written when one column forms it alone; columns of a composite key go
    // unmarked.
    const chaves = colunas.filter(({ pk }) => pk > 0).length;
    const linhas = colunas.map(({ name, type, notnull, pk, dflt_value: padrao }) => {
      const referencia = simples.find(({ from }) => from === name);
      return [
        `  ${name} ${type}`,
        pk > 0 && chaves === 1 && ' chave',
        notnull === 1 && ' obrigatório',
        padrao !== null && ` = ${padrao}`,
        referencia && ` → ${referencia.table} (${referencia.on_delete})`,
      ]
        .filter(Boolean)
        .join('');
    });
    return [tabela, ...linhas].join('\n');
  });
  return `${descricoes.join('\n')}\n`;
}

test('as migrações dão exatamente o schema escrito em schema.txt', () => {
  const db = abrir(arquivo);
  expect(versao(db)).toBe(MIGRACOES.length);
  expect(descrever(db)).toBe(readFileSync(join(import.meta.dirname, 'schema.txt'), 'utf8'));
  // The table holds a single row that is updated, not one row per migration.
  expect(db.prepare('SELECT * FROM schema_versao').all()).toEqual([{ versao: MIGRACOES.length }]);
  db.close();
  // Opening a database that is already up to date must leave its version where it was.
  expect(versao(abrir(arquivo))).toBe(MIGRACOES.length);
});

test('o que se apaga em cascata se acha por um índice, e não lendo a tabela inteira', () => {
  const db = abrir(':memory:');
  const colunas = (pragma: string, valor: string) =>
    db
      .prepare<{ name: string }>(`SELECT name FROM ${pragma}(?)`)
      .all(valor)
      .map(({ name }) => name);
  // Grouping by key id turns a composite reference into one row, with its columns as "a,b".
  const referencias = db
    .prepare<{ tabela: string; colunas: string }>(
      `SELECT t.name AS tabela, group_concat(f."from") AS colunas
       FROM sqlite_master t JOIN pragma_foreign_key_list(t.name) f
       WHERE t.type = 'table' GROUP BY t.name, f.id`,
    )
    .all();
  const semIndice = referencias.filter((referencia) => {
    const procuradas = referencia.colunas.split(',').toSorted();
    // An INTEGER primary key is the rowid itself and has no entry in the index list, so it is
    // added by hand as one more index.
    const chave = db
      .prepare<{ name: string }>(`SELECT name FROM pragma_table_info(?) WHERE pk = 1 AND type = 'INTEGER'`)
      .all(referencia.tabela);
    // Partial indexes don't count: they lack the rows outside their condition, so a cascade can't
    // rely on them.
    const indices = db
      .prepare<{ name: string }>('SELECT name FROM pragma_index_list(?) WHERE partial = 0')
      .all(referencia.tabela)
      .map(({ name }) => colunas('pragma_index_info', name));
    // An index serves if its first columns are the referenced ones, in whatever order. For "a,b",
    // an index on (b, a, c) passes and one on (c, a, b) doesn't.
    return ![...indices, chave.map(({ name }) => name)].some(
      (indice) => String(indice.slice(0, procuradas.length).toSorted()) === String(procuradas),
    );
  });
  // Without this, a query that found no references would make the next check pass with nothing
  // examined.
  expect(referencias.length).toBeGreaterThan(50);
  expect(semIndice).toEqual([]);
});

/** Um banco parado numa versão antiga, com linhas dentro. */
function parado(na: number, linhas: string): Banco {
  // Foreign keys are switched on by hand because this connection doesn't come from abrir. The two
  // accounts go in before the given rows, which may refer to them.
  const db = new Database(':memory:') as unknown as Banco;
  db.exec('PRAGMA foreign_keys = ON');
  migrar(db, MIGRACOES.slice(0, na));
  const contas = ['ana', 'bia'].map((id) => `('${id}', '${id}@x.test', '${id}', 'x', '#fff', 1)`).join(', ');
  db.exec(`INSERT INTO usuarios (id, email, usuario, senha_hash, cor, criado_em) VALUES ${contas}; ${linhas}`);
  return db;
}

test('um banco antigo chega à última versão com os seus dados', () => {
  const mensagens = parado(
    2,
    `INSERT INTO salas VALUES ('s', 'Sala', 'ana', '#fff', 5);
     INSERT INTO mensagens (sala_id, usuario_id, texto, criado_em) VALUES ('s', 'ana', 'perdi o ÔNIBUS', 6);`,
  );
  migrar(mensagens);
  const canais = mensagens.prepare('SELECT nome, tipo, criado_em FROM canais ORDER BY tipo').all();
  expect(canais).toEqual([
    { nome: 'geral', tipo: 'texto', criado_em: 5 },
    { nome: 'Geral', tipo: 'voz', criado_em: 5 },
  ]);
  // Finding "ÔNIBUS" through "onib" shows that the rebuilt index ignores case and accents and
  // matches part of a word.
  expect(
    mensagens
      .prepare(
        'SELECT c.nome FROM mensagens m JOIN canais c ON c.id = m.canal_id JOIN mensagens_fts f ON f.rowid = m.id WHERE f.texto MATCH ?',
      )
      .get('"onib"'),
  ).toEqual({ nome: 'geral' });

  const codigos = parado(4, '');
  migrar(codigos);
  // The bot's account is added by the migrations and not by the test, so it is left out here and
  // below.
  const dados = codigos.prepare<{ codigo: string }>("SELECT codigo FROM usuarios WHERE id != 'bot-musica'").all();
  expect(new Set(dados.map(({ codigo }) => codigo)).size).toBe(2);
  for (const { codigo } of dados) expect(codigo).toMatch(/^[1-9]\d{4}$/);

  // A null date becomes the word null in the SQL text, which SQLite reads as NULL.
  const doacao = (id: string, centavos: number, estado: string, resolvida: number | null) =>
    `INSERT INTO doacoes (id, usuario_id, centavos, txid, estado, criado_em, resolvido_em)
     VALUES ('${id}', 'ana', ${centavos}, '${id}', '${estado}', 1, ${resolvida});`;
  const doadores = parado(
    17,
    doacao('a', 500, 'confirmada', 9) + doacao('b', 1000, 'confirmada', null) + doacao('c', 9000, 'cancelada', 9),
  );
  migrar(doadores);
  // The confirmed donations add up to 500 + 1000 = 1500 cents, and each cent gives 10 points,
  // hence 15,000. The cancelled 9000 count for nothing.
  expect(doadores.prepare("SELECT doador_centavos, doador_nivel, pontos FROM usuarios WHERE id = 'ana'").get()).toEqual(
    {
      doador_centavos: 1500,
      doador_nivel: 3,
      pontos: 15_000,
    },
  );
  // Donation b has no resolution date, so it takes its creation date, 1, and comes before a, dated
  // 9.
  expect(doadores.prepare('SELECT ref, pontos, criado_em FROM pontos_extrato ORDER BY id').all()).toEqual([
    { ref: 'b', pontos: 10_000, criado_em: 1 },
    { ref: 'a', pontos: 5000, criado_em: 9 },
  ]);

  const fundos = parado(20, "UPDATE usuarios SET fundo = CASE id WHEN 'ana' THEN 'neon' ELSE 'ferro' END;");
  migrar(fundos);
  // The retired "neon" becomes "ouro", while "ferro" stays as it was.
  expect(fundos.prepare("SELECT fundo FROM usuarios WHERE id != 'bot-musica' ORDER BY id").all()).toEqual([
    { fundo: 'ouro' },
    { fundo: 'ferro' },
  ]);

  const nomes = parado(48, "UPDATE usuarios SET usuario = CASE id WHEN 'ana' THEN 'JOSÉ' ELSE 'Ana Lima' END;");
  migrar(nomes);
  // SQLite's built-in lower() changes ASCII letters alone and would leave "josÉ", so the accented
  // name tests the conversion.
  expect(nomes.prepare("SELECT nome_minusculo FROM usuarios WHERE id != 'bot-musica' ORDER BY id").all()).toEqual([
    { nome_minusculo: 'josé' },
    { nome_minusculo: 'ana lima' },
  ]);

  const pontos = parado(34, doacao('a', 500, 'confirmada', 7));
  migrar(pontos);
  // One donation must give exactly one entry, 500 × 10 = 5000 points, dated by its resolution.
  expect(pontos.prepare('SELECT pontos, criado_em FROM pontos_extrato').all()).toEqual([
    { pontos: 5000, criado_em: 7 },
  ]);
});

test('uma migração que falha desfaz só a si mesma e para a subida', () => {
  const db = new Database(':memory:') as unknown as Banco;
  // The first statement succeeds and the second collides with a table from an earlier migration.
  // The absence of "meia" then proves that both were undone together, while the three previous
  // migrations remain.
  const quebrada = [...MIGRACOES.slice(0, 3), 'CREATE TABLE meia (x); CREATE TABLE canais (x);'];
  expect(() => migrar(db, quebrada)).toThrow(/^migração 4 falhou: table canais already exists$/);
  expect(versao(db)).toBe(3);
  expect(db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'meia'").get()).toBeUndefined();
});

test('dois processos que sobem juntos aplicam cada migração uma vez', async () => {
  const subir = () =>
    new Promise<number | null>((pronto) => {
      // With -e there is no script path, so the database file arrives as argv[1]. The relative
      // import resolves from the root folder set as cwd, and tsx lets Node load the TypeScript.
      const codigo = `const { abrir } = await import('./shared/db/index.ts'); abrir(process.argv[1]);`;
      const opcoes = { cwd: join(import.meta.dirname, '..', '..'), stdio: 'inherit' } as const;
      spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', codigo, arquivo], opcoes).once(
        'exit',
        pronto,
      );
    });
  // Three processes race over a file that doesn't exist yet. A child killed by a signal would give
  // null and fail here too.
  expect(await Promise.all([subir(), subir(), subir()])).toEqual([0, 0, 0]);
  const db = abrir(arquivo);
  expect(db.prepare('SELECT * FROM schema_versao').all()).toEqual([{ versao: MIGRACOES.length }]);
  // A migration applied twice could have repeated its inserts; the bot's row must be there once.
  expect(db.prepare("SELECT count(*) AS n FROM usuarios WHERE id = 'bot-musica'").get()).toEqual({ n: 1 });
});

test('uma escrita espera a vez de outro processo em vez de falhar', async () => {
  const db = abrir(arquivo);
  db.exec('CREATE TABLE vez (quem TEXT)');
  // The child takes the write lock at once, announces it, and commits 400 ms later.
  const codigo = `
    const { default: Database } = await import('better-sqlite3');
    const db = new Database(process.argv[1]);
    db.exec("BEGIN IMMEDIATE; INSERT INTO vez VALUES ('outro')");
    console.log('segurando');
    setTimeout(() => db.exec('COMMIT'), 400);`;
  const outro = spawn(process.execPath, ['--input-type=module', '-e', codigo, arquivo], {
    cwd: join(import.meta.dirname, '..', '..'),
  });
  // Waiting for the announcement guarantees that the lock is already held; otherwise this process
  // might write first and test nothing.
  await new Promise((pronto) => outro.stdout.once('data', pronto));
  // This call blocks the whole thread while it waits, which is why the lock has to be held by
  // another process: a timer in this one would never fire.
  transacao(db, () => db.prepare("INSERT INTO vez VALUES ('eu')").run(), { imediata: true });
  expect(db.prepare('SELECT quem FROM vez').all()).toEqual([{ quem: 'outro' }, { quem: 'eu' }]);
});

test('as não lidas se contam sem abrir mensagem nenhuma', () => {
  const db = abrir(arquivo);
  db.exec(`INSERT INTO salas (id, nome, dono_id, cor, criado_em) VALUES ('s', 's', 'bot-musica', '#000', 0);
    INSERT INTO membros (sala_id, usuario_id, entrou_em) VALUES ('s', 'bot-musica', 0)`);
  const consulta = consultasDe(db, () => new Salas(db).leituras.naoLidas('bot-musica', ['c'])).at(-1);
  const plano = db.prepare<{ detail: string }>(`EXPLAIN QUERY PLAN ${consulta}`).all();
  // A covering index holds every column the query needs, so the count never opens the message
  // rows.
  expect(plano.map(({ detail }) => detail)).toContainEqual(expect.stringMatching(/mensagens USING COVERING INDEX/));
  db.close();
});

test('uma transação de dentro se junta à de fora, e a falha desfaz as duas', () => {
  const db = abrir(':memory:');
  const contar = (chave: string) => db.prepare('INSERT INTO contadores VALUES (?, 1)').run(chave);
  const tentar = () =>
    transacao(db, () => {
      contar('fora');
      // This inner call has already returned when the error is thrown. Had it committed on its
      // own, "dentro" would still be in the table.
      transacao(db, () => contar('dentro'));
      throw new Error('depois');
    });
  expect(tentar).toThrow('depois');
  expect(db.prepare('SELECT * FROM contadores').all()).toEqual([]);
});

test('preparar o mesmo texto devolve a mesma consulta, e as esquecidas continuam valendo', () => {
  const db = abrir(':memory:');
  const primeira = db.prepare('SELECT 1 AS um');
  expect(db.prepare('SELECT 1 AS um')).toBe(primeira);
  // A thousand different texts push the first statement out of the cache. Preparing it again gives
  // a new object, yet the old one still runs for whoever kept it.
  for (let numero = 0; numero < 1000; numero++) db.prepare(`SELECT ${numero} AS n`);
  expect(db.prepare('SELECT 1 AS um')).not.toBe(primeira);
  expect(primeira.get()).toEqual({ um: 1 });
  expect(db.prepare('SELECT 1 WHERE 0').get()).toBeUndefined();
});
