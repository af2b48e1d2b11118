/*
 * Exercises the shortcut registry against a fake system that keeps taken combinations in a `Map`.
 * `criar` gives each test a fresh map, the log lines and a spy for fired actions. The registry
 * remembers earlier calls, so the order of calls inside a test is part of what it checks.
 */
import { expect, test, vi } from 'vitest';
import type { AcaoDeAtalho } from '../desktop/ponte.ts';
import { criarAtalhosGlobais } from './atalhos.ts';

/** O sistema, com uma combinação de outro programa e uma tecla que ele não conhece. */
function criar() {
  const tomados = new Map<string, () => void>([['Ctrl+Shift+F1', () => {}]]);
  const linhas: string[] = [];
  const aoAcionar = vi.fn<(acao: AcaoDeAtalho) => void>();
  const globalShortcut = {
    register(acelerador: string, fazer: () => void) {
      // Refusal comes in two forms, a throw here and `false` below, and the registry must give
      // each its own message.
      if (acelerador === 'Pause') throw new TypeError('conversion failure');
      if (acelerador === 'Ctrl+Alt+T' || tomados.has(acelerador)) return false;
      tomados.set(acelerador, fazer);
      return true;
    },
    unregister: (acelerador: string) => void tomados.delete(acelerador),
  };
  const log = (...partes: unknown[]) => void linhas.push(partes.join(' '));
  return { tomados, linhas, aoAcionar, atalhos: criarAtalhosGlobais({ globalShortcut, aoAcionar, log }) };
}

test('cada combinação recusada tem o próprio motivo, e as outras valem', () => {
  const { atalhos, tomados, linhas, aoAcionar } = criar();
  // Order matters: `mic` takes F5 first, so `surdo` is the repeated one. The empty `janela` is
  // skipped and counts neither as registered nor as refused, hence 1 and 3 out of five entries.
  const mapa = { mic: 'F5', surdo: 'F5', transmitir: 'Ctrl+Alt+T', 'sair-voz': 'Pause', janela: '' };
  expect(atalhos.aplicar(mapa)).toEqual({
    registrados: { mic: 'F5' },
    erros: {
      surdo: 'Esse atalho já está sendo usado por outra ação do Quorbel.',
      transmitir: 'Outro programa (ou o próprio Windows) já está usando essa combinação.',
      'sair-voz': 'Essa tecla não pode ser usada como atalho. Tente outra.',
    },
  });
  expect(linhas).toEqual([
    'atalhos: erro ao registrar Pause TypeError: conversion failure',
    'atalhos: 1 registrado(s), 3 recusado(s)',
  ]);
  tomados.get('F5')?.();
  expect(aoAcionar).toHaveBeenCalledExactlyOnceWith('mic');
});

test('um mapa novo solta o anterior e só ele: a combinação da sobreposição continua', () => {
  const { atalhos, tomados } = criar();
  atalhos.aplicar({ mic: 'F5', surdo: 'F6' });
  // F6 passes from `surdo` to `mic`, which works only because the old map is released before the
  // new one is registered.
  atalhos.aplicar({ mic: 'F6' });
  expect([...tomados.keys()]).toEqual(['Ctrl+Shift+F1', 'F6']);
  atalhos.limpar();
  expect([[...tomados.keys()], atalhos.ativos()]).toEqual([['Ctrl+Shift+F1'], {}]);
});

test('em pausa nada se registra, e o fim dela traz o último mapa pedido', () => {
  const { atalhos, tomados } = criar();
  atalhos.aplicar({ mic: 'F5' });
  atalhos.pausar(true);
  expect(atalhos.aplicar({ mic: 'F7' })).toEqual({ registrados: {}, erros: {} });
  // Only the combination seeded by `criar` is left.
  expect(tomados.size).toBe(1);
  expect(atalhos.pausar(false)).toEqual({ registrados: { mic: 'F7' }, erros: {} });
});
