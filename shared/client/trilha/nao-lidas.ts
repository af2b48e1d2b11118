import type { SalaNaTrilha } from '../../protocolo/rotas.ts';

/** As mensagens por ler de cada canal de cada sala, até o servidor dizer que foram lidas: abrir um canal não é lê-lo. */
export function criarNaoLidas() {
  const salas = new Map<string, Map<string, number>>();
  /** As contagens já tomadas: o que chegou depois delas vale mais. */
  const vistas = new WeakSet<object>();

  return {
    /** Toma para si a contagem que veio com a sala. Vazia, tudo foi lido. */
    receber({ id, naoLidas }: Pick<SalaNaTrilha, 'id' | 'naoLidas'>): void {
      if (vistas.has(naoLidas)) return;
      vistas.add(naoLidas);
      salas.set(id, new Map(Object.entries(naoLidas)));
    },
    marcar(salaId: string, canalId: string): void {
      const canais = salas.get(salaId) ?? new Map<string, number>();
      salas.set(salaId, canais.set(canalId, (canais.get(canalId) ?? 0) + 1));
    },
    /** Diz se havia algo por ler. */
    lido: (salaId: string, canalId: string): boolean => salas.get(salaId)?.delete(canalId) ?? false,
    /** O que a pessoa já não pode abrir não está por ler. */
    manter(salaId: string, canais: ReadonlySet<string>): void {
      const contados = salas.get(salaId);
      for (const canalId of contados?.keys() ?? []) if (!canais.has(canalId)) contados?.delete(canalId);
    },
    doCanal: (salaId: string, canalId: string): number => salas.get(salaId)?.get(canalId) ?? 0,
    daSala: (salaId: string): number =>
      [...(salas.get(salaId)?.values() ?? [])].reduce((total, quantas) => total + quantas, 0),
  };
}
