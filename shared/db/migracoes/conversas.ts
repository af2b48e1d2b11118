import { codigoLivre } from '../../contas/codigo.ts';
import type { Banco } from '../banco.ts';
import type { Migracao } from './tipos.ts';

/** 1: contas, sessões, salas, convites e mensagens. */
const inicio = `
  CREATE TABLE usuarios (
    id TEXT PRIMARY KEY,
    email TEXT NOT NULL UNIQUE,
    usuario TEXT NOT NULL,
    senha_hash TEXT NOT NULL,
    cor TEXT NOT NULL,
    criado_em INTEGER NOT NULL,
    visto_em INTEGER
  );

  CREATE TABLE sessoes (
    token_hash TEXT PRIMARY KEY,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    criado_em INTEGER NOT NULL,
    expira_em INTEGER NOT NULL,
    agente TEXT
  );
  CREATE INDEX idx_sessoes_usuario ON sessoes(usuario_id);
  CREATE INDEX idx_sessoes_expira ON sessoes(expira_em);

  CREATE TABLE salas (
    id TEXT PRIMARY KEY,
    nome TEXT NOT NULL,
    dono_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    cor TEXT NOT NULL,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_salas_dono ON salas(dono_id);

  CREATE TABLE membros (
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    papel TEXT NOT NULL DEFAULT 'membro',
    entrou_em INTEGER NOT NULL,
    PRIMARY KEY (sala_id, usuario_id)
  );
  CREATE INDEX idx_membros_usuario ON membros(usuario_id);

  CREATE TABLE convites (
    codigo TEXT PRIMARY KEY,
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    criado_por TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    criado_em INTEGER NOT NULL,
    expira_em INTEGER,
    usos_max INTEGER,
    usos INTEGER NOT NULL DEFAULT 0
  );
  CREATE INDEX idx_convites_sala ON convites(sala_id);

  CREATE TABLE mensagens (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    texto TEXT NOT NULL,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_mensagens_sala ON mensagens(sala_id, id DESC);
`;

/** 2: anexos. */
const anexos = `
  CREATE TABLE anexos (
    id TEXT PRIMARY KEY,
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    nome TEXT NOT NULL,
    tipo TEXT NOT NULL,
    tamanho INTEGER NOT NULL,
    arquivo TEXT NOT NULL,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_anexos_sala ON anexos(sala_id);

  ALTER TABLE mensagens ADD COLUMN anexo_id TEXT REFERENCES anexos(id) ON DELETE SET NULL;
  CREATE INDEX idx_mensagens_anexo ON mensagens(anexo_id);
`;

/** 3: canais. A história de cada sala vai inteira para o "geral" dela. */
const canais = `
  CREATE TABLE canais (
    id TEXT PRIMARY KEY,
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    nome TEXT NOT NULL,
    tipo TEXT NOT NULL,
    posicao INTEGER NOT NULL DEFAULT 0,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_canais_sala ON canais(sala_id, tipo, posicao);

  ALTER TABLE mensagens ADD COLUMN canal_id TEXT REFERENCES canais(id) ON DELETE CASCADE;
  CREATE INDEX idx_mensagens_canal ON mensagens(canal_id, id DESC);

  INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em)
    SELECT lower(hex(randomblob(12))), id, 'geral', 'texto', 0, criado_em FROM salas;
  INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em)
    SELECT lower(hex(randomblob(12))), id, 'Geral', 'voz', 0, criado_em FROM salas;
  UPDATE mensagens SET canal_id = (
    SELECT id FROM canais WHERE canais.sala_id = mensagens.sala_id AND tipo = 'texto' ORDER BY posicao LIMIT 1
  );
`;

/** 4: imagens de perfil e de sala. */
const imagens = `
  ALTER TABLE usuarios ADD COLUMN avatar TEXT;
  ALTER TABLE salas ADD COLUMN icone TEXT;
`;

/** 5: amizades, conversas diretas e o código de cada conta. */
function pessoas(db: Banco): void {
  db.exec(`
    ALTER TABLE usuarios ADD COLUMN codigo TEXT;
    ALTER TABLE salas ADD COLUMN tipo TEXT NOT NULL DEFAULT 'sala';

    CREATE TABLE amizades (
      de_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
      para_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
      estado TEXT NOT NULL,
      criado_em INTEGER NOT NULL,
      PRIMARY KEY (de_id, para_id)
    );
    CREATE INDEX idx_amizades_para ON amizades(para_id);

    CREATE TABLE dms (
      sala_id TEXT PRIMARY KEY REFERENCES salas(id) ON DELETE CASCADE,
      a_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
      b_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
      a_visivel INTEGER NOT NULL DEFAULT 1,
      b_visivel INTEGER NOT NULL DEFAULT 1,
      UNIQUE (a_id, b_id)
    );
    CREATE INDEX idx_dms_b ON dms(b_id);
  `);
  const semCodigo = db.prepare<{ id: string }>('SELECT id FROM usuarios WHERE codigo IS NULL').all();
  const dar = db.prepare('UPDATE usuarios SET codigo = ? WHERE id = ?');
  for (const { id } of semCodigo) dar.run(codigoLivre(db), id);
  db.exec('CREATE UNIQUE INDEX idx_usuarios_codigo ON usuarios(codigo)');
}

