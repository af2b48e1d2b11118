interface Guardado<T> {
  valor: T;
  expira: number;
}

/** Respostas de fora guardadas na memória. Cheio, larga a que entrou primeiro. */
export class Cache<T> {
  private readonly guardados = new Map<string, Guardado<T>>();
  private readonly maximo: number;
  private readonly now: () => number;

  constructor(maximo: number, now: () => number) {
    this.maximo = maximo;
    this.now = now;
  }

  /** O que ainda vale desta chave. */
  ler(chave: string): Guardado<T> | undefined {
    const guardado = this.guardados.get(chave);
    return guardado && guardado.expira > this.now() ? guardado : undefined;
  }

  guardar(chave: string, valor: T, validadeMs: number): Guardado<T> {
    const [primeira] = this.guardados.keys();
    if (this.guardados.size >= this.maximo && primeira !== undefined) this.guardados.delete(primeira);
    const guardado = { valor, expira: this.now() + validadeMs };
    this.guardados.set(chave, guardado);
    return guardado;
  }

  /** Esquece tudo o que tem isto na chave. */
  esquecer(parte: string): void {
    for (const chave of [...this.guardados.keys()]) if (chave.includes(parte)) this.guardados.delete(chave);
  }
}
