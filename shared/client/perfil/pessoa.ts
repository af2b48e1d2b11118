import type { Membro, PessoaPublica } from '../../protocolo/registros.ts';
import type { PessoaComFoto } from '../avatares.ts';
import type { Estado } from '../nucleo/estado.ts';
import type { PessoaComSelos } from '../selos.ts';

/** Quem se mostra num cartão. O que não se sabe dela fica de fora. */
export type PessoaDoCartao = PessoaComFoto &
  PessoaComSelos &
  Partial<Pick<PessoaPublica, 'codigo' | 'xp' | 'bio' | 'steam'> & Pick<Membro, 'apelido' | 'nome_conta'>> & {
    id: string;
  };

/** O registro mais completo que a página tem de alguém; sem nenhum, o que sabia quem mostrou a pessoa. */
export function acharPessoa(
  { eu, detalhe, amizades, conversas }: Estado,
  usuarioId: string,
  vista?: Omit<PessoaDoCartao, 'id'>,
): PessoaDoCartao | null {
  if (eu?.id === usuarioId) return { ...eu, doador: eu.doadorTag ? eu.doadorNivel || 1 : 0 };
  const conhecidas: readonly (PessoaDoCartao | undefined)[] = [
    ...(detalhe?.dm ? [] : (detalhe?.membros ?? [])),
    detalhe?.dm?.outro,
    ...Object.values(amizades ?? {}).flat(),
    ...(conversas ?? []).map(({ outro }) => outro),
  ];
  return conhecidas.find((pessoa) => pessoa?.id === usuarioId) ?? (vista ? { ...vista, id: usuarioId } : null);
}
