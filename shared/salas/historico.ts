/*
 * Serves stored messages as channel pages, search results, a personal export and unread counts, on
 * top of the actions inherited from the parent class. Pages and search first settle what the
 * person may see, then fetch full messages through the inherited projection. Read marks link the
 * rest: marcarLida moves them, and naoLidas counts what lies beyond them. Where no channel service
 * is present, channel access falls back to allowed and room membership is what remains as the
 * check.
 */
import type { Mensagem } from '../client/protocolo/registros.ts';
import { falha, type Resultado } from '../client/protocolo/resultado.ts';
import type { ResultadoDeBusca } from '../client/protocolo/rotas.ts';
import { SalasComAcoes } from './acoes.ts';
import { LIMITES } from './base.ts';
import { limpar } from './texto.ts';

/** Um canal nunca aberto conta só o que chegou nos últimos dias. */
const JANELA_NUNCA_ABERTO_MS = 7 * 24 * 60 * 60 * 1000;
const PAGINA_MAX = 100;
const BUSCA_MAX = 200;

export interface PedidoDeHistorico {
  limite?: number;
  antesDe?: number;
  canalId?: string;
  aoRedor?: number;
}

export interface MensagemExportada {
  id: number;
  sala: string;
  canal: string | null;
  texto: string;
  criado_em: number;
  editado_em: number | null;
  anexo: string | null;
}

/**
 * Undefined, 0 and NaN are falsy and give the default 50. Other values are truncated and held
 * between 1 and 100: 2.5 gives 2, -3 gives 1, 500 gives 100.
 */
const tamanhoDaPagina = (limite: number | undefined): number =>
  Math.min(Math.max(Math.trunc(limite || LIMITES.historico), 1), PAGINA_MAX);

/**
 * Escapes the LIKE wildcards and the escape character itself, so "10%" becomes "%10\%%" and
 * matches a literal percent sign. It depends on the ESCAPE clause in the query.
 */
const paraLike = (termo: string): string => `%${termo.replace(/[\\%_]/g, '\\$&')}%`;

/** Ler o passado: páginas, busca e até onde cada pessoa leu. */
export class SalasComHistorico extends SalasComAcoes {
  /**
   * Stays undefined until the first search asks whether the index table exists.
   */
  private indiceDeBusca: boolean | undefined;

  /** Da mais antiga à mais nova. `aoRedor` traz a mensagem no meio da página. */
  historico(
    salaId: string,
    usuarioId: string,
    { limite, antesDe, canalId, aoRedor }: PedidoDeHistorico = {},
  ): Mensagem[] {
    // A given channel id is looked up as it is; without one, the person's default text channel is
    // used, or the room's first when there is no channel service. Both paths still go through
    // podeLer, so an id from elsewhere yields an empty page.
    const canal = canalId
      ? this.canalDe(canalId)
      : this.canais
        ? this.canais.padraoDeTexto(salaId, usuarioId)
        : this.primeiroCanalDeTexto(salaId);
    if (!canal || !this.podeLer(salaId, usuarioId, canal)) return [];
    const tamanho = tamanhoDaPagina(limite);
    // Reads newest first so that LIMIT keeps the messages nearest the end of the range, then
    // reverses them for display. Ascending order here would return the oldest messages of the
    // channel instead.
    const ate = (condicao: string, ...valores: number[]) =>
      this.projetar(`WHERE m.canal_id = ? ${condicao} ORDER BY m.id DESC LIMIT ?`, canal.id, ...valores).reverse();
    if (aoRedor !== undefined) {
      // The older half includes the target message itself. With 50 that is 25 up to and including
      // it and 25 after; with 5 each half rounds up to 3, so the page can hold 6. Near the end of
      // the channel the second half is simply shorter. When both are given, aoRedor wins over
      // antesDe.
      const metade = Math.ceil(tamanho / 2);
      const depois = this.projetar(
        'WHERE m.canal_id = ? AND m.id > ? ORDER BY m.id LIMIT ?',
        canal.id,
        aoRedor,
        metade,
      );
      return [...ate('AND m.id <= ?', aoRedor, metade), ...depois];
    }
    return antesDe === undefined ? ate('', tamanho) : ate('AND m.id < ?', antesDe, tamanho);
  }

