/*
 * Stores likes, emoji reactions and comments on posts, and returns the refreshed item with
 * whatever notice the action produced. A write that depends on a post or comment starts by looking
 * it up as the acting user sees it; deletion instead looks the comment up unfiltered and decides
 * by permission. Likes, reactions and new comments change their row and the related notices inside
 * one transaction, so the two stay in step. The returned post is read after the write, which is
 * why it already reflects it. Expected refusals come back as failed results, not exceptions.
 */
import { transacao } from '../db/banco.ts';
import { colunasPublicas, type LinhaPublica } from '../pessoa.ts';
import type { AvisoDaComunidade, Comentario, Publicacao } from '../protocolo/comunidade.ts';
import type { GrupoDeReacao } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { emojiValido, limpar } from '../salas/texto.ts';
import type { Atividade } from './atividade.ts';
import { autorDe, type ComunidadeBase, EM_NOME_DE, LIMITES, QUE_SE_LEEM, semPublicacao, suspensa } from './base.ts';
import { linhaDoPost, reacoesDe } from './guardado.ts';
import { Parte } from './parte.ts';
import type { Publicacoes } from './publicacoes.ts';

/**
 * The comment's id is aliased to comentario_id because the row also carries the author's public
 * columns, whose own `id` is the person's.
 */
type LinhaDeComentario = LinhaPublica & {
  comentario_id: number;
  texto: string;
  criado_em: number;
  pai_id: number | null;
};

/**
 * Bare row for permission and threading checks, without text or author columns. A null pai_id
 * marks a top-level comment.
 */
interface ComentarioGuardado {
  id: number;
  post_id: number;
  usuario_id: string;
  pai_id: number | null;
}

/**
 * Stops before WHERE so each caller adds its own filter. The inner join leaves out a comment whose
 * author has no row in usuarios.
 */
const COMENTARIOS = `
  SELECT c.id AS comentario_id, c.texto, c.criado_em, c.pai_id, ${colunasPublicas('u')}
  FROM post_comentarios c JOIN usuarios u ON u.id = c.usuario_id`;

/** A publicação depois do que se fez com ela, e o que contar a quem a publicou. */
type NaPublicacao = Resultado<{ post: Publicacao; donoId: string; aviso: AvisoDaComunidade | null }>;

/** Um comentário novo avisa também quem ele responde, quando não é quem publicou. */
type Comentado = Resultado<{
  /**
   * `aviso` is meant for donoId and `resposta` for the person answered; when both are the same
   * person only `aviso` is filled.
   */
  comentario: Comentario;
  post: Publicacao;
  donoId: string;
  aviso: AvisoDaComunidade | null;
  resposta: { usuarioId: string; aviso: AvisoDaComunidade } | null;
}>;

const semComentario = () => falha('Comentário não encontrado.');

/** Curtidas, reações e comentários, com um nível de respostas. */
export class Conversa extends Parte {
  private readonly publicacoes: Publicacoes;
  private readonly atividade: Atividade;

  constructor(comunidade: ComunidadeBase, publicacoes: Publicacoes, atividade: Atividade) {
    super(comunidade);
    this.publicacoes = publicacoes;
    this.atividade = atividade;
  }

  /**
   * `sim` states the wanted end state instead of toggling, so repeating a call is harmless: a
   * second like is absorbed by OR IGNORE and a second removal deletes nothing.
   */
  curtir(postId: number, usuarioId: string, sim: boolean): NaPublicacao {
    const donoId = this.publicacoes.postVisto(postId, usuarioId)?.donoId;
    if (!donoId) return semPublicacao();
    const aviso = transacao(this.db, () => {
      if (sim) {
        this.db
          .prepare('INSERT OR IGNORE INTO post_curtidas (post_id, usuario_id, criado_em) VALUES (?, ?, ?)')
          .run(postId, usuarioId, this.now());
        return this.atividade.avisar({ tipo: 'curtida', para: donoId, de: usuarioId, postId });
      }
      // Taking the like back also removes its notice, so the owner isn't left with news of a like
      // that no longer exists.
      this.db.prepare('DELETE FROM post_curtidas WHERE post_id = ? AND usuario_id = ?').run(postId, usuarioId);
      this.db
        .prepare("DELETE FROM comunidade_avisos WHERE tipo = 'curtida' AND post_id = ? AND de_id = ?")
        .run(postId, usuarioId);
      return null;
    });
    return { ok: true, post: this.publicacoes.postCerto(postId, usuarioId), donoId, aviso };
  }

