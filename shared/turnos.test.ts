/*
 * Checks the queue of `criarTurnos` against the real clock: the work holds the thread with
 * `ocupar`, and the tests compare how much of a heavy load ran before a light caller was served.
 * The limits are loose because timing varies between machines.
 */
import { expect, test } from 'vitest';
import { criarTurnos } from './turnos.ts';

/**
 * Spins instead of using a timer, because the queue charges for the time the thread is held.
 */
function ocupar(ms: number): void {
  const ate = performance.now() + ms;
  while (performance.now() < ate);
}

/** Pede muitas vezes em nome de alguém; responde quantas já foram atendidas. */
function insistir(
  turnos: ReturnType<typeof criarTurnos>,
  { vezes, ms, quem, semConta }: { vezes: number; ms: number; quem: (n: number) => string; semConta?: boolean },
): () => number {
  let feitas = 0;
  for (let n = 0; n < vezes; n++) {
    turnos.vez(quem(n), semConta).then(async () => {
      // O que vem depois de uma promessa já cumprida é o mesmo pedido.
      await null;
      ocupar(ms);
      feitas++;
    });
  }
  return () => feitas;
}

test('quem pede pouco passa na frente de quem pede muito, com uma conta, com várias ou com milhares de endereços', async () => {
  const ataques = {
    'uma conta': { vezes: 100, ms: 4, quem: () => 'mau' },
    'cinco contas': { vezes: 200, ms: 4, quem: (n: number) => `mau${n % 5}` },
    'um endereço': { vezes: 100, ms: 4, quem: () => '10.0.0.1', semConta: true },
    'um endereço para cada pedido': { vezes: 400, ms: 1, quem: (n: number) => `10.0.0.${n}`, semConta: true },
  };
  for (const [caso, ataque] of Object.entries(ataques)) {
    const turnos = criarTurnos();
    const feitas = insistir(turnos, ataque);
    // Cinco pedidos seguidos, também depois de ela já ter gasto um pouco.
    for (let n = 0; n < 5; n++) {
      await turnos.vez('ana');
      ocupar(1);
    }
    // Of 100 requests, fewer than 25 may have run by the time ana's five are done.
    expect(feitas(), caso).toBeLessThan(ataque.vezes / 4);
  }
});

test('atrás de uma fila de endereços que não acaba, quem tem conta não espera por ela', async () => {
  const turnos = criarTurnos();
  let feitas = 0;
  let insistindo = true;
  async function insistir(n: number): Promise<void> {
    for (let vez = 0; insistindo; vez++) {
      // A new address each time, so no single one builds up a cost of its own.
      await turnos.vez(`10.${vez}.${n}`, true);
      ocupar(0.5);
      feitas++;
    }
  }
  const todos = Array.from({ length: 300 }, (_, n) => insistir(n));
  while (feitas < 400) await turnos.vez('10.0.0.1', true);
  const antes = feitas;
  await turnos.vez('ana');
  expect(feitas - antes).toBeLessThan(100);
  // Without this the 300 loops would never end, nor would the wait below.
  insistindo = false;
  await Promise.all(todos);
});

test('conexões novas que custam caro não calam quem já espera', async () => {
  const turnos = criarTurnos();
  let voltas = 0;
  let chegam = true;
  // Announces a connection in each turn of the loop. At 20 ms a turn, the 100 ms limit is reached
  // after about five, so three requests stay well below 30.
  (function chegar() {
    turnos.aoChegar();
    ocupar(20);
    voltas++;
    if (chegam) setImmediate(chegar);
  })();
  for (let n = 0; n < 3; n++) await turnos.vez('ana');
  chegam = false;
  expect(voltas).toBeLessThan(30);
});

test('o que corre na hora só espera quando a pessoa já deve tempo, e continua em ordem', async () => {
  const turnos = criarTurnos();
  const feito: string[] = [];
  const fazer = (nome: string, ms: number) =>
    turnos.naHora('ana', () => {
      feito.push(nome);
      ocupar(ms);
    });
  // After 80 ms of work ana owes about 80 more, above the 50 tolerated, so the next job waits; the
  // third waits behind it.
  fazer('longo', 80);
  fazer('segundo', 0);
  fazer('terceiro', 0);
  turnos.naHora('bia', () => feito.push('de outra pessoa'));
  expect(feito).toEqual(['longo', 'de outra pessoa']);
  // Joins the end of ana's queue, so both waiting jobs have run when it resolves.
  await turnos.vez('ana');
  expect(feito).toEqual(['longo', 'de outra pessoa', 'segundo', 'terceiro']);
});
