import type Database from 'better-sqlite3';

/** Onde está escrito o caminho de cada imagem guardada. Nenhuma tem dois donos. */
const IMAGENS = {
  usuarios: ['avatar', 'capa'],
  salas: ['icone'],
  posts: ['imagem', 'original'],
  loja_itens: ['arte'],
} as const;

/**
 * Uma imagem que ninguém mais mostra fica anotada junto com a mudança que a largou. Quem a largou apaga o arquivo logo
 * depois; se cair antes disso, a anotação ainda o apaga, e uma foto tirada do ar não fica no disco.
 */
export function largarImagens(db: Database.Database): void {
  for (const [tabela, colunas] of Object.entries(IMAGENS)) {
    for (const coluna of colunas) {
      const anotar = `BEGIN
        INSERT OR IGNORE INTO exclusoes (alvo, tipo, criado_em) VALUES (OLD.${coluna}, 'imagem', unixepoch() * 1000);
      END`;
      db.exec(`
        CREATE TEMP TRIGGER larga_${tabela}_${coluna}_UPDATE AFTER UPDATE OF ${coluna} ON main.${tabela}
          WHEN OLD.${coluna} IS NOT NULL AND OLD.${coluna} IS NOT NEW.${coluna} ${anotar};
        CREATE TEMP TRIGGER larga_${tabela}_${coluna}_DELETE AFTER DELETE ON main.${tabela}
          WHEN OLD.${coluna} IS NOT NULL ${anotar};`);
    }
  }
}
