import type Database from 'better-sqlite3';
import { type TabelasVigiadas, vigiar } from './vigiar.ts';

const daMensagem = (linha: string) => `SELECT canal_id AS alvo FROM mensagens WHERE id = ${linha}.mensagem_id`;

/** O que muda uma mensagem ou o que se mostra com ela, e em que canais ela está. */
export const TABELAS_DAS_CONVERSAS: TabelasVigiadas = {
  mensagens: (linha) => `SELECT ${linha}.canal_id AS alvo`,
  reacoes: daMensagem,
  enquetes: daMensagem,
  enquete_votos: daMensagem,
  anexos: (linha) => `SELECT canal_id AS alvo FROM mensagens WHERE anexo_id = ${linha}.id`,
  figurinhas: (linha) => `SELECT id AS alvo FROM canais WHERE sala_id = ${linha}.sala_id`,
};

/** Diz cada canal em que uma mensagem mudou. */
export const vigiarConversas = (db: Database.Database) => vigiar(db, 'conversa_mudou', TABELAS_DAS_CONVERSAS, String);
