import type { EstadoDaPagina } from '../nucleo/estado.ts';

/**
 * Para uma transmissão que começa: escolher a tela ou a câmera demora, e quem sai da voz enquanto isso não volta ao ar.
 * Quem atende uma chamada noutra sala também saiu, a não ser que vá transmitir `para` ela. Pergunte depois de cada
 * espera.
 */
export function vigiarSaidaDaVoz({ estado }: EstadoDaPagina): (para?: string | null) => boolean {
  const antes = estado.chamada.salaId;
  let esteve = false;
  const saiu = (para?: string | null) => {
    const { canalId, entrandoEm, salaId } = estado.chamada;
    const esta = canalId !== null || entrandoEm !== null;
    esteve ||= esta;
    return (esteve && !esta) || (salaId !== null && salaId !== antes && salaId !== para);
  };
  saiu();
  return saiu;
}
