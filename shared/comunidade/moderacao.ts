/*
 * Takes reports about posts, builds the moderators' queue, applies their decisions and manages
 * bans. A report adds an open row to post_denuncias and, once enough are open, takes the post off
 * the air. The queue joins those open rows with the hidden posts, and a decision closes the rows
 * before keeping or deleting the post. Closed rows still matter afterwards, since they feed the
 * count of earlier removals shown beside each author.
 */
import type { Contas } from '../contas/index.ts';
import { marcas, transacao } from '../db/banco.ts';
import { colunasPublicas, type LinhaPublica } from '../pessoa.ts';
import type {
  AcaoDeModeracao,
  AutorDaComunidade,
  Banimento,
  ItemDaModeracao,
  MotivoDeDenuncia,
  PessoaBanida,
} from '../protocolo/comunidade.ts';
import type { ZeroOuUm } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { cortar } from '../regras/texto.ts';
import { limpar } from '../salas/texto.ts';
import { autorDe, type ComunidadeBase, LIMITES, semPublicacao } from './base.ts';
import { linhaDoPost, tirarPost } from './guardado.ts';
import { Parte } from './parte.ts';

/**
 * Limit for the copy of the post's text that is stored with each report.
 */
const TRECHO = 300;

/**
 * The id is what gets stored in post_denuncias, and the queue looks it up here again. Renaming one
 * would leave open reports showing the raw id as their name and losing the grave flag that lifts
 * them to the top.
 */
export const MOTIVOS: readonly MotivoDeDenuncia[] = [
  { id: 'nudez', nome: 'Nudez ou conteúdo sexual' },
  { id: 'menores', nome: 'Abuso ou exploração de crianças e adolescentes', grave: true },
  { id: 'violencia', nome: 'Violência, ameaça ou incentivo a se machucar', grave: true },
  { id: 'odio', nome: 'Discurso de ódio, assédio ou bullying' },
  { id: 'ilegal', nome: 'Venda ou divulgação de algo ilegal' },
  { id: 'golpe', nome: 'Golpe, fraude ou spam' },
  { id: 'privacidade', nome: 'Expõe dados ou imagem de alguém sem permissão' },
  { id: 'outro', nome: 'Outro motivo' },
];

/**
 * The chosen word is stored as resolucao, and the query in denunciadas lists the removing ones by
 * name. A new action that deletes posts has to be added there too, or it will not count towards
 * reincidencias.
 */
export const ACOES: readonly AcaoDeModeracao[] = ['manter', 'remover', 'suspender', 'banir'];
/** O que suspender e banir fazem da conta de quem publicou. */
const BANIMENTOS: Partial<Record<AcaoDeModeracao, Banimento>> = { suspender: 'comunidade', banir: 'conta' };

/** Também as que saíram do ar e perderam as denúncias, quando quem denunciou excluiu a conta. */
const ESPERAM = `SELECT post_id FROM post_denuncias WHERE post_id IS NOT NULL AND resolvida_em IS NULL
  UNION SELECT id FROM posts WHERE oculto = 1`;

interface LinhaDeDenuncia {
  post_id: number;
  motivo: string;
  detalhe: string | null;
  criado_em: number;
  por: string;
}

type LinhaDenunciada = LinhaPublica & {
  post_id: number;
  texto: string;
  imagem: string | null;
  criado_em: number;
  oculto: ZeroOuUm;
  reincidencias: number;
};

/** Denunciar, a fila de quem modera, e as suspensões. */
export class Moderacao extends Parte {
  private readonly sessoes: Contas['sessoes'];

  constructor(comunidade: ComunidadeBase, sessoes: Contas['sessoes']) {
    super(comunidade);
    this.sessoes = sessoes;
  }

