/*
 * Creates, renames, deletes and reorders the categories of a room, with _podeGerenciar checked
 * before any write and refusals returned as a falha. Methods that receive a category id load its
 * row first, because the room whose permission counts comes from that row and not from the caller.
 * Order lives in posicao: creation appends after the last category, and a move renumbers the room
 * from 0.
 */
import { transacao } from '../db/banco.ts';
import { novoId } from '../id.ts';
import type { Categoria, LinhaDeCategoria } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { limpar } from '../salas/texto.ts';
import { LIMITES } from './nomes.ts';
import { CanaisComPermissoes } from './permissoes.ts';

/** As categorias em que os canais de uma sala se agrupam. */
export class CanaisComCategorias extends CanaisComPermissoes {
  listarCategorias(salaId: string): Categoria[] {
    return this.db
      .prepare<Categoria>(
        'SELECT id, sala_id, nome, posicao FROM categorias WHERE sala_id = ? ORDER BY posicao, criado_em, rowid',
      )
      .all(salaId);
  }

  /**
   * A missing id is bound as NULL, and in SQL "id = NULL" matches no row, so the lookup simply
   * finds nothing.
   */
  buscarCategoria(categoriaId: string | null | undefined): LinhaDeCategoria | undefined {
    return this.db
      .prepare<LinhaDeCategoria>('SELECT id, sala_id, nome, posicao, criado_em FROM categorias WHERE id = ?')
      .get(categoriaId ?? null);
  }

  /**
   * An unknown category yields undefined, which equals no room id, so it is refused just like a
   * category of another room.
   */
  protected categoriaDaSala(categoriaId: string, salaId: string): boolean {
    return this.buscarCategoria(categoriaId)?.sala_id === salaId;
  }

  /**
   * Called right after a write to the same id, so a missing row is a broken assumption and throws
   * instead of becoming a falha.
   */
  private categoriaGravada(categoriaId: string): { ok: true; categoria: LinhaDeCategoria } {
    const categoria = this.buscarCategoria(categoriaId);
    if (!categoria) throw new Error('a categoria sumiu no meio da operação');
    return { ok: true, categoria };
  }

  criarCategoria(salaId: string, usuarioId: string, nome: unknown): Resultado<{ categoria: LinhaDeCategoria }> {
    if (!this._podeGerenciar(salaId, usuarioId)) return falha('Você não tem permissão para criar categorias.');
    if (this.salas.ehDm(salaId)) return falha('Conversa direta não tem categorias.');
    const limpo = limpar(nome, LIMITES.nomeCategoria);
    if (!limpo) return falha('Dê um nome à categoria.');
    const categorias = this.listarCategorias(salaId);
    if (categorias.length >= LIMITES.categorias) return falha(`No máximo ${LIMITES.categorias} categorias por sala.`);
    const id = novoId();
    // The list is sorted by posicao, so its last item holds the highest: an empty room gives -1 +
    // 1 = 0, and positions 0 and 3 give 4. Counting rows could repeat a position after a deletion.
    this.db
      .prepare('INSERT INTO categorias (id, sala_id, nome, posicao, criado_em) VALUES (?, ?, ?, ?, ?)')
      .run(id, salaId, limpo, (categorias.at(-1)?.posicao ?? -1) + 1, this.now());
    return this.categoriaGravada(id);
  }

  renomearCategoria(categoriaId: string, usuarioId: string, nome: unknown): Resultado<{ categoria: LinhaDeCategoria }> {
    const categoria = this.buscarCategoria(categoriaId);
    if (!categoria) return falha('Categoria não encontrada.');
    if (!this._podeGerenciar(categoria.sala_id, usuarioId)) {
      return falha('Você não tem permissão para renomear categorias.');
    }
    const limpo = limpar(nome, LIMITES.nomeCategoria);
    if (!limpo) return falha('Dê um nome à categoria.');
    this.db.prepare('UPDATE categorias SET nome = ? WHERE id = ?').run(limpo, categoriaId);
    return this.categoriaGravada(categoriaId);
  }

  /** Os canais dela ficam, sem categoria. */
  excluirCategoria(categoriaId: string, usuarioId: string): Resultado<{ salaId: string }> {
    const categoria = this.buscarCategoria(categoriaId);
    if (!categoria) return falha('Categoria não encontrada.');
    if (!this._podeGerenciar(categoria.sala_id, usuarioId)) {
      return falha('Você não tem permissão para excluir categorias.');
    }
    this.db.prepare('DELETE FROM categorias WHERE id = ?').run(categoriaId);
    return { ok: true, salaId: categoria.sala_id };
  }

  /** Um passo para cima ("cima") ou para baixo (qualquer outra direção). Na ponta nada muda, e não é erro. */
  moverCategoria(categoriaId: string, usuarioId: string, direcao: unknown): Resultado<{ salaId: string }> {
    const categoria = this.buscarCategoria(categoriaId);
    if (!categoria) return falha('Categoria não encontrada.');
    const salaId = categoria.sala_id;
    if (!this._podeGerenciar(salaId, usuarioId)) return falha('Você não tem permissão para organizar categorias.');

    const ordem = this.listarCategorias(salaId).map(({ id }) => id);
    const lugar = ordem.indexOf(categoriaId);
    const vizinho = ordem[direcao === 'cima' ? lugar - 1 : lugar + 1];
    if (vizinho === undefined) return { ok: true, salaId };
    // The neighbour's slot must be found before its id is copied into lugar. Moving b up in [a, b,
    // c] gives [b, b, c], then [b, a, c]; with the two writes swapped, a move down would find the
    // fresh copy and undo itself.
    ordem[ordem.indexOf(vizinho)] = categoriaId;
    ordem[lugar] = vizinho;
    // Every row is renumbered, not just the two swapped, because stored positions may have gaps or
    // ties.
    transacao(this.db, () => {
      const numerar = this.db.prepare('UPDATE categorias SET posicao = ? WHERE id = ?');
      for (const [posicao, id] of ordem.entries()) numerar.run(posicao, id);
    });
    return { ok: true, salaId };
  }
}
