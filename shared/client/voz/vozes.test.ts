/*
 * Feeds `voz:estado` events to `ligarVozes` and checks the two lists it keeps: who is in the call,
 * and who is in the channels of the open room.
 */
import { expect, test } from 'vitest';
import { ligacaoDeTeste } from '../../../testes/ligacao.ts';
import type { ParticipanteNaLista } from '../../protocolo/registros.ts';
import { criarEstado } from '../nucleo/estado.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { ligarVozes } from './vozes.ts';

test('a chamada se segue com outra sala aberta, e não se mistura com os canais dela', () => {
  const { ligacao, chegar } = ligacaoDeTeste();
  const pagina = criarEstado();
  ligarVozes({ pagina, ligacao } as Nucleo);
  const { estado, mudar } = pagina;
  const quem = (usuario: string) => [{ usuario }] as ParticipanteNaLista[];

  // Still entering: `canalId` is not set yet, so the event is matched to the call through
  // `entrandoEm`.
  mudar({ pedida: 'sala', chamada: { ...estado.chamada, entrandoEm: 'voz' } });
  chegar('voz:estado', { salaId: 'sala', canalId: 'voz', participantes: quem('ana') });
  mudar({ chamada: { ...estado.chamada, entrandoEm: null, canalId: 'voz' } });
  expect([estado.naChamada, estado.vozes]).toEqual([quem('ana'), { voz: quem('ana') }]);

  // The call stays in `sala` while `outra` is open, so `bia` reaches just `naChamada` and `caio`
  // just `vozes`.
  mudar({ pedida: 'outra', vozes: {} });
  chegar('voz:estado', { salaId: 'sala', canalId: 'voz', participantes: quem('bia') });
  chegar('voz:estado', { salaId: 'outra', canalId: 'x', participantes: quem('caio') });
  expect([estado.naChamada, estado.vozes]).toEqual([quem('bia'), { x: quem('caio') }]);
});
