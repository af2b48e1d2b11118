/*
 * Serves posts as each reader may see them, and covers publishing, attaching photos and deleting.
 * Reads of full posts go through listar, which adds reactions, comment previews and the reader's
 * permissions to one shared query. A post with a photo is born pending, becomes visible to others
 * when the light photo is attached, and may then receive its original. Each attachment checks
 * again that the post is waiting and that the space is enough, because time passes during an
 * upload.
 */
import { type Lugar, porExtenso } from '../arquivos.ts';
import { marcas, transacao } from '../db/banco.ts';
import { colunasPublicas, type LinhaPublica } from '../pessoa.ts';
import type { Publicacao } from '../protocolo/comunidade.ts';
import type { ZeroOuUm } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { PaginaDoAutor } from '../protocolo/rotas.ts';
import { cortar } from '../regras/texto.ts';
import { limpar } from '../salas/texto.ts';
import { autorDe, EM_NOME_DE, LIMITES, QUE_SE_LEEM, semPublicacao, suspensa } from './base.ts';
import { linhaDoPost, reacoesDe, tirarPost } from './guardado.ts';
import { Parte } from './parte.ts';

const DIA_MS = 24 * 3_600_000;
/**
 * Limit for each comment's text in the preview.
 */
const TRECHO = 200;

/**
 * The id that comes with LinhaPublica is the author's; the post's own number is post_id.
 */
type LinhaDePublicacao = LinhaPublica & {
  post_id: number;
  texto: string;
  imagem: string | null;
  original: string | null;
  oculto: ZeroOuUm;
  criado_em: number;
  curtidas: number;
  comentarios: number;
  curti: ZeroOuUm;
};

/**
 * The names escondidas, denunciadas and eu come from EM_NOME_DE, so this only works in a query
 * that begins with it and calls the posts table p. Authors still see their own posts while they
 * are pending or hidden.
 */
const QUE_SE_VEEM = `p.usuario_id NOT IN escondidas AND p.id NOT IN denunciadas
    AND ((p.pendente = 0 AND p.oculto = 0) OR p.usuario_id = (SELECT id FROM eu))`;

/**
 * The reader's id fills the first placeholder. The text ends inside the WHERE so that listar can
 * add its condition with AND. The comment count follows what this reader may read, so two people
 * can see different numbers.
 */
const PUBLICACOES = `${EM_NOME_DE}
  SELECT p.id AS post_id, p.texto, p.imagem, p.original, p.oculto, p.criado_em, ${colunasPublicas('u')},
    (SELECT count(*) FROM post_curtidas WHERE post_id = p.id) AS curtidas,
    (SELECT count(*) FROM post_comentarios c WHERE c.post_id = p.id AND ${QUE_SE_LEEM}) AS comentarios,
    EXISTS (SELECT 1 FROM post_curtidas WHERE post_id = p.id AND usuario_id = (SELECT id FROM eu)) AS curti
  FROM posts p JOIN usuarios u ON u.id = p.usuario_id
  WHERE ${QUE_SE_VEEM}`;

/** As duas fotos chegam do mesmo jeito; a do mural põe a publicação no ar. */
const FOTOS = {
  imagem: { esperando: 'pendente = 1', chegou: 'imagem = ?, pendente = 0', sempreCabe: LIMITES.fotoLeve },
  original: { esperando: 'imagem IS NOT NULL AND original IS NULL', chegou: 'original = ?', sempreCabe: 0 },
} as const;

type FotoDoPost = keyof typeof FOTOS;

