import type { GrupoDeReacao } from './protocolo/registros.ts';

export interface LinhaDeReacao {
  /** A que a reação foi dada. */
  item: number;
  emoji: string;
  id: string;
  usuario: string;
}

/** As reações de cada item, os emojis e as pessoas na ordem em que as linhas vêm. */
export function agruparReacoes(linhas: readonly LinhaDeReacao[]): Map<number, GrupoDeReacao[]> {
  const porItem = new Map<number, GrupoDeReacao[]>();
  for (const { item, emoji, id, usuario } of linhas) {
    const grupos = porItem.get(item) ?? [];
    let grupo = grupos.find((outro) => outro.emoji === emoji);
    if (!grupo) {
      grupo = { emoji, usuarios: [] };
      grupos.push(grupo);
    }
    grupo.usuarios.push({ id, usuario });
    porItem.set(item, grupos);
  }
  return porItem;
}
