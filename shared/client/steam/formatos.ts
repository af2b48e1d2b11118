const UMA_CASA = new Intl.NumberFormat('pt-BR', { maximumFractionDigits: 1 });
const INTEIRO = new Intl.NumberFormat('pt-BR', { maximumFractionDigits: 0 });
const PAISES = new Intl.DisplayNames('pt-BR', { type: 'region' });
/** Daqui em diante um décimo de hora já não diz nada. */
const SEM_DECIMAL_MIN = 6000;

export function horas(minutos: number): string {
  if (minutos <= 0) return '0 h';
  if (minutos < 60) return `${minutos} min`;
  return `${(minutos < SEM_DECIMAL_MIN ? UMA_CASA : INTEIRO).format(minutos / 60)} h`;
}

/** O nome do país de um código de duas letras; de outra coisa, nada. */
export const pais = (codigo: string | null): string | null =>
  codigo && /^[A-Z]{2}$/.test(codigo) ? (PAISES.of(codigo) ?? codigo) : null;

export const dia = (ms: number): string => new Date(ms).toLocaleDateString('pt-BR');