/** As publicações: como cada pessoa as vê, publicar, as fotos e apagar. */
export class Publicacoes extends Parte {
  /** Consultas para a lista toda, nunca uma por publicação. */
  private listar(usuarioId: string, condicao: string, ...valores: (string | number)[]): Publicacao[] {
    // The condition becomes part of the SQL and may carry ORDER BY and LIMIT, so it must be fixed
    // text, with the variable parts passed as values after the reader's id.
    const linhas = this.db.prepare<LinhaDePublicacao>(`${PUBLICACOES} AND ${condicao}`).all(usuarioId, ...valores);
    const ids = linhas.map((linha) => linha.post_id);
    const reacoes = reacoesDe(this.db, 'post', ids);
    // Posts with no comment this reader can see are left out of the preview query.
    const previas = this.previas(
      usuarioId,
      linhas.flatMap((linha) => (linha.comentarios > 0 ? [linha.post_id] : [])),
    );
    // Asked once for the whole list, since the answer is the same for every post.
    const moderador = this.comunidade.ehModerador(usuarioId);
    return linhas.map((linha) => {
      const meu = linha.id === usuarioId;
      return {
        id: linha.post_id,
        texto: linha.texto,
        imagem: linha.imagem,
        original: linha.original,
        criado_em: linha.criado_em,
        curtidas: linha.curtidas,
        comentarios: linha.comentarios,
        curti: linha.curti === 1,
        autor: autorDe(linha),
        meu,
        emAnalise: linha.oculto === 1,
        possoApagar: meu || moderador,
        previa: previas.get(linha.post_id) ?? [],
        reacoes: reacoes.get(linha.post_id) ?? [],
      };
    });
  }

  /** Os comentários mais novos de cada publicação, do mais antigo ao mais novo. */
  private previas(usuarioId: string, ids: readonly number[]): Map<number, Publicacao['previa']> {
    if (ids.length === 0) return new Map();
    // The inner query picks the newest comments of each post and the outer one puts them back in
    // ascending order. With a limit of 2 and comments 5, 8 and 9, the preview shows 8 and then 9.
    const linhas = this.db
      .prepare<{ id: number; post_id: number; usuario: string; texto: string }>(
        `${EM_NOME_DE}
         SELECT c.id, c.post_id, u.usuario, c.texto FROM posts p
         JOIN post_comentarios c ON c.id IN (
           SELECT c.id FROM post_comentarios c WHERE c.post_id = p.id AND ${QUE_SE_LEEM}
           ORDER BY c.id DESC LIMIT ${LIMITES.previaDeComentarios}
         )
         JOIN usuarios u ON u.id = c.usuario_id
         WHERE p.id IN (${marcas(ids)}) ORDER BY c.id`,
      )
      .all(usuarioId, ...ids);
    const previas = new Map(ids.map((id): [number, Publicacao['previa']] => [id, []]));
    for (const { id, post_id: postId, usuario, texto } of linhas) {
      previas.get(postId)?.push({ id, usuario, texto: cortar(texto, TRECHO) });
    }
    return previas;
  }

  /**
   * Null covers both a post that does not exist and one this person may not see.
   */
  post(postId: number, usuarioId: string): Publicacao | null {
    return this.listar(usuarioId, 'p.id = ?', postId)[0] ?? null;
  }

  /** Destas, as que a pessoa vê. */
  posts(ids: readonly number[], usuarioId: string): Publicacao[] {
    // The order of the ids is not kept, so a caller that needs it has to sort the result, as the
    // mural does.
    return this.listar(usuarioId, `p.id IN (${marcas(ids)})`, ...ids);
  }

  /** De quem é a publicação e as fotos dela, se a pessoa a vê. Inteira, ela traria os nomes de todos os que reagiram. */
  postVisto(postId: number, usuarioId: string) {
    // Shares the visibility rule with the lists, so a photo is reachable exactly when its post is.
    return this.db
      .prepare<{ donoId: string; imagem: string | null; original: string | null }>(
        `${EM_NOME_DE} SELECT p.usuario_id AS donoId, p.imagem, p.original FROM posts p WHERE p.id = ? AND ${QUE_SE_VEEM}`,
      )
      .get(usuarioId, postId);
  }

  /** Quantas reações cada leitura da publicação traz. */
  quantasReacoes(postId: number): number {
    return this.quantos('post_reacoes WHERE post_id = ?', postId);
  }

