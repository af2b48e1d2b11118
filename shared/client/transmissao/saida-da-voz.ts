import type { EstadoDaPagina } from '../nucleo/estado.ts';

/**
 * Para uma transmissão que começa: escolher a tela demora, e quem sai da voz enquanto isso não volta ao ar.
 * Pergunte depois de cada espera.
 */
export function vigiarSaidaDaVoz({ estado }: EstadoDaPagina): () => boolean {
  let esteve = false;
  const saiu = () => {
    const { canalId, entrandoEm } = estado.chamada;
    const esta = canalId !== null || entrandoEm !== null;
    esteve ||= esta;
    return esteve && !esta;
  };
  saiu();
  return saiu;
}
