import { transacao } from '../db/banco.ts';
import { gerarCodigo } from '../id.ts';
import type { LinhaDaSala } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { Convite } from '../protocolo/rotas.ts';
import { LIMITES, soComConviteNovo } from './base.ts';
import { Parte } from './parte.ts';

const VALIDADE_MS = 7 * 24 * 60 * 60 * 1000;
const TENTATIVAS = 20;
const TAMANHO = 8;

/** Um convite com o que se mostra da sala a quem só tem o código. */
export interface ConviteDaSala extends Convite {
  sala_id: string;
  criado_por: string;
  sala_nome: string;
  sala_cor: string;
  sala_icone: string | null;
  sala_membros: number;
}

/** Os convites de uma sala: um código curto, com prazo e número de usos. */
export class Convites extends Parte {
  /** Sem `expiraEmMs` o convite vale 7 dias; com nulo ou zero, para sempre. */
  criarConvite(
    salaId: string,
    usuarioId: string,
    { expiraEmMs = VALIDADE_MS, usosMax = null }: { expiraEmMs?: number | null; usosMax?: number | null } = {},
  ): Resultado<{ convite: ConviteDaSala }> {
    if (!this.salas.ehMembro(salaId, usuarioId)) return falha('Você não participa dessa sala.');
    if (this.salas.ehDm(salaId)) return falha('Conversa direta não tem convite.');
    const agora = this.now();
    if (!this.abrirLugar(salaId, usuarioId, agora)) {
      // Quem só convida não tem onde revogar nenhum, e o último link comum serve a mais gente.
      const comum = expiraEmMs === VALIDADE_MS && usosMax === null;
      const convite = comum && this.renovarUltimo(salaId, usuarioId, agora);
      return convite ? { ok: true, convite } : falha('Você já tem convites demais nesta sala. Revogue algum antes.');
    }
    const expira = expiraEmMs ? agora + expiraEmMs : null;
    const inserir = this.db.prepare(
      `INSERT OR IGNORE INTO convites (codigo, sala_id, criado_por, criado_em, expira_em, usos_max)
       VALUES (?, ?, ?, ?, ?, ?)`,
    );
    for (let tentativa = 0; tentativa < TENTATIVAS; tentativa++) {
      const codigo = gerarCodigo(TAMANHO);
      const { changes } = inserir.run(codigo, salaId, usuarioId, agora, expira, usosMax);
      const convite = changes > 0 && this.buscarConvite(codigo);
      if (convite) return { ok: true, convite };
    }
    return falha('Não consegui gerar um convite agora.');
  }

  /** A lista de quem cuida da sala mostra também os que já não valem: os mais antigos da pessoa dão lugar aos novos. */
  private abrirLugar(salaId: string, usuarioId: string, agora: number): boolean {
    const dela = this.db
      .prepare<{ codigo: string; vale: number }>(
        `SELECT codigo, (expira_em IS NULL OR expira_em > ?) AND (usos_max IS NULL OR usos < usos_max) AS vale
         FROM convites WHERE sala_id = ? AND criado_por = ? ORDER BY criado_em, rowid`,
      )
      .all(agora, salaId, usuarioId);
    const sobram = dela.length - LIMITES.convitesPorPessoa + 1;
    if (sobram <= 0) return true;
    const velhos = dela.filter(({ vale }) => !vale).slice(0, sobram);
    for (const { codigo } of velhos) this.db.prepare('DELETE FROM convites WHERE codigo = ?').run(codigo);
    return velhos.length === sobram;
  }

  /** O último convite comum da pessoa, de novo com o prazo inteiro. Um que ela fez mais curto continua curto. */
  private renovarUltimo(salaId: string, usuarioId: string, agora: number): ConviteDaSala | null {
    const ultimo = this.db
      .prepare<{ codigo: string }>(
        `UPDATE convites SET expira_em = max(expira_em, ?) WHERE codigo = (
           SELECT codigo FROM convites
           WHERE sala_id = ? AND criado_por = ? AND usos_max IS NULL AND expira_em >= criado_em + ?
           ORDER BY criado_em DESC, rowid DESC LIMIT 1
         ) RETURNING codigo`,
      )
      .get(agora + VALIDADE_MS, salaId, usuarioId, VALIDADE_MS);
    return this.buscarConvite(ultimo?.codigo);
  }

