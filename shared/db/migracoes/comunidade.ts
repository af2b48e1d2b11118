import { COR, EMAIL, ID, NOME } from '../../bot-musica.ts';
import type { Migracao } from './tipos.ts';

/** 29: a comunidade e as salas abertas. */
const comunidade = `
  CREATE TABLE posts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    texto TEXT NOT NULL,
    imagem TEXT,
    pendente INTEGER NOT NULL DEFAULT 0,
    oculto INTEGER NOT NULL DEFAULT 0,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_posts_usuario ON posts(usuario_id, criado_em);

  CREATE TABLE post_curtidas (
    post_id INTEGER NOT NULL REFERENCES posts(id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    criado_em INTEGER NOT NULL,
    PRIMARY KEY (post_id, usuario_id)
  );
  CREATE INDEX idx_post_curtidas_usuario ON post_curtidas(usuario_id);

  CREATE TABLE post_comentarios (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    post_id INTEGER NOT NULL REFERENCES posts(id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    texto TEXT NOT NULL,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_post_comentarios_post ON post_comentarios(post_id);
  CREATE INDEX idx_post_comentarios_usuario ON post_comentarios(usuario_id);

  CREATE TABLE post_denuncias (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    post_id INTEGER REFERENCES posts(id) ON DELETE SET NULL,
    post_ref INTEGER NOT NULL,
    autor_id TEXT REFERENCES usuarios(id) ON DELETE SET NULL,
    denunciante_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    motivo TEXT NOT NULL,
    detalhe TEXT,
    trecho TEXT,
    criado_em INTEGER NOT NULL,
    resolvida_em INTEGER,
    resolucao TEXT,
    UNIQUE (post_ref, denunciante_id)
  );
  CREATE INDEX idx_post_denuncias_post ON post_denuncias(post_id, resolvida_em);
  CREATE INDEX idx_post_denuncias_denunciante ON post_denuncias(denunciante_id);
  CREATE INDEX idx_post_denuncias_autor ON post_denuncias(autor_id);

  CREATE TABLE comunidade_ocultos (
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    autor_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    criado_em INTEGER NOT NULL,
    PRIMARY KEY (usuario_id, autor_id)
  );
  CREATE INDEX idx_comunidade_ocultos_autor ON comunidade_ocultos(autor_id);

  ALTER TABLE usuarios ADD COLUMN banido TEXT;
  ALTER TABLE usuarios ADD COLUMN banido_em INTEGER;
  ALTER TABLE usuarios ADD COLUMN banido_motivo TEXT;

  ALTER TABLE salas ADD COLUMN publica INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE salas ADD COLUMN descricao TEXT;
  CREATE INDEX idx_salas_publica ON salas(publica) WHERE publica = 1;
`;

/** 30: avisos da comunidade. Curtir, descurtir e curtir de novo vale um aviso só. */
const avisosDaComunidade = `
  CREATE TABLE comunidade_avisos (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    de_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    tipo TEXT NOT NULL,
    post_id INTEGER NOT NULL REFERENCES posts(id) ON DELETE CASCADE,
    comentario_id INTEGER REFERENCES post_comentarios(id) ON DELETE CASCADE,
    criado_em INTEGER NOT NULL,
    lido_em INTEGER
  );
  CREATE INDEX idx_comunidade_avisos_usuario ON comunidade_avisos(usuario_id, id);
  CREATE INDEX idx_comunidade_avisos_de ON comunidade_avisos(de_id);
  CREATE INDEX idx_comunidade_avisos_comentario ON comunidade_avisos(comentario_id);
  CREATE UNIQUE INDEX idx_comunidade_avisos_curtida ON comunidade_avisos(post_id, de_id) WHERE tipo = 'curtida';
`;