  private temIndice(): boolean {
    // The answer, true or false, is kept for the life of this object, so creating or dropping the
    // table later goes unnoticed.
    this.indiceDeBusca ??=
      this.db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'mensagens_fts'").get() !== undefined;
    return this.indiceDeBusca;
  }

  buscarMensagens(usuarioId: string, { q, salaId }: { q: unknown; salaId?: string }): ResultadoDeBusca[] {
    const termos = limpar(q, BUSCA_MAX)
      .split(/\s+/)
      .filter((termo) => termo.length >= 2)
      .slice(0, LIMITES.termosBusca);
    if (termos.length === 0 || (salaId && !this.ehMembro(salaId, usuarioId))) return [];

    // O índice guarda trios de caracteres: uma bandeira tem quatro unidades, mas só dois.
    const noIndice = this.temIndice() ? termos.filter((termo) => [...termo].length >= 3) : [];
    // The placeholders here and the entries of valores must stay in the same order: person,
    // optional room, then one pattern per term. The membership condition applies with or without a
    // room.
    const condicoes = [
      'm.sala_id IN (SELECT sala_id FROM membros WHERE usuario_id = ?)',
      ...(salaId ? ['m.sala_id = ?'] : []),
      ...termos.map(() => "m.texto LIKE ? ESCAPE '\\'"),
    ];
    const valores = [usuarioId, ...(salaId ? [salaId] : []), ...termos.map(paraLike)];
    // The index narrows the candidates with the terms of three or more characters, and LIKE still
    // checks all the terms, short ones included. CROSS JOIN makes SQLite walk the index first, and
    // quoting each term stops words such as OR from acting as query operators. If no term is long
    // enough, messages are scanned directly.
    const ids = this.db
      .prepare<{ id: number }>(
        noIndice.length > 0
          ? `SELECT m.id FROM mensagens_fts f CROSS JOIN mensagens m ON m.id = f.rowid
             WHERE mensagens_fts MATCH ? AND ${condicoes.join(' AND ')} ORDER BY f.rowid DESC LIMIT ?`
          : `SELECT m.id FROM mensagens m WHERE ${condicoes.join(' AND ')} ORDER BY m.id DESC LIMIT ?`,
      )
      .all(
        ...(noIndice.length > 0 ? [noIndice.map((termo) => `"${termo.replaceAll('"', '""')}"`).join(' ')] : []),
        ...valores,
        LIMITES.resultadosBusca,
      )
      .map(({ id }) => id);
    if (ids.length === 0) return [];
    // IN does not keep the order of the ids, so newest first is asked for again.
    const achadas = this.projetar(`WHERE m.id IN (${ids.map(() => '?').join(', ')}) ORDER BY m.id DESC`, ...ids);
    return this.comConversa(usuarioId, achadas);
  }

  /** Cada resultado diz de onde veio; o que a pessoa não pode abrir fica de fora. */
  private comConversa(usuarioId: string, mensagens: readonly Mensagem[]): ResultadoDeBusca[] {
    // A cache per call: has() separates an id already asked about from one whose answer was false
    // or null.
    const lembrar = <T>(buscar: (id: string) => T) => {
      const sabidos = new Map<string, T>();
      return (id: string): T => {
        const sabido = sabidos.has(id) ? (sabidos.get(id) as T) : buscar(id);
        sabidos.set(id, sabido);
        return sabido;
      };
    };
    // This filter runs after the limit of 50, so closed channels can leave fewer results even when
    // older matches exist.
    const podeAbrir = lembrar((canalId) => this.canais?.podeAcessar(canalId, usuarioId) ?? true);
    const nomeDoCanal = lembrar((canalId) => this.canalDe(canalId)?.nome ?? null);
    const conversa = lembrar((salaId) => {
      const sala = this.buscar(salaId);
      if (sala?.tipo !== 'dm') return { conversa: sala?.nome ?? '', conversa_tipo: 'sala' as const };
      const outro = this.db
        .prepare<{ usuario: string }>(
          `SELECT u.usuario FROM membros m JOIN usuarios u ON u.id = m.usuario_id
           WHERE m.sala_id = ? AND m.usuario_id != ?`,
        )
        .get(salaId, usuarioId);
      return { conversa: `@${outro?.usuario ?? 'conversa'}`, conversa_tipo: 'dm' as const };
    });
    return mensagens
      .filter(({ canal_id: canalId }) => podeAbrir(canalId))
      .map((mensagem) => ({
        ...mensagem,
        ...conversa(mensagem.sala_id),
        canal_nome: nomeDoCanal(mensagem.canal_id),
      }));
  }

