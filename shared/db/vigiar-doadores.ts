import type Database from 'better-sqlite3';
import { contarMudancas } from './vigiar.ts';

/** O que muda o placar: uma doação que se resolve, e como quem já doou aparece nele. */
const MUDANCAS = [
  'UPDATE OF estado ON main.doacoes',
  'DELETE ON main.doacoes',
  'UPDATE OF usuario, cor, avatar, banido, doador_em, doador_tag, doador_nivel ON main.usuarios WHEN NEW.doador_em IS NOT NULL',
];

/** Responde um número que é outro depois de cada mudança no placar dos doadores feita por este processo. */
export const vigiarDoadores = (db: Database.Database) => contarMudancas(db, 'doadores_mudaram', MUDANCAS);
