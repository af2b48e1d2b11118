/*
 * Adds roles, donor totals, channel rules, profile fields, sounds and message search to the
 * schema, as an ordered list of steps that migrar applies. Most steps are SQL text passed to exec;
 * the two functions exist where rows must be computed in code or an error must be told apart.
 * Later steps rest on earlier ones, as channel rules refer to the roles table. Each step shares a
 * transaction with the update of its number, so plain CREATE and ALTER suffice without checking
 * what is already there.
 */
import { nivelDoador } from '../../regras/doadores.ts';
import type { Banco } from '../banco.ts';
import type { Migracao } from './tipos.ts';

/** 16: cargos, categorias e apelidos. */
const cargos = `
  CREATE TABLE cargos (
    id TEXT PRIMARY KEY,
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    nome TEXT NOT NULL,
    cor TEXT,
    separar INTEGER NOT NULL DEFAULT 0,
    permissoes INTEGER NOT NULL DEFAULT 0,
    posicao INTEGER NOT NULL DEFAULT 0,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_cargos_sala ON cargos(sala_id, posicao);

  CREATE TABLE membros_cargos (
    sala_id TEXT NOT NULL,
    usuario_id TEXT NOT NULL,
    cargo_id TEXT NOT NULL REFERENCES cargos(id) ON DELETE CASCADE,
    PRIMARY KEY (sala_id, usuario_id, cargo_id),
    FOREIGN KEY (sala_id, usuario_id) REFERENCES membros(sala_id, usuario_id) ON DELETE CASCADE
  );
  CREATE INDEX idx_membros_cargos_cargo ON membros_cargos(cargo_id);

  CREATE TABLE categorias (
    id TEXT PRIMARY KEY,
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    nome TEXT NOT NULL,
    posicao INTEGER NOT NULL DEFAULT 0,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_categorias_sala ON categorias(sala_id, posicao);

  ALTER TABLE canais ADD COLUMN categoria_id TEXT REFERENCES categorias(id) ON DELETE SET NULL;
  ALTER TABLE membros ADD COLUMN apelido TEXT;
`;

/** 17: pagamentos confirmados pelo provedor. */
const pagamentos = `
  ALTER TABLE doacoes ADD COLUMN mp_id TEXT;
  ALTER TABLE doacoes ADD COLUMN expira_em INTEGER;
  CREATE UNIQUE INDEX idx_doacoes_mp ON doacoes(mp_id) WHERE mp_id IS NOT NULL;
`;

/** 18: o total e o nível de cada doador. */
function totaisDeDoador(db: Banco): void {
  // The columns must exist before the UPDATE below is prepared, because SQLite resolves column
  // names at that point. The default of 0 is also the final value for anyone with no confirmed
  // donation.
  db.exec(`
    ALTER TABLE usuarios ADD COLUMN doador_centavos INTEGER NOT NULL DEFAULT 0;
    ALTER TABLE usuarios ADD COLUMN doador_nivel INTEGER NOT NULL DEFAULT 0;
    CREATE INDEX idx_doacoes_ranking ON doacoes(estado, resolvido_em);
  `);
  // The rows are fetched whole before the first write, since better-sqlite3 refuses writes while a
  // query is still being iterated. Confirmed donations of 500 and 700 give a total of 1200; a
  // third in another state adds nothing.
  const totais = db
    .prepare<{ usuario_id: string; total: number }>(
      `SELECT usuario_id, sum(centavos) AS total FROM doacoes WHERE estado = 'confirmada' GROUP BY usuario_id`,
    )
    .all();
  const gravar = db.prepare('UPDATE usuarios SET doador_centavos = ?, doador_nivel = ? WHERE id = ?');
  for (const { usuario_id, total } of totais) gravar.run(total, nivelDoador(total), usuario_id);
}

/** 19: quem vê, entra e escreve em cada canal. */
const regrasDosCanais = `
  ALTER TABLE canais ADD COLUMN criado_por TEXT;
  ALTER TABLE canais ADD COLUMN ver_restrito INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE canais ADD COLUMN acesso_restrito INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE canais ADD COLUMN escrita_restrita INTEGER NOT NULL DEFAULT 0;

  CREATE TABLE canais_cargos (
    canal_id TEXT NOT NULL REFERENCES canais(id) ON DELETE CASCADE,
    cargo_id TEXT NOT NULL REFERENCES cargos(id) ON DELETE CASCADE,
    ver INTEGER NOT NULL DEFAULT 0,
    acessar INTEGER NOT NULL DEFAULT 0,
    escrever INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (canal_id, cargo_id)
  );
  CREATE INDEX idx_canais_cargos_cargo ON canais_cargos(cargo_id);
`;

/** 20: dados cadastrais. As contas de antes os completam na próxima visita. */
const cadastro = `
  ALTER TABLE usuarios ADD COLUMN nome_completo TEXT;
  ALTER TABLE usuarios ADD COLUMN nascimento TEXT;
  ALTER TABLE usuarios ADD COLUMN termos_aceitos_em INTEGER;
`;

