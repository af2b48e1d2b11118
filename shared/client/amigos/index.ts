import type { Conversa } from '../conversa/index.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { ligarListas } from './listas.ts';

export interface OpcoesDosAmigos {
  conversa: Pick<Conversa, 'abrirSala' | 'mostrarInicio'>;
  abrirPerfil: AbrirPerfil;
  /** Liga para um amigo. */
  chamar?: (usuarioId: string) => void;
}

/** As pessoas da pessoa: os amigos no Início e as conversas diretas ao lado. */
export function ligarAmigos(nucleo: Nucleo, { conversa }: OpcoesDosAmigos) {
  const { pedir, tentar } = nucleo;
  const listas = ligarListas(nucleo);

  return {
    /** Abre na tela a conversa com alguém, e diz que sala é; nada quando não deu. */
    async abrirDmCom(usuarioId: string): Promise<string | null> {
      const resposta = await tentar(pedir('POST', '/dms', { usuarioId }));
      if (!resposta) return null;
      listas.acrescentar(resposta.dm);
      return (await conversa.abrirSala(resposta.dm.salaId)) ? resposta.dm.salaId : null;
    },
  };
}

export type AmigosDaPagina = ReturnType<typeof ligarAmigos>;
