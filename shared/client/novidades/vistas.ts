import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';
import { temNova } from './blocos.ts';
import { CHAVE_VISTA, NOVIDADES } from './tabela.ts';

/** Se este aparelho ainda não mostrou o bloco mais novo. */
export const haNova = (): boolean => temNova(NOVIDADES, lerTextoLocal(CHAVE_VISTA));

/** Quem acaba de chegar não usou o que mudou: para ele nada disso é novidade. */
export const marcarVistas = (): void => gravarTextoLocal(CHAVE_VISTA, NOVIDADES[0]?.id ?? null);
