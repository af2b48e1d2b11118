/*
 * Keeps the public totals in the database and assembles them into one summary. Periodic samples of
 * the live numbers go into five-minute windows, while record peaks and downloads live as rows of
 * contadores. The summary reads those tables together with accounts and messages, then stays in
 * memory for cacheMs. Counting a download patches that copy instead of discarding it.
 */
import { ID as BOT } from './bot-musica.ts';
import { type Banco, transacao } from './db/banco.ts';
import type { PicoDoIntervalo, ResumoDeEstatisticas } from './protocolo/registros.ts';

const MINUTO_MS = 60_000;
const HORA_MS = 60 * MINUTO_MS;
const DIA_MS = 24 * HORA_MS;
/**
 * The 15-minute and one-hour steps used by resumo are multiples of this window, so a stored window
 * never straddles two points of a series.
 */
const JANELA_MS = 5 * MINUTO_MS;
const PONTO_24H_MS = 15 * MINUTO_MS;
const GUARDAR_MS = 35 * DIA_MS;

const HORA_CERTA = 'hora_certa';
/** A última vez em que o servidor esteve no ar com um relógio que merecia confiança. */
export const ultimaHoraCerta = (db: Banco): number | undefined =>
  db.prepare<{ valor: number }>('SELECT valor FROM contadores WHERE chave = ?').get(HORA_CERTA)?.valor;

/** Quem segue links sem ser gente não conta como download. */
const ROBO = /bot|crawl|spider|slurp|preview|curl|wget|facebookexternalhit|whatsapp/i;

export interface AoVivo {
  online: number;
  emVoz: number;
  transmissoes: number;
}

interface Opcoes {
  db: Banco;
  aoVivo: () => Partial<AoVivo> | undefined;
  cacheMs?: number;
  now?: () => number;
  /** Se o relógio merece confiança para tirar o que venceu. */
  prazosValem?: () => boolean;
}

/** Os números públicos da página inicial: só totais, nunca um nome. */
export class Estatisticas {
  private readonly db: Banco;
  private readonly aoVivo: () => AoVivo;
  private readonly cacheMs: number;
  private readonly now: () => number;
  private readonly prazosValem: () => boolean;
  /**
   * The last summary built, handed to callers as the same object until it expires. It is replaced,
   * not mutated, so a summary already handed out doesn't change.
   */
  private guardado: ResumoDeEstatisticas | null = null;

  constructor({ db, aoVivo, cacheMs = 15_000, now = Date.now, prazosValem = () => true }: Opcoes) {
    this.db = db;
    // The zeros come first, so a source that returns undefined or just some of the fields still
    // yields three numbers.
    this.aoVivo = () => ({ online: 0, emVoz: 0, transmissoes: 0, ...aoVivo() });
    this.cacheMs = cacheMs;
    this.now = now;
    this.prazosValem = prazosValem;
  }

  /**
   * The query must name its result n. A missing row and a NULL, such as sum() over no rows, both
   * become 0.
   */
  private numero(sql: string, ...valores: (string | number)[]): number {
    return this.db.prepare<{ n: number | null }>(sql).get(...valores)?.n ?? 0;
  }

  contador(chave: string): number {
    return this.numero('SELECT valor AS n FROM contadores WHERE chave = ?', chave);
  }

  private gravarContador(chave: string, valor: number): void {
    this.db
      .prepare(
        'INSERT INTO contadores (chave, valor) VALUES (?, ?) ON CONFLICT (chave) DO UPDATE SET valor = excluded.valor',
      )
      .run(chave, valor);
  }

  contarDownload(plataforma: 'windows' | 'linux', agente = ''): boolean {
    if (ROBO.test(agente)) return false;
    const somar = this.db.prepare(
      'INSERT INTO contadores (chave, valor) VALUES (?, 1) ON CONFLICT (chave) DO UPDATE SET valor = valor + 1',
    );
    // The total and the platform count go up together or not at all.
    transacao(this.db, () => {
      somar.run('downloads');
      somar.run(`downloads_${plataforma}`);
    });
    // Qualquer um baixa quantas vezes quiser: refazer a cada uma o resumo inteiro leria todas as contas.
    if (this.guardado) this.guardado = { ...this.guardado, downloads: this.contador('downloads') };
    return true;
  }

  /** Guarda o maior valor de cada janela: um pico curto não se perde. */
  amostrar(): void {
    const agora = this.now();
    const { online, emVoz, transmissoes } = this.aoVivo();
    transacao(this.db, () => {
      this.db
        .prepare(
          `INSERT INTO online_amostras (em, online, em_voz, transmissoes) VALUES (?, ?, ?, ?)
           ON CONFLICT (em) DO UPDATE SET
             online = max(online, excluded.online),
             em_voz = max(em_voz, excluded.em_voz),
             transmissoes = max(transmissoes, excluded.transmissoes)`,
        )
        .run(agora - (agora % JANELA_MS), online, emVoz, transmissoes);
      this.registrarPico(online, agora);
      // Without a trusted clock the sample and the peak are still recorded, but nothing expires: a
      // clock running ahead would wipe good history.
      if (!this.prazosValem()) return;
      this.gravarContador(HORA_CERTA, agora);
      this.db.prepare('DELETE FROM online_amostras WHERE em < ?').run(agora - GUARDAR_MS);
    });
  }

