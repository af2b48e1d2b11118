export interface Novidade {
  /** Um emoji no começo é o ícone. */
  titulo: string;
  texto: string;
  /** Um arquivo da pasta das novidades. */
  imagem?: string;
}

/** O que mudou de uma vez. */
export interface Bloco {
  id: string;
  data: string;
  titulo: string;
  itens: readonly Novidade[];
}

/** Quantos dos outros blocos aparecem antes de se pedirem todos. */
const A_VISTA = 3;
const SEM_ICONE = '✦';
const COM_ICONE = /^(\p{Extended_Pictographic}[\p{Emoji_Component}\p{Extended_Pictographic}]*)\s*(.*)$/su;

/** Só o bloco mais novo se anuncia. */
export const temNova = (blocos: readonly Bloco[], vista: string | null): boolean =>
  blocos[0] !== undefined && blocos[0].id !== vista;

export function separarIcone(titulo: string): { icone: string; titulo: string } {
  const [, icone = SEM_ICONE, resto = titulo] = COM_ICONE.exec(titulo) ?? [];
  return { icone, titulo: resto };
}

/** Para onde se pode ir a partir de um bloco, e quantos ficaram por mostrar. */
export function outrosBlocos(blocos: readonly Bloco[], atual: Bloco, todos: boolean) {
  const outros = blocos.filter((bloco) => bloco !== atual);
  const aVista = todos ? outros : outros.slice(0, A_VISTA);
  return {
    rotulo: atual === blocos[0] ? 'Atualizações anteriores' : 'Outras atualizações',
    aVista: aVista.map((bloco) => ({ bloco, texto: bloco === blocos[0] ? '✨ Mais recente' : bloco.titulo })),
    escondidos: outros.length - aVista.length,
  };
}
