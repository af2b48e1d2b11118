/*
 * Holds the database handle and the replaceable clock that the friends classes inherit, and looks
 * up a person's public view by id.
 */
import type { Banco } from '../db/banco.ts';
import { buscarPessoa } from '../pessoa.ts';
import type { PessoaPublica } from '../protocolo/registros.ts';

export class AmigosBase {
  protected readonly db: Banco;
  protected readonly now: () => number;

  constructor(db: Banco, { now = Date.now }: { now?: () => number } = {}) {
    this.db = db;
    this.now = now;
  }

  usuarioPublico(id: string): PessoaPublica | undefined {
    return buscarPessoa(this.db, id);
  }
}
