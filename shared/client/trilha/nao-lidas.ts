import type { SalaNaTrilha } from '../protocolo/rotas.ts';

/**
 * As mensagens por ler de cada canal de cada sala. O canal aberto está na tela e não conta, mas o número dele
 * fica guardado até o servidor dizer que foi lido.
 */
export function criarNaoLidas({ canalNaTela }: { canalNaTela: (salaId: string) => string | null }) {
  const salas = new Map<string, Map<string, number>>();

  return {
    /** Toma para si a contagem que veio com a sala. Sem ela no registro, não há notícia; vazia, tudo foi lido. */
    receber(sala: Pick<SalaNaTrilha, 'id'> & { naoLidas?: Record<string, number> }): void {
      if (!sala.naoLidas) return;
      const canais = new Map(Object.entries(sala.naoLidas));
      canais.delete(canalNaTela(sala.id) ?? '');
      salas.set(sala.id, canais);
      // Guardada no registro, voltaria a valer no próximo desenho, por cima do que chegou depois.
      delete sala.naoLidas;
    },
    marcar(salaId: string, canalId: string): void {
      const canais = salas.get(salaId) ?? new Map<string, number>();
      salas.set(salaId, canais.set(canalId, (canais.get(canalId) ?? 0) + 1));
    },
    /** Diz se havia algo por ler. */
    lido: (salaId: string, canalId: string): boolean => salas.get(salaId)?.delete(canalId) ?? false,
    doCanal: (salaId: string, canalId: string): number => salas.get(salaId)?.get(canalId) ?? 0,
    daSala(salaId: string): number {
      const naTela = canalNaTela(salaId);
      let total = 0;
      for (const [canalId, quantas] of salas.get(salaId) ?? []) if (canalId !== naTela) total += quantas;
      return total;
    },
  };
}
