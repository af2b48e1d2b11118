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

const DIA_E_HORA = new Intl.DateTimeFormat('pt-BR', {
  day: '2-digit',
  month: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

/** O dia e a hora de uma doação, no relógio do aparelho. */
export const dataHora = (ms: number): string => DIA_E_HORA.format(ms);

/** Os valores que a tela de doação oferece, e entre quais outros se escolhe, em reais. */
export const VALORES = [5, 10, 15, 20, 25] as const;
export const MINIMO = 5;
export const MAXIMO = 5000;

export const ESTADOS = {
  pendente: 'Esperando confirmação',
  confirmada: 'Confirmada 💜',
  cancelada: 'Cancelada',
} as const;

/** Quem resolveu uma doação, quando foi o próprio serviço de pagamento. */
export const MERCADO_PAGO = 'mercadopago';

/** Quantas o painel do fundador recebe de uma vez. */
export const DOACOES_POR_VEZ = 200;

/** As marcas dos três primeiros lugares. */
export const MEDALHAS = ['🥇', '🥈', '🥉'] as const;

/** O valor que a pessoa escreveu, em centavos; NaN quando não é um valor. Página e servidor leem pela mesma regra. */
export function centavosDe(texto: string | null | undefined): number {
  const limpo = (texto ?? '').replace(/\s|R\$/gi, '').replace(',', '.');
  return /^\d+(\.\d{1,2})?$/.test(limpo) ? Math.round(Number(limpo) * 100) : Number.NaN;
}
