/*
 * Checks the wording of a poll's deadline and the counting of its votes, with the present time
 * passed in so that the results do not depend on the clock.
 */
import { expect, test } from 'vitest';
import { apurar, prazoDaEnquete } from './cartao.ts';

test('o prazo se diz cada vez mais por alto', () => {
  const [segundo, minuto, hora] = [1000, 60_000, 3_600_000];
  // 47.5 hours round to 48, which is already told in days: 48 / 24 = 2.
  const casos: [number, string][] = [
    [0, 'Enquete encerrada'],
    [30 * segundo, 'Termina em 1 min'],
    [59 * minuto + 30 * segundo, 'Termina em 1 h'],
    [90 * minuto, 'Termina em 2 h'],
    [47 * hora + 30 * minuto, 'Termina em 2 dias'],
    [60 * hora, 'Termina em 3 dias'],
    [168 * hora, 'Termina em 7 dias'],
  ];
  for (const [falta, texto] of casos) expect(prazoDaEnquete(1000 + falta, 1000), texto).toBe(texto);
});

test('a parte de cada resposta é das pessoas, e os empatados ganham juntos', () => {
  const apurada = (votos: string[][], terminaEm = 1) => {
    const { pessoas, respostas } = apurar(
      { opcoes: votos.map((quem) => ({ texto: 'x', votos: quem })), multipla: true, terminaEm },
      'ana',
      1,
    );
    return [
      pessoas,
      ...respostas.map(({ pct, minha, venceu }) => `${pct}${minha ? ' minha' : ''}${venceu ? ' !' : ''}`),
    ];
  };
  // Two people cast four votes, and 2 of 2 is 100% for both answers.
  expect(apurada([['ana', 'bia'], ['bia', 'ana'], []])).toEqual([2, '100 minha !', '100 minha !', '0']);
  // Still open at 1, as it ends at 2, so the tie has no winners.
  expect(apurada([['bia'], ['caio'], ['ana']], 2)).toEqual([3, '33', '33', '33 minha']);
  expect(apurada([[], []])).toEqual([0, '0', '0']);
});
