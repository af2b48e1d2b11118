/**
 * O que o schema ganhou depois das migrações, feito a cada subida se faltar. A versão anterior do servidor, que ainda
 * roda ao lado por um tempo, não precisa saber de nada disto.
 */
export const COMPLEMENTOS = `
  CREATE TABLE IF NOT EXISTS exclusoes (
    alvo TEXT PRIMARY KEY,
    tipo TEXT NOT NULL,
    criado_em INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_anexos_usuario ON anexos(usuario_id);
  -- As não lidas de um canal se contam só aqui, sem abrir mensagem nenhuma.
  CREATE INDEX IF NOT EXISTS idx_mensagens_por_ler ON mensagens(canal_id, id DESC, usuario_id, criado_em);
  -- O mural olha todas as publicações no ar a cada página, e descarta as que nunca receberam a foto.
  CREATE INDEX IF NOT EXISTS idx_posts_no_ar ON posts(usuario_id, criado_em) WHERE pendente = 0 AND oculto = 0;
  CREATE INDEX IF NOT EXISTS idx_posts_pendentes ON posts(criado_em) WHERE pendente = 1;
  CREATE INDEX IF NOT EXISTS idx_usuarios_banidos ON usuarios(id) WHERE banido IS NOT NULL;
`;
