import { lerLocal } from '../guardado.ts';

const ORDEM_KEY = 'quorbel.salas.ordem';

/** As salas na ordem que a pessoa escolheu neste aparelho; as novas vão para o fim. */
export function emOrdem<Sala extends { id: string }>(salas: readonly Sala[]): Sala[] {
  const guardada = lerLocal<unknown>(ORDEM_KEY, []);
  const lugares = new Map(Array.isArray(guardada) ? guardada.map((id, lugar) => [id, lugar]) : []);
  const lugarDe = ({ id }: Sala) => lugares.get(id) ?? lugares.size;
  return salas.toSorted((uma, outra) => lugarDe(uma) - lugarDe(outra));
}
