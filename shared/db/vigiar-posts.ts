import type Database from 'better-sqlite3';

/** O que muda uma publicação ou a conversa em volta dela, e a coluna que diz qual é. */
const TABELAS = { posts: 'id', post_curtidas: 'post_id', post_comentarios: 'post_id' } as const;

/** Gatilhos desta conexão dizem, na hora, cada publicação que mudou aqui, também em cascata. */
export function vigiarPosts(db: Database.Database): (ouvir: (postId: number) => void) => void {
  const ouvintes: ((postId: number) => void)[] = [];
  db.function('post_mudou', (postId) => {
    for (const ouvir of ouvintes) ouvir(Number(postId));
    return null;
  });
  for (const [tabela, coluna] of Object.entries(TABELAS)) {
    for (const [acao, linha] of [
      ['INSERT', 'NEW'],
      ['UPDATE', 'NEW'],
      ['DELETE', 'OLD'],
    ]) {
      db.exec(
        `CREATE TEMP TRIGGER vigia_${tabela}_${acao} AFTER ${acao} ON main.${tabela}
         BEGIN SELECT post_mudou(${linha}.${coluna}); END`,
      );
    }
  }
  return (ouvir) => {
    ouvintes.push(ouvir);
  };
}
