import { expect, test } from 'vitest';
import { limpar, repetidos } from './mapa.ts';
import { aceleradorDoEvento, motivoRecusa, paraTexto, type Tecla, valido } from './teclas.ts';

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
    [apertar('Backquote', '"', 'S'), 'Shift+`'],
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
  ];
  for (const [tecla, esperado] of casos) {
    const atalho = aceleradorDoEvento(tecla);
    expect(atalho, `${tecla.code} ${tecla.key}`).toBe(esperado);
    // O que se grava volta inteiro quando o aplicativo abre de novo.
    if (atalho) expect(valido(atalho), atalho).toBe(true);
  }
  expect(motivoRecusa(apertar('ShiftLeft', 'Shift', 'S'))).toBeNull();
  expect(motivoRecusa(apertar('KeyA', 'a'))).toMatch(/^"A" sozinha travaria/);
  expect(motivoRecusa(apertar('IntlRo', '/', 'C'))).toBe('Essa tecla não pode ser usada como atalho. Tente outra.');
  expect(paraTexto('Ctrl+Super+Return')).toBe('Ctrl + Win + Return');
});

test('do que estava guardado só fica o que ainda vale', () => {
  const guardado = {
    janela: 'Shift+Ctrl+M',
    mic: 'F5',
    surdo: 'M',
    'sair-voz': 'Ctrl+É',
    transmitir: 'Ctrl+',
    voar: 'F6',
    constructor: 'F7',
  };
  expect(limpar(guardado)).toEqual({ mic: 'F5', janela: 'Shift+Ctrl+M' });
  expect(limpar(null)).toEqual({});
  expect(repetidos({ mic: 'F5', surdo: 'F6', janela: 'F5' })).toEqual(new Set(['F5']));
});
