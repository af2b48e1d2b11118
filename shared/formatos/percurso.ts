import { open } from 'node:fs/promises';

/** O máximo que se pode pedir de uma vez. */
export const JANELA = 64 * 1024;

interface Pedido {
  de: number;
  /** Quantos bytes são precisos. Vêm todos os que já estão à mão; menos, só no fim do arquivo. */
  minimo: number;
  /** O que se escrever nos bytes recebidos fica no arquivo. */
  muda?: boolean;
}

/** O caminho de um leitor por um arquivo, que não sabe se ele está na memória ou no disco. Os bytes valem até o próximo pedido. */
export type Percurso<T = void> = Generator<Pedido, T, Buffer>;

export function naMemoria<T>(percurso: Percurso<T>, conteudo: Buffer): T {
  let passo = percurso.next();
  while (!passo.done) passo = percurso.next(conteudo.subarray(passo.value.de));
  return passo.value;
}

/** Quem anda para a frente passa poucas vezes por cada pedaço do arquivo. Um feito para isso saltaria por minutos. */
const PASSAGENS_MAX = 4;
const SALTOS_MAX = 100;

/**
 * Uma janela de cada vez: por maior que o arquivo seja, os outros são atendidos no meio. Responde nada quando o caminho
 * é comprido demais para ele.
 */
export async function noDisco<T>(percurso: Percurso<T>, caminho: string): Promise<T | null> {
  const arquivo = await open(caminho, 'r+');
  const { size } = await arquivo.stat();
  let janelas = SALTOS_MAX + (PASSAGENS_MAX * size) / JANELA;
  const janela = Buffer.allocUnsafe(JANELA);
  let [inicio, lidos, mudou] = [0, 0, false];
  const gravar = async () => {
    if (mudou) await arquivo.write(janela, 0, lidos, inicio);
    mudou = false;
  };
  try {
    let passo = percurso.next();
    while (!passo.done) {
      const { de, minimo, muda = false } = passo.value;
      if (de < inicio || Math.min(de + minimo, size) > inicio + lidos) {
        await gravar();
        if (--janelas < 0) return null;
        inicio = de;
        lidos = (await arquivo.read(janela, 0, JANELA, de)).bytesRead;
      }
      mudou ||= muda;
      passo = percurso.next(janela.subarray(de - inicio, lidos));
    }
    await gravar();
    return passo.value;
  } finally {
    await arquivo.close();
  }
}

export function* apagar(de: number, ate = Number.POSITIVE_INFINITY): Percurso {
  for (let em = de; em < ate; ) {
    const bytes = (yield { de: em, minimo: 1, muda: true }).subarray(0, ate - em);
    if (bytes.length === 0) return;
    bytes.fill(0);
    em += bytes.length;
  }
}
