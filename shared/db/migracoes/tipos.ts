import type { Banco } from '../banco.ts';

/**
 * Um passo do schema: um roteiro SQL ou uma operação que calcula dados. Um passo publicado nunca muda, porque
 * há bancos que já o aplicaram; toda mudança é um passo novo no fim da lista.
 */
export type Migracao = string | ((db: Banco) => void);
