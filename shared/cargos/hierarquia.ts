import type { Banco } from '../db/banco.ts';
import type { Papel } from '../protocolo/registros.ts';
import { LISTA, type Permissao, TODAS, tem } from '../regras/permissoes.ts';

export const NIVEL_DONO = 1_000_000_000;
export const NIVEL_ADMIN = 1_000_000;
const NIVEL_DE_FORA = -1;

/** O que os cargos perguntam às salas. */
export interface SalasDosCargos {
  papelDe(salaId: string, usuarioId: string): Papel | undefined;
  ehMembro(salaId: string, usuarioId: string): boolean;
  ehDm(salaId: string): boolean;
}

/** O papel antigo vale ao lado dos cargos, e acima de todos eles. */
function nivelDe(papel: Papel, maiorCargo: number | null | undefined): number {
  if (papel === 'dono') return NIVEL_DONO;
  return papel === 'admin' ? NIVEL_ADMIN : (maiorCargo ?? 0);
}

/** Quem pode o quê numa sala, e quem está acima de quem. */
export class Hierarquia {
  protected readonly db: Banco;
  protected readonly salas: SalasDosCargos;
  protected readonly now: () => number;

  constructor(db: Banco, { salas, now = Date.now }: { salas: SalasDosCargos; now?: () => number }) {
    this.db = db;
    this.salas = salas;
    this.now = now;
  }

  permissoesDe(salaId: string, usuarioId: string): number {
    const papel = this.salas.papelDe(salaId, usuarioId);
    if (!papel) return 0;
    if (papel !== 'membro') return TODAS;
    const bits = this.db
      .prepare<{ permissoes: number }>(
        `SELECT c.permissoes FROM membros_cargos mc JOIN cargos c ON c.id = mc.cargo_id
         WHERE mc.sala_id = ? AND mc.usuario_id = ?`,
      )
      .all(salaId, usuarioId)
      .reduce((soma, { permissoes }) => soma | permissoes, 0);
    return tem(bits, 'administrador') ? TODAS : bits;
  }

  pode(salaId: string, usuarioId: string, chave: Permissao): boolean {
    return tem(this.permissoesDe(salaId, usuarioId), chave);
  }

  /** Todos os que `pode` aceitaria na sala, numa leitura só. */
  quemPode(salaId: string, chave: Permissao): Set<string> {
    const bits = LISTA.reduce((soma, { bit }) => (tem(bit, chave) ? soma | bit : soma), 0);
    const linhas = this.db
      .prepare<{ id: string }>(
        `SELECT usuario_id AS id FROM membros WHERE sala_id = ? AND papel IN ('dono', 'admin')
         UNION SELECT mc.usuario_id FROM cargos c JOIN membros_cargos mc ON mc.cargo_id = c.id
         WHERE c.sala_id = ? AND c.permissoes & ? != 0`,
      )
      .all(salaId, salaId, bits);
    return new Set(linhas.map(({ id }) => id));
  }

  nivel(salaId: string, usuarioId: string): number {
    const papel = this.salas.papelDe(salaId, usuarioId);
    if (!papel) return NIVEL_DE_FORA;
    const maior = this.db
      .prepare<{ posicao: number | null }>(
        `SELECT max(c.posicao) AS posicao FROM membros_cargos mc JOIN cargos c ON c.id = mc.cargo_id
         WHERE mc.sala_id = ? AND mc.usuario_id = ?`,
      )
      .get(salaId, usuarioId);
    return nivelDe(papel, maior?.posicao);
  }

  /** O nível de cada membro, para a lista de uma sala de centenas de pessoas. */
  niveisDaSala(salaId: string): Map<string, number> {
    const linhas = this.db
      .prepare<{ id: string; papel: Papel; posicao: number | null }>(
        `SELECT m.usuario_id AS id, m.papel, max(c.posicao) AS posicao
         FROM membros m
         LEFT JOIN membros_cargos mc ON mc.sala_id = m.sala_id AND mc.usuario_id = m.usuario_id
         LEFT JOIN cargos c ON c.id = mc.cargo_id
         WHERE m.sala_id = ? GROUP BY m.usuario_id`,
      )
      .all(salaId);
    return new Map(linhas.map(({ id, papel, posicao }) => [id, nivelDe(papel, posicao)]));
  }

  /** Estritamente acima: quem está no mesmo nível não age sobre o outro, nem sobre si. */
  acimaDe(salaId: string, quem: string, alvo: string): boolean {
    return quem !== alvo && this.nivel(salaId, quem) > this.nivel(salaId, alvo);
  }
}
