/*
 * Stores seasonal events and turns voice time into prizes. An event is validated and saved by an
 * administrator's form, and the clock alone decides which one is current, so nothing has to start
 * or end it. Each report of voice seconds adds to the progress of the people in the current event,
 * and reaching the goal grants the border in the same transaction. The prize then stays pending
 * until it is marked as seen.
 */
import { randomBytes } from 'node:crypto';
import { type Banco, transacao } from '../db/banco.ts';
import { COR } from '../loja/index.ts';
import type { Evento, PremioDoEvento, ProgressoDoEvento } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { EventoNoPainel, PedidoDaRota } from '../protocolo/rotas.ts';
import { especialPorId } from '../regras/fundos.ts';
import { umaLinha } from '../salas/texto.ts';

/**
 * One full day of voice, in minutes.
 */
export const MAX_MINUTOS = 1440;
const PADRAO = { icone: '🎉', cor: '#7c5cff', cor2: '#ff4fa3' } as const;
/**
 * The e. prefix obliges every query that uses this list to give the eventos table the alias e.
 */
const CAMPOS =
  'e.id, e.nome, e.descricao, e.inicio, e.fim, e.minutos, e.premio, e.ativo, e.icone, e.cor, e.cor2, e.enfeite';

type DadosDoEvento = Partial<PedidoDaRota<'POST /admin/eventos'>>;
/**
 * The row as the database holds it, with ativo as 0 or 1. formatar turns it back into a boolean
 * before it leaves this class.
 */
type Guardado<Registro extends Evento = Evento> = Omit<Registro, 'ativo'> & { ativo: number };

const formatar = <Registro extends Evento>({ ativo, ...resto }: Guardado<Registro>) => ({
  ...resto,
  ativo: ativo === 1,
});

/** O que uma pessoa ganhou num minuto de voz. */
interface Atualizado {
  usuarioId: string;
  /**
   * The accumulated total in the event, not the seconds just added.
   */
  segundos: number;
  /**
   * True just in the call that reaches the goal, since whoever has finished is left out of later
   * ones.
   */
  concluiu: boolean;
}

const naoExiste = () => falha('Esse evento não existe mais.');

/** Os eventos de temporada: quem fica em voz durante um deles ganha uma borda. Só um rola de cada vez. */
export class Eventos {
  private readonly db: Banco;
  private readonly now: () => number;

  constructor(db: Banco, { now = Date.now }: { now?: () => number } = {}) {
    this.db = db;
    this.now = now;
  }

  /** O que começa mais tarde vem primeiro. */
  lista(): EventoNoPainel[] {
    // The LEFT JOIN keeps events nobody joined. Counting a column skips NULL, so those show 0
    // participants, and premiados counts just the rows with a completion time.
    return this.db
      .prepare<Guardado<EventoNoPainel>>(
        `SELECT ${CAMPOS}, count(p.usuario_id) AS participantes, count(p.concluido_em) AS premiados
         FROM eventos e LEFT JOIN evento_progresso p ON p.evento_id = e.id
         GROUP BY e.id ORDER BY e.inicio DESC, e.criado_em DESC`,
      )
      .all()
      .map((linha) => formatar(linha) as EventoNoPainel);
  }

  /**
   * The condition is pasted into the SQL and may carry ORDER BY and LIMIT, so it has to be text
   * written in this class. Values go through the placeholders.
   */
  private achar(condicao: string, ...valores: (string | number)[]): Evento | null {
    const linha = this.db.prepare<Guardado>(`SELECT ${CAMPOS} FROM eventos e WHERE ${condicao}`).get(...valores);
    return linha ? formatar(linha) : null;
  }

  atual(): Evento | null {
    const agora = this.now();
    // The start is inclusive and the end exclusive: an event from 1000 to 9000 runs at 8999 and
    // not at 9000. When several overlap, the earliest start wins, then the earliest created.
    return this.achar(
      'e.ativo = 1 AND e.inicio <= ? AND e.fim > ? ORDER BY e.inicio, e.criado_em LIMIT 1',
      agora,
      agora,
    );
  }

  proximo(): Evento | null {
    // Strictly after now, because an event starting at this very instant already belongs to atual.
    return this.achar('e.ativo = 1 AND e.inicio > ? ORDER BY e.inicio, e.criado_em LIMIT 1', this.now());
  }

