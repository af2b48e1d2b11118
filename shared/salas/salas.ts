/*
 * Creates, renames, illustrates, mutes and closes rooms, as SQL on the database that SalasBase
 * holds. Refusals come back as Resultado values, with the text the person will read. Creating,
 * renaming and changing the icon end by reading the row again, so the caller gets what the
 * database now has. Closing has two layers: excluir asks podeExcluir first, while fechar checks no
 * rights and leaves that to whoever calls it.
 */
import { corAoAcaso } from '../contas/registro.ts';
import { transacao } from '../db/banco.ts';
import { marcarExclusao } from '../exclusoes.ts';
import { novoId } from '../id.ts';
import type { LinhaDaSala, Sala } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { LIMITES, naoEncontrada, SalasBase } from './base.ts';
import { limpar } from './texto.ts';

/** A sala em si: criar, mudar, silenciar e excluir. */
export class SalasComVida extends SalasBase {
  /**
   * Reading the row again also catches an UPDATE that matched nothing: a missing room becomes the
   * not-found answer instead of a success.
   */
  private responderSala(salaId: string): Resultado<{ sala: LinhaDaSala }> {
    const sala = this.buscar(salaId);
    return sala ? { ok: true, sala } : naoEncontrada();
  }

  criar(donoId: string, { nome }: { nome: unknown }): Resultado<{ sala: LinhaDaSala }> {
    // limpar trims before this length test and turns values such as null or an object into ''. So
    // ' a ' becomes 'a' and is refused, while the number 42 becomes '42' and passes.
    const limpo = limpar(nome, LIMITES.nomeSala);
    if (limpo.length < 2) return falha('Dê um nome de pelo menos 2 caracteres à sala.');
    // Counts the rooms the person is in, owned or joined; the filter on tipo keeps direct
    // conversations out of the quota.
    const participa = this.db
      .prepare<{ n: number }>(
        `SELECT count(*) AS n FROM membros m JOIN salas s ON s.id = m.sala_id
         WHERE m.usuario_id = ? AND s.tipo = 'sala'`,
      )
      .get(donoId);
    if ((participa?.n ?? 0) >= LIMITES.salasPorUsuario) return falha('Você já participa de salas demais.');

    const id = novoId();
    const agora = this.now();
    const canal = this.db.prepare(
      'INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em) VALUES (?, ?, ?, ?, 0, ?)',
    );
    try {
      // The room, its owner's membership and its two first channels belong in one transaction: a
      // room without the 'dono' row would not show up in its creator's own list.
      transacao(this.db, () => {
        this.db
          .prepare('INSERT INTO salas (id, nome, dono_id, cor, criado_em) VALUES (?, ?, ?, ?, ?)')
          .run(id, limpo, donoId, corAoAcaso(), agora);
        this.db
          .prepare("INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, 'dono', ?)")
          .run(id, donoId, agora);
        canal.run(novoId(), id, 'geral', 'texto', agora);
        canal.run(novoId(), id, 'Geral', 'voz', agora);
      });
    } catch {
      return falha('Não consegui criar a sala.');
    }
    return this.responderSala(id);
  }

  renomear(salaId: string, usuarioId: string, nome: unknown): Resultado<{ sala: LinhaDaSala }> {
    if (!this.administra(salaId, usuarioId)) return falha('Só o dono ou um admin pode renomear a sala.');
    const limpo = limpar(nome, LIMITES.nomeSala);
    if (limpo.length < 2) return falha('Nome curto demais.');
    this.db.prepare('UPDATE salas SET nome = ? WHERE id = ?').run(limpo, salaId);
    return this.responderSala(salaId);
  }

  definirIcone(salaId: string, usuarioId: string, caminho: string | null): Resultado<{ sala: LinhaDaSala }> {
    if (!this.administra(salaId, usuarioId)) return falha('Só o dono ou um admin pode mudar a imagem da sala.');
    // An empty path is stored as NULL, just like null, so having no image takes a single form in
    // the column.
    this.db.prepare('UPDATE salas SET icone = ? WHERE id = ?').run(caminho || null, salaId);
    return this.responderSala(salaId);
  }

  podeExcluir(salaId: string, usuarioId: string): Resultado {
    const sala = this.buscar(salaId);
    if (!sala) return naoEncontrada();
    // The kind is tested before the owner, so a direct conversation is refused even to the person
    // in dono_id.
    if (sala.tipo === 'dm') return falha('Uma conversa direta não pode ser excluída.');
    return sala.dono_id === usuarioId ? { ok: true } : falha('Só o dono pode excluir a sala.');
  }

  excluir(salaId: string, usuarioId: string): Resultado {
    const pode = this.podeExcluir(salaId, usuarioId);
    // The caller receives the answer of the check. fechar returns nothing, so a failure in it
    // leaves as an exception.
    if (pode.ok) this.fechar(salaId);
    return pode;
  }

  /** Sem membros e sem convites a sala já não existe para ninguém. */
  fechar(salaId: string): void {
    transacao(this.db, () => {
      marcarExclusao(this.db, 'sala', salaId, this.now());
      // Table names cannot be bound as SQL parameters, hence the interpolation; they come from
      // this fixed list, and the room id is still bound.
      for (const tabela of ['membros', 'convites', 'dms']) {
        this.db.prepare(`DELETE FROM ${tabela} WHERE sala_id = ?`).run(salaId);
      }
      this.db.prepare('UPDATE salas SET publica = 0 WHERE id = ?').run(salaId);
    });
  }

  listarDoUsuario(usuarioId: string): Sala[] {
    // The row eu is the person's own membership: it supplies papel and drives the silenciada
    // lookup, so one parameter is enough. rowid settles the order of rooms created at the same
    // instant.
    return this.db
      .prepare<Sala>(
        `SELECT s.id, s.nome, s.cor, s.icone, s.dono_id, s.criado_em, eu.papel,
           (SELECT count(*) FROM membros WHERE sala_id = s.id) AS membros,
           EXISTS (SELECT 1 FROM silenciadas WHERE usuario_id = eu.usuario_id AND sala_id = s.id) AS silenciada
         FROM membros eu JOIN salas s ON s.id = eu.sala_id
         WHERE eu.usuario_id = ? AND s.tipo = 'sala' ORDER BY s.criado_em, s.rowid`,
      )
      .all(usuarioId);
  }

  /** As salas que acabam junto com a conta da pessoa: as dela e as suas conversas diretas, quem quer que as abriu. */
  donoDe(usuarioId: string): LinhaDaSala[] {
    // The same id fills the owner and both sides of a direct conversation. fechar deletes the dms
    // rows read here, so take this list before closing any of them.
    return this.db
      .prepare<LinhaDaSala>(
        `SELECT * FROM salas WHERE dono_id = ? OR id IN (SELECT sala_id FROM dms WHERE a_id = ? OR b_id = ?)
         ORDER BY criado_em`,
      )
      .all(usuarioId, usuarioId, usuarioId);
  }

  silenciar(salaId: string, usuarioId: string, sim: boolean): Resultado {
    if (!this.ehMembro(salaId, usuarioId)) return naoEncontrada();
    const sql = sim
      ? 'INSERT OR IGNORE INTO silenciadas (usuario_id, sala_id) VALUES (?, ?)'
      : 'DELETE FROM silenciadas WHERE usuario_id = ? AND sala_id = ?';
    // Both statements take the person first and the room second, so one call serves either.
    // Unmuting a room that was not muted deletes nothing and still succeeds.
    this.db.prepare(sql).run(usuarioId, salaId);
    return { ok: true };
  }
}
