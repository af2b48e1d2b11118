import type { Nucleo } from '../nucleo/nucleo.ts';
import type { abrirVisor } from './visor.ts';

/** Abre a imagem ou o vídeo na janela inteira. O visor só vem quando alguém o pede, e pode não vir. */
export async function verMidia(trazer: Nucleo['trazer'], ...midia: Parameters<typeof abrirVisor>): Promise<void> {
  (await trazer(import('./visor.ts')))?.abrirVisor(...midia);
}