/** 6: anexos que vencem. */
const validade = `
  ALTER TABLE anexos ADD COLUMN expirado_em INTEGER;
  CREATE INDEX idx_anexos_validade ON anexos(expirado_em, criado_em);
`;

/** 7: até onde cada pessoa leu cada canal. */
const leituras = `
  CREATE TABLE leituras (
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    canal_id TEXT NOT NULL REFERENCES canais(id) ON DELETE CASCADE,
    mensagem_id INTEGER NOT NULL,
    PRIMARY KEY (usuario_id, canal_id)
  );
`;

/** 8: status escolhido. */
const status = `ALTER TABLE usuarios ADD COLUMN status TEXT NOT NULL DEFAULT 'online';`;

/** 9: experiência e fundo do avatar. */
const experiencia = `
  ALTER TABLE usuarios ADD COLUMN xp INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE usuarios ADD COLUMN voz_segundos INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE usuarios ADD COLUMN fundo TEXT;
`;

/** 10: contadores do site. */
const contadores = `CREATE TABLE contadores (chave TEXT PRIMARY KEY, valor INTEGER NOT NULL DEFAULT 0);`;

/** 11: links mandados por e-mail. */
const links = `
  CREATE TABLE tokens_email (
    token_hash TEXT PRIMARY KEY,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    tipo TEXT NOT NULL,
    criado_em INTEGER NOT NULL,
    expira_em INTEGER NOT NULL,
    usado_em INTEGER
  );
  CREATE INDEX idx_tokens_email_usuario ON tokens_email(usuario_id, tipo);
  CREATE INDEX idx_tokens_email_expira ON tokens_email(expira_em);
`;

/** 12: edições, respostas e reações. */
const reacoes = `
  ALTER TABLE mensagens ADD COLUMN editado_em INTEGER;
  ALTER TABLE mensagens ADD COLUMN resposta_id INTEGER;

  CREATE TABLE reacoes (
    mensagem_id INTEGER NOT NULL REFERENCES mensagens(id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    emoji TEXT NOT NULL,
    criado_em INTEGER NOT NULL,
    PRIMARY KEY (mensagem_id, usuario_id, emoji)
  );
`;

/** 13: doações. */
const doacoes = `
  CREATE TABLE doacoes (
    id TEXT PRIMARY KEY,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    centavos INTEGER NOT NULL,
    txid TEXT NOT NULL UNIQUE,
    estado TEXT NOT NULL DEFAULT 'pendente',
    criado_em INTEGER NOT NULL,
    resolvido_em INTEGER,
    resolvido_por TEXT
  );
  CREATE INDEX idx_doacoes_estado ON doacoes(estado, criado_em);
  CREATE INDEX idx_doacoes_usuario ON doacoes(usuario_id, criado_em);

  ALTER TABLE usuarios ADD COLUMN doador_em INTEGER;
  ALTER TABLE usuarios ADD COLUMN doador_tag INTEGER NOT NULL DEFAULT 1;
`;

/** 14: avisos com a página fechada, e salas silenciadas. */
const avisos = `
  CREATE TABLE push_inscricoes (
    endpoint TEXT PRIMARY KEY,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    p256dh TEXT NOT NULL,
    auth TEXT NOT NULL,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_push_usuario ON push_inscricoes(usuario_id);

  CREATE TABLE silenciadas (
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    PRIMARY KEY (usuario_id, sala_id)
  );
`;

/** 15: mensagens fixadas. */
const fixadas = `
  ALTER TABLE mensagens ADD COLUMN fixada_em INTEGER;
  ALTER TABLE mensagens ADD COLUMN fixada_por TEXT;
  CREATE INDEX idx_mensagens_fixadas ON mensagens(canal_id, fixada_em) WHERE fixada_em IS NOT NULL;
`;

export const conversas: readonly Migracao[] = [
  inicio,
  anexos,
  canais,
  imagens,
  pessoas,
  validade,
  leituras,
  status,
  experiencia,
  contadores,
  links,
  reacoes,
  doacoes,
  avisos,
  fixadas,
];
