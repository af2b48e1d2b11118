/*
 * Creates the remaining tables and indexes in one SQL script, whether a database already has all
 * of them, some or none. IF NOT EXISTS compares names only, so an existing table or index keeps
 * its own definition even where the one written here differs. Several indexes are partial: they
 * hold just the rows that meet their WHERE, which keeps them small, but SQLite uses them only for
 * queries whose own conditions imply it. A query on pending posts, for instance, must itself ask
 * for pendente = 1.
 */
import type { Migracao } from './tipos.ts';

/** 48: tabelas e índices que quase todo banco já tem, porque antes se criavam a cada subida do servidor. */
const tabelasEIndices = `
  CREATE TABLE IF NOT EXISTS exclusoes (
    alvo TEXT PRIMARY KEY,
    tipo TEXT NOT NULL,
    criado_em INTEGER NOT NULL
  );
  -- O que cada um doou e ainda não lhe agradeceram.
  CREATE TABLE IF NOT EXISTS agradecimentos (
    usuario_id TEXT PRIMARY KEY REFERENCES usuarios(id) ON DELETE CASCADE,
    centavos INTEGER NOT NULL
  );
  -- Quanto pesam as fotos de cada publicação, que não expiram.
  CREATE TABLE IF NOT EXISTS peso_das_fotos (
    post_id INTEGER PRIMARY KEY REFERENCES posts(id) ON DELETE CASCADE,
    bytes INTEGER NOT NULL
  );
  -- Quem foi tirado de uma sala e ainda não voltou: só um convite feito depois o deixa entrar.
  CREATE TABLE IF NOT EXISTS expulsoes (
    sala_id TEXT NOT NULL REFERENCES salas(id) ON DELETE CASCADE,
    usuario_id TEXT NOT NULL REFERENCES usuarios(id) ON DELETE CASCADE,
    criado_em INTEGER NOT NULL,
    PRIMARY KEY (sala_id, usuario_id)
  );
  CREATE INDEX IF NOT EXISTS idx_expulsoes_usuario ON expulsoes(usuario_id);
  CREATE INDEX IF NOT EXISTS idx_anexos_usuario ON anexos(usuario_id);
  -- As cotas se somam a cada pedaço que chega, sem passar pelas linhas dos expirados, que ficam para sempre.
  CREATE INDEX IF NOT EXISTS idx_anexos_guardados_sala ON anexos(sala_id, tamanho, expirado_em) WHERE expirado_em IS NULL;
  CREATE INDEX IF NOT EXISTS idx_anexos_guardados_usuario ON anexos(usuario_id, tamanho, expirado_em) WHERE expirado_em IS NULL;
  -- As não lidas de um canal se contam só aqui, sem abrir mensagem nenhuma.
  CREATE INDEX IF NOT EXISTS idx_mensagens_por_ler ON mensagens(canal_id, id DESC, usuario_id, criado_em);
  -- A cada página do mural saem as publicações que nunca receberam a foto.
  CREATE INDEX IF NOT EXISTS idx_posts_pendentes ON posts(criado_em) WHERE pendente = 1;
  -- Sem ele, apagar uma publicação leria os avisos de todo mundo.
  CREATE INDEX IF NOT EXISTS idx_comunidade_avisos_post ON comunidade_avisos(post_id);
  CREATE INDEX IF NOT EXISTS idx_comunidade_avisos_por_ler ON comunidade_avisos(usuario_id) WHERE lido_em IS NULL;
  CREATE INDEX IF NOT EXISTS idx_post_denuncias_abertas ON post_denuncias(post_id) WHERE resolvida_em IS NULL;
  CREATE INDEX IF NOT EXISTS idx_usuarios_banidos ON usuarios(id) WHERE banido IS NOT NULL;
  -- Quem troca de nome pergunta por ele a cada pausa ao escrever. No segundo estão só os nomes com acento.
  CREATE INDEX IF NOT EXISTS idx_usuarios_nome ON usuarios(usuario COLLATE NOCASE);
  CREATE INDEX IF NOT EXISTS idx_usuarios_nome_com_acento ON usuarios(length(usuario), usuario, id)
    WHERE usuario GLOB '*[^ -~]*';
  -- Sem estes, excluir uma conta ou uma categoria leria a tabela inteira de todo mundo.
  CREATE INDEX IF NOT EXISTS idx_enquete_votos_usuario ON enquete_votos(usuario_id);
  CREATE INDEX IF NOT EXISTS idx_figurinhas_criado_por ON figurinhas(criado_por);
  CREATE INDEX IF NOT EXISTS idx_convites_criado_por ON convites(criado_por);
  CREATE INDEX IF NOT EXISTS idx_presentes_de ON presentes(de_id);
  CREATE INDEX IF NOT EXISTS idx_evento_progresso_usuario ON evento_progresso(usuario_id);
  CREATE INDEX IF NOT EXISTS idx_canais_categoria ON canais(categoria_id);
`;

/**
 * The whole script is a single step, so an error in any statement undoes all of it and leaves the
 * version at 47. A database at 47 runs it once and moves to 48; one already at 48 never reads the
 * text again. Editing the script therefore reaches only databases still below 48, and a change
 * meant for all of them needs a new step at the end of MIGRACOES.
 */
export const complementos: readonly Migracao[] = [tabelasEIndices];
