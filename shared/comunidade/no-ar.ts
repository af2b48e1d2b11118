import type { Banco } from '../db/banco.ts';

export interface PostNoAr {
  id: number;
  autorId: string;
  criadoEm: number;
  /** Quanto a conversa em volta dela vale no sorteio. */
  conversa: number;
}

/** Ler tudo de novo custa dezenas de milésimos de segundo, e outro processo escreve a cada mensagem. */
const ENTRE_RELEITURAS_MS = 5000;

type Linha = [id: number, autorId: string, criadoEm: number, curtidas: number, comentarios: number];

/**
 * As publicações no ar, na memória: o mural olha todas a cada página, e lê-las do banco pararia o servidor por
 * dezenas de milésimos de segundo. O banco diz quais mudaram, e só essas são lidas de novo.
 */
export class PostsNoAr {
  private readonly db: Banco;
  private readonly posts = new Map<number, PostNoAr>();
  private readonly mudados = new Set<number>();
  private readonly agora: () => number;
  private versao = Number.NaN;
  private relidosEm = Number.NEGATIVE_INFINITY;

  constructor(db: Banco, { agora = () => performance.now() } = {}) {
    this.db = db;
    this.agora = agora;
    db.aoMudarPost((postId) => this.mudados.add(postId));
  }

  /** O que outro processo mudou pode faltar por alguns segundos; quem mostra uma publicação ainda confere se ela existe. */
  todos(): ReadonlyMap<number, PostNoAr> {
    const versao = this.db.versaoDosOutros();
    const primeira = Number.isNaN(this.versao);
    if (versao !== this.versao && this.agora() - this.relidosEm >= ENTRE_RELEITURAS_MS) {
      // Outro processo escreveu, e não se sabe o quê.
      this.posts.clear();
      this.reler();
      this.versao = versao;
      if (!primeira) this.relidosEm = this.agora();
    } else if (this.mudados.size > 0) {
      for (const id of this.mudados) this.posts.delete(id);
      this.reler('AND p.id IN (SELECT value FROM json_each(?))', JSON.stringify([...this.mudados]));
    }
    // O que uma transação escreveu ainda pode ser desfeito.
    if (!this.db.inTransaction) this.mudados.clear();
    return this.posts;
  }

  /** Tudo numa linha só: o driver cobra por linha. */
  private reler(condicao = '', ...valores: string[]): void {
    const lidas = this.db
      .prepare<{ linhas: string }>(
        `SELECT json_group_array(json_array(p.id, p.usuario_id, p.criado_em,
           (SELECT count(*) FROM post_curtidas WHERE post_id = p.id),
           (SELECT count(*) FROM post_comentarios WHERE post_id = p.id))) AS linhas
         FROM posts p WHERE p.pendente = 0 AND p.oculto = 0 ${condicao}`,
      )
      .get(...valores);
    for (const [id, autorId, criadoEm, curtidas, comentarios] of JSON.parse(lidas?.linhas ?? '[]') as Linha[]) {
      const conversa = Math.min(0.6, 0.12 * Math.log2(1 + curtidas + 2 * comentarios));
      this.posts.set(id, { id, autorId, criadoEm, conversa });
    }
  }
}
