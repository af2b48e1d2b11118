import { readFileSync } from 'node:fs';
import type { ServidorDeTeste } from '../../testes/servidor.ts';

const RODADAS = 5;

const numero = new Intl.NumberFormat('pt-BR', { maximumFractionDigits: 2 });

interface Medida {
  nome: string;
  /** Acima disto a medida falha. */
  teto: number;
  unidade: string;
  /** Mede uma vez. */
  rodada: () => number | Promise<number>;
}

/** Mede cinco vezes e mostra a mediana ao lado do teto. */
export async function medir({ nome, teto, unidade, rodada }: Medida): Promise<void> {
  const valores: number[] = [];
  for (let feitas = 0; feitas < RODADAS; feitas++) valores.push(await rodada());
  const mediana = valores.sort((a, b) => a - b)[Math.floor(RODADAS / 2)] ?? Number.NaN;
  const passou = mediana <= teto;
  if (!passou) process.exitCode = 1;
  console.log(
    `${passou ? '✓' : '✗'} ${nome}: ${numero.format(mediana)}${unidade} (no máximo ${numero.format(teto)}${unidade})`,
  );
}

type Trabalho = () => unknown;

async function duracao(trabalho: Trabalho): Promise<number> {
  const comeco = performance.now();
  await trabalho();
  return performance.now() - comeco;
}

/** Quantas vezes o tempo da referência o nosso leva, com os dois lado a lado em cada rodada. */
export async function comparar(opcoes: {
  nome: string;
  teto: number;
  nosso: Trabalho;
  referencia: Trabalho;
}): Promise<void> {
  const { nome, teto, nosso, referencia } = opcoes;
  await nosso();
  await referencia();
  const rodada = async () => (await duracao(nosso)) / (await duracao(referencia));
  await medir({ nome, teto, unidade: '×', rodada });
}

/** O processador que um servidor já gastou, em centésimos de segundo. */
export function processadorDe({ processo }: ServidorDeTeste): number {
  const campos = readFileSync(`/proc/${processo.pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? [];
  return Number(campos[11]) + Number(campos[12]);
}
