import { type Banco, transacao } from '../db/banco.ts';
import type { AtividadeRecente } from '../protocolo/registros.ts';
import { cortar } from '../regras/texto.ts';

/** Quanto tempo se lembra de uma partida, contado do fim dela. */
export const RETENCAO_MS = 14 * 24 * 60 * 60 * 1000;
/** Quantos jogos diferentes um perfil mostra. */
export const LIMITE = 5;
/** Menos que isto é abrir por engano, e não se guarda. */
export const MINIMO_MS = 60_000;
export const JOGO_MAX = 48;

interface Partida {
  jogo: string;
  inicio: number;
  fim: number | null;
}

/** O que cada pessoa jogou nos últimos dias, em partidas. De quem não quer mostrar, não se guarda nada. */
export class Atividades {
  private readonly db: Banco;
  private readonly now: () => number;

  constructor(db: Banco, { now = Date.now }: { now?: () => number } = {}) {
    this.db = db;
    this.now = now;
    // Ninguém sabe quando terminaram as partidas que o servidor deixou abertas ao cair.
    db.prepare('UPDATE atividades SET fim = inicio WHERE fim IS NULL').run();
    this.limpar();
  }

  visivel(usuarioId: string): boolean {
    return Boolean(this.db.prepare('SELECT 1 FROM usuarios WHERE id = ? AND atividade_visivel <> 0').get(usuarioId));
  }

  definirVisivel(usuarioId: string, visivel: boolean): void {
    transacao(this.db, () => {
      this.db.prepare('UPDATE usuarios SET atividade_visivel = ? WHERE id = ?').run(visivel ? 1 : 0, usuarioId);
      if (!visivel) this.db.prepare('DELETE FROM atividades WHERE usuario_id = ?').run(usuarioId);
    });
  }

  /** O jogo de agora mudou; nada é que a pessoa parou. */
  registrar(usuarioId: string, jogo: string | null): void {
    const aberta = this.db
      .prepare<{ id: number; jogo: string; inicio: number }>(
        'SELECT id, jogo, inicio FROM atividades WHERE usuario_id = ? AND fim IS NULL',
      )
      .get(usuarioId);
    const nome = jogo ? cortar(jogo, JOGO_MAX) : null;
    if ((aberta?.jogo ?? null) === nome) return;
    const agora = this.now();
    transacao(this.db, () => {
      if (aberta && agora - aberta.inicio < MINIMO_MS) {
        this.db.prepare('DELETE FROM atividades WHERE id = ?').run(aberta.id);
      } else if (aberta) {
        this.db.prepare('UPDATE atividades SET fim = ? WHERE id = ?').run(agora, aberta.id);
      }
      if (nome && this.visivel(usuarioId)) {
        this.db
          .prepare('INSERT INTO atividades (usuario_id, jogo, inicio) VALUES (?, ?, ?)')
          .run(usuarioId, nome, agora);
      }
    });
  }

  /** Os últimos jogos, sem o de agora, com o tempo de todas as partidas de cada um. */
  recentes(usuarioId: string): AtividadeRecente[] {
    if (!this.visivel(usuarioId)) return [];
    return this.db
      .prepare<{ jogo: string; ultimaVez: number; duracao: number }>(
        `SELECT jogo, max(fim) AS ultimaVez, sum(fim - inicio) AS duracao FROM atividades
         WHERE usuario_id = ? AND fim >= ? GROUP BY jogo ORDER BY ultimaVez DESC LIMIT ${LIMITE}`,
      )
      .all(usuarioId, this.now() - RETENCAO_MS)
      .map(({ jogo, ultimaVez, duracao }) => ({ jogo, ultimaVez, minutos: Math.round(duracao / 60_000) }));
  }

  /** Tudo o que se guarda da pessoa, da partida mais antiga à mais nova. */
  exportar(usuarioId: string): { jogo: string; inicio: string; fim: string | null }[] {
    return this.db
      .prepare<Partida>('SELECT jogo, inicio, fim FROM atividades WHERE usuario_id = ? ORDER BY inicio, id')
      .all(usuarioId)
      .map(({ jogo, inicio, fim }) => ({
        jogo,
        inicio: new Date(inicio).toISOString(),
        fim: fim === null ? null : new Date(fim).toISOString(),
      }));
  }

  limpar(): void {
    this.db.prepare('DELETE FROM atividades WHERE fim < ?').run(this.now() - RETENCAO_MS);
  }
}
