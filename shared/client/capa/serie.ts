import type { ResumoDeEstatisticas } from '../../protocolo/registros.ts';
import { numero } from '../../regras/niveis.ts';

const DIA_MS = 24 * 60 * 60 * 1000;
export const LARGURA = 600;
export const ALTURA = 160;
/** Até onde o desenho sobe: o alto fica livre para as marcas. */
const UTIL = 150;
const POUCOS_PONTOS = 3;
const POUCAS_HORAS = 12;

export const pessoas = (quantas: number): string => `${numero(quantas)} pessoa${quantas === 1 ? '' : 's'}`;

/** Uma hora cheia, como "23h"; depois dela vem "00h". */
export const hora = (qual: number): string => `${String(qual % 24).padStart(2, '0')}h`;

export interface Ponto {
  x: number;
  y: number;
  quantas: number;
  inicio: number;
}

/** A linha das últimas 24 horas, que termina em agora, e o lugar do pico. Com história de menos não há linha. */
export function linhaDoDia(
  { ultimas24h = [], online = 0, atualizadoEm }: Partial<ResumoDeEstatisticas>,
  agora = Date.now(),
): { pontos: Ponto[]; pico: Ponto } | null {
  const fim = atualizadoEm ?? agora;
  const serie = [...ultimas24h, [fim, online] as const];
  if (serie.length < POUCOS_PONTOS) return null;
  const topo = Math.ceil(Math.max(4, ...serie.map(([, quantas]) => quantas)) * 1.15);
  const pontos = serie.map(([inicio, quantas]) => ({
    inicio,
    quantas,
    x: Math.min(1, Math.max(0, (inicio - (fim - DIA_MS)) / DIA_MS)) * LARGURA,
    y: ALTURA - (quantas / topo) * UTIL,
  }));
  // Entre iguais, o que veio primeiro.
  const pico = pontos.reduce((maior, ponto) => (ponto.quantas > maior.quantas ? ponto : maior));
  return { pontos, pico };
}

/** O ponto mais perto; entre dois à mesma distância, o que veio primeiro. */
export const maisPerto = (pontos: readonly Ponto[], x: number): Ponto | undefined =>
  pontos.reduce<Ponto | undefined>(
    (perto, ponto) => (!perto || Math.abs(ponto.x - x) < Math.abs(perto.x - x) ? ponto : perto),
    undefined,
  );

export interface Semana {
  /** Dia da semana, começando no domingo, e hora → o pico de pessoas, ou nada quando não se sabe. */
  picoEm: (dia: number, hora: number) => number | undefined;
  maior: number;
  /** A hora de maior média; nenhuma numa semana vazia. */
  movimentada: number | null;
}

/** Os últimos sete dias hora a hora, no horário de quem olha. */
export function resumirSemana(semana: readonly (readonly [inicio: number, quantas: number])[] = []): Semana | null {
  if (semana.length < POUCAS_HORAS) return null;
  const picos = new Map<string, number>();
  const porHora = Array.from({ length: 24 }, () => ({ soma: 0, vezes: 0 }));
  let maior = 1;
  for (const [inicio, quantas] of semana) {
    const data = new Date(inicio);
    const chave = `${data.getDay()} ${data.getHours()}`;
    picos.set(chave, Math.max(picos.get(chave) ?? 0, quantas));
    const desta = porHora[data.getHours()];
    if (desta) {
      desta.soma += quantas;
      desta.vezes++;
    }
    maior = Math.max(maior, quantas);
  }
  let [movimentada, maiorMedia]: [number | null, number] = [null, 0];
  for (const [qual, { soma, vezes }] of porHora.entries()) {
    if (vezes === 0 || soma / vezes <= maiorMedia) continue;
    [movimentada, maiorMedia] = [qual, soma / vezes];
  }
  return { picoEm: (dia, qual) => picos.get(`${dia} ${qual}`), maior, movimentada };
}
