import { DISCO_CHEIO, nomeAoAcaso, Pasta, type TipoDeArquivo, temAssinatura } from './arquivos.ts';
import type { Banco, Valor } from './db/banco.ts';
import { texto } from './protocolo/campos.ts';
import { falha, type Resultado } from './protocolo/resultado.ts';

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

/** Um arquivo como chega de fora: de tudo isto, só o que se confere vale. */
export interface ArquivoRecebido {
  nomeArquivo: string;
  tipoBruto: unknown;
  conteudo: unknown;
}

/** Para onde um arquivo vai, com o nome já limpo. */
interface Destino {
  salaId: string;
  usuarioId: string;
  nome: string;
}

/** O que um acervo guarda, e o que diz do que não guarda. */
interface Regras {
  tabela: 'figurinhas' | 'sons';
  limites: { tamanho: number; porSala: number };
  tipos: ReadonlyMap<string, TipoDeArquivo>;
  detectarTipo: (tipoBruto: unknown, nomeArquivo: string) => string | undefined;
  foraDaRaiz: string;
  recusas: Record<'grande' | 'formato' | 'conteudo' | 'lotada' | 'repetido', string>;
}

export interface OpcoesDoAcervo {
  raiz: string;
  now?: () => number;
  reservaBytes?: number;
}

/** Os arquivos com nome que uma sala guarda para todos usarem, cada um com uma linha no banco. */
export class Acervo<Linha extends LinhaDeAcervo> {
  protected readonly db: Banco;
  protected readonly pasta: Pasta;
  private readonly now: () => number;
  private readonly regras: Regras;

  constructor(db: Banco, { raiz, now = Date.now, reservaBytes }: OpcoesDoAcervo, regras: Regras) {
    this.db = db;
    this.now = now;
    this.regras = regras;
    this.pasta = new Pasta(raiz, regras.foraDaRaiz, reservaBytes);
  }

  get raiz(): string {
    return this.pasta.raiz;
  }

  buscar(id: unknown): Linha | undefined {
    return this.db.prepare<Linha>(`SELECT * FROM ${this.regras.tabela} WHERE id = ?`).get(texto(id) ?? '');
  }

  protected conferir({ nomeArquivo, tipoBruto, conteudo }: ArquivoRecebido): Resultado<{
    tipo: string;
    extensao: string;
    conteudo: Buffer;
  }> {
    const { limites, tipos, detectarTipo, recusas } = this.regras;
    if (!Buffer.isBuffer(conteudo) || conteudo.length === 0) return falha('Arquivo vazio.');
    if (conteudo.length > limites.tamanho) return falha(recusas.grande);
    const tipo = detectarTipo(tipoBruto, nomeArquivo);
    const conhecido = tipos.get(tipo ?? '');
    if (!tipo || !conhecido) return falha(recusas.formato);
    if (!temAssinatura(conhecido, conteudo)) return falha(recusas.conteudo);
    if (!this.pasta.cabe(conteudo.length)) return falha(DISCO_CHEIO);
    return { ok: true, tipo, extensao: conhecido.extensao, conteudo };
  }

  /** `mais` são as colunas que só esta tabela tem. */
  protected guardarNaSala(
    arquivo: ArquivoRecebido,
    { salaId, usuarioId, nome }: Destino,
    mais: Omit<Linha, keyof LinhaDeAcervo>,
  ): Resultado<{ linha: Linha }> {
    const conferido = this.conferir(arquivo);
    if (!conferido.ok) return conferido;
    const { limites, recusas } = this.regras;
    const { total, repetido } = this.lugar(salaId, nome);
    if (total >= limites.porSala) return falha(recusas.lotada);
    if (repetido) return falha(recusas.repetido);

    const { tipo, extensao, conteudo } = conferido;
    const id = nomeAoAcaso(16);
    const comum: LinhaDeAcervo = {
      id,
      sala_id: salaId,
      nome,
      tipo,
      tamanho: conteudo.length,
      arquivo: `${salaId}/${id}.${extensao}`,
      criado_por: usuarioId,
      criado_em: this.now(),
    };
    const linha = { ...comum, ...mais } as Linha;
    this.gravar(linha, conteudo);
    return { ok: true, linha };
  }

  remover(salaId: string, id: string): boolean {
    const linha = this.buscar(id);
    if (linha?.sala_id !== salaId) return false;
    this.esquecer(linha);
    return true;
  }

  apagarDaSala(salaId: string): Promise<void> {
    return this.pasta.removerPasta(salaId);
  }

  /** Quantos a sala já tem, e se algum deles se chama assim. */
  private lugar(salaId: string, nome: string): { total: number; repetido: boolean } {
    const linha = this.db
      .prepare<{ total: number; iguais: number }>(
        `SELECT count(*) AS total, ifnull(sum(lower(nome) = lower(?)), 0) AS iguais FROM ${this.regras.tabela} WHERE sala_id = ?`,
      )
      .get(nome, salaId);
    return { total: linha?.total ?? 0, repetido: Boolean(linha?.iguais) };
  }

  /** A linha vem antes: se a sala foi excluída enquanto o arquivo chegava, nada vai para o disco. */
  private gravar(linha: Linha, conteudo: Buffer): void {
    const campos = Object.keys(linha);
    this.db
      .prepare(`INSERT INTO ${this.regras.tabela} (${campos.join(', ')}) VALUES (${campos.map(() => '?').join(', ')})`)
      .run(...(Object.values(linha) as Valor[]));
    try {
      this.pasta.gravar(linha.arquivo, conteudo);
    } catch (erro) {
      this.esquecer(linha);
      throw erro;
    }
  }

  private esquecer({ id, arquivo }: LinhaDeAcervo): void {
    this.pasta.remover(arquivo);
    this.db.prepare(`DELETE FROM ${this.regras.tabela} WHERE id = ?`).run(id);
  }
}
