import { type Permissao, tem } from '../../regras/permissoes.ts';
import type { CascaDaSala } from '../cache-salas.ts';
import type { ContaPropria, MusicaOuvindo, StatusDePresenca } from '../protocolo/registros.ts';
import type { SalaNaTrilha } from '../protocolo/rotas.ts';

/** O que a página mostra agora. Uma conversa direta é uma sala de duas pessoas. */
export interface Estado {
  eu: ContaPropria | null;
  salas: SalaNaTrilha[];
  /** A sala ou conversa aberta; nada no Início. */
  detalhe: CascaDaSala | null;
  canalAtual: string | null;
  presencas: Record<string, StatusDePresenca>;
  /** Pessoa → o jogo dela. */
  atividades: Record<string, string>;
  ouvindo: Record<string, MusicaOuvindo>;
}

/** O estado da página e as perguntas que todo mundo faz a ele. */
export function criarEstado() {
  const estado: Estado = {
    eu: null,
    salas: [],
    detalhe: null,
    canalAtual: null,
    presencas: {},
    atividades: {},
    ouvindo: {},
  };
  return {
    estado,
    euId: () => estado.eu?.id ?? null,
    salaAtual: () => estado.detalhe?.sala.id ?? null,
    canalAtual: () => estado.canalAtual,
    modo: () => (estado.detalhe === null ? 'inicio' : estado.detalhe.dm === null ? 'sala' : 'dm'),
    canalAberto: () => estado.detalhe?.canais.find(({ id }) => id === estado.canalAtual) ?? null,
    statusDe: (usuarioId: string): StatusDePresenca => estado.presencas[usuarioId] ?? 'offline',
    /** Só numa sala: numa conversa direta ninguém manda em nada. */
    posso: (permissao: Permissao) => estado.detalhe?.dm === null && tem(estado.detalhe.eu.permissoes, permissao),
  };
}

export type EstadoDaPagina = ReturnType<typeof criarEstado>;