  reagir(postId: number, usuarioId: string, emoji: unknown): NaPublicacao {
    const donoId = this.publicacoes.postVisto(postId, usuarioId)?.donoId;
    if (!donoId) return semPublicacao();
    const reagido = this.alternarReacao({ postId, comentarioId: null, donoId }, usuarioId, emoji);
    if (!reagido.ok) return reagido;
    return { ok: true, post: this.publicacoes.postCerto(postId, usuarioId), donoId, aviso: reagido.aviso };
  }

  reagirAoComentario(
    comentarioId: number,
    usuarioId: string,
    emoji: unknown,
  ): Resultado<{ reacoes: GrupoDeReacao[]; autorId: string; aviso: AvisoDaComunidade | null }> {
    // Both the comment and its post must be visible to the user. Either one missing gives the same
    // "not found" answer, which doesn't reveal which it was.
    const comentario = this.comentarioVisto(comentarioId, usuarioId);
    if (!comentario || !this.publicacoes.postVisto(comentario.post_id, usuarioId)) return semComentario();
    const { post_id: postId, usuario_id: autorId } = comentario;
    // Here donoId is the comment's author, not the post's owner, so the notice goes to whoever
    // wrote the comment.
    const reagido = this.alternarReacao({ postId, comentarioId, donoId: autorId }, usuarioId, emoji);
    if (!reagido.ok) return reagido;
    const reacoes = reacoesDe(this.db, 'comentario', [comentarioId]).get(comentarioId) ?? [];
    return { ok: true, reacoes, autorId, aviso: reagido.aviso };
  }

  /** O mesmo emoji de novo tira a reação. Vários emojis de alguém no mesmo lugar valem um aviso só. */
  private alternarReacao(
    { postId, comentarioId, donoId }: { postId: number; comentarioId: number | null; donoId: string },
    usuarioId: string,
    emoji: unknown,
  ): Resultado<{ aviso: AvisoDaComunidade | null }> {
    if (!emojiValido(emoji)) return falha('Reação inválida.');
    // Table and column names can't be bound as SQL parameters, so they come from these two fixed
    // pairs; the id, user and emoji are always bound.
    const [tabela, coluna, id] =
      comentarioId === null
        ? (['post_reacoes', 'post_id', postId] as const)
        : (['comentario_reacoes', 'comentario_id', comentarioId] as const);
    // A fragment without its verb, shared by the DELETE and the count below. Its placeholders
    // expect the item id first, then the user.
    const minha = `${tabela} WHERE ${coluna} = ? AND usuario_id = ?`;

    return transacao(this.db, () => {
      // The delete doubles as the test: a changed row means the emoji was already there and this
      // call removes it; zero changes means it has to be added.
      if (this.db.prepare(`DELETE FROM ${minha} AND emoji = ?`).run(id, usuarioId, emoji).changes > 0) {
        // The notice goes only with the person's last reaction on the item. With two emojis left
        // by the same person, removing one keeps the notice and removing the other deletes it.
        if (this.quantos(minha, id, usuarioId) === 0) {
          // `IS ?` matches null as well, which `=` never does. A reaction to the post itself has
          // comentario_id null and would otherwise keep its notice.
          this.db
            .prepare(
              `DELETE FROM comunidade_avisos
               WHERE tipo = 'reacao' AND post_id = ? AND de_id = ? AND comentario_id IS ?`,
            )
            .run(postId, usuarioId, comentarioId);
        }
        return { ok: true, aviso: null };
      }
      const emojis = this.db
        .prepare<{ emoji: string }>(`SELECT DISTINCT emoji FROM ${tabela} WHERE ${coluna} = ?`)
        .all(id);
      // The limit counts distinct emojis, not people. Once it is reached, joining an emoji already
      // in use still works; only a new one is refused.
      if (emojis.length >= LIMITES.reacoesPorItem && !emojis.some((usado) => usado.emoji === emoji)) {
        return falha('Já tem reações demais aqui.');
      }
      this.db
        .prepare(`INSERT INTO ${tabela} (${coluna}, usuario_id, emoji, criado_em) VALUES (?, ?, ?, ?)`)
        .run(id, usuarioId, emoji, this.now());
      const aviso = this.atividade.avisar({ tipo: 'reacao', para: donoId, de: usuarioId, postId, comentarioId, emoji });
      return { ok: true, aviso };
    });
  }

