/*
 * Follows a transmission through its life: starting, watching, losing the transmitter, resuming,
 * expiring and moving to another Transmissoes instance. Time and membership are fakes that each
 * test changes by hand, so deadlines are checked to the millisecond without waiting. Within a test
 * the steps build on each other, and their order matters.
 */
import { expect, test } from 'vitest';
import { Transmissoes } from './transmissoes.ts';

/**
 * The clock starts at 1000 and moves when a test adds to it. Any socket except 'fora' counts as
 * being in the channel 'voz', and removing a name from membros takes away that account's
 * membership at once.
 */
function criar(gracaMs = 45_000) {
  const relogio = { agora: 1000 };
  const membros = new Set(['ana', 'bia', 'caio']);
  const opcoes = {
    ehMembro: (_sala: string, conta: string) => membros.has(conta),
    estaNoCanal: (canal: string, socket: string) => canal === 'voz' && socket !== 'fora',
    now: () => relogio.agora,
  };
  const transmissoes = new Transmissoes({ ...opcoes, gracaMs });
  const iniciar = (socket: string, extras = {}) =>
    transmissoes.iniciar(socket, { salaId: 's', canalId: 'voz', usuarioId: 'ana', ...extras });
  // Unwraps a start that must succeed; throwing here shows the refusal itself instead of a later
  // failure on a missing id.
  const noAr = (socket: string, extras = {}) => {
    const resultado = iniciar(socket, extras);
    if (!resultado.ok) throw new Error(resultado.erro);
    return resultado.transmissao;
  };
  return { relogio, membros, opcoes, transmissoes, iniciar, noAr };
}

const erro = (resultado: object) => ('erro' in resultado ? resultado.erro : 'ok');

test('cada conexão transmite uma tela e uma câmera, e a sala tem um limite de cada', () => {
  const { transmissoes, iniciar, noAr } = criar();
  // The emoji takes two UTF-16 units, so fonte has 81. The expected 79 letters show that the cut
  // drops it whole instead of leaving half.
  expect(noAr('h0', { titulo: '  a   b ', fonte: `${'x'.repeat(79)}😀` })).toMatchObject({
    titulo: 'a b',
    fonte: 'x'.repeat(79),
  });
  expect([
    erro(iniciar('h0')),
    erro(iniciar('h0', { tipo: 'camera' })),
    erro(iniciar('h0', { tipo: 'camera' })),
  ]).toEqual(['Você já está transmitindo.', 'ok', 'Sua câmera já está ligada.']);
  // With h0 this makes eight screens, and h9 would be the ninth. The camera of h0 is also on and
  // takes none of these places.
  for (let numero = 1; numero < 8; numero++) noAr(`h${numero}`, { titulo: ' ' });
  expect(erro(iniciar('h9'))).toBe('Já há transmissões demais nessa sala.');
  // The clock has not moved, so the place is freed at the disconnection and not at the end of the
  // grace period.
  transmissoes.desconectar('h1');
  expect(erro(iniciar('h9'))).toBe('ok');
  // The room is full again with h9, yet both get their own refusal: channel and membership are
  // checked before the limit.
  expect([erro(iniciar('fora')), erro(iniciar('x', { usuarioId: 'zé' }))]).toEqual([
    'Entre num canal de voz para transmitir.',
    'Você não participa dessa sala.',
  ]);
});

