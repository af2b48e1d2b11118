import type { Procaudio } from '../native/procaudio/index.ts';
import type { MusicaOuvindo } from '../shared/protocolo/registros.ts';
import { cortar } from '../shared/regras/texto.ts';
import { tentar } from './tentar.ts';
import type { DetectorDeSpotify } from './tipos.ts';

const ARTISTA_MAX = 64;
const TITULO_MAX = 96;
const SEPARADOR = ' - ';

/** O que a janela mostra quando nada toca. */
const PARADO = /^(?:spotify(?: premium| free| family| duo)?|advertisement|anúncio|spotify - .*web player)$/is;
/** As janelas que o próprio programa esconde. */
const INTERNAS = /^(?:(?:default ime|msctfime ui|g|chrome legacy window)$|gdi\+ window)/i;

/** A música que um dos títulos conta, no jeito do Spotify: `Artista - Título`. */
export function musicaDosTitulos(titulos: readonly string[]): MusicaOuvindo | null {
  for (const cru of titulos) {
    const titulo = cru.trim();
    if (PARADO.test(titulo) || INTERNAS.test(titulo)) continue;
    const [artista = '', ...resto] = titulo.split(SEPARADOR);
    const musica = resto.join(SEPARADOR).trim();
    if (artista.trim() && musica) {
      return { artista: cortar(artista.trim(), ARTISTA_MAX), titulo: cortar(musica, TITULO_MAX) };
    }
  }
  return null;
}

interface Opcoes {
  nativo: Partial<Pick<Procaudio, 'windowTitlesOf'>> | null;
}

/** O que toca no Spotify deste computador, sem conta nenhuma: os títulos das janelas dele bastam. */
export function criarDetectorDeSpotify({ nativo }: Opcoes): DetectorDeSpotify {
  return {
    disponivel: Boolean(nativo?.windowTitlesOf),
    atual: () => musicaDosTitulos(tentar(() => nativo?.windowTitlesOf?.('spotify.exe'), [])),
  };
}
