import type { Aviso } from '../ui/index.ts';

/** Uma escolha guardada no aparelho, ou o padrão quando não há nada que se possa ler. */
export function lerLocal<T>(chave: string, padrao: T): T {
  try {
    return JSON.parse(localStorage.getItem(chave) ?? 'null') ?? padrao;
  } catch {
    return padrao;
  }
}

export function gravarLocal(chave: string, valor: unknown): void {
  try {
    localStorage.setItem(chave, JSON.stringify(valor));
  } catch {
    // Sem armazenamento, a escolha vale até a página fechar.
  }
}

export async function copiarTexto(texto: string, aviso: Aviso, feito = 'Copiado.'): Promise<void> {
  try {
    await navigator.clipboard.writeText(texto);
    aviso(feito);
  } catch {
    aviso('Não consegui copiar.', true);
  }
}