test('a queda do transmissor espera por ele até o prazo, e só ele a retoma', () => {
  const { relogio, membros, transmissoes, noAr } = criar();
  const { id, tokenRetomada } = noAr('host');
  expect(erro(transmissoes.assistir(id, 'host', 'ana'))).toBe('Você é o transmissor.');
  expect(transmissoes.assistir(id, 'fora', 'bia')).toMatchObject({ canalId: 'voz' });
  expect(erro(transmissoes.assistir(id, 'b', 'bia'))).toBe('ok');
  expect([transmissoes.podeSinalizar('host', 'b'), transmissoes.podeSinalizar('b', 'host')]).toEqual([true, true]);
  expect([transmissoes.podeSinalizar('b', 'c'), transmissoes.estaAssistindo('b')]).toEqual([false, true]);

  const retomar = (token: unknown, conta = 'ana') => erro(transmissoes.retomar(id, token, 'novo', conta));
  // Token and account are right here; what blocks the resumption is that 'host' is still
  // connected.
  expect(retomar(tokenRetomada)).toBe('Essa transmissão já tem um transmissor ativo.');
  transmissoes.desconectar('host');
  // While it waits, the transmission leaves the room's list but still exists: watching it answers
  // that the transmitter is reconnecting.
  expect(transmissoes.daSala('s')).toEqual([]);
  expect(erro(transmissoes.assistir(id, 'c', 'caio'))).toBe('O transmissor está reconectando.');
  // Exactly 45,000 ms after the drop it is still kept; further down, 45,001 ms is enough to
  // collect it.
  relogio.agora += 45_000;
  expect(transmissoes.coletar()).toEqual([]);
  // Um acento muda o tamanho em bytes sem mudar o do texto.
  expect([retomar(tokenRetomada, 'bia'), retomar(`é${tokenRetomada.slice(1)}`), retomar({})]).toEqual([
    'Essa transmissão não é sua.',
    'Token inválido.',
    'Token inválido.',
  ]);
  // A valid token does not replace membership, which is asked again when resuming.
  membros.delete('ana');
  expect(retomar(tokenRetomada)).toBe('Você não participa dessa sala.');
  membros.add('ana');
  // The spectator 'b' stayed attached through the drop and is counted again without a new
  // assistir.
  expect([retomar(tokenRetomada), transmissoes.daSala('s')[0]?.espectadores]).toEqual(['ok', 1]);

  transmissoes.desconectar('novo');
  relogio.agora += 45_001;
  expect(transmissoes.coletar()).toMatchObject([{ id }]);
  // 'b' never disconnected, so the zeros show that collecting also clears the spectators' entries.
  expect(transmissoes.estatisticas()).toEqual({ transmissoes: 0, espectadores: 0, sockets: 0 });
  // With no grace period the disconnection itself ends the transmission, with neither coletar nor
  // a clock change.
  const semGraca = criar(0);
  semGraca.noAr('host');
  semGraca.transmissoes.desconectar('host');
  expect(semGraca.transmissoes.estatisticas().transmissoes).toBe(0);
});

test('uma transmissão passa para a versão nova com os seus espectadores, uma vez cada', () => {
  const velha = criar();
  const { id, tokenRetomada } = velha.noAr('host');
  // Two sockets of the same account, which the export must list once, by account.
  for (const socket of ['b1', 'b2']) velha.transmissoes.assistir(id, socket, 'bia');
  const [exportada] = velha.transmissoes.exportar();
  expect(exportada).toMatchObject({ espectadores: ['bia'], tokenRetomada });

  const { transmissoes } = criar();
  for (const lixo of [null, 'x', {}, { ...exportada, tokenRetomada: '' }])
    expect(transmissoes.importar(lixo)).toBeNull();
  // The elements run in order: the first import takes the transmission in, and the second finds
  // its id already there and returns null.
  expect([transmissoes.importar(exportada)?.id, transmissoes.importar(exportada)]).toEqual([id, null]);
  // Nobody is sent back to a transmission that has no transmitter yet; the resumption below, with
  // the token from the old instance, opens the way.
  expect(transmissoes.paraReligar('bia', 'voz')).toEqual([]);
  transmissoes.retomar(id, tokenRetomada, 'novo', 'ana');
  // Asking uses up the entry: the first call returns the transmission and the second returns
  // nothing, so bia is reconnected once.
  expect([1, 2].map(() => transmissoes.paraReligar('bia', 'voz').length)).toEqual([1, 0]);
});
