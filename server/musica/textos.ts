/*
 * Sorts what someone wrote into a link, a search or a refusal with its text, and converts between
 * seconds and clock time. The functions keep no state, and bad input comes back as a value, not as
 * an exception.
 */
import { BUSCA_MAX, HOSTS_YOUTUBE } from '../../shared/yt-dlp.ts';

/** O que se escreveu depois de `/play`. */
export type PedidoDeMusica =
  | { tipo: 'link'; url: string; playlist: boolean }
  | { tipo: 'busca'; termo: string }
  | { tipo: 'invalido'; erro: string };

const invalido = (erro: string): PedidoDeMusica => ({ tipo: 'invalido', erro });

export function interpretar(escrito: string): PedidoDeMusica {
  // Um link entre "<" e ">" é o mesmo link, sem prévia.
  const texto = escrito
    .trim()
    .replace(/^<(.+)>$/s, '$1')
    .trim();
  if (!texto) return invalido('Diga o nome da música ou cole um link do YouTube.');
  if (/^https?:\/\//i.test(texto)) {
    if (!URL.canParse(texto)) return invalido('Esse link não parece válido.');
    const { href, host, pathname, searchParams } = new URL(texto);
    // `host` keeps a port that isn't the default, so `youtube.com:8080` doesn't match
    // `youtube.com`.
    if (!HOSTS_YOUTUBE.has(host)) {
      return invalido('Por enquanto só toco links do YouTube — ou digite o nome da música.');
    }
    // `href` is normalised, with scheme and host in lower case.
    return { tipo: 'link', url: href, playlist: pathname === '/playlist' && searchParams.has('list') };
  }
  if (texto.length > BUSCA_MAX) return invalido('Esse nome está comprido demais.');
  return { tipo: 'busca', termo: texto };
}

const doisDigitos = (valor: number): string => String(valor).padStart(2, '0');

/** "3:07" ou "1:02:33". */
export function formatarDuracao(segundos: number): string {
  // NaN fails the comparison too, and becomes 0 like the negatives.
  const s = segundos > 0 ? Math.floor(segundos) : 0;
  const horas = Math.floor(s / 3600);
  const minutos = Math.floor((s % 3600) / 60);
  const resto = doisDigitos(s % 60);
  return horas > 0 ? `${horas}:${doisDigitos(minutos)}:${resto}` : `${minutos}:${resto}`;
}

/** "83", "1:23" ou "1:02:03", em segundos. */
export function lerTempo(texto: string): number | null {
  const escrito = texto.trim();
  if (!/^\d+(:\d{1,2}){0,2}$/.test(escrito)) return null;
  // Each part multiplies what came before by 60: "1:02:03" goes 1, 62, 3723.
  return escrito.split(':').reduce((total, parte) => total * 60 + Number(parte), 0);
}
