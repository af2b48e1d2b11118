import type { Banco } from '../banco.ts';
import type { Migracao } from './tipos.ts';

/** 47: o índice de busca deixa de ligar para acentos. Os gatilhos que o acompanham continuam valendo. */
function semAcentos(db: Banco): void {
  // Um SQLite que não sabe fazer o índice nunca o teve.
  if (!db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'mensagens_fts'").get()) return;
  db.exec(`
    DROP TABLE mensagens_fts;
    CREATE VIRTUAL TABLE mensagens_fts USING fts5(
      texto, content = 'mensagens', content_rowid = 'id', tokenize = 'trigram remove_diacritics 1'
    );
    INSERT INTO mensagens_fts(mensagens_fts) VALUES ('rebuild');
  `);
}

export const busca: readonly Migracao[] = [semAcentos];
