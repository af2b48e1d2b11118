import type { Cargo, LinhaDeCargo } from '../../protocolo/registros.ts';
import type { Tela } from './secao.ts';

/** O que se escreve de um cargo antes de salvar. */
export interface DadosDoCargo {
  nome: string;
  cor: string | null;
  separar: boolean;
  permissoes: number;
}

/** O cargo que se edita, para cada aba. */
export interface Edicao {
  tela: Tela;
  cargo: () => Cargo;
  escrito: () => DadosDoCargo;
  mudar: (campos: Partial<DadosDoCargo>) => void;
  pode: () => boolean;
}

/** Enche a área da aba, e devolve como acompanhar o que muda, sem tirar ninguém do campo em que está. */
export type Aba = (area: HTMLElement, edicao: Edicao) => () => void;

export const dadosDe = ({ nome, cor, separar, permissoes }: Cargo | LinhaDeCargo): DadosDoCargo => ({
  nome,
  cor: cor ?? null,
  separar: Boolean(separar),
  permissoes: permissoes ?? 0,
});

export const CAMPOS = ['nome', 'cor', 'separar', 'permissoes'] as const;

export function so<De extends object>(campos: readonly (keyof De)[], de: De): Partial<De> {
  const parte: Partial<De> = {};
  for (const campo of campos) parte[campo] = de[campo];
  return parte;
}

/**
 * O escrito sobre o que há de novo: o que a pessoa não mexeu acompanha o que mudou por fora, e cada permissão conta
 * sozinha. Sem isso, quem salva uma cor devolveria ao cargo um direito que outro acabou de tirar.
 */
export function juntar(escrito: DadosDoCargo, antes: DadosDoCargo, novo: DadosDoCargo): DadosDoCargo {
  const mexidas = escrito.permissoes ^ antes.permissoes;
  const mexidos = CAMPOS.filter((campo) => escrito[campo] !== antes[campo]);
  return {
    ...novo,
    ...so(mexidos, escrito),
    permissoes: (novo.permissoes & ~mexidas) | (escrito.permissoes & mexidas),
  };
}
