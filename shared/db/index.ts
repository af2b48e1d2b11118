import { mkdirSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import { mensagemDe } from '../log.ts';
import { dobrar } from '../regras/texto.ts';
import { type Banco, type Consulta, transacao } from './banco.ts';
import { largarImagens } from './largar-imagens.ts';
import { vigiarPessoas } from './lembrar.ts';
import { busca } from './migracoes/busca.ts';
import { cargosEPerfis } from './migracoes/cargos-e-perfis.ts';
import { complementos } from './migracoes/complementos.ts';
import { comunidadeERecompensas } from './migracoes/comunidade.ts';
import { conversas } from './migracoes/conversas.ts';
import { cotaDeTexto } from './migracoes/cota-de-texto.ts';
import { nomes } from './migracoes/nomes.ts';
import type { Migracao } from './migracoes/tipos.ts';
import { vigiarConversas } from './vigiar-conversas.ts';
import { vigiarDoadores } from './vigiar-doadores.ts';
import { vigiarPosts } from './vigiar-posts.ts';

const MAX_CONSULTAS = 1000;
const EM_MEMORIA = ':memory:';

/** Do banco vazio ao atual, na ordem. O número de uma migração é a posição dela, a partir de 1. */
export const MIGRACOES: readonly Migracao[] = [
  ...conversas,
  ...cargosEPerfis,
  ...comunidadeERecompensas,
  ...busca,
  ...complementos,
  ...cotaDeTexto,
  ...nomes,
];

export function versao(db: Banco): number {
  return db.prepare<{ versao: number }>('SELECT versao FROM schema_versao').get()?.versao ?? 0;
}

/**
 * Aplica as migrações que faltam, cada uma na sua transação, junto com o número dela. A transação já começa
 * escrevendo e relê a versão lá dentro: dois processos que sobem juntos aplicam cada uma uma vez só.
 */
export function migrar(db: Banco, migracoes: readonly Migracao[] = MIGRACOES): number {
  db.exec(`
    CREATE TABLE IF NOT EXISTS schema_versao (versao INTEGER NOT NULL);
    INSERT INTO schema_versao SELECT 0 WHERE NOT EXISTS (SELECT 1 FROM schema_versao);
  `);
  for (let numero = versao(db) + 1; numero <= migracoes.length; numero++) {
    const migracao = migracoes[numero - 1];
    const aplicar = () => {
      if (migracao === undefined || versao(db) >= numero) return;
      if (typeof migracao === 'string') db.exec(migracao);
      else migracao(db);
      db.exec(`UPDATE schema_versao SET versao = ${numero}`);
    };
    try {
      transacao(db, aplicar, { imediata: true });
    } catch (erro) {
      throw new Error(`migração ${numero} falhou: ${mensagemDe(erro)}`, { cause: erro });
    }
  }
  return versao(db);
}

/** Preparar o mesmo texto de novo devolve a mesma consulta, sem planejar outra vez. */
function comConsultasGuardadas(db: Database.Database): Banco {
  const guardadas = new Map<string, Consulta<unknown>>();
  const daVersao = db.prepare('PRAGMA data_version').pluck();
  const versaoDosOutros = () => daVersao.get() as number;
  return {
    exec: (roteiro) => {
      db.exec(roteiro);
    },
    prepare<Linha>(sql: string): Consulta<Linha> {
      const guardada = guardadas.get(sql);
      if (guardada) return guardada as Consulta<Linha>;
      const nova = db.prepare(sql) as unknown as Consulta<Linha>;
      if (guardadas.size >= MAX_CONSULTAS) guardadas.clear();
      guardadas.set(sql, nova as Consulta<unknown>);
      return nova;
    },
    get inTransaction() {
      return db.inTransaction;
    },
    versaoDasPessoas: vigiarPessoas(db, versaoDosOutros),
    versaoDosOutros,
    aoMudarPost: vigiarPosts(db),
    aoMudarConversa: vigiarConversas(db),
    versaoDosDoadores: vigiarDoadores(db),
    close: () => {
      db.close();
    },
  };
}

/** O que toda conexão sabe fazer, também a que só lê. */
function preparar(db: Database.Database, emArquivo: boolean): void {
  if (emArquivo) {
    db.pragma('cache_size = -32000');
    db.pragma('mmap_size = 268435456');
  }
  db.pragma('temp_store = MEMORY');
  db.function('dobrar', { deterministic: true }, (texto) => dobrar(String(texto)));
}

/** Quando algo se escreveu neste banco pela última vez, se ele já existe. Abri-lo também escreve. */
export function escritoEm(arquivo: string): number | undefined {
  const vezes = [arquivo, `${arquivo}-wal`].map((nome) => statSync(nome, { throwIfNoEntry: false })?.mtimeMs ?? 0);
  return Math.max(...vezes) || undefined;
}

/** Abre o banco, criando o que faltar, e o traz à última versão do schema. */
export function abrir(arquivo: string): Banco {
  const emArquivo = arquivo !== EM_MEMORIA;
  if (emArquivo) mkdirSync(dirname(arquivo), { recursive: true });
  const db = new Database(arquivo);
  try {
    // A espera vem primeiro: até mudar para o WAL pede a vez a outro processo.
    db.pragma('busy_timeout = 5000');
    if (emArquivo) db.pragma('journal_mode = WAL');
    db.pragma('foreign_keys = ON');
    db.pragma('synchronous = NORMAL');
    preparar(db, emArquivo);
    migrar(db as unknown as Banco);
    largarImagens(db);
    return comConsultasGuardadas(db);
  } catch (erro) {
    db.close();
    throw erro;
  }
}

/** Outra conexão ao banco que este processo já abriu. Ela lê o que está gravado, e não segura quem escreve. */
export function abrirParaLer(arquivo: string): Pick<Banco, 'prepare'> {
  const db = new Database(arquivo, { readonly: true });
  preparar(db, true);
  return db as unknown as Banco;
}
