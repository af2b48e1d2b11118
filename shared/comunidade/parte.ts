import type { Banco } from '../db/banco.ts';
import type { ComunidadeBase } from './base.ts';

/** O que toda parte do serviço tem à mão. Se ela pergunta algo a outra parte, o construtor dela diz a qual. */
export class Parte {
  protected readonly comunidade: ComunidadeBase;
  protected readonly db: Banco;
  protected readonly now: () => number;

  constructor(comunidade: ComunidadeBase) {
    this.comunidade = comunidade;
    this.db = comunidade.db;
    this.now = comunidade.now;
  }

  protected quantos(consulta: string, ...valores: (string | number)[]): number {
    return this.db.prepare<{ n: number }>(`SELECT count(*) AS n FROM ${consulta}`).get(...valores)?.n ?? 0;
  }
}
