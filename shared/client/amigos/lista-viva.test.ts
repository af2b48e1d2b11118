/*
 * Checks how a live list reconciles an answer on its way with changes that arrive before it. The
 * helper holds back every request until the test answers it, which fixes the order of events.
 */
import { expect, test } from 'vitest';
import { listaViva } from './lista-viva.ts';

/** Uma lista cujas respostas o teste dá, uma de cada vez. */
function criar() {
  const respostas: ((lida: string[]) => void)[] = [];
  let tela: string[] | null = null;
  const lista = listaViva<string[]>({
    pedir: () => new Promise((responder) => respostas.push(responder)),
    atual: () => tela,
    mostrar: (nova) => {
      tela = nova;
    },
  });
  // Answers the oldest request still waiting. The timer lets the promise chain finish first, so
  // the expectations see the list after the answer was handled.
  async function responder(...lida: string[]): Promise<void> {
    respostas.shift()?.(lida);
    await new Promise((pronto) => setTimeout(pronto));
  }
  return { lista, responder, tela: () => tela, esperando: () => respostas.length };
}
const com = (novo: string) => (lista: string[]) => [...lista, novo];

test('o que muda durante uma leitura vale também para a resposta dela', async () => {
  const { lista, responder, tela, esperando } = criar();
  lista.ler();
  // Nothing is on screen yet, so the change is only kept to be applied to the answer.
  lista.mudar(com('online'));
  expect(tela()).toBeNull();
  await responder('ana');
  expect([tela(), esperando()]).toEqual([['ana', 'online'], 0]);

  // Só a leitura em curso recebe a mudança de novo.
  lista.ler();
  await responder('bia');
  expect(tela()).toEqual(['bia']);
});

test('uma resposta que pode ser de antes não desfaz o que a tela já sabe, e se lê outra vez', async () => {
  const { lista, responder, tela, esperando } = criar();
  lista.ler();
  await responder('uma');
  const leitura = lista.emDia();
  lista.somar(com('duas'));
  // Asking during a reading sends no second request at once, hence the single one waiting.
  lista.ler();
  expect(esperando()).toBe(1);
  await responder('uma');
  // The answer without "duas" is dropped and a new reading has already begun.
  expect([tela(), esperando()]).toEqual([['uma', 'duas'], 1]);
  await responder('uma', 'duas', 'três');
  await leitura;
  expect([tela(), esperando()]).toEqual([['uma', 'duas', 'três'], 0]);
});
