/*
 * Runs a table of sentences through partesComLinks and checks, for each, the addresses found, in
 * order, and that the pieces joined again give back the whole text.
 */
import { expect, test } from 'vitest';
import { partesComLinks } from './links.ts';

test('acha os links de um texto e deixa a pontuação da frase de fora', () => {
  const casos: [string, ...string[]][] = [
    ['veja https://x.test/a.', 'https://x.test/a'],
    ['(em https://x.test/wiki/Rio_(cidade))', 'https://x.test/wiki/Rio_(cidade)'],
    ['www.x.test e http://localhost:3000!', 'https://www.x.test/', 'http://localhost:3000/'],
    ['HTTPS://X.test/Ção "https://y.test"', 'https://x.test/%C3%87%C3%A3o', 'https://y.test/'],
    ['ftp://x.test javascript:alert(1) https://semponto www.'],
    ['ahttps://x.test _www.x.test éwww.x.test'],
  ];
  for (const [texto, ...esperados] of casos) {
    const partes = partesComLinks(texto);
    expect(partes.flatMap((parte) => ('href' in parte ? [parte.href] : []))).toEqual(esperados);
    expect(partes.map((parte) => ('link' in parte ? parte.link : parte.texto)).join('')).toBe(texto);
  }
});
