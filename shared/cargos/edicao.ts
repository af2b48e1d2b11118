/*
 * Creates, edits, deletes and reorders the roles of a room in the `cargos` table, using the
 * permission and level queries inherited from `Hierarquia`. `criar` does its own checks on the
 * room and the caller; `editar`, `excluir` and `mover` first load the role and pass it through
 * `_podeMexerNoCargo`. Input from the editor goes through `_dados`, which fills absent fields and
 * returns either column values or a refusal. Refusals travel as `falha` results, and operations
 * that need more than one statement run inside `transacao`, so that the positions change together.
 */
import { transacao } from '../db/banco.ts';
import { novoId } from '../id.ts';
import type { Cargo, LinhaDeCargo, ZeroOuUm } from '../protocolo/registros.ts';
import { type Falha, falha, type Resultado } from '../protocolo/resultado.ts';
import { limpar as limparBits } from '../regras/permissoes.ts';
import { limpar } from '../salas/texto.ts';
import { Hierarquia } from './hierarquia.ts';

export const LIMITES = { porSala: 30, nome: 32, apelido: 32 } as const;

/** Como vem do editor: um campo ausente fica como está, e um campo vazio é um valor. */
export interface DadosDoCargo {
  /**
   * These stay `unknown` because they come from the editor unchecked; `_dados` turns them into
   * column values.
   */
  nome?: unknown;
  cor?: unknown;
  separar?: unknown;
  permissoes?: unknown;
}

type CamposDoCargo = Pick<LinhaDeCargo, 'nome' | 'cor' | 'separar' | 'permissoes'>;

/**
 * `criar` passes this as `atual`, so a field absent from the request takes its value from here.
 */
const NOVO: CamposDoCargo = { nome: 'novo cargo', cor: null, separar: 0, permissoes: 0 };

/** `undefined` é uma cor que não existe; `null`, nenhuma cor. */
function lerCor(cor: unknown): string | null | undefined {
  if (cor === null || cor === '') return null;
  // "#E91E63" is stored as "#e91e63", while "#fff" or a number gives `undefined`, which `_dados`
  // turns into a refusal.
  return typeof cor === 'string' && /^#[0-9a-f]{6}$/i.test(cor) ? cor.toLowerCase() : undefined;
}

/** Criar, editar e ordenar os cargos de uma sala. As posições dela são sempre 1, 2, ..., n, de baixo para cima. */
export class CargosDaSala extends Hierarquia {
  listar(salaId: string): Cargo[] {
    return this.db
      .prepare<Cargo>(
        `SELECT id, nome, cor, separar, permissoes, posicao,
           (SELECT count(*) FROM membros_cargos WHERE cargo_id = cargos.id) AS membros
         FROM cargos WHERE sala_id = ? ORDER BY posicao DESC`,
      )
      .all(salaId);
  }

  /**
   * A missing id is bound as SQL NULL, and `id = NULL` matches no row, so the result is
   * `undefined` and the guard answers that the role was not found.
   */
  buscar(cargoId: string | null | undefined): LinhaDeCargo | undefined {
    return this.db
      .prepare<LinhaDeCargo>(
        'SELECT id, sala_id, nome, cor, separar, permissoes, posicao, criado_em FROM cargos WHERE id = ?',
      )
      .get(cargoId ?? null);
  }

  private gravado(cargoId: string): { ok: true; cargo: LinhaDeCargo } {
    const cargo = this.buscar(cargoId);
    // This throws instead of returning `falha` because the row was written just before: its
    // absence is a broken assumption, not a refusal to show the user.
    if (!cargo) throw new Error('o cargo sumiu no meio da operação');
    return { ok: true, cargo };
  }

