/**
 * Linhas que só se refazem quando muda o que mostram: com centenas de pessoas, uma que entra não pisca as outras, nem
 * tira o ponteiro ou o teclado de onde estão. As que saem da lista esperam: quem procura alguém as traz logo de volta.
 */
export function guardadas<T>(desenhar: (item: T) => HTMLElement) {
  const feitas = new Map<string, { mostra: string; elemento: HTMLElement }>();
  return (itens: readonly T[], chaveDe: (item: T) => string): HTMLElement[] =>
    itens.map((item) => {
      const [chave, mostra] = [chaveDe(item), JSON.stringify(item)];
      const feita = feitas.get(chave);
      if (feita?.mostra === mostra) return feita.elemento;
      const elemento = desenhar(item);
      feitas.set(chave, { mostra, elemento });
      return elemento;
    });
}
