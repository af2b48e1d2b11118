/*
 * Pins which strings are read as an invitation link, what code comes out, and which argument of a
 * command line is taken as the link.
 */
import { expect, test } from 'vitest';
import { lerLink, linkDeArgv } from './links.ts';

test.each([
  ['quorbel://convite/abcd1234', 'ABCD1234'],
  ['QUORBEL://convite/ABCD/mais?x=1', 'ABCD'],
  ['quorbel:///convite//%61bcd', 'ABCD'],
  [`quorbel://convite/${'A'.repeat(32)}`, 'A'.repeat(32)],
  [`quorbel://convite/${'A'.repeat(33)}`, null],
  ['quorbel://convite/abc', null],
  ['quorbel://convite', null],
  ['quorbel://CONVITE/abcd', null],
  ['quorbel://sala/abcd', null],
  ['quorbel://convite/ab%2Fcd', null],
  ['quorbel://convite/%E0%A4%A', null],
  ['https://convite/abcd', null],
  ['convite/abcd', null],
])('lê %s', (url, codigo) => {
  // `codigo &&` leaves a null row as null, so one table holds both accepted and refused links.
  expect(lerLink(url)).toEqual(codigo && { tipo: 'convite', codigo });
});

test('o link se acha entre os argumentos, em qualquer caixa', () => {
  expect(linkDeArgv(['Q.exe', undefined, '--x=quorbel://', 'Quorbel://a', 'quorbel://b'])).toBe('Quorbel://a');
  expect(linkDeArgv(['Q.exe'])).toBeUndefined();
});