  /**
   * The shared guard for acting on an existing role. It takes the looked-up row, possibly
   * `undefined`, and hands it back on success so callers continue with a row known to exist.
   */
  protected _podeMexerNoCargo(cargo: LinhaDeCargo | undefined, quem: string): Resultado<{ cargo: LinhaDeCargo }> {
    if (!cargo) return falha('Cargo não encontrado.');
    if (!this.pode(cargo.sala_id, quem, 'gerenciar_cargos')) {
      return falha('Você não tem permissão para gerenciar cargos.');
    }
    // Equality is refused too. Someone whose highest role sits at 3 may touch 1 and 2, but not 3,
    // even though they wear it. Owners and admins pass because their fixed levels are far above
    // the positions of at most 30 roles.
    if (cargo.posicao >= this.nivel(cargo.sala_id, quem)) {
      return falha('Esse cargo está acima (ou no mesmo nível) do seu.');
    }
    return { ok: true, cargo };
  }

  /** Ninguém dá uma permissão que não tem. */
  private _permissoesPermitidas(salaId: string, quem: string, bits: unknown): number {
    // Bits the caller lacks are dropped silently, not refused: asking for 0b0110 while holding
    // 0b0011 yields 0b0010.
    return limparBits(bits) & this.permissoesDe(salaId, quem);
  }

  private _dados(
    salaId: string,
    quem: string,
    dados: DadosDoCargo,
    atual: CamposDoCargo,
  ): Falha | ({ ok: true } & CamposDoCargo) {
    // Only `undefined` means "keep". An empty string is a value, so it reaches the check below and
    // is refused.
    const nome = dados.nome === undefined ? atual.nome : limpar(dados.nome, LIMITES.nome);
    if (!nome) return falha('Dê um nome ao cargo.');
    const cor = dados.cor === undefined ? atual.cor : lerCor(dados.cor);
    if (cor === undefined) return falha('Cor inválida.');
    const separar: ZeroOuUm = (dados.separar === undefined ? atual.separar : dados.separar) ? 1 : 0;
    // An absent field keeps the current bits unmasked; the caller's own permissions limit only
    // bits that were actually sent.
    const permissoes =
      dados.permissoes === undefined ? atual.permissoes : this._permissoesPermitidas(salaId, quem, dados.permissoes);
    return { ok: true, nome, cor, separar, permissoes };
  }

  /** O cargo novo entra embaixo de todos, e os outros sobem: quem o criou continua acima dele. */
  criar(salaId: string, quem: string, dados: DadosDoCargo): Resultado<{ cargo: LinhaDeCargo }> {
    if (!this.salas.ehMembro(salaId, quem)) return falha('Sala não encontrada.');
    if (this.salas.ehDm(salaId)) return falha('Conversa direta não tem cargos.');
    if (!this.pode(salaId, quem, 'gerenciar_cargos')) return falha('Você não tem permissão para gerenciar cargos.');
    if (this.listar(salaId).length >= LIMITES.porSala) return falha(`No máximo ${LIMITES.porSala} cargos por sala.`);
    // Creation is more lenient than editing: an empty or null name becomes `undefined`, so
    // `_dados` falls back to the name in `NOVO`.
    const campos = this._dados(salaId, quem, { ...dados, nome: dados.nome || undefined }, NOVO);
    if (!campos.ok) return campos;

    const id = novoId();
    try {
      transacao(this.db, () => {
        // Position 1 has to be vacated before the insert: roles at 1, 2, 3 move to 2, 3, 4 and the
        // new one takes 1. Split apart, these two statements would leave a gap or a duplicate.
        this.db.prepare('UPDATE cargos SET posicao = posicao + 1 WHERE sala_id = ?').run(salaId);
        this.db
          .prepare(
            `INSERT INTO cargos (id, sala_id, nome, cor, separar, permissoes, posicao, criado_em)
             VALUES (?, ?, ?, ?, ?, ?, 1, ?)`,
          )
          .run(id, salaId, campos.nome, campos.cor, campos.separar, campos.permissoes, this.now());
      });
    } catch {
      return falha('Não consegui criar o cargo.');
    }
    return this.gravado(id);
  }

