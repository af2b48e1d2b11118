import type { Pasta } from './arquivos.ts';
import type { Banco, Valor } from './db/banco.ts';
import { texto } from './protocolo/campos.ts';

/** O que toda figurinha e todo som têm no banco. */
export interface LinhaDeAcervo {
  id: string;
  sala_id: string;
  nome: string;
  tipo: string;
  tamanho: number;
  arquivo: string;
  criado_por: string | null;
  criado_em: number;
}

/** Os arquivos com nome que uma sala guarda para todos usarem, cada um com uma linha no banco. */
export class Acervo<Linha extends LinhaDeAcervo> {
  private readonly db: Banco;
  private readonly tabela: 'figurinhas' | 'sons';
  private readonly pasta: Pasta;

  constructor(db: Banco, tabela: 'figurinhas' | 'sons', pasta: Pasta) {
    this.db = db;
    this.tabela = tabela;
    this.pasta = pasta;
  }

  buscar(id: unknown): Linha | undefined {
    return this.db.prepare<Linha>(`SELECT * FROM ${this.tabela} WHERE id = ?`).get(texto(id) ?? '');
  }

  /** Quantos a sala já tem, e se algum deles se chama assim. */
  lugar(salaId: string, nome: string): { total: number; repetido: boolean } {
    const linha = this.db
      .prepare<{ total: number; iguais: number }>(
        `SELECT count(*) AS total, ifnull(sum(lower(nome) = lower(?)), 0) AS iguais FROM ${this.tabela} WHERE sala_id = ?`,
      )
      .get(nome, salaId);
    return { total: linha?.total ?? 0, repetido: Boolean(linha?.iguais) };
  }

  /** A linha vem antes: se a sala foi excluída enquanto o arquivo chegava, nada vai para o disco. */
  guardar(linha: Linha, conteudo: Buffer): void {
    const campos = Object.keys(linha);
    this.db
      .prepare(`INSERT INTO ${this.tabela} (${campos.join(', ')}) VALUES (${campos.map(() => '?').join(', ')})`)
      .run(...(Object.values(linha) as Valor[]));
    try {
      this.pasta.gravar(linha.arquivo, conteudo);
    } catch (erro) {
      this.esquecer(linha);
      throw erro;
    }
  }

  remover(salaId: string, id: string): boolean {
    const linha = this.buscar(id);
    if (linha?.sala_id !== salaId) return false;
    this.esquecer(linha);
    return true;
  }

  private esquecer({ id, arquivo }: LinhaDeAcervo): void {
    this.pasta.remover(arquivo);
    this.db.prepare(`DELETE FROM ${this.tabela} WHERE id = ?`).run(id);
  }
}