  /** A publicação que se sabe que a pessoa vê. */
  postCerto(postId: number, usuarioId: string): Publicacao {
    // Also finds a post that was just created and still waits for its photo, because its author
    // can see it.
    const post = this.post(postId, usuarioId);
    if (!post) throw new Error('a publicação sumiu no meio da operação');
    return post;
  }

  publicar(
    usuarioId: string,
    texto: unknown,
    { comFoto = false }: { comFoto?: boolean } = {},
  ): Resultado<{ post: Publicacao }> {
    if (this.comunidade.banimento(usuarioId)) return suspensa();
    const limpo = limpar(texto, LIMITES.post);
    // Empty text is accepted when a photo is coming.
    if (!limpo && !comFoto) return falha('Escreva alguma coisa ou escolha uma foto para publicar.');
    const agora = this.now();
    // The day is a sliding window of 24 hours, not a calendar date: a post made exactly 24 hours
    // ago no longer counts. Pending posts count too.
    const hoje = this.quantos('posts WHERE usuario_id = ? AND criado_em > ?', usuarioId, agora - DIA_MS);
    if (hoje >= LIMITES.postsPorDia) return falha('Você já publicou bastante hoje. Volte amanhã.');
    const semCota = this.comunidade.cota.recusa(usuarioId, limpo);
    if (semCota) return falha(semCota);
    // With a photo on the way the row starts as pendente = 1, and attaching the imagem clears it.
    const { lastInsertRowid } = this.db
      .prepare('INSERT INTO posts (usuario_id, texto, pendente, criado_em) VALUES (?, ?, ?, ?)')
      .run(usuarioId, limpo, comFoto ? 1 : 0, agora);
    return { ok: true, post: this.postCerto(Number(lastInsertRowid), usuarioId) };
  }

  /**
   * The conditions in FOTOS fix the order: the imagem fits only a pending post, and the original
   * only one that has its imagem and no original yet. The post must also belong to the person.
   */
  private espera(foto: FotoDoPost, postId: number, usuarioId: string): boolean {
    const esperando = `posts WHERE id = ? AND usuario_id = ? AND ${FOTOS[foto].esperando}`;
    return this.quantos(esperando, postId, usuarioId) > 0;
  }

  /** A maior foto que a pessoa ainda pode pôr. `chegando` é quanto já veio das outras que ela manda agora. */
  lugar(foto: FotoDoPost, usuarioId: string, chegando = 0): Lugar {
    const { fotosPorPessoa } = this.comunidade;
    const guardadas = this.db
      .prepare<{ bytes: number }>(
        `SELECT ifnull(sum(f.bytes), 0) AS bytes FROM posts p JOIN peso_das_fotos f ON f.post_id = p.id
         WHERE p.usuario_id = ?`,
      )
      .get(usuarioId);
    // With a quota of 100, 98 stored and 5 arriving, this gives -3. The original then gets 0,
    // while the imagem still gets LIMITES.fotoLeve, so a full quota does not stop someone from
    // publishing a light photo.
    const livre = fotosPorPessoa - (guardadas?.bytes ?? 0) - chegando;
    return {
      livre: Math.max(livre, FOTOS[foto].sempreCabe),
      cheio: `Suas fotos chegaram ao limite de ${porExtenso(fotosPorPessoa)}. Escolha uma de até ${porExtenso(LIMITES.fotoLeve)}, ou apague publicações antigas.`,
    };
  }

