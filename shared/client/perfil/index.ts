import { seguirLinha } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { OpcoesDoPerfil } from './cartao.ts';
import type { PessoaDoCartao } from './pessoa.ts';

/**
 * Abre o cartão de uma pessoa ao lado de quem a mostra. `vista` é o que se sabe dela ali: vale para quem não é da sala
 * aberta nem das listas da própria pessoa, como o autor de uma mensagem que já saiu da sala. `aoConversar` é de quem
 * está por cima da página, e sai da frente da conversa com a pessoa.
 */
export type AbrirPerfil = (
  usuarioId: string,
  ancora: HTMLElement,
  vista?: Omit<PessoaDoCartao, 'id'>,
  aoConversar?: () => void,
) => void;

export function ligarPerfil(nucleo: Nucleo, opcoes: OpcoesDoPerfil): AbrirPerfil {
  return async (usuarioId, ancora, vista, aoConversar) => {
    const linha = seguirLinha(ancora);
    const modulo = await nucleo.trazer(import('./cartao.ts'));
    modulo?.abrirCartao(nucleo, opcoes, { usuarioId, ancora: linha(), vista, aoConversar });
  };
}