  editar(cargoId: string, quem: string, dados: DadosDoCargo): Resultado<{ cargo: LinhaDeCargo }> {
    const guarda = this._podeMexerNoCargo(this.buscar(cargoId), quem);
    if (!guarda.ok) return guarda;
    const { cargo } = guarda;
    const campos = this._dados(cargo.sala_id, quem, dados, cargo);
    if (!campos.ok) return campos;
    // O que o cargo tem e quem edita não tem fica como estava: nem se dá, nem se tira.
    const intocaveis = cargo.permissoes & ~this.permissoesDe(cargo.sala_id, quem);
    // Worked example: the role has 0b1100, the editor holds 0b0110 and asks for 0b0010.
    // `intocaveis` is 0b1000, so 0b1010 is stored: bit 2 is removed, bit 3 survives.
    this.db
      .prepare('UPDATE cargos SET nome = ?, cor = ?, separar = ?, permissoes = ? WHERE id = ?')
      .run(campos.nome, campos.cor, campos.separar, campos.permissoes | intocaveis, cargoId);
    return this.gravado(cargoId);
  }

  excluir(cargoId: string, quem: string): Resultado<{ salaId: string }> {
    const guarda = this._podeMexerNoCargo(this.buscar(cargoId), quem);
    if (!guarda.ok) return guarda;
    const salaId = guarda.cargo.sala_id;
    transacao(this.db, () => {
      this.db.prepare('DELETE FROM cargos WHERE id = ?').run(cargoId);
      // Deletion leaves a hole, so the rest are renumbered in their existing order: removing 2
      // from 1, 2, 3, 4 leaves 1, 3, 4, which becomes 1, 2, 3.
      this.db
        .prepare(
          `UPDATE cargos SET posicao = nova.posicao
           FROM (SELECT id, row_number() OVER (ORDER BY posicao) AS posicao FROM cargos WHERE sala_id = ?) AS nova
           WHERE cargos.id = nova.id`,
        )
        .run(salaId);
    });
    return { ok: true, salaId };
  }

  /** Um passo para cima ("cima") ou para baixo (qualquer outra direção), trocando de lugar com o vizinho. */
  mover(cargoId: string, quem: string, direcao: unknown): Resultado<{ salaId: string }> {
    const guarda = this._podeMexerNoCargo(this.buscar(cargoId), quem);
    if (!guarda.ok) return guarda;
    const { sala_id: salaId, posicao } = guarda.cargo;
    // The sort direction picks the nearest neighbour: the lowest position above, or the highest
    // one below.
    const vizinho = this.db
      .prepare<{ id: string; posicao: number }>(
        direcao === 'cima'
          ? 'SELECT id, posicao FROM cargos WHERE sala_id = ? AND posicao > ? ORDER BY posicao LIMIT 1'
          : 'SELECT id, posicao FROM cargos WHERE sala_id = ? AND posicao < ? ORDER BY posicao DESC LIMIT 1',
      )
      .get(salaId, posicao);
    // A role already at the end counts as success, with nothing written.
    if (!vizinho) return { ok: true, salaId };
    // This can only refuse an upward move, since a lower neighbour is already under the role the
    // guard approved. With level 4, role 2 may rise to 3, but role 3 may not take 4.
    if (vizinho.posicao >= this.nivel(salaId, quem)) return falha('Não dá para subir um cargo acima do seu.');

    const porNaPosicao = this.db.prepare('UPDATE cargos SET posicao = ? WHERE id = ?');
    try {
      transacao(this.db, () => {
        // Both rows share a position between these two updates, which is why they need the
        // transaction.
        porNaPosicao.run(vizinho.posicao, cargoId);
        porNaPosicao.run(posicao, vizinho.id);
      });
    } catch {
      return falha('Não consegui mover o cargo.');
    }
    return { ok: true, salaId };
  }
}
