import type { Mensagem } from '../../protocolo/registros.ts';
import type { Mudanca } from './mensagens/mudancas.ts';

interface Anotacao {
  mudanca: Mudanca;
  /** Onde a mensagem nova entrou; as outras mudanças acham a sua pelo id. */
  canalId?: string;
}

/**
 * O que chega em tempo real enquanto uma página de mensagens está a caminho vale mais do que ela: a página é de
 * antes.
 */
export function criarDiarios() {
  const abertos = new Set<{ salaId: string; anotacoes: Anotacao[] }>();
  return {
    anotar(salaId: string, anotacao: Anotacao): void {
      for (const diario of abertos) if (diario.salaId === salaId) diario.anotacoes.push(anotacao);
    },
    /** Abre um diário antes de pedir a página. */
    abrir(salaId: string) {
      const diario = { salaId, anotacoes: [] as Anotacao[] };
      abertos.add(diario);
      return {
        fechar: () => abertos.delete(diario),
        /** A página do canal como ela está agora. */
        atualizar: (pagina: readonly Mensagem[], canalId: string | null): Mensagem[] =>
          diario.anotacoes
            .filter((anotacao) => anotacao.canalId === undefined || anotacao.canalId === canalId)
            .reduce((mensagens, { mudanca }) => mudanca(mensagens), [...pagina]),
      };
    },
  };
}

export type Diarios = ReturnType<typeof criarDiarios>;
