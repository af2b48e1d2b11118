/*
 * Stores what people send and tracks each item through two timestamps, read and liked, from which
 * its filter is derived at query time. `enviar` validates and inserts, `listar` and `novos` read,
 * and the remaining methods change one row and report a refusal when nothing matched. Liking also
 * touches the author's row in `usuarios`, where `parceiro_em` holds the tag, so the tag lives
 * apart from the feedback that earned it.
 */
import { type Banco, transacao } from './db/banco.ts';
import type { Feedback, TipoDeFeedback } from './protocolo/comunidade.ts';
import { falha, type Resultado } from './protocolo/resultado.ts';
import { TEXTO_DO_FEEDBACK } from './regras/comunidade.ts';
import { limpar } from './salas/texto.ts';

export const TIPOS: readonly TipoDeFeedback[] = ['feedback', 'ideia'];
export const LIMITES = { ...TEXTO_DO_FEEDBACK, porDia: 5, listados: 200 } as const;
const DIA_MS = 24 * 3_600_000;

/** Gostar também marca como lido: um feedback está sempre num filtro só. */
const FILTROS = {
  novos: 'f.lido_em IS NULL',
  lidos: 'f.lido_em IS NOT NULL AND f.gostei_em IS NULL',
  gostei: 'f.gostei_em IS NOT NULL',
} as const;

/**
 * The database row carries the time the tag was given; `listar` reduces it to the boolean
 * `parceiro`.
 */
type LinhaDeFeedback = Omit<Feedback, 'parceiro'> & { parceiro_em: number | null };

const naoEncontrado = () => falha('Feedback não encontrado.');

/** O que as pessoas pedem a quem fundou o lugar, e a tag de quem ajudou. Quem chama já conferiu quem lê. */
export class Feedbacks {
  private readonly db: Banco;
  private readonly now: () => number;

  /**
   * The clock can be replaced, which lets tests cross the daily limit without waiting.
   */
  constructor(db: Banco, { now = Date.now }: { now?: () => number } = {}) {
    this.db = db;
    this.now = now;
  }

  /**
   * Checks run from cheapest to dearest: type, length, then the count in the database. Length is
   * measured on the cleaned text, which is also what gets stored.
   */
  enviar(usuarioId: string, tipo: unknown, texto: unknown): Resultado<{ id: number }> {
    const certo = TIPOS.find((um) => um === tipo);
    if (!certo) return falha('Escolha se é um feedback ou uma ideia.');
    // Nunca cortado: quem escreveu demais fica sabendo.
    const limpo = limpar(texto, Number.POSITIVE_INFINITY);
    if (limpo.length < LIMITES.minimo) return falha(`Escreva pelo menos ${LIMITES.minimo} letras.`);
    if (limpo.length > LIMITES.maximo) return falha(`Passou de ${LIMITES.maximo} letras.`);
    const agora = this.now();
    // A sliding window of 24 hours, not a calendar day. With five rows counted the sixth is
    // refused, and a place opens exactly 24 hours after the oldest of them was written.
    const hoje = this.db
      .prepare<{ n: number }>('SELECT count(*) AS n FROM feedbacks WHERE usuario_id = ? AND criado_em > ?')
      .get(usuarioId, agora - DIA_MS);
    if ((hoje?.n ?? 0) >= LIMITES.porDia) {
      return falha(`Você já mandou ${LIMITES.porDia} hoje. Obrigado! Amanhã dá para mandar mais.`);
    }
    const { lastInsertRowid } = this.db
      .prepare('INSERT INTO feedbacks (usuario_id, tipo, texto, criado_em) VALUES (?, ?, ?, ?)')
      .run(usuarioId, certo, limpo, agora);
    return { ok: true, id: Number(lastInsertRowid) };
  }

  /** Quantos ainda não foram lidos. */
  novos(): number {
    return this.db.prepare<{ n: number }>('SELECT count(*) AS n FROM feedbacks WHERE lido_em IS NULL').get()?.n ?? 0;
  }

  listar(filtro: unknown = 'novos'): Feedback[] {
    // The key picks a piece of SQL that is pasted into the query, so it must be one of the
    // object's own keys. `in` would also accept inherited names such as `toString` and paste
    // `undefined`-like text into the WHERE.
    const certo = typeof filtro === 'string' && Object.hasOwn(FILTROS, filtro) ? filtro : 'novos';
    return this.db
      .prepare<LinhaDeFeedback>(
        `SELECT f.id, f.tipo, f.texto, f.criado_em, f.lido_em, f.gostei_em, f.usuario_id,
           u.usuario, u.codigo, u.cor, u.avatar, u.parceiro_em
         FROM feedbacks f JOIN usuarios u ON u.id = f.usuario_id
         WHERE ${FILTROS[certo as keyof typeof FILTROS]} ORDER BY f.criado_em DESC, f.id DESC LIMIT ${LIMITES.listados}`,
      )
      .all()
      .map(({ parceiro_em: parceiro, ...feedback }) => ({ ...feedback, parceiro: parceiro !== null }));
  }

  /** Fica a hora da primeira leitura. */
  marcarLido(id: number): Resultado {
    // SQLite counts a matched row as changed even when `ifnull` keeps the old time, so reading
    // twice still succeeds and zero means the id does not exist.
    const { changes } = this.db
      .prepare('UPDATE feedbacks SET lido_em = ifnull(lido_em, ?) WHERE id = ?')
      .run(this.now(), id);
    return changes > 0 ? { ok: true } : naoEncontrado();
  }

  /** `novo` diz se a pessoa ganhou a tag agora. */
  gostar(id: number): Resultado<{ usuarioId: string; novo: boolean }> {
    const feedback = this.db.prepare<{ usuario_id: string }>('SELECT usuario_id FROM feedbacks WHERE id = ?').get(id);
    if (!feedback) return naoEncontrado();
    const { usuario_id: usuarioId } = feedback;
    const agora = this.now();
    // Both updates share one transaction and one instant, so a like is not kept without its tag if
    // the second update fails.
    const novo = transacao(this.db, () => {
      this.db
        .prepare('UPDATE feedbacks SET gostei_em = ifnull(gostei_em, ?), lido_em = ifnull(lido_em, ?) WHERE id = ?')
        .run(agora, agora, id);
      // The `IS NULL` condition leaves an existing tag and its date alone; no changed row then
      // means the person already had it.
      return (
        this.db
          .prepare('UPDATE usuarios SET parceiro_em = ? WHERE id = ? AND parceiro_em IS NULL')
          .run(agora, usuarioId).changes > 0
      );
    });
    return { ok: true, usuarioId, novo };
  }

  /**
   * The likes stay as they are, so the feedback remains under `gostei`, and liking it again gives
   * the tag back.
   */
  tirarTag(usuarioId: string): Resultado {
    const { changes } = this.db
      .prepare('UPDATE usuarios SET parceiro_em = NULL WHERE id = ? AND parceiro_em IS NOT NULL')
      .run(usuarioId);
    return changes > 0 ? { ok: true } : falha('Essa pessoa não tem a tag.');
  }

  /**
   * Deleting a liked feedback does not take the tag from its author.
   */
  apagar(id: number): Resultado {
    const { changes } = this.db.prepare('DELETE FROM feedbacks WHERE id = ?').run(id);
    return changes > 0 ? { ok: true } : naoEncontrado();
  }
}
