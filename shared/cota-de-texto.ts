import * as bot from './bot-musica.ts';
import type { Banco } from './db/banco.ts';

const DIA_MS = 24 * 3_600_000;
/** Quem digita o dia inteiro não chega a um décimo disto. */
const POR_DIA_BYTES = 2 * 1024 ** 2;
/** O que cada texto ocupa além das letras: uma enxurrada de mensagens de uma letra também enche o disco. */
const DE_CADA_BYTES = 100;
/** O que ainda entra quando a reserva do banco no disco está no fim. */
const CURTO_BYTES = 500;

interface Opcoes {
  now?: () => number;
  /** Se o disco ainda tem lugar para um texto deste tamanho. */
  cabe?: (bytes: number) => boolean;
}

/**
 * Quanto texto uma pessoa põe no banco em um dia, por todas as portas: nada do que se escreve expira, e o índice da
 * busca o multiplica.
 */
export class CotaDeTexto {
  private readonly db: Banco;
  private readonly now: () => number;
  private readonly cabe: (bytes: number) => boolean;

  constructor(db: Banco, { now = Date.now, cabe = () => true }: Opcoes = {}) {
    this.db = db;
    this.now = now;
    this.cabe = cabe;
  }

  /** Conta estes textos, que estão para ser guardados; ou diz por que não podem ser. */
  recusa(usuarioId: string, ...textos: readonly string[]): string | null {
    if (bot.eh(usuarioId)) return null;
    const bytes = textos.reduce((soma, texto) => soma + Buffer.byteLength(texto), 0);
    if (bytes > CURTO_BYTES && !this.cabe(bytes)) {
      return 'O servidor está quase sem espaço: por enquanto, só cabem textos curtos.';
    }
    const { changes: coube } = this.db
      .prepare(
        `INSERT INTO textos_do_dia (usuario_id, dia, bytes) VALUES (?, ?, ?)
         ON CONFLICT (usuario_id) DO UPDATE
           SET dia = excluded.dia, bytes = excluded.bytes + iif(dia = excluded.dia, bytes, 0)
           WHERE excluded.bytes + iif(dia = excluded.dia, bytes, 0) <= ${POR_DIA_BYTES}`,
      )
      .run(usuarioId, Math.floor(this.now() / DIA_MS), bytes + DE_CADA_BYTES);
    return coube ? null : 'Você já escreveu demais por hoje. Amanhã dá para continuar.';
  }
}
