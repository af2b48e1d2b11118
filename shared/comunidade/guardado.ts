/*
 * Reads one post row, deletes a post, and groups the reactions of many posts or comments in a
 * single query. None of it asks who is looking, so permission has to be settled before the call.
 * Deleting works from a row already read, because the photo paths it answers with are gone from
 * the table afterwards.
 */
import { type Banco, marcas } from '../db/banco.ts';
import type { GrupoDeReacao, ZeroOuUm } from '../protocolo/registros.ts';
import { agruparReacoes, type LinhaDeReacao } from '../reacoes.ts';

/** A publicação como ela está guardada, sem perguntar quem a vê: quem chama já sabe que pode. */
export function linhaDoPost(db: Banco, postId: number) {
  return db
    .prepare<{
      id: number;
      usuario_id: string;
      texto: string;
      imagem: string | null;
      original: string | null;
      pendente: ZeroOuUm;
    }>('SELECT id, usuario_id, texto, imagem, original, pendente FROM posts WHERE id = ?')
    .get(postId);
}

/** Responde as fotos, para quem cuida dos arquivos. */
export function tirarPost(
  db: Banco,
  { id, imagem, original }: { id: number; imagem: string | null; original: string | null },
): string[] {
  db.prepare('DELETE FROM posts WHERE id = ?').run(id);
  return [imagem, original].filter((caminho) => caminho !== null);
}

export function reacoesDe(
  db: Banco,
  item: 'post' | 'comentario',
  ids: readonly number[],
): Map<number, GrupoDeReacao[]> {
  // With no ids there is nothing to look up, so the query is skipped.
  if (ids.length === 0) return new Map();
  return agruparReacoes(
    db
      .prepare<LinhaDeReacao>(
        `SELECT r.${item}_id AS item, r.emoji, u.id, u.usuario
         FROM ${item}_reacoes r JOIN usuarios u ON u.id = r.usuario_id
         WHERE r.${item}_id IN (${marcas(ids)}) ORDER BY r.criado_em, r.rowid`,
      )
      .all(...ids),
  );
}
