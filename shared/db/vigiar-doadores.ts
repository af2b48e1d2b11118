import type Database from 'better-sqlite3';

/** O que muda o placar: uma doação que se resolve, e como quem já doou aparece nele. */
const MUDANCAS = [
  'UPDATE OF estado ON main.doacoes',
  'DELETE ON main.doacoes',
  'UPDATE OF usuario, cor, avatar, banido, doador_em, doador_tag, doador_nivel ON main.usuarios WHEN NEW.doador_em IS NOT NULL',
];

/** Responde um número que é outro depois de cada mudança no placar dos doadores feita por este processo. */
export function vigiarDoadores(db: Database.Database): () => number {
  let mudancas = 0;
  db.function('doadores_mudaram', () => {
    mudancas++;
    return null;
  });
  for (const [n, mudanca] of MUDANCAS.entries()) {
    db.exec(`CREATE TEMP TRIGGER vigia_doadores_${n} AFTER ${mudanca} BEGIN SELECT doadores_mudaram(); END`);
  }
  return () => mudancas;
}