  /** Os mais antigos primeiro, as respostas na mesma lista. */
  comentarios(postId: number, usuarioId: string): Comentario[] | null {
    // Null means the post can't be seen, while an empty array means it has no readable comments.
    if (!this.publicacoes.postVisto(postId, usuarioId)) return null;
    // EM_NOME_DE comes first in the SQL and takes the reader's id, so usuarioId must be bound
    // before postId.
    const linhas = this.db
      .prepare<LinhaDeComentario>(
        `${EM_NOME_DE} ${COMENTARIOS} WHERE c.post_id = ? AND ${QUE_SE_LEEM}
         ORDER BY c.id LIMIT ${LIMITES.comentariosPorPost}`,
      )
      .all(usuarioId, postId);
    return this.comoComentarios(usuarioId, linhas);
  }

  private comoComentarios(usuarioId: string, linhas: readonly LinhaDeComentario[]): Comentario[] {
    // Reactions for the whole list are fetched in one call and looked up by comment id, instead of
    // one query per comment.
    const reacoes = reacoesDe(
      this.db,
      'comentario',
      linhas.map((linha) => linha.comentario_id),
    );
    const moderador = this.comunidade.ehModerador(usuarioId);
    // `linha.id` is the author's id, hence the comparison with the reader.
    return linhas.map((linha) => ({
      id: linha.comentario_id,
      texto: linha.texto,
      criado_em: linha.criado_em,
      pai_id: linha.pai_id,
      autor: autorDe(linha),
      possoApagar: linha.id === usuarioId || moderador,
      reacoes: reacoes.get(linha.comentario_id) ?? [],
    }));
  }

  /**
   * Ignores visibility, so deletion can reach a comment the user no longer sees. Use
   * comentarioVisto for anything that reads or answers one.
   */
  private comentarioGuardado(id: number): ComentarioGuardado | undefined {
    return this.db
      .prepare<ComentarioGuardado>('SELECT id, post_id, usuario_id, pai_id FROM post_comentarios WHERE id = ?')
      .get(id);
  }

  private comentarioVisto(id: number, usuarioId: string): ComentarioGuardado | undefined {
    return this.db
      .prepare<ComentarioGuardado>(
        `${EM_NOME_DE} SELECT c.id, c.post_id, c.usuario_id, c.pai_id FROM post_comentarios c
         WHERE c.id = ? AND ${QUE_SE_LEEM}`,
      )
      .get(usuarioId, id);
  }

