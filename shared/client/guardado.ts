/** Uma escolha guardada no aparelho, ou o padrão quando não há nada que se possa ler. */
export function lerLocal<T>(chave: string, padrao: T): T {
  try {
    return JSON.parse(localStorage.getItem(chave) ?? 'null') ?? padrao;
  } catch {
    return padrao;
  }
}

/** Falso quando não deu: sem armazenamento, ou com ele cheio, a escolha vale até a página fechar. */
export function gravarLocal(chave: string, valor: unknown): boolean {
  try {
    localStorage.setItem(chave, JSON.stringify(valor));
    return true;
  } catch {
    return false;
  }
}

/** Chaves que guardam um texto puro, e não JSON. */
export function lerTextoLocal(chave: string): string | null {
  try {
    return localStorage.getItem(chave);
  } catch {
    return null;
  }
}

/** Guarda um texto puro; `null` tira a chave do aparelho. */
export function gravarTextoLocal(chave: string, texto: string | null): void {
  try {
    if (texto === null) localStorage.removeItem(chave);
    else localStorage.setItem(chave, texto);
  } catch {
    // Sem armazenamento não há o que guardar nem o que esquecer.
  }
}

/** Tira do aparelho tudo o que começa assim. */
export function apagarLocais(prefixo: string): void {
  try {
    for (const chave of Object.keys(localStorage)) if (chave.startsWith(prefixo)) localStorage.removeItem(chave);
  } catch {
    // Sem armazenamento não há o que apagar.
  }
}
