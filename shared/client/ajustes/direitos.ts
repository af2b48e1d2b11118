import type { Cargo } from '../../protocolo/registros.ts';
import type { MembroDaSala } from '../../protocolo/rotas.ts';
import { type Permissao, tem } from '../../regras/permissoes.ts';
import type { CascaDaSala } from '../cache-salas.ts';

/** O que a pessoa pode mudar nesta sala, agora. As telas escondem o resto, e o servidor confere tudo outra vez. */
export function direitosNa({ papel, eu, cargos }: CascaDaSala, euId: string | null) {
  const posso = (permissao: Permissao) => tem(eu.permissoes, permissao);
  const souEu = ({ id }: Pick<MembroDaSala, 'id'>) => id === euId;
  const acimaDe = ({ nivel }: MembroDaSala) => eu.nivel > nivel;
  const editarSala = papel !== 'membro' || posso('administrador');
  return {
    posso,
    souEu,
    acimaDe,
    editarSala,
    souDono: papel === 'dono',
    /** Com cargos na sala, qualquer um pode olhar quem manda em quê. */
    configurar:
      editarSala ||
      cargos.length > 0 ||
      (['gerenciar_cargos', 'gerenciar_canais', 'expulsar', 'gerenciar_apelidos'] as const).some(posso),
    mexerNoCargo: ({ posicao }: Pick<Cargo, 'posicao'>) => posso('gerenciar_cargos') && posicao < eu.nivel,
    /** Dar ou tirar dela os cargos em que a pessoa mexe. */
    darCargosA: (membro: MembroDaSala) => posso('gerenciar_cargos') && (souEu(membro) || acimaDe(membro)),
    /** Ninguém dá uma permissão que não tem; tirar um cargo não dá nenhuma. */
    podeDar: ({ permissoes }: Pick<Cargo, 'permissoes'>) => (permissoes & ~eu.permissoes) === 0,
    mudarApelidoDe: (membro: MembroDaSala) => souEu(membro) || (posso('gerenciar_apelidos') && acimaDe(membro)),
    /** Levá-lo a outro canal de voz, ou tirá-lo de lá. A si mesma a pessoa também se move sem isto. */
    mover: (membro: MembroDaSala) => posso('mover_membros') && (souEu(membro) || acimaDe(membro)),
    expulsar: (membro: MembroDaSala) =>
      posso('expulsar') && acimaDe(membro) && membro.papel !== 'dono' && !souEu(membro),
  };
}

export type Direitos = ReturnType<typeof direitosNa>;