  progresso(eventoId: string, usuarioId: string): { segundos: number; concluido: boolean } {
    const linha = this.db
      .prepare<{ segundos: number; concluidoEm: number | null }>(
        `SELECT segundos, concluido_em AS concluidoEm FROM evento_progresso WHERE evento_id = ? AND usuario_id = ?`,
      )
      .get(eventoId, usuarioId);
    // Someone with no row yet has zero seconds and hasn't finished.
    return { segundos: linha?.segundos ?? 0, concluido: (linha?.concluidoEm ?? null) !== null };
  }

  /**
   * With an id it updates, without one it creates. Either way the event is written whole: an
   * optional field left out takes its default, even ativo, which goes back to true.
   */
  salvar({ id, ativo = true, premio = '', ...dados }: DadosDoEvento): Resultado<{ evento: Evento }> {
    const nome = umaLinha(dados.nome);
    const descricao = umaLinha(dados.descricao);
    if (nome.length < 2 || nome.length > 40) return falha('O nome precisa ter de 2 a 40 letras.');
    if (descricao.length > 300) return falha('O texto passa de 300 letras.');
    // Missing values become ones that the checks below refuse: NaN isn't finite, and 0 is under
    // the minimum goal.
    const { inicio = Number.NaN, fim = Number.NaN, minutos = 0 } = dados;
    if (!Number.isFinite(inicio) || !Number.isFinite(fim) || fim <= inicio) {
      return falha('O fim precisa ser depois do começo.');
    }
    if (!Number.isInteger(minutos) || minutos < 1 || minutos > MAX_MINUTOS) {
      return falha('A meta precisa ser de 1 a 1.440 minutos de voz.');
    }
    if (!especialPorId(premio)) return falha('Escolha a borda que é o prêmio.');
    const icone = (dados.icone ?? PADRAO.icone).trim();
    const enfeite = umaLinha(dados.enfeite);
    // An empty colour also falls back to the default, whereas a blank icon is kept as given and
    // refused just below.
    const [cor, cor2] = [dados.cor || PADRAO.cor, dados.cor2 || PADRAO.cor2];
    // Spreading counts code points rather than UTF-16 units. The limit is 4 and not 1 because a
    // single visible emoji may carry a variation selector or joiners.
    if (!icone || [...icone].length > 4) return falha('O ícone é um emoji só (ex.: 🎃, 🎄).');
    if ([...enfeite].length > 24) return falha('Os enfeites passam de 24 caracteres.');
    if (!COR.test(cor) || !COR.test(cor2)) return falha('Cor inválida.');

    const agora = this.now();
    const certo = id || `evento-${randomBytes(5).toString('hex')}`;
    // The order serves both statements. The id comes last because it fills the WHERE of the
    // UPDATE, and the INSERT lists its columns to match, adding just criado_em at the end.
    const valores = [
      ...[nome, descricao, Math.round(inicio), Math.round(fim), minutos, premio, ativo ? 1 : 0],
      ...[icone, cor, cor2, enfeite, agora, certo],
    ];
    if (id) {
      this.db
        .prepare(
          `UPDATE eventos SET nome = ?, descricao = ?, inicio = ?, fim = ?, minutos = ?, premio = ?, ativo = ?,
             icone = ?, cor = ?, cor2 = ?, enfeite = ?, atualizado_em = ? WHERE id = ?`,
        )
        .run(...valores);
    } else {
      this.db
        .prepare(
          `INSERT INTO eventos (nome, descricao, inicio, fim, minutos, premio, ativo, icone, cor, cor2, enfeite,
             atualizado_em, id, criado_em) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(...valores, agora);
    }
    // Reading back also detects an unknown id: the UPDATE changed no row, so nothing is found
    // here.
    const evento = this.achar('e.id = ?', certo);
    return evento ? { ok: true, evento } : naoExiste();
  }

  /** As bordas já ganhas ficam com quem as ganhou. */
  remover(id: string): Resultado {
    return this.db.prepare('DELETE FROM eventos WHERE id = ?').run(id).changes > 0 ? { ok: true } : naoExiste();
  }

  /** Conta o tempo de quem está em voz no evento de agora. O prêmio vem junto com o minuto que completa a meta. */
  somar(usuarioIds: Iterable<string>, segundos: number): { evento: Evento; atualizados: Atualizado[] } | null {
    const evento = this.atual();
    // The same person listed twice, say in two calls, earns the time once.
    const pessoas = new Set(usuarioIds);
    // Written as a negation so that NaN is refused along with zero and negatives.
    if (!evento || pessoas.size === 0 || !(segundos > 0)) return null;
    // One transaction for each person: if one fails, that person's progress and prize are undone
    // together, while those already processed keep theirs. The error still goes up and ends the
    // round.
    const atualizados = [...pessoas].flatMap(
      (usuarioId) =>
        transacao(this.db, () => this.somarA(usuarioId, evento, Math.round(segundos)), { imediata: true }) ?? [],
    );
    return { evento, atualizados };
  }

  /**
   * Reads the progress and writes the new total, so it has to run inside the transaction opened by
   * somar. Undefined means that nothing was recorded for this person.
   */
  private somarA(usuarioId: string, evento: Evento, segundos: number): Atualizado | undefined {
    const antes = this.progresso(evento.id, usuarioId);
    // Keeps the first completion time, and a goal raised later doesn't reopen the count.
    if (antes.concluido) return undefined;
    const agora = this.now();
    const total = antes.segundos + segundos;
    // With a goal of 2 minutes, 60 seconds plus 60 makes 120 and completes it. Seconds beyond the
    // goal are kept in the total.
    const concluiu = total >= evento.minutos * 60;
    // A conta pode ter acabado com a pessoa ainda em voz: sem ela, nada se grava, e os outros continuam.
    const { changes } = this.db
      .prepare(
        `INSERT INTO evento_progresso (evento_id, usuario_id, segundos, concluido_em)
         SELECT ?, id, ?, ? FROM usuarios WHERE id = ?
         ON CONFLICT (evento_id, usuario_id) DO UPDATE
         SET segundos = excluded.segundos, concluido_em = excluded.concluido_em`,
      )
      .run(evento.id, total, concluiu ? agora : null, usuarioId);
    // No change means the SELECT found no account, and without one there is nobody to receive the
    // prize.
    if (!changes) return undefined;
    // Someone who already owns the border keeps the existing row and its origin, but still counts
    // as having finished.
    if (concluiu) {
      this.db
        .prepare(
          `INSERT INTO presentes (usuario_id, fundo, criado_em, origem) VALUES (?, ?, ?, 'evento')
           ON CONFLICT (usuario_id, fundo) DO NOTHING`,
        )
        .run(usuarioId, evento.premio, agora);
    }
    return { usuarioId, segundos: total, concluiu };
  }

  /**
   * Ignores the period and the active flag, so a prize won in the last minute is still announced
   * after the event ends.
   */
  premiosNaoVistos(usuarioId: string): PremioDoEvento[] {
    return this.db
      .prepare<PremioDoEvento>(
        `SELECT e.nome AS evento, e.premio, e.icone FROM evento_progresso p JOIN eventos e ON e.id = p.evento_id
         WHERE p.usuario_id = ? AND p.concluido_em IS NOT NULL AND p.premio_visto_em IS NULL ORDER BY p.concluido_em`,
      )
      .all(usuarioId);
  }

  /**
   * Marks all that is pending at once, including a prize completed after the list was last read.
   */
  marcarPremiosVistos(usuarioId: string): void {
    this.db
      .prepare(
        `UPDATE evento_progresso SET premio_visto_em = ?
         WHERE usuario_id = ? AND concluido_em IS NOT NULL AND premio_visto_em IS NULL`,
      )
      .run(this.now(), usuarioId);
  }

  paraUsuario(usuarioId: string): ProgressoDoEvento {
    // Read once, so that the event and the progress shown refer to the same one. The next event
    // appears just when none is running, and reading the new prizes doesn't mark them as seen.
    const evento = this.atual();
    return {
      evento,
      progresso: evento && this.progresso(evento.id, usuarioId),
      proximo: evento ? null : this.proximo(),
      premiosNovos: this.premiosNaoVistos(usuarioId),
    };
  }
}
