import type { Banco } from '../db/banco.ts';
import type { SalasBase } from './base.ts';

/** O que toda parte do serviço tem à mão. Se ela pergunta algo a outra parte, o construtor dela diz a qual. */
export class Parte {
  protected readonly salas: SalasBase;
  protected readonly db: Banco;
  protected readonly now: () => number;

  constructor(salas: SalasBase) {
    this.salas = salas;
    this.db = salas.db;
    this.now = salas.now;
  }
}