  /** O arquivo de uma mensagem é de quem pode ler o canal dela; quem o enviou sempre o abre. */
  podeAbrirAnexo(anexo: { id: string; sala_id: string; usuario_id: string }, usuarioId: string): boolean {
    // Membership comes first, so even the sender loses access to the file after leaving the room.
    if (!this.ehMembro(anexo.sala_id, usuarioId)) return false;
    if (anexo.usuario_id === usuarioId) return true;
    const mensagem = this.db
      .prepare<{ canal_id: string }>('SELECT canal_id FROM mensagens WHERE anexo_id = ? LIMIT 1')
      .get(anexo.id);
    // A file that no message points to yet is open to the room's members.
    return !mensagem || (this.canais?.podeAcessar(mensagem.canal_id, usuarioId) ?? true);
  }

  /** Tudo o que a pessoa escreveu, para ela levar embora. */
  mensagensDe(usuarioId: string): MensagemExportada[] {
    return this.db
      .prepare<MensagemExportada>(
        `SELECT m.id, s.nome AS sala, c.nome AS canal, m.texto, m.criado_em, m.editado_em, a.nome AS anexo
         FROM mensagens m JOIN salas s ON s.id = m.sala_id LEFT JOIN canais c ON c.id = m.canal_id
         LEFT JOIN anexos a ON a.id = m.anexo_id WHERE m.usuario_id = ? ORDER BY m.id`,
      )
      .all(usuarioId);
  }

  /** A última mensagem que a pessoa leu no canal; nada se ela nunca o abriu. */
  leitura(usuarioId: string, canalId: string): number | null {
    const linha = this.db
      .prepare<{ mensagem_id: number }>('SELECT mensagem_id FROM leituras WHERE usuario_id = ? AND canal_id = ?')
      .get(usuarioId, canalId);
    return linha?.mensagem_id ?? null;
  }

  /**
   * Quantas mensagens dos outros há por ler em cada canal, só onde há alguma. Cada conta olha no máximo as
   * últimas cem, então o tamanho do canal não pesa.
   */
  naoLidas(salaId: string, usuarioId: string, canalIds: readonly string[]): Record<string, number> {
    if (canalIds.length === 0) return {};
    const membro = this.db
      .prepare<{ entrou_em: number }>('SELECT entrou_em FROM membros WHERE sala_id = ? AND usuario_id = ?')
      .get(salaId, usuarioId);
    if (!membro) return {};
    // The later of joining and seven days ago. Someone who joined two days ago is not charged for
    // messages from before that; someone who joined a month ago starts at seven days.
    const desde = Math.max(membro.entrou_em, this.now() - JANELA_NUNCA_ABERTO_MS);
    // The inner query takes up to 100 of the newest messages from others beyond the mark, and the
    // date condition is applied to those afterwards. With a mark, the date is ignored; without
    // one, the id floor is 0 and the date decides. A channel with 150 unread therefore reports
    // 100.
    const contas = this.db
      .prepare<{ canal: string; n: number }>(
        `SELECT c.value AS canal, (
           SELECT count(*) FROM (
             SELECT criado_em FROM mensagens
             WHERE canal_id = c.value AND id > ifnull(l.mensagem_id, 0) AND usuario_id != ?
             ORDER BY id DESC LIMIT ?
           ) WHERE l.mensagem_id IS NOT NULL OR criado_em >= ?
         ) AS n
         FROM json_each(?) c LEFT JOIN leituras l ON l.canal_id = c.value AND l.usuario_id = ?`,
      )
      .all(usuarioId, LIMITES.naoLidas, desde, JSON.stringify(canalIds), usuarioId);
    return Object.fromEntries(contas.filter(({ n }) => n > 0).map(({ canal, n }) => [canal, n]));
  }

  marcarLida(salaId: string, usuarioId: string, canalId: string, mensagemId: number): Resultado {
    if (!this.ehMembro(salaId, usuarioId)) return falha('Você não participa dessa sala.');
    // Sem esta conferência, um id qualquer marcaria o canal de outra sala.
    if (this.mensagemDaSala(salaId, mensagemId)?.canal_id !== canalId) return falha('Mensagem não encontrada.');
    this.gravarLeitura(usuarioId, canalId, mensagemId);
    return { ok: true };
  }
}
