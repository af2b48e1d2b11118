const MEGAPIXEL = 1024 ** 2;

/**
 * Quantos pixels pode ter uma imagem. Por leve que o arquivo seja, cada um ocupa quatro bytes em todos os navegadores
 * que a mostram; numa que se mexe, desenham-se todos de novo a cada quadro.
 */
export const PIXELS_MAX = {
  /** Aparece sozinha por toda parte, e muitas de uma vez: fotos de pessoas e salas, bordas, figurinhas. */
  sempreAVista: { parada: 16 * MEGAPIXEL, mexendo: MEGAPIXEL },
  /** Cada pessoa passa por ela uma vez. */
  aVista: { parada: 16 * MEGAPIXEL, mexendo: 4 * MEGAPIXEL },
  /** A que se abre, e a que alguém mandou na conversa. */
  aberta: { parada: 64 * MEGAPIXEL, mexendo: 4 * MEGAPIXEL },
} as const;

export type Limite = (typeof PIXELS_MAX)[keyof typeof PIXELS_MAX];

/** Por que uma imagem pesa demais em quem a vê, ou nada. */
export function pesaDemais({ pixels, mexe }: { pixels: number; mexe: boolean }, limite: Limite): string | null {
  const [qual, maximo] = mexe ? ['Imagem animada', limite.mexendo] : ['Imagem', limite.parada];
  if (pixels <= maximo) return null;
  return `${qual} grande demais (máximo ${maximo / MEGAPIXEL} ${maximo === MEGAPIXEL ? 'megapixel' : 'megapixels'}).`;
}
