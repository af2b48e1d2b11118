/**
 * Quantos pixels pode ter uma imagem que todos veem, e uma que se abre. Por leve que o arquivo seja, cada pixel ocupa
 * quatro bytes em todos os navegadores que a mostram.
 */
export const PIXELS_MAX = { aVista: 16 * 1024 ** 2, aberta: 64 * 1024 ** 2 } as const;

export const pixelsDemais = (maximo: number) => `Imagem grande demais (máximo ${maximo / 1024 ** 2} megapixels).`;
