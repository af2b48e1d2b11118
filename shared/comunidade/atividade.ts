/*
 * Records and lists the notices a person gets when others act on what is theirs. `avisar` first
 * decides whether the recipient may hear of the act, then stores it and reads the row back through
 * the same query and mapper that `avisos` uses, so a fresh notice and a listed one have the same
 * shape. Reading state lives in `lido_em`, which is null until `marcarAvisosLidos` runs.
 */
import { colunasPublicas, type LinhaPublica } from '../pessoa.ts';
import type { AvisoDaComunidade, TipoDeAviso } from '../protocolo/comunidade.ts';
import { cortar } from '../regras/texto.ts';
import { autorDe, EM_NOME_DE, LIMITES, QUE_SE_LEEM } from './base.ts';
import { Parte } from './parte.ts';

const TRECHO = 140;

interface Feito {
  tipo: TipoDeAviso;
  para: string;
  de: string;
  postId: number;
  comentarioId?: number | null;
  emoji?: string;
}

type LinhaDeAviso = LinhaPublica & {
  aviso_id: number;
  tipo: TipoDeAviso;
  criado_em: number;
  lido_em: number | null;
  emoji: string | null;
  comentario: string | null;
  post_id: number;
  post_texto: string;
  post_imagem: string | null;
};

/**
 * Has no WHERE, so each caller adds its own. The LEFT JOIN keeps notices that have no comment; the
 * inner joins need the person and the publication to exist.
 */
const AVISOS = `
  SELECT a.id AS aviso_id, a.tipo, a.criado_em, a.lido_em, a.emoji, ${colunasPublicas('u')}, c.texto AS comentario,
    p.id AS post_id, p.texto AS post_texto, p.imagem AS post_imagem
  FROM comunidade_avisos a JOIN usuarios u ON u.id = a.de_id JOIN posts p ON p.id = a.post_id
  LEFT JOIN post_comentarios c ON c.id = a.comentario_id`;

const comoAviso = (linha: LinhaDeAviso): AvisoDaComunidade => ({
  id: linha.aviso_id,
  tipo: linha.tipo,
  criado_em: linha.criado_em,
  lido: linha.lido_em !== null,
  de: autorDe(linha),
  comentario: linha.comentario === null ? null : cortar(linha.comentario, TRECHO),
  noComentario: linha.tipo === 'reacao' && linha.comentario !== null,
  emoji: linha.emoji,
  post: { id: linha.post_id, texto: cortar(linha.post_texto, TRECHO), imagem: linha.post_imagem },
});

/** O que os outros fizeram com o que é da pessoa. */
export class Atividade extends Parte {
  /**
   * Ninguém é avisado do que fez, nem do que faz quem escondeu ou bloqueou, ou de quem foi bloqueado, nem de um
   * comentário que não vê.
   */
  avisar({ tipo, para, de, postId, comentarioId = null, emoji }: Feito): AvisoDaComunidade | null {
    if (para === de) return null;
    // Hiding counts in one direction, from recipient to author. A block counts in both, which is
    // why the pair is bound twice, the second time swapped.
    const calado = this.db
      .prepare(
        `SELECT 1 FROM comunidade_ocultos WHERE usuario_id = ? AND autor_id = ?
         UNION ALL SELECT 1 FROM amizades
           WHERE estado = 'bloqueado' AND ((de_id = ? AND para_id = ?) OR (de_id = ? AND para_id = ?))`,
      )
      .get(para, de, para, de, de, para);
    if (calado || (comentarioId !== null && !this.ve(comentarioId, para))) return null;
    // OR IGNORE skips a row that would break a uniqueness rule, and `changes` is then 0: a
    // repeated act gives null instead of a second notice.
    const { changes, lastInsertRowid } = this.db
      .prepare(
        `INSERT OR IGNORE INTO comunidade_avisos (usuario_id, de_id, tipo, post_id, comentario_id, emoji, criado_em)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(para, de, tipo, postId, comentarioId, emoji ?? null, this.now());
    // Sem linha nova, o último id é o de uma linha antiga, que pode ser de outra pessoa.
    const novo = changes > 0 && this.db.prepare<LinhaDeAviso>(`${AVISOS} WHERE a.id = ?`).get(Number(lastInsertRowid));
    return novo ? comoAviso(novo) : null;
  }

  /**
   * The first `?` belongs to `EM_NOME_DE`, the reader; the comment id comes second. `QUE_SE_LEEM`
   * relies on the alias `c`.
   */
  private ve(comentarioId: number, usuarioId: string): boolean {
    const visto = `${EM_NOME_DE} SELECT 1 FROM post_comentarios c WHERE c.id = ? AND ${QUE_SE_LEEM}`;
    return this.db.prepare(visto).get(usuarioId, comentarioId) !== undefined;
  }

  /**
   * Suspended authors are filtered while reading, not deleted, so their notices come back if the
   * suspension ends.
   */
  avisos(usuarioId: string): AvisoDaComunidade[] {
    return this.db
      .prepare<LinhaDeAviso>(
        `${EM_NOME_DE} ${AVISOS} WHERE a.usuario_id = (SELECT id FROM eu) AND a.de_id NOT IN sumidas
         ORDER BY a.id DESC LIMIT ${LIMITES.avisos}`,
      )
      .all(usuarioId)
      .map(comoAviso);
  }

  avisosNaoLidos(usuarioId: string): number {
    return this.quantos('comunidade_avisos WHERE usuario_id = ? AND lido_em IS NULL', usuarioId);
  }

  /**
   * Touches unread rows only, so an earlier reading time is kept.
   */
  marcarAvisosLidos(usuarioId: string): void {
    this.db
      .prepare('UPDATE comunidade_avisos SET lido_em = ? WHERE usuario_id = ? AND lido_em IS NULL')
      .run(this.now(), usuarioId);
  }
}
