import type { SalaNaTrilha } from '../../protocolo/rotas.ts';

/** Das mensagens que o servidor só contou não se sabe o id: qualquer leitura as inclui. */
const SEM_ID = 0;
/** O servidor também não conta além disto num canal. */
const MAXIMO = 100;

/** As mensagens por ler de cada canal de cada sala, até o servidor dizer que foram lidas: abrir um canal não é lê-lo. */
export function criarNaoLidas() {
  const salas = new Map<string, Map<string, number[]>>();
  /** As contagens já tomadas: o que chegou depois delas vale mais. */
  const vistas = new WeakSet<object>();

  return {
    /** Toma para si a contagem que veio com a sala. Vazia, tudo foi lido. */
    receber({ id, naoLidas }: Pick<SalaNaTrilha, 'id' | 'naoLidas'>): void {
      if (vistas.has(naoLidas)) return;
      vistas.add(naoLidas);
      const canais = Object.entries(naoLidas).map(([canalId, n]) => [canalId, Array<number>(n).fill(SEM_ID)] as const);
      salas.set(id, new Map(canais));
    },
    marcar(salaId: string, canalId: string, mensagemId: number): void {
      const canais = salas.get(salaId) ?? new Map<string, number[]>();
      salas.set(salaId, canais.set(canalId, [...(canais.get(canalId) ?? []), mensagemId].slice(-MAXIMO)));
    },
    /** A pessoa leu até uma mensagem. Diz se havia algo por ler. */
    lido(salaId: string, canalId: string, ate: number): boolean {
      const canais = salas.get(salaId);
      const antes = canais?.get(canalId) ?? [];
      canais?.set(
        canalId,
        antes.filter((id) => id > ate),
      );
      return antes.length > 0;
    },
    /** O que a pessoa já não pode abrir não está por ler. */
    manter(salaId: string, canais: ReadonlySet<string>): void {
      const contados = salas.get(salaId);
      for (const canalId of contados?.keys() ?? []) if (!canais.has(canalId)) contados?.delete(canalId);
    },
    doCanal: (salaId: string, canalId: string): number => salas.get(salaId)?.get(canalId)?.length ?? 0,
    daSala: (salaId: string): number =>
      [...(salas.get(salaId)?.values() ?? [])].reduce((total, { length }) => total + length, 0),
  };
}
