import type { Banco } from './db/banco.ts';
import type { Log } from './log.ts';

/** O fundador é a conta cujo e-mail de entrada é o configurado. Só ele abre os painéis que tocam o sistema. */
let db: Banco | null = null;
let email = '';
let idAchado: string | null = null;

export function configurar(opcoes: { db: Banco; email?: string }): void {
  db = opcoes.db;
  email = (opcoes.email ?? '').trim().toLowerCase();
  idAchado = null;
}

/** Enquanto a conta não existe, cada chamada pergunta de novo: ela vira fundadora assim que é criada. */
export function id(): string | null {
  if (idAchado || !db || !email) return idAchado;
  idAchado = db.prepare<{ id: string }>('SELECT id FROM usuarios WHERE email = ?').get(email)?.id ?? null;
  return idAchado;
}

export const eh = (usuarioId: string | null | undefined): boolean => Boolean(usuarioId) && usuarioId === id();

/** O cadastro não prova que o e-mail é de quem o escreve: um estranho poderia criar esta conta antes do dono. */
export function avisarSemConta(log: Log): void {
  if (!email || id()) return;
  log('warn', 'FUNDADOR_EMAIL ainda não tem conta: cadastre-a antes de abrir o endereço ao público');
}