/** 31: respostas a comentários e reações com emoji. */
const reacoesDaComunidade = `
  ALTER TABLE post_comentarios ADD COLUMN pai_id INTEGER REFERENCES post_comentarios(id) ON DELETE CASCADE;
  CREATE INDEX idx_post_comentarios_pai ON post_comentarios(pai_id);

  CREATE TABLE post_reacoes (
    post_id INTEGER NOT NULL REFERENCES posts(id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    emoji TEXT NOT NULL,
    criado_em INTEGER NOT NULL,
    PRIMARY KEY (post_id, usuario_id, emoji)
  );
  CREATE INDEX idx_post_reacoes_usuario ON post_reacoes(usuario_id);

  CREATE TABLE comentario_reacoes (
    comentario_id INTEGER NOT NULL REFERENCES post_comentarios(id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    emoji TEXT NOT NULL,
    criado_em INTEGER NOT NULL,
    PRIMARY KEY (comentario_id, usuario_id, emoji)
  );
  CREATE INDEX idx_comentario_reacoes_usuario ON comentario_reacoes(usuario_id);

  ALTER TABLE comunidade_avisos ADD COLUMN emoji TEXT;
  CREATE UNIQUE INDEX idx_comunidade_avisos_reacao
    ON comunidade_avisos(post_id, de_id, ifnull(comentario_id, 0)) WHERE tipo = 'reacao';
`;

/** 32: a foto do post em tamanho original. */
const fotoOriginal = 'ALTER TABLE posts ADD COLUMN original TEXT;';

/** 33: feedbacks. */
const feedbacks = `
  CREATE TABLE feedbacks (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    tipo TEXT NOT NULL,
    texto TEXT NOT NULL,
    criado_em INTEGER NOT NULL,
    lido_em INTEGER,
    gostei_em INTEGER
  );
  CREATE INDEX idx_feedbacks_usuario ON feedbacks(usuario_id, criado_em);
  CREATE INDEX idx_feedbacks_lido ON feedbacks(lido_em);

  ALTER TABLE usuarios ADD COLUMN parceiro_em INTEGER;
`;

/** 34: fundos especiais de cada conta. */
const presentes = `
  CREATE TABLE presentes (
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    fundo TEXT NOT NULL,
    de_id TEXT REFERENCES usuarios(id) ON DELETE SET NULL,
    criado_em INTEGER NOT NULL,
    visto_em INTEGER,
    PRIMARY KEY (usuario_id, fundo)
  );
`;

/** 35: pontos. Quem já tinha doado recebe os seus. */
const pontos = `
  ALTER TABLE usuarios ADD COLUMN pontos INTEGER NOT NULL DEFAULT 0;

  CREATE TABLE pontos_extrato (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    pontos INTEGER NOT NULL,
    motivo TEXT NOT NULL,
    ref TEXT,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_pontos_extrato_usuario ON pontos_extrato(usuario_id, id);

  ALTER TABLE presentes ADD COLUMN origem TEXT NOT NULL DEFAULT 'presente';

  INSERT INTO pontos_extrato (usuario_id, pontos, motivo, ref, criado_em)
    SELECT usuario_id, centavos * 10, 'doacao', id, ifnull(resolvido_em, criado_em)
    FROM doacoes WHERE estado = 'confirmada' ORDER BY ifnull(resolvido_em, criado_em);
  UPDATE usuarios SET pontos = ifnull(
    (SELECT sum(pontos_extrato.pontos) FROM pontos_extrato WHERE pontos_extrato.usuario_id = usuarios.id), 0
  );
`;

/** 36 e 37: a loja e os anúncios dela. */
const loja = `
  CREATE TABLE loja_itens (
    id TEXT PRIMARY KEY,
    nome TEXT NOT NULL,
    descricao TEXT NOT NULL DEFAULT '',
    cor TEXT NOT NULL,
    faisca TEXT NOT NULL,
    preco INTEGER NOT NULL,
    a_venda INTEGER NOT NULL DEFAULT 1,
    arte TEXT,
    criado_em INTEGER NOT NULL,
    atualizado_em INTEGER NOT NULL
  );
`;
const anuncios = `
  ALTER TABLE loja_itens ADD COLUMN anunciado_em INTEGER;
  ALTER TABLE usuarios ADD COLUMN loja_vista_em INTEGER NOT NULL DEFAULT 0;
`;

