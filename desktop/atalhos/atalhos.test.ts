/*
 * Checks how a key press becomes a combination, how that combination is named on screen and what
 * survives from a stored map. Presses are plain objects with the fields the code reads, so no real
 * keyboard event is needed. The layout names live in module state, which is why the test that
 * loads them also empties them before it ends.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { limpar, repetidos } from './mapa.ts';
import { aceleradorDoEvento, conhecerTeclado, motivoRecusa, paraTexto, type Tecla, valido } from './teclas.ts';

// Puts the real navigator back even when a test fails halfway. It does not clear the names
// conhecerTeclado has already loaded.
afterEach(() => vi.unstubAllGlobals());

/**
 * Each letter in segurando is a held modifier: C for Ctrl, A for Alt, S for Shift, M for Meta.
 * Their order does not matter: SC still gives Ctrl+Shift.
 */
const apertar = (code: string, key: string, segurando = ''): Tecla => ({
  code,
  key,
  ctrlKey: segurando.includes('C'),
  altKey: segurando.includes('A'),
  shiftKey: segurando.includes('S'),
  metaKey: segurando.includes('M'),
});

test('cada tecla vira a combinação que a casca entende, qualquer que seja o idioma do teclado', () => {
  const casos: [Tecla, string | null][] = [
    [apertar('KeyM', 'm', 'SC'), 'Ctrl+Shift+M'],
    [apertar('Backquote', "'", 'C'), 'Ctrl+`'],
    [apertar('F24', 'F24'), 'F24'],
    [apertar('Numpad7', 'Home'), 'num7'],
    [apertar('NumpadEnter', 'Enter', 'M'), 'Super+Return'],
    // O Ç do teclado brasileiro fica onde outros têm o ponto e vírgula; a tecla "/?" dele não fica em lugar nenhum.
    [apertar('Semicolon', 'ç', 'A'), 'Alt+;'],
    [apertar('IntlRo', '/', 'C'), null],
    [apertar('Unidentified', 'é', 'C'), null],
    [apertar('Unidentified', 'e', 'C'), 'Ctrl+E'],
    [apertar('ShiftLeft', 'Shift', 'S'), null],
    [apertar('KeyA', 'a'), null],
    [apertar('Digit1', '1'), null],
    // Com Shift ainda se escreve: a letra maiúscula, as aspas, outra linha.
    [apertar('KeyA', 'A', 'S'), null],
    [apertar('Backquote', '"', 'S'), null],
    [apertar('Enter', 'Enter', 'S'), null],
    [apertar('KeyA', 'A', 'SA'), 'Alt+Shift+A'],
    [apertar('ArrowUp', 'ArrowUp', 'S'), 'Shift+Up'],
    [apertar('F5', 'F5', 'S'), 'Shift+F5'],
  ];
  for (const [tecla, esperado] of casos) {
    const atalho = aceleradorDoEvento(tecla);
    expect(atalho, `${tecla.code} ${tecla.key}`).toBe(esperado);
    // O que se grava volta inteiro quando o aplicativo abre de novo.
    if (atalho) expect(valido(atalho), atalho).toBe(true);
  }
  // A modifier alone is an unfinished combination, so there is no reason to show. IntlRo has no
  // name in the table and its key is neither letter nor digit, hence the general message.
  expect(motivoRecusa(apertar('ShiftLeft', 'Shift', 'S'))).toBeNull();
  expect(motivoRecusa(apertar('KeyA', 'a'))).toMatch(/^"A" sozinha travaria/);
  expect(motivoRecusa(apertar('KeyA', 'A', 'S'))).toMatch(/^"Shift \+ A" travaria/);
  expect(motivoRecusa(apertar('IntlRo', '/', 'C'))).toBe('Essa tecla não pode ser usada como atalho. Tente outra.');
  expect(paraTexto('Ctrl+Super+Return')).toBe('Ctrl + Win + Return');
});

test('cada tecla se chama como no teclado da pessoa', async () => {
  expect(paraTexto('Ctrl+;')).toBe('Ctrl + ;');
  // The same sign can mean two keys: here the shell's ; shows as Ç, while its / shows as ;. KeyA
  // is not in the key table, so its entry is ignored and A stays A.
  const brasileiro = new Map(Object.entries({ Semicolon: 'ç', Backquote: "'", Slash: ';', KeyA: 'a' }));
  vi.stubGlobal('navigator', { keyboard: { getLayoutMap: async () => brasileiro } });
  await conhecerTeclado();
  expect(['Ctrl+;', 'Alt+`', 'Ctrl+/', 'Ctrl+A', 'Ctrl+Shift+F1'].map(paraTexto)).toEqual([
    'Ctrl + Ç',
    "Alt + '",
    'Ctrl + ;',
    'Ctrl + A',
    'Ctrl + Shift + F1',
  ]);
  expect(motivoRecusa(apertar('Semicolon', 'ç'))).toMatch(/^"Ç" sozinha/);
  // Without a keyboard API the names are rebuilt as an empty map, so signs show again as the shell
  // writes them.
  vi.stubGlobal('navigator', {});
  await conhecerTeclado();
  expect(paraTexto('Ctrl+;')).toBe('Ctrl + ;');
});

test('do que estava guardado só fica o que ainda vale', () => {
  // M and Shift+M would still type a letter, Ctrl+ has no key after the plus, and voar and
  // constructor are not actions. Shift+Ctrl+M stays as written, because the order of modifiers is
  // not checked.
  const guardado = {
    janela: 'Shift+Ctrl+M',
    mic: 'F5',
    surdo: 'M',
    'sair-voz': 'Shift+M',
    transmitir: 'Ctrl+',
    voar: 'F6',
    constructor: 'F7',
  };
  expect(limpar(guardado)).toEqual({ mic: 'F5', janela: 'Shift+Ctrl+M' });
  expect(limpar(null)).toEqual({});
  expect(repetidos({ mic: 'F5', surdo: 'F6', janela: 'F5' })).toEqual(new Set(['F5']));
});