  /** Quem denuncia deixa de ver a publicação na hora, e para sempre; uma segunda denúncia dela não conta. */
  denunciar(
    postId: number,
    usuarioId: string,
    { motivo, detalhe }: { motivo: unknown; detalhe?: unknown },
  ): Resultado<{ ocultada: boolean }> {
    // The reason arrives as unknown, so only an exact match with a listed id passes, and the value
    // stored below comes from the list and not from the caller.
    const certo = MOTIVOS.find(({ id }) => id === motivo);
    if (!certo) return falha('Escolha o motivo da denúncia.');
    const post = linhaDoPost(this.db, postId);
    // A post still waiting for its photo is answered as if it did not exist.
    if (!post || post.pendente === 1) return semPublicacao();
    if (post.usuario_id === usuarioId) return falha('Essa publicação é sua — você pode apagá-la.');
    const escrito = limpar(detalhe, LIMITES.detalheDenuncia);
    // The quota is asked about both texts that the insert will store: the written detail and the
    // excerpt of the post.
    const semCota = this.comunidade.cota.recusa(usuarioId, escrito, cortar(post.texto, TRECHO));
    if (semCota) return falha(semCota);
    return transacao(this.db, () => {
      // The post number goes in twice. Open reports are found by post_id, which is lost when the
      // post is deleted, while post_ref lets denunciadas count distinct posts afterwards.
      this.db
        .prepare(
          `INSERT OR IGNORE INTO post_denuncias
             (post_id, post_ref, autor_id, denunciante_id, motivo, detalhe, trecho, criado_em)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(
          postId,
          postId,
          post.usuario_id,
          usuarioId,
          certo.id,
          escrito || null,
          cortar(post.texto, TRECHO),
          this.now(),
        );
      // Resolved reports are left out, so a post that moderation kept starts again from zero and
      // needs a full set of new reports to be hidden.
      const abertas = this.quantos('post_denuncias WHERE post_id = ? AND resolvida_em IS NULL', postId);
      // True only for the report that actually hides the post. When it is already hidden, the
      // UPDATE matches no row, changes is 0 and the answer is false.
      const ocultada =
        abertas >= LIMITES.denunciasParaOcultar &&
        this.db.prepare('UPDATE posts SET oculto = 1 WHERE id = ? AND oculto = 0').run(postId).changes > 0;
      return { ok: true, ocultada };
    });
  }

  /** Quantas publicações esperam uma decisão. */
  denunciasPendentes(): number {
    // The UNION drops repeats, so a hidden post with three open reports counts once.
    return this.quantos(`(${ESPERAM})`);
  }

  /** As graves primeiro, depois as mais denunciadas, depois as que esperam há mais tempo. */
  filaDeModeracao(usuarioId: string): ItemDaModeracao[] | null {
    // Null means the person does not moderate; an empty queue is an empty list.
    if (!this.comunidade.ehModerador(usuarioId)) return null;
    const denuncias = this.db
      .prepare<LinhaDeDenuncia>(
        `SELECT d.post_id, d.motivo, d.detalhe, d.criado_em, u.usuario || '#' || ifnull(u.codigo, '') AS por
         FROM post_denuncias d JOIN usuarios u ON u.id = d.denunciante_id
         WHERE d.post_id IS NOT NULL AND d.resolvida_em IS NULL ORDER BY d.criado_em, d.id`,
      )
      .all();
    // Reports come oldest first and a Map keeps insertion order, so posts end up ordered by their
    // oldest open report. The final sort relies on this.
    const porPost = new Map<number, LinhaDeDenuncia[]>();
    for (const denuncia of denuncias) {
      const dela = porPost.get(denuncia.post_id);
      if (dela) dela.push(denuncia);
      else porPost.set(denuncia.post_id, [denuncia]);
    }
    // Hidden posts without an open report enter with an empty list, otherwise nobody would be
    // asked to decide on them.
    for (const { post_id: id } of this.db.prepare<{ post_id: number }>(ESPERAM).all()) {
      if (!porPost.has(id)) porPost.set(id, []);
    }
    const posts = new Map(this.denunciadas([...porPost.keys()]).map((post) => [post.post_id, post]));
    const fila = [...porPost].flatMap(([postId, dela]): ItemDaModeracao[] => {
      const post = posts.get(postId);
      return post ? [itemDaFila(post, dela)] : [];
    });
    // The sort is stable, so ties keep the waiting order built above. If A has one old report, B
    // has three newer ones and C has a single grave one, the result is C, B, A.
    return fila.sort(
      (um, outro) => Number(outro.grave) - Number(um.grave) || outro.denuncias.length - um.denuncias.length,
    );
  }

  /** Quem modera vê também o que está fora do ar, e o de quem o bloqueou ou está suspenso. */
  private denunciadas(ids: readonly number[]): LinhaDenunciada[] {
    // The reincidencias subquery counts the author's other posts that a decision removed. Five
    // reports on one removed post count as 1 because of the DISTINCT, and the post being judged is
    // excluded.
    return this.db
      .prepare<LinhaDenunciada>(
        `SELECT p.id AS post_id, p.texto, p.imagem, p.criado_em, p.oculto, ${colunasPublicas('u')},
           (SELECT count(DISTINCT post_ref) FROM post_denuncias
            WHERE autor_id = p.usuario_id AND post_ref <> p.id AND resolucao IN ('remover', 'suspender', 'banir')
           ) AS reincidencias
         FROM posts p JOIN usuarios u ON u.id = p.usuario_id WHERE p.id IN (${marcas(ids)})`,
      )
      .all(...ids);
  }

  /**
   * Null covers both a missing post and a post without a photo.
   */
  fotoParaModerar(postId: number): string | null {
    return linhaDoPost(this.db, postId)?.imagem ?? null;
  }

  /** Responde as fotos que saem, para quem cuida dos arquivos, e até onde foi a suspensão. */
  moderar(
    postId: number,
    usuarioId: string,
    acao: unknown,
    motivo?: unknown,
  ): Resultado<{ imagens: string[]; autorId: string; banimento: Banimento | null }> {
    // Someone who does not moderate gets the same answer as for a post that does not exist.
    if (!this.comunidade.ehModerador(usuarioId)) return semPublicacao();
    const decisao = ACOES.find((uma) => uma === acao);
    if (!decisao) return falha('Ação inválida.');
    const post = linhaDoPost(this.db, postId);
    if (!post) return semPublicacao();
    const { usuario_id: autorId } = post;
    const banimento = BANIMENTOS[decisao] ?? null;
    // Only decisions that carry a ban are refused here, so a moderator's post can still be kept or
    // removed.
    if (banimento && this.comunidade.ehModerador(autorId)) return falha('Não dá para suspender a conta de moderação.');
    try {
      // Closing the reports, banning and deleting succeed or fail together. An exception undoes
      // them all and becomes the failure in the catch, so photo paths are handed out only once the
      // deletion stands.
      const imagens = transacao(this.db, () => {
        // Antes de apagar: sem a publicação, as denúncias já não sabem qual era.
        this.db
          .prepare(
            'UPDATE post_denuncias SET resolvida_em = ?, resolucao = ? WHERE post_id = ? AND resolvida_em IS NULL',
          )
          .run(this.now(), decisao, postId);
        if (banimento) this.banir(autorId, banimento, motivo);
        // Every decision other than manter deletes the post, including the two that ban its
        // author.
        if (decisao !== 'manter') return tirarPost(this.db, post);
        // Keeping the post puts it back on the air if reports had hidden it, and no file has to
        // go.
        this.db.prepare('UPDATE posts SET oculto = 0 WHERE id = ?').run(postId);
        return [];
      });
      return { ok: true, imagens, autorId, banimento };
    } catch {
      return falha('Não consegui aplicar a decisão.');
    }
  }

  private banir(usuarioId: string, banimento: Banimento, motivo: unknown): void {
    this.db
      .prepare('UPDATE usuarios SET banido = ?, banido_em = ?, banido_motivo = ? WHERE id = ?')
      .run(banimento, this.now(), limpar(motivo, LIMITES.motivoBanimento) || null, usuarioId);
    // A ban limited to the community leaves the person logged in; only the account ban ends the
    // sessions.
    if (banimento === 'conta') this.sessoes.encerrarTodasAsSessoes(usuarioId);
  }

  banidos(usuarioId: string): PessoaBanida[] | null {
    if (!this.comunidade.ehModerador(usuarioId)) return null;
    return this.db
      .prepare<PessoaBanida>(
        `SELECT id, usuario, codigo, cor, avatar, banido, banido_em, banido_motivo FROM usuarios
         WHERE banido IS NOT NULL ORDER BY banido_em DESC`,
      )
      .all();
  }

  /**
   * Someone who does not moderate is treated as having changed no rows, so they get the same
   * message as for an unknown or unbanned person.
   */
  desbanir(alvoId: string, usuarioId: string): Resultado {
    const { changes } = this.comunidade.ehModerador(usuarioId)
      ? this.db
          .prepare(
            `UPDATE usuarios SET banido = NULL, banido_em = NULL, banido_motivo = NULL
             WHERE id = ? AND banido IS NOT NULL`,
          )
          .run(alvoId)
      : { changes: 0 };
    return changes > 0 ? { ok: true } : falha('Pessoa não encontrada.');
  }
}

function itemDaFila(post: LinhaDenunciada, denuncias: readonly LinhaDeDenuncia[]): ItemDaModeracao {
  const autor: AutorDaComunidade = autorDe(post);
  // Stored reasons are matched against the current list. An id no longer there is not grave and is
  // shown as its own name.
  const motivoDe = (id: string) => MOTIVOS.find((motivo) => motivo.id === id);
  return {
    post: {
      id: post.post_id,
      texto: post.texto,
      imagem: post.imagem,
      criado_em: post.criado_em,
      foraDoAr: post.oculto === 1,
      autor,
    },
    reincidencias: post.reincidencias,
    grave: denuncias.some(({ motivo }) => motivoDe(motivo)?.grave === true),
    denuncias: denuncias.map(({ motivo, detalhe, por, criado_em }) => ({
      motivo,
      motivoNome: motivoDe(motivo)?.nome ?? motivo,
      detalhe,
      por,
      criado_em,
    })),
  };
}
