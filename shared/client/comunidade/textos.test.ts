/*
 * Pins down the short texts of the community: elapsed time, counters, the sentence and emoji of a
 * notice, and the post id found in a message. The cases sit mostly at the edges, where one second
 * or one unit changes the result.
 */
import { describe, expect, test } from 'vitest';
import { postNoTexto } from './cartao-no-chat.ts';
import { contado, emojiDoAviso, fraseDoAviso, haQuanto } from './textos.ts';

const S = 1000;
const MIN = 60 * S;
const H = 60 * MIN;
const D = 24 * H;

test('há quanto tempo foi', () => {
  // Months count from 0, so this is noon on 23 December, local time. Seven days earlier is the
  // 16th, the date expected below.
  const agora = new Date(2026, 11, 23, 12).getTime();
  const casos: [number, string][] = [
    [-5 * MIN, 'agora'],
    [59 * S, 'agora'],
    [60 * S, 'há 1 min'],
    [H - S, 'há 59 min'],
    [H, 'há 1 h'],
    [7 * D - S, 'há 6 d'],
  ];
  for (const [atras, texto] of casos) expect(haQuanto(agora - atras, agora)).toBe(texto);
  expect(haQuanto(agora - 7 * D, agora)).toMatch(/^16 de dez/);
});

test('um contador some em zero e não passa de dois algarismos', () => {
  expect([0, 1, 99, 100].map(contado)).toEqual(['', '1', '99', '99+']);
});

describe('o que alguém fez', () => {
  // Base for the notices: each row overrides only the fields its sentence depends on.
  const feito = { comentario: null, noComentario: false, emoji: null };
  test.each([
    [{ ...feito, tipo: 'curtida' as const }, 'curtiu sua publicação', '❤️'],
    [{ ...feito, tipo: 'comentario' as const, comentario: 'oi' }, 'comentou: “oi”', '💬'],
    [{ ...feito, tipo: 'resposta' as const }, 'respondeu seu comentário: …', '💬'],
    [{ ...feito, tipo: 'reacao' as const, emoji: '🔥' }, 'reagiu com 🔥 à sua publicação', '🔥'],
    [
      { tipo: 'reacao' as const, emoji: '😂', noComentario: true, comentario: 'culpado' },
      'reagiu com 😂 ao seu comentário: “culpado”',
      '😂',
    ],
  ])('%o', (aviso, frase, emoji) => {
    expect(fraseDoAviso(aviso)).toBe(frase);
    expect(emojiDoAviso(aviso)).toBe(emoji);
  });
});

test('a publicação de que um texto dá o endereço', () => {
  // With two addresses in the text the first one counts. An id followed by a letter, or one of 13
  // digits, gives null instead of a shortened number.
  expect(postNoTexto('Olha: https://quorbel.test/app?post=812 e /app?post=9')).toBe(812);
  expect(postNoTexto('/app?post=12x')).toBe(null);
  expect(postNoTexto('/app?post=1234567890123')).toBe(null);
});
