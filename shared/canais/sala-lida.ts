import { type Banco, marcas } from '../db/banco.ts';
import type { LinhaDeCanal, Papel } from '../protocolo/registros.ts';
import type { SalasDosCanais } from './base.ts';
import type { Concessao, Fatos } from './direitos.ts';

export interface ConcessaoAoCargo extends Concessao {
  canal_id: string;
  cargo_id: string;
}

export interface SalaLida extends Fatos {
  membros: string[];
  concessoes(canalId: string): readonly ConcessaoAoCargo[];
}

export function lerConcessoes(db: Banco, canais: readonly string[]): ConcessaoAoCargo[] {
  return db
    .prepare<ConcessaoAoCargo>(
      `SELECT canal_id, cargo_id, ver, acessar, escrever FROM canais_cargos WHERE canal_id IN (${marcas(canais)})`,
    )
    .all(...canais);
}

/**
 * O que a regra precisa saber destes canais de uma sala, em poucas consultas, quantos forem os membros, os canais e
 * os cargos; com `usuarioId`, só dessa pessoa. As pessoas vêm juntas em JSON, poucas linhas ao todo: o driver cobra
 * por linha, e isto roda a cada mensagem de um canal restrito.
 */
export function lerSala(
  db: Banco,
  salas: SalasDosCanais,
  salaId: string,
  canais: readonly LinhaDeCanal[],
  usuarioId?: string,
): SalaLida {
  const [soDela, pessoa] = usuarioId === undefined ? ['', []] : ['AND usuario_id = ?', [usuarioId]];
  const membros = db
    .prepare<{ pares: string }>(
      `SELECT json_group_array(json_array(usuario_id, papel)) AS pares FROM membros WHERE sala_id = ? ${soDela}`,
    )
    .get(salaId, ...pessoa);
  const papeis = new Map<string, Papel>(JSON.parse(membros?.pares ?? '[]'));
  const gerentes = salas.cargos.quemPode(salaId, 'gerenciar_canais');

  const porId = new Map(canais.map((canal) => [canal.id, canal]));
  const concessoes = new Map(canais.map(({ id }): [string, ConcessaoAoCargo[]] => [id, []]));
  const cargos = new Set<string>();
  for (const concessao of lerConcessoes(db, [...porId.keys()])) {
    concessoes.get(concessao.canal_id)?.push(concessao);
    cargos.add(concessao.cargo_id);
  }
  const portadores = new Map(
    db
      .prepare<{ id: string; pessoas: string }>(
        `SELECT id, (SELECT json_group_array(usuario_id) FROM membros_cargos WHERE cargo_id = cargos.id ${soDela}) AS pessoas
         FROM cargos WHERE sala_id = ? AND id IN (${marcas([...cargos])})`,
      )
      .all(...pessoa, salaId, ...cargos)
      .map(({ id, pessoas }) => [id, new Set<string>(JSON.parse(pessoas))]),
  );

  const doCanal = (canalId: string) => concessoes.get(canalId) ?? [];
  return {
    membros: [...papeis.keys()],
    concessoes: doCanal,
    buscar: (canalId) => porId.get(canalId),
    papelDe: (_, id) => papeis.get(id),
    gerenciaCanais: (_, id) => gerentes.has(id),
    regrasDoMembro: (canal, id) => doCanal(canal.id).filter(({ cargo_id }) => portadores.get(cargo_id)?.has(id)),
  };
}
