import { nomeAoAcaso } from '../../shared/arquivos.ts';
import type { NomeDeAnuncio } from '../../shared/protocolo/tempo-real.ts';
import type { OpcoesDoTempoReal } from './opcoes.ts';

/** O que muda a resposta da API sobre uma sala. Presença, jogos e transmissões vêm na entrada dela. */
const MUDAM: ReadonlySet<NomeDeAnuncio> = new Set([
  'sala:atualizada',
  'sala:excluida',
  'sala:membros',
  'sala:membros-mudaram',
  'sala:canais',
  'sala:cargos',
  'sala:voz',
  'chat:mensagem',
  'chat:editada',
  'chat:apagada',
  'chat:reacoes',
]);

/**
 * Uma página lê as salas pela API enquanto a conexão ainda se abre. A mesma marca na leitura e na conexão prova que
 * nada se anunciou entre as duas, e a página não precisa ler tudo de novo.
 */
export function criarNovidades({ config }: Pick<OpcoesDoTempoReal, 'config'>) {
  const processo = nomeAoAcaso(6);
  const ultimas = new Map<string, number>();
  let anuncios = 0;
  return {
    anotar(evento: NomeDeAnuncio, dados: unknown): void {
      if (!MUDAM.has(evento)) return;
      const { salaId } = dados as { salaId: string };
      ultimas.set(salaId, ++anuncios);
    },
    marcaDe(salaIds: readonly string[]): string {
      // Uma instância não sabe o que as outras anunciaram.
      if (config.redisUrl) return nomeAoAcaso(6);
      return `${processo} ${salaIds.reduce((ultima, id) => Math.max(ultima, ultimas.get(id) ?? 0), 0)}`;
    },
  };
}