  /** Enquanto a foto chegava, a publicação pode ter saído, ou quem publicou ter sido suspenso. */
  private anexar(
    foto: FotoDoPost,
    postId: number,
    usuarioId: string,
    caminho: string,
    bytes: number,
  ): Resultado<{ post: Publicacao }> {
    // Being the owner is not enough: the post must still be waiting for this very photo and be
    // visible to the person.
    if (!this.espera(foto, postId, usuarioId) || !this.postVisto(postId, usuarioId)) return semPublicacao();
    const { livre, cheio } = this.lugar(foto, usuarioId);
    // Measured again with the real size; a photo that fills the space exactly is accepted.
    if (bytes > livre) return falha(cheio);
    // The path and the weight are written together, otherwise the quota would drift from the
    // photos actually attached.
    transacao(this.db, () => {
      this.db.prepare(`UPDATE posts SET ${FOTOS[foto].chegou} WHERE id = ?`).run(caminho, postId);
      // Each post has one weight row that adds up both photos: an imagem of 300 bytes followed by
      // an original of 2000 leaves 2300.
      this.db
        .prepare(
          `INSERT INTO peso_das_fotos (post_id, bytes) VALUES (?, ?)
           ON CONFLICT (post_id) DO UPDATE SET bytes = bytes + excluded.bytes`,
        )
        .run(postId, bytes);
    });
    return { ok: true, post: this.postCerto(postId, usuarioId) };
  }

  esperandoFoto(postId: number, usuarioId: string): boolean {
    return this.espera('imagem', postId, usuarioId);
  }

  anexarFoto(postId: number, usuarioId: string, caminho: string, bytes = 0): Resultado<{ post: Publicacao }> {
    return this.anexar('imagem', postId, usuarioId, caminho, bytes);
  }

  esperandoOriginal(postId: number, usuarioId: string): boolean {
    return this.espera('original', postId, usuarioId);
  }

  anexarOriginal(postId: number, usuarioId: string, caminho: string, bytes = 0): Resultado<{ post: Publicacao }> {
    return this.anexar('original', postId, usuarioId, caminho, bytes);
  }

  /** Descarta as publicações cuja foto nunca chegou; responde quantas eram. */
  limparPendentes(): number {
    // Younger pending posts stay, since their photo may still be arriving.
    return this.db
      .prepare('DELETE FROM posts WHERE pendente = 1 AND criado_em < ?')
      .run(this.now() - LIMITES.esperaDaFotoMs).changes;
  }

  /** As mais novas primeiro. Quem publicou vê aqui também o que denúncias tiraram do ar. */
  doAutor(autorId: string, usuarioId: string, { antesDe }: { antesDe?: number } = {}): PaginaDoAutor {
    // One post more than the page is requested, just to learn whether another page exists; the
    // slice below drops it. A missing or zero antesDe starts from the newest.
    const posts = this.listar(
      usuarioId,
      `p.usuario_id = ? AND p.pendente = 0 AND p.id < ? ORDER BY p.id DESC LIMIT ${LIMITES.pagina + 1}`,
      autorId,
      antesDe || Number.MAX_SAFE_INTEGER,
    );
    // These totals cover all of the author's posts that are not pending, whatever the page.
    const resumo = this.db
      .prepare<PaginaDoAutor['resumo']>(
        `SELECT count(*) AS publicacoes,
           ifnull(sum((SELECT count(*) FROM post_curtidas WHERE post_id = p.id)), 0) AS curtidas,
           ifnull(sum((SELECT count(*) FROM post_comentarios WHERE post_id = p.id)), 0) AS comentarios
         FROM posts p WHERE usuario_id = ? AND pendente = 0`,
      )
      .get(autorId) ?? { publicacoes: 0, curtidas: 0, comentarios: 0 };
    return { posts: posts.slice(0, LIMITES.pagina), temMais: posts.length > LIMITES.pagina, resumo };
  }

  /** Responde as fotos, para quem cuida dos arquivos. */
  apagarPost(postId: number, usuarioId: string): Resultado<{ imagens: string[] }> {
    // The row is read before deletion because it holds the owner to check and the photo paths to
    // answer with.
    const post = linhaDoPost(this.db, postId);
    if (!post) return semPublicacao();
    if (post.usuario_id !== usuarioId && !this.comunidade.ehModerador(usuarioId))
      return falha('Só quem publicou pode apagar.');
    return { ok: true, imagens: tirarPost(this.db, post) };
  }
}
