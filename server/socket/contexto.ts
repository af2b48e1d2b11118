import type { Conexoes } from './conexoes.ts';
import type { Envio } from './envio.ts';
import type { Funil } from './funil.ts';
import type { Limites } from './limites.ts';
import type { OpcoesDoTempoReal } from './opcoes.ts';

/** O chão de todas as partes do tempo real. O que uma parte usa de outra, ela pede à parte, pelo nome. */
export type Base = Required<OpcoesDoTempoReal> & Envio & Funil & { conexoes: Conexoes; limites: Limites };
