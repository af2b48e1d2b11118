/*
 * Checks how a request for music is read, which queries a client may send, and how durations are
 * written and read back. Each test is a table of inputs and expected results, with the cases on
 * both sides of a limit next to each other, such as 200 and 201 characters.
 */
import { expect, test } from 'vitest';
import { consultaPermitida } from '../../shared/yt-dlp.ts';
import { formatarDuracao, interpretar, lerTempo } from './textos.ts';

test('um link é só do YouTube, e só a página de uma playlist é uma playlist', () => {
  const youtube = 'https://www.youtube.com';
  // Well over the 200 characters a search may have: that limit doesn't apply to links.
  const comprido = `${youtube}/watch?v=${'x'.repeat(300)}`;
  const casos: [string, object][] = [
    [`<${youtube}/watch?v=a&list=b>`, { tipo: 'link', url: `${youtube}/watch?v=a&list=b`, playlist: false }],
    [`${youtube}/playlist?list=b`, { tipo: 'link', playlist: true }],
    ['HTTP://YOUTU.BE/a', { tipo: 'link', url: 'http://youtu.be/a', playlist: false }],
    [comprido, { tipo: 'link', url: comprido }],
    ['https://youtube.com.fora.test/a', { tipo: 'invalido' }],
    ['https://youtube.com:8080/a', { tipo: 'invalido' }],
    ['https://', { tipo: 'invalido', erro: 'Esse link não parece válido.' }],
    [' < > ', { tipo: 'invalido', erro: 'Diga o nome da música ou cole um link do YouTube.' }],
    [' -o /etc/x ', { tipo: 'busca', termo: '-o /etc/x' }],
    ['x'.repeat(200), { tipo: 'busca' }],
    ['x'.repeat(201), { tipo: 'invalido', erro: 'Esse nome está comprido demais.' }],
  ];
  // `toMatchObject` compares only the keys listed, so a case can leave out what it isn't about.
  for (const [texto, esperado] of casos) expect(interpretar(texto), texto).toMatchObject(esperado);
});

test('um aplicativo só busca no YouTube, e por https', () => {
  const casos: [string, boolean][] = [
    ['ytsearch1:', false],
    ['ytsearch1:a\nb', true],
    [`ytsearch1:${'x'.repeat(200)}`, true],
    [`ytsearch1:${'x'.repeat(201)}`, false],
    ['ytsearch9:a', false],
    ['https://music.youtube.com/watch?v=a', true],
    ['http://music.youtube.com/watch?v=a', false],
    ['https://fora.test/watch?v=a', false],
    ['file:///etc/passwd', false],
  ];
  expect(casos.map(([consulta]) => [consulta, consultaPermitida(consulta)])).toEqual(casos);
});

test('durações se escrevem e se leem', () => {
  // 187.9 is cut to 187, which is 3 × 60 + 7; 3753 is 3600 + 2 × 60 + 33.
  expect([0, -1, Number.NaN, 187.9, 3599, 3600, 3753].map(formatarDuracao)).toEqual([
    ...['0:00', '0:00', '0:00', '3:07', '59:59', '1:00:00', '1:02:33'],
  ]);
  // "1:99" is accepted and gives 60 + 99 = 159.
  expect([' 83 ', '1:23', '1:02:03', '1:99', '1:2:3:4', '1:234', 'a', ''].map(lerTempo)).toEqual([
    ...[83, 83, 3723, 159, null, null, null, null],
  ]);
});
