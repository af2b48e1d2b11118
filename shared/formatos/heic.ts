import { type Caixa, caixaEm } from './caixas.ts';
import { apagar, JANELA, naMemoria, type Percurso } from './percurso.ts';

/** O que a foto traz além da imagem: o que a câmera anotou, e o que os programas anotaram depois. */
const ANOTACOES = new Set(['Exif', 'mime']);

interface Trecho {
  de: number;
  ate: number;
}

function* caixasEm(de: number, ate: number): Percurso<Caixa[]> {
  const achadas: Caixa[] = [];
  for (let caixa = yield* caixaEm(de, ate); caixa; caixa = yield* caixaEm(caixa.ate, ate)) achadas.push(caixa);
  return achadas;
}
const caixasDe = (bytes: Buffer, de: number) => naMemoria(caixasEm(de, bytes.length), bytes);

/** Os números de quem tem anotações dentro. */
function anotados(itens: Buffer): Set<number> {
  const achados = new Set<number>();
  for (const { de } of caixasDe(itens, itens[0] === 0 ? 6 : 8)) {
    const doNumero = itens[de] === 2 ? 2 : 4;
    const tipo = de + 4 + doNumero + 2;
    if (ANOTACOES.has(itens.toString('latin1', tipo, tipo + 4))) achados.add(itens.readUIntBE(de + 4, doNumero));
  }
  return achados;
}

/** Onde no arquivo estão estes itens. */
function trechosDe(quais: Set<number>, lugares: Buffer): Trecho[] {
  let em = 4;
  const ler = (bytes: number) => {
    em += bytes;
    if (bytes === 0) return 0;
    return bytes === 8 ? Number(lugares.readBigUInt64BE(em - 8)) : lugares.readUIntBE(em - bytes, bytes);
  };
  const versao = lugares.readUInt8(0);
  const [umas, outras] = [ler(1), ler(1)];
  const [daPosicao, doTamanho, daBase] = [umas >> 4, umas & 15, outras >> 4];
  const doIndice = versao > 0 ? outras & 15 : 0;
  const trechos: Trecho[] = [];
  if (doTamanho === 0) return trechos;
  for (let itens = ler(versao < 2 ? 2 : 4); itens > 0; itens--) {
    const numero = ler(versao < 2 ? 2 : 4);
    const noArquivo = versao === 0 || (ler(2) & 15) === 0;
    // Em qual arquivo, que é sempre este.
    ler(2);
    const base = ler(daBase);
    for (let pedacos = ler(2); pedacos > 0; pedacos--) {
      ler(doIndice);
      const de = base + ler(daPosicao);
      const ate = de + ler(doTamanho);
      if (noArquivo && quais.has(numero)) trechos.push({ de, ate });
    }
  }
  return trechos;
}

function anotacoesDe(indice: Buffer): Trecho[] {
  const parte = (nome: string) => {
    const caixa = caixasDe(indice, 4).find((cada) => cada.nome === nome);
    return indice.subarray(caixa?.de ?? 0, caixa?.ate ?? 0);
  };
  try {
    return trechosDe(anotados(parte('iinf')), parte('iloc'));
  } catch {
    // Um índice quebrado aponta para fora dele mesmo.
    return [];
  }
}

/** As fotos de iPhones. Para que lado elas se viram não está nas anotações. */
export function* limparHeic(tamanho: number): Percurso {
  let caixa = yield* caixaEm(0, tamanho);
  // O índice é um só.
  while (caixa && caixa.nome !== 'meta') caixa = yield* caixaEm(caixa.ate, tamanho);
  const doIndice = caixa ? caixa.ate - caixa.de : 0;
  if (!caixa || doIndice > JANELA) return;
  const indice = Buffer.from((yield { de: caixa.de, minimo: doIndice }).subarray(0, doIndice));
  let apagados = 0;
  for (const { de, ate } of anotacoesDe(indice)) {
    apagados += ate - de;
    // Trechos que se repetem fariam escrever o arquivo inteiro milhares de vezes.
    if (apagados > tamanho) return;
    yield* apagar(de, ate);
  }
}
