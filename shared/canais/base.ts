import type { Cargos } from '../cargos/index.ts';
import type { Banco } from '../db/banco.ts';
import type { LinhaDeCanal, Papel } from '../protocolo/registros.ts';

/** O que os canais perguntam às salas, e por elas aos cargos. */
export interface SalasDosCanais {
  papelDe(salaId: string, usuarioId: string): Papel | undefined;
  ehDm(salaId: string): boolean;
  readonly cargos: Pick<Cargos, 'pode' | 'quemPode'>;
}

const COLUNAS = `id, sala_id, nome, tipo, posicao, criado_em, categoria_id, criado_por,
  ver_restrito, acesso_restrito, escrita_restrita, topico_de`;
/** Um canal excluído leva os seus tópicos já na decisão, embora ainda leve um tempo para sair do banco. */
const EXISTE = 'NOT EXISTS (SELECT 1 FROM exclusoes WHERE alvo IN (canais.id, canais.topico_de))';

/** Achar canais, e saber quem cuida deles: o que todas as partes do serviço usam. */
export class CanaisBase {
  protected readonly db: Banco;
  protected readonly salas: SalasDosCanais;
  protected readonly now: () => number;

  constructor(db: Banco, { salas, now = Date.now }: { salas: SalasDosCanais; now?: () => number }) {
    this.db = db;
    this.salas = salas;
    this.now = now;
  }

  /** Todos os canais da sala, tópicos também, sem olhar quem pode vê-los: os de texto antes dos de voz. */
  listar(salaId: string): LinhaDeCanal[] {
    return this.db
      .prepare<LinhaDeCanal>(`SELECT ${COLUNAS} FROM canais WHERE sala_id = ? AND ${EXISTE}
         ORDER BY tipo, posicao, criado_em, rowid`)
      .all(salaId);
  }

  buscar(canalId: string | null | undefined): LinhaDeCanal | undefined {
    return this.db
      .prepare<LinhaDeCanal>(`SELECT ${COLUNAS} FROM canais WHERE id = ? AND ${EXISTE}`)
      .get(canalId ?? null);
  }

  /** O canal que acabou de ser gravado. */
  protected gravado(canalId: string): { ok: true; canal: LinhaDeCanal } {
    const canal = this.buscar(canalId);
    if (!canal) throw new Error('o canal sumiu no meio da operação');
    return { ok: true, canal };
  }

  /** Quem muda a estrutura da sala. Ter criado um canal não basta: isso só dá as regras dele. */
  protected _podeGerenciar(salaId: string, usuarioId: string): boolean {
    return this.salas.cargos.pode(salaId, usuarioId, 'gerenciar_canais');
  }
}
