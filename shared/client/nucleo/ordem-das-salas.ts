import { gravarLocal, lerLocal } from '../guardado.ts';

const ORDEM_KEY = 'quorbel.salas.ordem';

/** As salas na ordem que a pessoa escolheu neste aparelho; as novas vão para o fim. */
export function emOrdem<Sala extends { id: string }>(salas: readonly Sala[]): Sala[] {
  const guardada = lerLocal<unknown>(ORDEM_KEY, []);
  const lugares = new Map(Array.isArray(guardada) ? guardada.map((id, lugar) => [id, lugar]) : []);
  const lugarDe = ({ id }: Sala) => lugares.get(id) ?? lugares.size;
  return salas.toSorted((uma, outra) => lugarDe(uma) - lugarDe(outra));
}

/** Põe uma sala em outro lugar, e lembra a ordem inteira. */
export function mudarDeLugar<Sala extends { id: string }>(salas: readonly Sala[], id: string, lugar: number): Sala[] {
  const mudada = salas.filter((sala) => sala.id === id);
  const ordem = salas.filter((sala) => sala.id !== id).toSpliced(lugar, 0, ...mudada);
  gravarLocal(
    ORDEM_KEY,
    ordem.map((sala) => sala.id),
  );
  return ordem;
}
