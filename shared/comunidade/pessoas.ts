/*
 * Keeps the list of authors a person chose not to see, and exports what that person wrote. Hiding
 * is a row per reader and author in comunidade_ocultos, removed again when they change their mind.
 * The export is lazy: each list is a generator that queries one page only when its consumer asks
 * for it.
 */
import { colunasPublicas, type LinhaPublica } from '../pessoa.ts';
import type { AutorDaComunidade } from '../protocolo/comunidade.ts';
import type { ZeroOuUm } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { autorDe } from './base.ts';
import { Parte } from './parte.ts';

const EXPORTADAS_POR_VEZ = 200;

const data = (ms: number): string => new Date(ms).toISOString();

/** Quem cada pessoa preferiu não ver, e o que ela leva embora daqui. */
export class Pessoas extends Parte {
  /** Esconde tudo o que o autor publica, e não é um bloqueio: ele não fica sabendo, e no resto nada muda. */
  naoMeInteressa(usuarioId: string, autorId: string, sim = true): Resultado {
    // Hiding oneself and hiding an unknown person get the same refusal.
    const existe = autorId !== usuarioId && this.quantos('usuarios WHERE id = ?', autorId) > 0;
    if (!existe) return falha('Pessoa não encontrada.');
    if (sim) {
      // If the pair is already stored, OR IGNORE leaves the old row and its date, so the author
      // keeps their place in ocultos.
      this.db
        .prepare('INSERT OR IGNORE INTO comunidade_ocultos (usuario_id, autor_id, criado_em) VALUES (?, ?, ?)')
        .run(usuarioId, autorId, this.now());
    } else {
      this.db.prepare('DELETE FROM comunidade_ocultos WHERE usuario_id = ? AND autor_id = ?').run(usuarioId, autorId);
    }
    // Showing again an author who was not hidden also succeeds.
    return { ok: true };
  }

  ocultos(usuarioId: string): AutorDaComunidade[] {
    return this.db
      .prepare<LinhaPublica>(
        `SELECT ${colunasPublicas('u')} FROM comunidade_ocultos o JOIN usuarios u ON u.id = o.autor_id
         WHERE o.usuario_id = ? ORDER BY o.criado_em DESC, o.rowid DESC`,
      )
      .all(usuarioId)
      .map(autorDe);
  }

  /** Tudo o que a pessoa publicou e comentou, uma página de cada vez. */
  dadosDe(usuarioId: string) {
    return {
      publicacoes: this.paginas<{ id: number; texto: string; com_foto: ZeroOuUm; criado_em: number }>(
        'SELECT id, texto, imagem IS NOT NULL AS com_foto, criado_em FROM posts',
        usuarioId,
      ),
      comentarios: this.paginas<{ id: number; publicacao: number; texto: string; criado_em: number }>(
        'SELECT id, post_id AS publicacao, texto, criado_em FROM post_comentarios',
        usuarioId,
      ),
    };
  }

  /**
   * The query text must end before any WHERE, since the filter is appended here, and it must
   * select id, which marks where the next page starts.
   */
  private *paginas<Linha extends { id: number; criado_em: number }>(consulta: string, usuarioId: string) {
    const pagina = this.db.prepare<Linha>(
      `${consulta} WHERE usuario_id = ? AND id > ? ORDER BY id LIMIT ${EXPORTADAS_POR_VEZ}`,
    );
    for (let ate = 0; ; ) {
      // Continuing after the last id avoids OFFSET and keeps no cursor open between pages. With
      // 450 rows the pages hold 200, 200 and 50, and a fourth, empty read ends the loop.
      const linhas = pagina.all(usuarioId, ate);
      const ultima = linhas.at(-1);
      if (!ultima) return;
      yield linhas.map((linha) => ({ ...linha, criado_em: data(linha.criado_em) }));
      ate = ultima.id;
    }
  }
}
