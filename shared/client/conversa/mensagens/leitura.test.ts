/*
 * Drives criarLeitura with fake timers and a test connection, and compares the readings sent.
 * contadas empties pedidos as it reads, so each check sees only what went out since the one
 * before.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ligacaoDeTeste } from '../../../../testes/ligacao.ts';
import type { Mensagem } from '../../../protocolo/registros.ts';
import { criarLeitura } from './leitura.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test('a primeira leitura sai na hora, depois uma a cada dois segundos, e a última nunca se perde', () => {
  const { ligacao, pedidos } = ligacaoDeTeste();
  let ligada = true;
  const leitura = criarLeitura({ ...ligacao, conectada: () => ligada });
  const leu = (canal: string, id: number) => leitura.leu({ id, sala_id: 's', canal_id: canal } as Mensagem);
  const contadas = () =>
    pedidos.splice(0).map(([, dados]) => {
      const { canalId, mensagemId } = dados as { canalId: string; mensagemId: number };
      return `${canalId}${mensagemId}`;
    });

  // Message 1 goes out at once and starts the wait; 2 to 50 overwrite one another, so only a50 is
  // left when the 2000 ms end.
  for (let id = 1; id <= 50; id++) leu('a', id);
  expect(contadas()).toEqual(['a1']);
  vi.advanceTimersByTime(1999);
  expect(contadas()).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(contadas()).toEqual(['a50']);
  // Quem sai do canal não espera, e o que já saiu não sai de novo.
  leu('a', 51);
  leitura.soltar();
  leitura.soltar();
  leu('b', 52);
  expect(contadas()).toEqual(['a51', 'b52']);

  ligada = false;
  leu('b', 53);
  // The timer fires with no connection and b53 stays pending, so the next soltar can still send
  // it.
  vi.advanceTimersByTime(9000);
  expect(contadas()).toEqual([]);
  ligada = true;
  leitura.soltar();
  expect(contadas()).toEqual(['b53']);
});
