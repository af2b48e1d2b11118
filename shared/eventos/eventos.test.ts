/*
 * Covers the life of an event: validation on saving, the choice of the current and next one, voice
 * time adding up to the prize, and the notice that follows. Every test starts with a fresh
 * database, two people and a clock at 1000 that it moves by assigning agora.
 */
import { beforeEach, expect, test } from 'vitest';
import { aceita } from '../../testes/cenario.ts';
import { criarPessoa } from '../../testes/tempo-real.ts';
import { Contas } from '../contas/index.ts';
import type { Banco } from '../db/banco.ts';
import { abrir } from '../db/index.ts';
import { Eventos } from './index.ts';

let agora: number;
let db: Banco;
let eventos: Eventos;

beforeEach(() => {
  agora = 1000;
  db = abrir(':memory:');
  for (const id of ['ana', 'bia']) criarPessoa(db, id);
  eventos = new Eventos(db, { now: () => agora });
});

/**
 * A valid base that begins exactly at the initial clock, so it is already running when saved. Its
 * goal of 2 minutes is 120 seconds of voice.
 */
const halloween = { nome: 'Halloween', inicio: 1000, fim: 9000, minutos: 2, premio: 'dragao' };

/**
 * Throws on refusal, so a broken setup shows its reason instead of failing later in an unrelated
 * expectation.
 */
function criar(mudanca: object = {}) {
  const salvo = eventos.salvar({ ...halloween, ...mudanca });
  if (!salvo.ok) throw new Error(salvo.erro);
  return salvo.evento;
}

test('um evento só se guarda com período, meta, prêmio e aparência que façam sentido', () => {
  const periodo = 'O fim precisa ser depois do começo.';
  const meta = 'A meta precisa ser de 1 a 1.440 minutos de voz.';
  const icone = 'O ícone é um emoji só (ex.: 🎃, 🎄).';
  // Each entry spoils one field of a valid event, and an explicit undefined erases the base value.
  // The family emoji looks like one symbol but has five code points, three people and two joiners,
  // over the limit of 4. The unknown id passes validation and fails because no row is updated.
  for (const [errado, motivo] of [
    [{ nome: ' x ' }, 'O nome precisa ter de 2 a 40 letras.'],
    [{ descricao: 'x'.repeat(301) }, 'O texto passa de 300 letras.'],
    [{ inicio: undefined }, periodo],
    [{ fim: Number.NaN }, periodo],
    [{ fim: 1000 }, periodo],
    [{ minutos: 1441 }, meta],
    [{ minutos: 1.5 }, meta],
    [{ minutos: undefined }, meta],
    [{ premio: 'ouro' }, 'Escolha a borda que é o prêmio.'],
    [{ premio: undefined }, 'Escolha a borda que é o prêmio.'],
    [{ icone: ' ' }, icone],
    [{ icone: '👨‍👩‍👧' }, icone],
    [{ enfeite: '🎃'.repeat(25) }, 'Os enfeites passam de 24 caracteres.'],
    [{ cor2: 'laranja' }, 'Cor inválida.'],
    [{ id: 'evento-0' }, 'Esse evento não existe mais.'],
  ] as const) {
    expect(aceita(eventos.salvar({ ...halloween, ...errado })), JSON.stringify(errado)).toBe(motivo);
  }
  expect(eventos.lista()).toEqual([]);

  const { id } = criar({ descricao: ' Uma\n noite ', enfeite: '🎃'.repeat(24), icone: '🕷️' });
  expect(id).toMatch(/^evento-[\da-f]{10}$/);
  const padrao = { descricao: '', icone: '🎉', cor: '#7c5cff', cor2: '#ff4fa3', enfeite: '', ativo: false };
  // Saving over an id replaces the whole event: the description, icon and ornaments left out here
  // go back to their defaults. The fractional end is rounded to 9000.
  expect(criar({ id, ativo: false, fim: 9000.4 })).toEqual({ ...halloween, ...padrao, id });
  expect(eventos.lista()).toEqual([{ ...halloween, ...padrao, id, participantes: 0, premiados: 0 }]);
  expect([aceita(eventos.remover(id)), aceita(eventos.remover(id))]).toEqual([true, 'Esse evento não existe mais.']);
});

