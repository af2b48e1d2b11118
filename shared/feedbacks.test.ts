/*
 * Runs `Feedbacks` against a fresh scenario database with a clock that moves when a test advances
 * it. The first test walks through the refusals of `enviar` and the edges of the daily limit. The
 * second takes three feedbacks from one person through reading, liking, losing the tag and
 * deletion, checking the filters and the unread count along the way.
 */
import { expect, test } from 'vitest';
import { aceita, criarCenario, dizer } from '../testes/cenario.ts';
import { Feedbacks } from './feedbacks.ts';

function criar() {
  let relogio = 1_000_000_000_000;
  const { db, entrar } = criarCenario();
  for (const quem of ['ana', 'bia']) entrar('s', quem);
  const feedbacks = new Feedbacks(db, { now: () => relogio });
  const enviar = (texto: unknown, tipo = 'ideia', quem = 'ana') => dizer(feedbacks.enviar(quem, tipo, texto), 'id');
  const avancar = (ms: number) => {
    relogio += ms;
  };
  return { db, feedbacks, enviar, avancar };
}

test('um feedback tem tipo, tamanho e um limite por dia, e nunca chega cortado', () => {
  const { enviar, avancar } = criar();
  expect(enviar('x'.repeat(10), 'elogio')).toBe('Escolha se é um feedback ou uma ideia.');
  // The NUL and the outer spaces do not count, so nine letters remain, one short of the minimum.
  expect([enviar(` \u0000${'x'.repeat(9)}  `), enviar(undefined)]).toEqual(
    Array(2).fill('Escreva pelo menos 10 letras.'),
  );
  expect(enviar('x'.repeat(2001))).toBe('Passou de 2000 letras.');
  // Both length limits are inclusive, and the refusals above used up none of the five places.
  for (const tamanho of [10, 2000, 10, 10, 10]) expect(enviar('x'.repeat(tamanho))).toBeTypeOf('number');
  const cheio = 'Você já mandou 5 hoje. Obrigado! Amanhã dá para mandar mais.';
  // At 24 h minus 1 ms the five still count. One millisecond later their time equals the cutoff,
  // and the strict comparison lets them go.
  avancar(24 * 3_600_000 - 1);
  expect(enviar('x'.repeat(10))).toBe(cheio);
  avancar(1);
  expect(enviar('x'.repeat(10))).toBeTypeOf('number');
});

test('cada feedback está num filtro só, e gostar de um dá a tag uma vez', () => {
  const { feedbacks, enviar, avancar } = criar();
  const [um, dois, tres] = ['primeiro feedback', 'segundo feedback', 'terceiro feedback'].map((texto) => {
    avancar(1000);
    return Number(enviar(texto));
  }) as [number, number, number];
  // `toString` exists on every object's prototype but is no filter, so it must fall back to the
  // unread list.
  const listas = () => ['novos', 'lidos', 'gostei', 'toString'].map((f) => feedbacks.listar(f).map(({ id }) => id));
  expect([listas(), feedbacks.novos()]).toEqual([[[tres, dois, um], [], [], [tres, dois, um]], 3]);
  feedbacks.marcarLido(um);
  const [lido] = feedbacks.listar('lidos');
  avancar(1000);
  feedbacks.marcarLido(um);
  expect(feedbacks.listar('lidos')).toEqual([lido]);

  const gostar = (id: number) => dizer(feedbacks.gostar(id), 'novo');
  // The last one is false because `um` has the same author as `dois`, who already got the tag.
  expect([gostar(dois), gostar(dois), gostar(um)]).toEqual([true, false, false]);
  expect([listas(), feedbacks.novos()]).toEqual([[[tres], [], [dois, um], [tres]], 1]);
  expect(feedbacks.listar('gostei')).toMatchObject([{ usuario_id: 'ana', usuario: 'ana', parceiro: true }, {}]);
  const tirar = () => aceita(feedbacks.tirarTag('ana'));
  expect([tirar(), tirar(), gostar(dois)]).toEqual([true, 'Essa pessoa não tem a tag.', true]);
  expect([aceita(feedbacks.apagar(um)), aceita(feedbacks.apagar(um))]).toEqual([true, 'Feedback não encontrado.']);
  expect([gostar(um), aceita(feedbacks.marcarLido(um))]).toEqual(Array(2).fill('Feedback não encontrado.'));
});
