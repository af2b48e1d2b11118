/*
 * Checks the unit limits and decimal comma of `bytesLegiveis`: 2,306,867 / 1,048,576 rounds to 2,2
 * MB.
 */
import { expect, test } from 'vitest';
import { bytesLegiveis } from './mostrar.ts';

test('o tamanho de um arquivo se escreve como no Brasil', () => {
  const tamanhos = [0, 1023, 1024, 10_240, 1_048_576, 2_306_867];
  expect(tamanhos.map(bytesLegiveis)).toEqual(['0 B', '1023 B', '1 KB', '10 KB', '1,0 MB', '2,2 MB']);
});
