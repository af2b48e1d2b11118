/*
 * Checks who gets a push notice for a new chat message and how often, with a recorder in place of
 * real sending and a clock moved by hand.
 */
import { afterEach, expect, test } from 'vitest';
import { subirTempoReal, type TempoRealDeTeste } from '../../testes/tempo-real.ts';

let tr: TempoRealDeTeste;
afterEach(() => tr.fechar());

test('quem está fora é avisado de vez em quando, menos da sala que silenciou', async () => {
  tr = await subirTempoReal({ PUBLIC_URL: 'https://q.test/quorbel', CHAT_BURST: '100' });
  const avisados: [string, unknown][] = [];
  Object.defineProperty(tr.push, 'enviar', {
    value: async (id: string, aviso: unknown) => avisados.push([id, aviso]),
  });
  const { id: salaId } = tr.criarSala('ana', 'bia', 'caio', 'duda');
  tr.salas.silenciar(salaId, 'duda', true);
  const ana = await tr.ligar('ana');
  await tr.ligar('caio');
  await ana.pedir('sala:entrar', { salaId });
  const dizer = async (texto: string, passouMs = 0) => {
    tr.avancar(passouMs);
    await ana.pedir('chat:enviar', { salaId, texto });
    return avisados.splice(0);
  };
  const aviso = {
    titulo: 'ana em Sala #geral',
    corpo: 'oi',
    url: `https://q.test/quorbel/app?sala=${salaId}`,
    tag: `sala-${salaId}`,
  };
  // Ana and Caio are connected and Duda silenced the room, which leaves Bia.
  expect(await dizer('oi')).toEqual([['bia', aviso]]);
  // At 14,999 ms the 15-second wait still holds; one more millisecond completes it, and the
  // skipped message did not restart it.
  expect(await dizer('tem alguém?', 14_999)).toEqual([]);
  expect(await dizer('alô', 1)).toHaveLength(1);
});