/** 38 e 39: eventos de temporada e a aparência deles. */
const eventos = `
  CREATE TABLE eventos (
    id TEXT PRIMARY KEY,
    nome TEXT NOT NULL,
    descricao TEXT NOT NULL DEFAULT '',
    inicio INTEGER NOT NULL,
    fim INTEGER NOT NULL,
    minutos INTEGER NOT NULL,
    premio TEXT NOT NULL,
    ativo INTEGER NOT NULL DEFAULT 1,
    criado_em INTEGER NOT NULL,
    atualizado_em INTEGER NOT NULL
  );

  CREATE TABLE evento_progresso (
    evento_id TEXT NOT NULL REFERENCES eventos(id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    segundos INTEGER NOT NULL DEFAULT 0,
    concluido_em INTEGER,
    premio_visto_em INTEGER,
    PRIMARY KEY (evento_id, usuario_id)
  );
`;
const aparenciaDosEventos = `
  ALTER TABLE eventos ADD COLUMN icone TEXT NOT NULL DEFAULT '🎃';
  ALTER TABLE eventos ADD COLUMN cor TEXT NOT NULL DEFAULT '#ff7a1a';
  ALTER TABLE eventos ADD COLUMN cor2 TEXT NOT NULL DEFAULT '#7c3cc8';
  ALTER TABLE eventos ADD COLUMN enfeite TEXT NOT NULL DEFAULT '🦇 🎃 🕸\uFE0F';
`;

/** 40: a conta do bot de música. Se alguém já tem o id, o e-mail ou o código, fica como está. */
const contaDoBot = `
  INSERT OR IGNORE INTO usuarios (id, email, usuario, senha_hash, cor, criado_em, codigo, status)
    VALUES ('${ID}', '${EMAIL}', '${NOME}', '!', '${COR}', CAST(strftime('%s', 'now') AS INTEGER) * 1000, 'BOT', 'online');
`;

/** 41 e 42: mensagens encaminhadas e biografia. */
const encaminhadas = 'ALTER TABLE mensagens ADD COLUMN encaminhada INTEGER NOT NULL DEFAULT 0;';
const biografia = 'ALTER TABLE usuarios ADD COLUMN bio TEXT;';

/** 43: enquetes e tópicos. */
const enquetes = `
  CREATE TABLE enquetes (
    mensagem_id INTEGER PRIMARY KEY REFERENCES mensagens(id) ON DELETE CASCADE,
    opcoes TEXT NOT NULL,
    multipla INTEGER NOT NULL DEFAULT 0,
    termina_em INTEGER NOT NULL
  );

  CREATE TABLE enquete_votos (
    mensagem_id INTEGER NOT NULL REFERENCES enquetes(mensagem_id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    opcao INTEGER NOT NULL,
    criado_em INTEGER NOT NULL,
    PRIMARY KEY (mensagem_id, usuario_id, opcao)
  );

  ALTER TABLE canais ADD COLUMN topico_de TEXT REFERENCES canais(id) ON DELETE CASCADE;
  CREATE INDEX idx_canais_topico ON canais(topico_de);
`;

/** 44: figurinhas. */
const figurinhas = `
  CREATE TABLE figurinhas (
    id TEXT PRIMARY KEY,
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    nome TEXT NOT NULL,
    tipo TEXT NOT NULL,
    tamanho INTEGER NOT NULL,
    arquivo TEXT NOT NULL,
    criado_por TEXT REFERENCES usuarios(id) ON DELETE SET NULL,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX idx_figurinhas_sala ON figurinhas(sala_id, criado_em);

  ALTER TABLE mensagens ADD COLUMN figurinha_id TEXT;
`;

/** 45: jogos recentes. */
const atividades = `
  ALTER TABLE usuarios ADD COLUMN atividade_visivel INTEGER NOT NULL DEFAULT 1;

  CREATE TABLE atividades (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    jogo TEXT NOT NULL,
    inicio INTEGER NOT NULL,
    fim INTEGER
  );
  CREATE INDEX idx_atividades_usuario ON atividades(usuario_id, fim);
`;

/** 46: a história de quem esteve online. */
const amostras = `
  CREATE TABLE online_amostras (
    em INTEGER PRIMARY KEY,
    online INTEGER NOT NULL,
    em_voz INTEGER NOT NULL DEFAULT 0,
    transmissoes INTEGER NOT NULL DEFAULT 0
  );
`;

export const comunidadeERecompensas: readonly Migracao[] = [
  comunidade,
  avisosDaComunidade,
  reacoesDaComunidade,
  fotoOriginal,
  feedbacks,
  presentes,
  pontos,
  loja,
  anuncios,
  eventos,
  aparenciaDosEventos,
  contaDoBot,
  encaminhadas,
  biografia,
  enquetes,
  figurinhas,
  atividades,
  amostras,
];
