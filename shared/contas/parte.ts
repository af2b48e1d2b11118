import type { Banco } from '../db/banco.ts';
import type { Conta, ContasBase } from './conta.ts';

/** O que toda parte do serviço tem à mão. Se ela pergunta algo a outra parte, o construtor dela diz a qual. */
export class Parte {
  protected readonly contas: ContasBase;
  protected readonly db: Banco;
  protected readonly now: () => number;

  constructor(contas: ContasBase) {
    this.contas = contas;
    this.db = contas.db;
    this.now = contas.now;
  }

  protected idPorEmail(email: string): string | undefined {
    return this.db.prepare<{ id: string }>('SELECT id FROM usuarios WHERE email = ?').get(email)?.id;
  }

  protected hashDe(id: string | undefined): string | undefined {
    if (!id) return undefined;
    return this.db.prepare<{ hash: string }>('SELECT senha_hash AS hash FROM usuarios WHERE id = ?').get(id)?.hash;
  }

  /** A conta de um id que se sabe existir. */
  protected contaCerta(id: string): Conta {
    const conta = this.contas.buscarUsuario(id);
    if (!conta) throw new Error('a conta sumiu no meio da operação');
    return conta;
  }
}