  comentar(postId: number, usuarioId: string, texto: unknown, { respostaA }: { respostaA?: number } = {}): Comentado {
    if (this.comunidade.banimento(usuarioId)) return suspensa();
    const donoId = this.publicacoes.postVisto(postId, usuarioId)?.donoId;
    if (!donoId) return semPublicacao();
    const limpo = limpar(texto, LIMITES.comentario);
    if (!limpo) return falha('Escreva alguma coisa para comentar.');
    // Null means no reply was asked for; undefined means the target wasn't found or can't be seen.
    // The next check relies on the difference: undefined fails it, as does a comment from another
    // post.
    const respondido = respostaA === undefined ? null : this.comentarioVisto(respostaA, usuarioId);
    if (respondido !== null && respondido?.post_id !== postId) return falha('Esse comentário não existe mais.');
    // Replies count too. The listing uses the same limit.
    if (this.quantos('post_comentarios WHERE post_id = ?', postId) >= LIMITES.comentariosPorPost) {
      return falha('Essa publicação já tem comentários demais.');
    }
    // Asked last, so a comment refused for another reason never reaches the quota. A returned
    // string is the refusal message.
    const semCota = this.comunidade.cota.recusa(usuarioId, limpo);
    if (semCota) return falha(semCota);

    const { comentarioId, aviso, resposta } = transacao(this.db, () => {
      // Threads stay one level deep. If comment 5 is top-level and 8 answers it, a reply to 8 is
      // stored with pai_id 5, yet the notice below still goes to the author of 8.
      const { lastInsertRowid } = this.db
        .prepare('INSERT INTO post_comentarios (post_id, usuario_id, texto, criado_em, pai_id) VALUES (?, ?, ?, ?, ?)')
        // Uma resposta a uma resposta entra na mesma conversa.
        .run(postId, usuarioId, limpo, this.now(), respondido ? (respondido.pai_id ?? respondido.id) : null);
      const novo = { de: usuarioId, postId, comentarioId: Number(lastInsertRowid) };
      const respondida = respondido?.usuario_id;
      const daResposta = respondida ? this.atividade.avisar({ ...novo, tipo: 'resposta', para: respondida }) : null;
      // Quem publicou e foi respondido recebe um aviso só.
      if (respondida === donoId) return { ...novo, aviso: daResposta, resposta: null };
      // When B answers C on A's post, A gets the 'comentario' notice and C the 'resposta' one. If
      // no reply notice was produced, `resposta` is null.
      return {
        ...novo,
        aviso: this.atividade.avisar({ ...novo, tipo: 'comentario', para: donoId }),
        resposta: respondida && daResposta ? { usuarioId: respondida, aviso: daResposta } : null,
      };
    });
    // Read back through the same mapping as the listing, so a new comment has the same shape as a
    // listed one.
    const [comentario] = this.comoComentarios(
      usuarioId,
      this.db.prepare<LinhaDeComentario>(`${COMENTARIOS} WHERE c.id = ?`).all(comentarioId),
    );
    if (!comentario) throw new Error('o comentário sumiu no meio da operação');
    return { ok: true, comentario, post: this.publicacoes.postCerto(postId, usuarioId), donoId, aviso, resposta };
  }

  /** As respostas vão junto. Nenhuma publicação na resposta quando quem apagou já não a vê. */
  apagarComentario(comentarioId: number, usuarioId: string): Resultado<{ post: Publicacao | null }> {
    const comentario = this.comentarioGuardado(comentarioId);
    if (!comentario) return semComentario();
    const { post_id: postId } = comentario;
    // The comment's author, the post's owner or a moderator may delete. If the post row is
    // missing, the undefined entry matches nobody.
    const pode =
      [comentario.usuario_id, linhaDoPost(this.db, postId)?.usuario_id].includes(usuarioId) ||
      this.comunidade.ehModerador(usuarioId);
    if (!pode) return falha('Você não pode apagar esse comentário.');
    this.db.prepare('DELETE FROM post_comentarios WHERE id = ?').run(comentarioId);
    // Uses the lookup that may return null, since permission to delete doesn't require still
    // seeing the post.
    return { ok: true, post: this.publicacoes.post(postId, usuarioId) };
  }
}
