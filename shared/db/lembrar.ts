import type Database from 'better-sqlite3';
import type { Banco } from './banco.ts';
import { contarMudancas } from './vigiar.ts';

/** Tudo o que diz quem está numa sala e como cada pessoa aparece nela. */
export const TABELAS_DAS_PESSOAS = ['usuarios', 'membros', 'membros_cargos', 'cargos'] as const;
const MAX_LEMBRADAS = 200;

/**
 * Responde um texto que é outro depois de qualquer escrita nas tabelas das pessoas. Gatilhos desta conexão contam as
 * escritas dela, também as que vêm em cascata; as dos outros processos, o SQLite conta sozinho.
 */
export function vigiarPessoas(db: Database.Database, versaoDosOutros: () => number): () => string {
  const mudancas = TABELAS_DAS_PESSOAS.flatMap((tabela) =>
    ['INSERT', 'UPDATE', 'DELETE'].map((acao) => `${acao} ON main.${tabela}`),
  );
  const escritas = contarMudancas(db, 'pessoas_mudaram', mudancas);
  return () => `${versaoDosOutros()} ${escritas()}`;
}

/**
 * Guarda o que uma leitura respondeu para cada chave, até algo mudar nas tabelas das pessoas. É o banco que percebe,
 * venha a mudança de onde vier: ninguém precisa se lembrar de avisar. O que se responde é de todos, e ninguém o muda.
 * Quem lê também outras tabelas diz por `aoMudar` que chaves elas mudam.
 */
export function lembrar<Valor extends object>(
  db: Banco,
  ler: (chave: string) => Valor,
  aoMudar?: (esquecer: (chave: string) => void) => void,
): (chave: string) => Valor {
  const lembradas = new Map<string, Valor>();
  aoMudar?.((chave) => lembradas.delete(chave));
  let versao = '';
  return (chave) => {
    // O que uma transação escreveu ainda pode ser desfeito, e disso nenhum gatilho avisa.
    if (db.inTransaction) return ler(chave);
    const atual = db.versaoDasPessoas();
    if (atual !== versao || lembradas.size >= MAX_LEMBRADAS) lembradas.clear();
    versao = atual;
    const valor = lembradas.get(chave) ?? ler(chave);
    lembradas.set(chave, valor);
    return valor;
  };
}