test('só rola um evento por vez, do começo até o instante antes do fim', () => {
  const primeiro = criar();
  criar({ nome: 'Junto', inicio: 2000 });
  const depois = criar({ nome: 'Depois', inicio: 20_000, fim: 30_000 });
  const em = (ms: number) => {
    agora = ms;
    const { evento, proximo } = eventos.paraUsuario('ana');
    return [evento?.nome, proximo?.nome];
  };
  // Halloween and Junto overlap from 2000 on, and the one that began first wins. At 9000 both are
  // over, since the end is exclusive, and Depois becomes the next.
  expect([em(999), em(1000), em(8999), em(9000), em(30_000)]).toEqual([
    [undefined, 'Halloween'],
    ['Halloween', undefined],
    ['Halloween', undefined],
    [undefined, 'Depois'],
    [undefined, undefined],
  ]);
  eventos.salvar({ ...primeiro, ativo: false });
  eventos.salvar({ ...depois, ativo: false });
  expect([em(1500), em(2500), em(9000)]).toEqual([
    [undefined, 'Junto'],
    ['Junto', undefined],
    [undefined, undefined],
  ]);
});

test('o tempo em voz soma até a meta, e o prêmio vem uma vez só', () => {
  const contas = new Contas(db);
  expect(eventos.somar(['ana'], 60)).toBeNull();
  const { id } = criar();
  expect([eventos.somar([], 60), eventos.somar(['ana'], 0)]).toEqual([null, null]);
  contas.perfil.darPresente('bia', 'dragao');

  // Quem apagou a conta no meio da chamada não leva o minuto dos outros.
  const somar = (segundos: number) => eventos.somar(['ana', 'sumiu', 'bia', 'ana'], segundos)?.atualizados;
  // 59.6 rounds to 60. The repeated ana counts once, and sumiu, who has no account, is left out
  // without stopping bia.
  expect(somar(59.6)).toEqual([
    { usuarioId: 'ana', segundos: 60, concluiu: false },
    { usuarioId: 'bia', segundos: 60, concluiu: false },
  ]);
  expect(eventos.paraUsuario('ana').progresso).toEqual({ segundos: 60, concluido: false });
  // Makes the prize insert fail on the very minute that completes the goal. Progress must stay at
  // 60, otherwise ana would be marked as finished without the border.
  db.exec(`CREATE TRIGGER quebra BEFORE INSERT ON presentes BEGIN SELECT raise(ABORT, 'disco cheio'); END`);
  expect(() => somar(60)).toThrow('disco cheio');
  db.exec('DROP TRIGGER quebra');
  expect(eventos.progresso(id, 'ana')).toEqual({ segundos: 60, concluido: false });
  expect(somar(60)).toMatchObject([{ concluiu: true }, { concluiu: true }]);
  // Raising the goal doesn't reopen the event for those who finished: they are skipped and no time
  // is added.
  eventos.salvar({ ...halloween, id, minutos: 60 });
  expect(somar(60)).toEqual([]);

  expect([contas.perfil.especiaisDe('ana'), contas.perfil.especiaisDe('bia')]).toEqual([['dragao'], ['dragao']]);
  // The border bia already had keeps its first origin, as the prize doesn't overwrite it.
  expect(db.prepare('SELECT usuario_id AS quem, origem FROM presentes ORDER BY quem').all()).toEqual([
    { quem: 'ana', origem: 'evento' },
    { quem: 'bia', origem: 'presente' },
  ]);
  expect(eventos.lista()).toMatchObject([{ participantes: 2, premiados: 2 }]);
  // The event is over at this instant, yet the unseen prize still has to be announced.
  agora = 9000;
  expect(eventos.paraUsuario('ana')).toEqual({
    evento: null,
    progresso: null,
    proximo: null,
    premiosNovos: [{ evento: 'Halloween', premio: 'dragao', icone: '🎉' }],
  });
  eventos.marcarPremiosVistos('ana');
  expect([eventos.premiosNaoVistos('ana'), eventos.premiosNaoVistos('bia').length]).toEqual([[], 1]);
  // Removing the event takes its pending notices along, but not the borders already won.
  eventos.remover(id);
  expect([eventos.premiosNaoVistos('bia'), contas.perfil.especiaisDe('ana')]).toEqual([[], ['dragao']]);
});