/** 21: cada fundo antigo vira o metal do mesmo nível. */
const metais = `
  UPDATE usuarios SET fundo = CASE fundo
    WHEN 'brilho' THEN 'ferro'
    WHEN 'aurora' THEN 'bronze'
    WHEN 'chamas' THEN 'prata'
    WHEN 'neon' THEN 'ouro'
    WHEN 'galaxia' THEN 'platina'
    WHEN 'raio' THEN 'diamante'
    WHEN 'lendario' THEN 'mestre'
    ELSE fundo
  END;
`;

/** 22: sons das salas. */
const sons = `
  CREATE TABLE sons (
    id TEXT PRIMARY KEY,
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    nome TEXT NOT NULL,
    tipo TEXT NOT NULL,
    tamanho INTEGER NOT NULL,
    arquivo TEXT NOT NULL,
    criado_por TEXT,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_sons_sala ON sons(sala_id, criado_em);
`;

/** 23: conta da Steam ligada ao perfil. */
const steam = `
  ALTER TABLE usuarios ADD COLUMN steam_id TEXT;
  ALTER TABLE usuarios ADD COLUMN steam_nome TEXT;
  ALTER TABLE usuarios ADD COLUMN steam_tag INTEGER NOT NULL DEFAULT 1;
`;

/** 24 a 26: capa, emoji dos sons e som de entrada. */
const capa = 'ALTER TABLE usuarios ADD COLUMN capa TEXT;';
/**
 * Depends on the sons table from step 22, so it cannot move ahead of it.
 */
const emojiDosSons = 'ALTER TABLE sons ADD COLUMN emoji TEXT;';
const somDeEntrada = 'ALTER TABLE usuarios ADD COLUMN som_entrada TEXT;';

/** 27: índices que as exclusões em cascata e os avisos pedem. */
const indices = `
  CREATE INDEX IF NOT EXISTS idx_silenciadas_sala ON silenciadas(sala_id);
  CREATE INDEX IF NOT EXISTS idx_mensagens_usuario ON mensagens(usuario_id);
  CREATE INDEX IF NOT EXISTS idx_reacoes_usuario ON reacoes(usuario_id);
  CREATE INDEX IF NOT EXISTS idx_leituras_canal ON leituras(canal_id);
`;

/**
 * Matches a missing FTS5 module, an unknown tokenizer and a tokenizer that rejects its arguments,
 * in either letter case.
 */
const FALTA_O_FTS5 = /no such module: fts5|no such tokenizer|error in tokenizer constructor/i;

/** 28: o índice de busca. Um SQLite sem FTS5 ou sem trigramas fica sem ele, e a busca compara por trecho. */
function busca(db: Banco): void {
  // Only the table creation is inside the try, so an error from the triggers or the rebuild is
  // never mistaken for a lack of support.
  try {
    db.exec(`
      CREATE VIRTUAL TABLE mensagens_fts USING fts5(
        texto, content = 'mensagens', content_rowid = 'id', tokenize = 'trigram'
      );
    `);
  } catch (erro) {
    // Returning normally lets migrar record the step as done, so it is not tried again on a later
    // start. The triggers are skipped too: without the table they would make every insert into
    // mensagens fail.
    if (erro instanceof Error && FALTA_O_FTS5.test(erro.message)) return;
    throw erro;
  }
  // With external content the index keeps no copy of the text, so removing an entry needs the old
  // words handed back to it. Changing 'casa' to 'caso' takes out the trigrams cas and asa, then
  // puts in cas and aso. The closing rebuild indexes the messages that were there before the
  // triggers.
  db.exec(`
    CREATE TRIGGER mensagens_fts_ai AFTER INSERT ON mensagens BEGIN
      INSERT INTO mensagens_fts(rowid, texto) VALUES (new.id, new.texto);
    END;
    CREATE TRIGGER mensagens_fts_ad AFTER DELETE ON mensagens BEGIN
      INSERT INTO mensagens_fts(mensagens_fts, rowid, texto) VALUES ('delete', old.id, old.texto);
    END;
    CREATE TRIGGER mensagens_fts_au AFTER UPDATE OF texto ON mensagens BEGIN
      INSERT INTO mensagens_fts(mensagens_fts, rowid, texto) VALUES ('delete', old.id, old.texto);
      INSERT INTO mensagens_fts(rowid, texto) VALUES (new.id, new.texto);
    END;
    INSERT INTO mensagens_fts(mensagens_fts) VALUES ('rebuild');
  `);
}

/**
 * The order is the numbering: a database at version 20 resumes with metais, step 21. Inserting,
 * removing or swapping an item would shift the numbers, and databases already past that point
 * would skip or repeat work. Even an item added at the end here would push along the lists that
 * follow in MIGRACOES.
 */
export const cargosEPerfis: readonly Migracao[] = [
  cargos,
  pagamentos,
  totaisDeDoador,
  regrasDosCanais,
  cadastro,
  metais,
  sons,
  steam,
  capa,
  emojiDosSons,
  somDeEntrada,
  indices,
  busca,
];
