import type { Niveis } from '../niveis/index.ts';
import type { Notificacoes } from '../notificacoes/index.ts';
import type { TransmissaoDaPagina } from '../transmissao/index.ts';

/** As telas de outros recursos a que o menu da conta leva. */
export interface RecursosDaConta {
  notificacoes: Notificacoes;
  niveis: Niveis;
  transmissao: TransmissaoDaPagina;
  /** Para onde vai quem escolhe algo que é só de quem doou. */
  doar: () => void;
}
