import type { Estado } from '../nucleo/estado.ts';

export type RelacaoNaPagina = 'amigo' | 'enviado' | 'recebido' | 'bloqueado';

/** Maria vira "maria#12345": é assim que se acha alguém. */
export const tagDe = ({ usuario, codigo }: { usuario: string; codigo: string | null }): string =>
  `${usuario}#${codigo ?? ''}`;

/** O que há entre a pessoa e outra. Quem a bloqueou não aparece em lista nenhuma. */
export function relacaoCom({ amizades }: Pick<Estado, 'amizades'>, usuarioId: string): RelacaoNaPagina | null {
  if (!amizades) return null;
  const esta = (lista: readonly { id: string }[]) => lista.some(({ id }) => id === usuarioId);
  if (esta(amizades.amigos)) return 'amigo';
  if (esta(amizades.enviados)) return 'enviado';
  if (esta(amizades.recebidos)) return 'recebido';
  return esta(amizades.bloqueados) ? 'bloqueado' : null;
}
