/** O que se liga a um `?`: nunca `undefined` nem booleano, que o driver recusa. */
export type Valor = string | number | bigint | null;

export interface Escrita {
  changes: number;
  lastInsertRowid: number | bigint;
}

/** Uma consulta preparada; os valores seguem a ordem dos `?`. */
export interface Consulta<Linha> {
  run(...valores: Valor[]): Escrita;
  get(...valores: Valor[]): Linha | undefined;
  all(...valores: Valor[]): Linha[];
}

/** O único acesso ao SQLite, síncrono, aberto na subida e entregue a todos os serviços. */
export interface Banco {
  exec(roteiro: string): void;
  prepare<Linha = unknown>(sql: string): Consulta<Linha>;
  readonly inTransaction: boolean;
  /** Outro depois de qualquer mudança nas pessoas, nos membros ou nos cargos, feita por quem for; veja `lembrar`. */
  versaoDasPessoas(): string;
  /** Outra depois de qualquer escrita de outro processo. */
  versaoDosOutros(): number;
  /** Diz cada publicação da comunidade que muda por aqui, ou a conversa em volta dela. */
  aoMudarPost(ouvir: (postId: number) => void): void;
  /** Diz cada canal em que uma mensagem muda por aqui, ou algo que se mostra com ela. */
  aoMudarConversa(ouvir: (canalId: string) => void): void;
  /** Outro depois de qualquer mudança no placar dos doadores feita por aqui. */
  versaoDosDoadores(): number;
  close(): void;
}

/**
 * Várias escritas, uma transação: ou valem todas, ou nenhuma. Uma chamada de dentro se junta à de fora.
 * `imediata` toma a vez de escrever antes da primeira leitura, para quem precisa reservar uma linha.
 */
export function transacao<T>(db: Banco, escrever: () => T, { imediata = false } = {}): T {
  if (db.inTransaction) return escrever();
  db.exec(imediata ? 'BEGIN IMMEDIATE' : 'BEGIN');
  try {
    const resultado = escrever();
    db.exec('COMMIT');
    return resultado;
  } catch (erro) {
    // O SQLite já desfaz sozinho em alguns erros, como disco cheio.
    if (db.inTransaction) db.exec('ROLLBACK');
    throw erro;
  }
}

/** Os `?` de uma lista `IN (...)`. */
export const marcas = (valores: readonly unknown[]): string => valores.map(() => '?').join(', ');
