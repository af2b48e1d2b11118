/**
 * Linhas que só se refazem quando muda o que mostram: com centenas de pessoas, uma que entra não pisca as outras, nem
 * tira o ponteiro ou o teclado de onde estão.
 */
export function guardadas<T>(desenhar: (item: T) => HTMLElement) {
  let antes = new Map<string, { mostra: string; elemento: HTMLElement }>();
  return (itens: readonly T[], chaveDe: (item: T) => string): HTMLElement[] => {
    const agora: typeof antes = new Map();
    for (const item of itens) {
      const [chave, mostra] = [chaveDe(item), JSON.stringify(item)];
      const linha = antes.get(chave);
      agora.set(chave, linha?.mostra === mostra ? linha : { mostra, elemento: desenhar(item) });
    }
    antes = agora;
    return [...agora.values()].map(({ elemento }) => elemento);
  };
}
