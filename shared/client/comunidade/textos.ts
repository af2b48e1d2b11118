/*
 * Turns community data into the short Portuguese texts the screens show: plurals, counters, times
 * and what someone did in a notice. The functions keep no state and work from their arguments,
 * except that `haQuanto` takes the present moment when none is given. The two date formatters are
 * built once and reused.
 */
import type { AvisoDaComunidade } from '../../protocolo/comunidade.ts';

export const CONTA_SUSPENSA =
  'Sua conta está suspensa da Comunidade por violar os Termos de Uso: você pode ver o mural, mas não publicar nem comentar.';

export const plural = (quantos: number, um: string, muitos: string): string =>
  `${quantos} ${quantos === 1 ? um : muitos}`;

/** O que cabe num contador; nada quando não há o que contar. */
export const contado = (quantos: number): string => (quantos > 99 ? '99+' : quantos > 0 ? String(quantos) : '');

const MINUTO_S = 60;
const HORA_S = 60 * MINUTO_S;
const DIA_S = 24 * HORA_S;
const DIA_E_MES = new Intl.DateTimeFormat('pt-BR', { day: '2-digit', month: 'short' });

/** Há quanto tempo foi; depois de uma semana, o dia. */
export function haQuanto(quando: number, agora = Date.now()): string {
  // A time ahead of this clock would give a negative age; it is held at 0 and reads "agora".
  const segundos = Math.max(0, Math.floor((agora - quando) / 1000));
  if (segundos < MINUTO_S) return 'agora';
  if (segundos < HORA_S) return `há ${Math.floor(segundos / MINUTO_S)} min`;
  if (segundos < DIA_S) return `há ${Math.floor(segundos / HORA_S)} h`;
  // Rounded down: one second short of a week is 604799 s, and divided by 86400 that gives 6 days.
  // From 604800 s on, the date takes over.
  if (segundos < 7 * DIA_S) return `há ${Math.floor(segundos / DIA_S)} d`;
  return DIA_E_MES.format(quando);
}

const POR_EXTENSO = new Intl.DateTimeFormat('pt-BR', { dateStyle: 'long', timeStyle: 'short' });
export const diaEHora = (quando: number): string => POR_EXTENSO.format(quando);

type Feito = Pick<AvisoDaComunidade, 'tipo' | 'comentario' | 'noComentario' | 'emoji'>;

/** O que alguém fez, como continuação do nome de quem fez. */
export function fraseDoAviso({ tipo, comentario, noComentario, emoji }: Feito): string {
  // A missing comment becomes an ellipsis, so the sentence doesn't end at the colon.
  const trecho = comentario === null ? '…' : `“${comentario}”`;
  if (tipo === 'comentario') return `comentou: ${trecho}`;
  if (tipo === 'resposta') return `respondeu seu comentário: ${trecho}`;
  // Whatever is neither a comment, a reply nor a reaction is worded as a like, so a new kind of
  // notice needs its own line above.
  if (tipo !== 'reacao') return 'curtiu sua publicação';
  const reagiu = `reagiu com ${emoji ?? ''}`;
  return noComentario ? `${reagiu} ao seu comentário: ${trecho}` : `${reagiu} à sua publicação`;
}

export function emojiDoAviso({ tipo, emoji }: Pick<Feito, 'tipo' | 'emoji'>): string {
  if (tipo === 'reacao') return emoji ?? '🙂';
  return tipo === 'curtida' ? '❤️' : '💬';
}