  registrarPico(online: number, agora: number): void {
    // A tie keeps the instant of the first record. A missing counter reads as 0, so nobody online
    // never sets a peak.
    if (online <= this.contador('pico_online')) return;
    transacao(this.db, () => {
      this.gravarContador('pico_online', online);
      this.gravarContador('pico_online_em', agora);
    });
  }

  /**
   * Returns the highest sample of each interval of passo milliseconds, oldest first. With a
   * 15-minute step, samples from minutes 0, 5 and 10 share the point at 0. Intervals without
   * samples are absent rather than zero, and the first point may start before desde.
   */
  serie(desde: number, passo: number): PicoDoIntervalo[] {
    // O driver manda todo número como real, e a divisão deixaria de arredondar.
    return this.db
      .prepare<{ inicio: number; online: number }>(
        `SELECT em / CAST(? AS INTEGER) * CAST(? AS INTEGER) AS inicio, max(online) AS online
         FROM online_amostras WHERE em >= ? GROUP BY inicio ORDER BY inicio`,
      )
      .all(passo, passo, desde)
      .map(({ inicio, online }) => [inicio, online]);
  }

  /** Os ids crescem com o tempo: anda só pelas mensagens das últimas 24 horas. */
  mensagens24h(agora: number): number {
    // The newest message older than 24 hours marks the border. If there is none the border is 0
    // and every message counts.
    const anterior = this.numero(
      'SELECT id AS n FROM mensagens WHERE criado_em < ? ORDER BY id DESC LIMIT 1',
      agora - DIA_MS,
    );
    return this.numero('SELECT count(*) AS n FROM mensagens WHERE id > ?', anterior);
  }

  private contasPorDia(agora: number): number[] {
    // Days are counted from the epoch, in UTC. On day 100 the first is 71, so today sits at index
    // 29.
    const primeiroDia = Math.floor(agora / DIA_MS) - 29;
    const dias: number[] = Array(30).fill(0);
    const criadas = this.db
      .prepare<{ dia: number; contas: number }>(
        `SELECT criado_em / ${DIA_MS} AS dia, count(*) AS contas FROM usuarios
         WHERE criado_em >= ? AND id != ? GROUP BY dia`,
      )
      .all(primeiroDia * DIA_MS, BOT);
    for (const { dia, contas } of criadas) {
      // An account dated after today, possible if the clock went back, would fall past the end and
      // stretch the array.
      if (dia - primeiroDia < dias.length) dias[dia - primeiroDia] = contas;
    }
    return dias;
  }

  resumo(): ResumoDeEstatisticas {
    const agora = this.now();
    // The absolute difference matters when the clock goes back: a plain subtraction would be
    // negative and keep the old summary until the clock caught up.
    if (this.guardado && Math.abs(agora - this.guardado.atualizadoEm) < this.cacheMs) return this.guardado;
    const { online, emVoz, transmissoes } = this.aoVivo();
    // Must come before the counters are read below, so that picoOnline is never lower than the
    // online shown beside it.
    this.registrarPico(online, agora);
    const ultimas24h = this.serie(agora - DIA_MS, PONTO_24H_MS);
    // A peak instant of 0 means none was recorded and becomes null. The 24-hour peak includes the
    // current online, which may not have been sampled yet. contasUltimos30Dias is a rolling period
    // while contasPorDia follows whole UTC days, so their sums can differ.
    this.guardado = {
      usuarios: this.numero('SELECT count(*) AS n FROM usuarios WHERE id != ?', BOT),
      contasUltimos30Dias: this.numero(
        'SELECT count(*) AS n FROM usuarios WHERE criado_em >= ? AND id != ?',
        agora - 30 * DIA_MS,
        BOT,
      ),
      contasPorDia: this.contasPorDia(agora),
      downloads: this.contador('downloads'),
      mensagens24h: this.mensagens24h(agora),
      horasDeCall: Math.floor(this.numero('SELECT sum(voz_segundos) AS n FROM usuarios') / 3600),
      online,
      emVoz,
      transmissoes,
      picoOnline: this.contador('pico_online'),
      picoOnlineEm: this.contador('pico_online_em') || null,
      pico24h: Math.max(online, ...ultimas24h.map(([, pico]) => pico)),
      ultimas24h,
      semana: this.serie(agora - 7 * DIA_MS, HORA_MS),
      atualizadoEm: agora,
    };
    return this.guardado;
  }
}
