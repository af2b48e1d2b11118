export interface NivelDeDoador {
  nivel: number;
  /** O total, em centavos, a partir do qual o nível vale. */
  centavos: number;
  emoji: string;
  nome: string;
}

export const NIVEIS_DOADOR: readonly NivelDeDoador[] = [
  { nivel: 1, centavos: 500, emoji: '💜', nome: 'Apoiador' },
  { nivel: 2, centavos: 1000, emoji: '⚡', nome: 'Turbinador' },
  { nivel: 3, centavos: 1500, emoji: '🔥', nome: 'Chama Viva' },
  { nivel: 4, centavos: 2000, emoji: '💎', nome: 'Diamante' },
  { nivel: 5, centavos: 2500, emoji: '🌟', nome: 'Lenda Quorbel' },
];

/** Do total doado ao nível, de 0 a 5. */
export const nivelDoador = (centavos: number): number =>
  NIVEIS_DOADOR.findLast((nivel) => centavos >= nivel.centavos)?.nivel ?? 0;

export function proximoNivel(centavos: number): (NivelDeDoador & { faltam: number }) | null {
  const proximo = NIVEIS_DOADOR.find((nivel) => nivel.centavos > centavos);
  return proximo ? { ...proximo, faltam: proximo.centavos - centavos } : null;
}

export const infoNivel = (nivel: number): NivelDeDoador | undefined =>
  NIVEIS_DOADOR.find((linha) => linha.nivel === nivel);

const REAIS = new Intl.NumberFormat('pt-BR', { style: 'currency', currency: 'BRL' });

/** O valor por extenso em reais. Entre "R$" e o número vem um espaço que não quebra a linha. */
export const reais = (centavos: number): string => REAIS.format(centavos / 100);
