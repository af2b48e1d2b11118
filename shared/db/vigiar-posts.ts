import type Database from 'better-sqlite3';
import { vigiar } from './vigiar.ts';

const doPost = (linha: string) => `SELECT ${linha}.post_id AS alvo`;

/** O que muda uma publicação ou a conversa em volta dela. */
const TABELAS = {
  posts: (linha: string) => `SELECT ${linha}.id AS alvo`,
  post_curtidas: doPost,
  post_comentarios: doPost,
};

/** Diz cada publicação que mudou. */
export const vigiarPosts = (db: Database.Database) => vigiar(db, 'post_mudou', TABELAS, Number);
