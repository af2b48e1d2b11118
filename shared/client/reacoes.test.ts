/*
 * Exercises `escolher` with promises the test settles by hand, so several choices for one place
 * can be pending at once and be answered out of order.
 */
import { expect, test } from 'vitest';
import { escolher } from './reacoes.ts';

test('só a última escolha de um lugar não se repete enquanto vai, e a resposta de uma anterior não a solta', async () => {
  const pedidas: string[] = [];
  const responder: (() => void)[] = [];
  const votar = (qual: string) =>
    escolher('enquete', qual, () => {
      pedidas.push(qual);
      return new Promise<void>((pronto) => responder.push(pronto));
    });
  const [primeira] = [votar('a'), votar('a'), votar('b'), votar('a')];
  expect(pedidas).toEqual(['a', 'b', 'a']);
  responder[0]?.();
  await primeira;
  // The first answer belonged to an older choice, so the latest 'a' is still pending and this
  // repeat is dropped.
  votar('a');
  expect(pedidas).toHaveLength(3);
  // Recusada ou perdida, ela pode ser pedida de novo.
  responder[2]?.();
  // A timer turn lets the `finally` inside `escolher` run first.
  await new Promise((volta) => setTimeout(volta));
  votar('a');
  expect(pedidas).toEqual(['a', 'b', 'a', 'a']);
});