  buscarConvite(codigo: unknown): ConviteDaSala | null {
    if (typeof codigo !== 'string') return null;
    const convite = this.db
      .prepare<ConviteDaSala>(
        `SELECT c.codigo, c.sala_id, c.criado_por, c.criado_em, c.expira_em, c.usos_max, c.usos,
           s.nome AS sala_nome, s.cor AS sala_cor, s.icone AS sala_icone,
           (SELECT count(*) FROM membros WHERE sala_id = s.id) AS sala_membros
         FROM convites c JOIN salas s ON s.id = c.sala_id WHERE c.codigo = ?`,
      )
      .get(codigo.trim().toUpperCase());
    return convite ?? null;
  }

  conferirConvite(codigo: unknown, paraQuem?: string): Resultado<{ convite: ConviteDaSala }> {
    const convite = this.buscarConvite(codigo);
    if (!convite) return falha('Convite inválido.');
    // No instante exato do prazo o convite já não vale.
    if (convite.expira_em !== null && convite.expira_em <= this.now()) return falha('Convite expirado.');
    // Quem já está na sala não gasta um uso, então um convite gasto ainda o leva até ela.
    const gasto = convite.usos_max !== null && convite.usos >= convite.usos_max;
    if (gasto && !this.salas.ehMembro(convite.sala_id, paraQuem)) return falha('Convite já foi usado.');
    return { ok: true, convite };
  }

  aceitarConvite(codigo: unknown, usuarioId: string): Resultado<{ jaEra: boolean; sala: LinhaDaSala }> {
    const conferido = this.conferirConvite(codigo, usuarioId);
    if (!conferido.ok) return conferido;
    const sala = this.salas.buscar(conferido.convite.sala_id);
    if (!sala) return falha('Convite inválido.');
    if (this.salas.ehMembro(sala.id, usuarioId)) return { ok: true, jaEra: true, sala };
    const expulsaEm = this.salas.expulsaEm(sala.id, usuarioId);
    if (expulsaEm !== undefined && conferido.convite.criado_em <= expulsaEm) return soComConviteNovo();
    if (conferido.convite.sala_membros >= LIMITES.membrosPorSala) return falha('Essa sala está cheia.');
    try {
      transacao(this.db, () => {
        this.db
          .prepare("INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, 'membro', ?)")
          .run(sala.id, usuarioId, this.now());
        this.db.prepare('DELETE FROM expulsoes WHERE sala_id = ? AND usuario_id = ?').run(sala.id, usuarioId);
        this.db.prepare('UPDATE convites SET usos = usos + 1 WHERE codigo = ?').run(conferido.convite.codigo);
      });
    } catch {
      return falha('Não consegui entrar na sala.');
    }
    return { ok: true, jaEra: false, sala };
  }

  /** Do mais novo ao mais antigo, com os vencidos e os gastos. */
  listarConvites(salaId: string, usuarioId: string): Convite[] {
    if (!this.salas.ehMembro(salaId, usuarioId)) return [];
    return this.db
      .prepare<Convite>(
        `SELECT codigo, criado_em, expira_em, usos_max, usos FROM convites
         WHERE sala_id = ? ORDER BY criado_em DESC, rowid DESC`,
      )
      .all(salaId);
  }

  revogarConvite(codigo: unknown, usuarioId: string): Resultado {
    const convite = this.buscarConvite(codigo);
    if (!convite) return falha('Convite não encontrado.');
    if (convite.criado_por !== usuarioId && !this.salas.administra(convite.sala_id, usuarioId)) {
      return falha('Você não pode revogar esse convite.');
    }
    this.db.prepare('DELETE FROM convites WHERE codigo = ?').run(convite.codigo);
    return { ok: true };
  }
}
