/*
 * Tests the play history against a database and a clock that moves only when a test moves it. Each
 * test builds its own scenario, plays games by registering a start and a stop, then reads back
 * through recentes and exportar. The cases cover totals and retention, hidden activity, and
 * sessions left open by a restart.
 */
import { expect, test } from 'vitest';
import { criarCenario } from '../../testes/cenario.ts';
import { Atividades, RETENCAO_MS } from './historico.ts';

const MINUTO = 60_000;

function cenario() {
  const relogio = { agora: 1_700_000_000_000 };
  const { db, entrar } = criarCenario();
  entrar('s', 'ana');
  // A second instance over the same database acts as a server restart, because the constructor
  // closes open sessions.
  const servico = () => new Atividades(db, { now: () => relogio.agora });
  const atividades = servico();
  /** Joga por um tempo e para. */
  function jogar(jogo: string, ms: number): void {
    atividades.registrar('ana', jogo);
    relogio.agora += ms;
    atividades.registrar('ana', null);
  }
  return { db, relogio, servico, atividades, jogar };
}

test('as partidas de um jogo se somam, os cinco últimos jogos aparecem, e o de agora não', () => {
  const { relogio, atividades, jogar } = cenario();
  for (const jogo of ['Antigo', 'Xadrez', 'B', 'C', 'D', 'E']) jogar(jogo, MINUTO);
  // With the earlier minute this makes 90.5 minutes, which rounds to the 91 expected below.
  jogar('Xadrez', 89.5 * MINUTO);
  const fim = relogio.agora;
  // Um minuto incompleto é engano; trocar de jogo termina um e começa o outro.
  jogar('Engano', MINUTO - 1);
  atividades.registrar('ana', 'Agora');
  // Repeating the current game changes nothing, so its session stays open with its first start
  // time.
  atividades.registrar('ana', 'Agora');
  expect(atividades.recentes('ana').map(({ jogo }) => jogo)).toEqual(['Xadrez', 'E', 'D', 'C', 'B']);
  expect(atividades.recentes('ana')[0]).toEqual({ jogo: 'Xadrez', ultimaVez: fim, minutos: 91 });
  expect(atividades.exportar('ana').at(-1)).toEqual({
    jogo: 'Agora',
    inicio: new Date(relogio.agora).toISOString(),
    fim: null,
  });

  // Exactly at the limit a session still counts; one millisecond later it doesn't.
  relogio.agora = fim + RETENCAO_MS;
  atividades.limpar();
  expect(atividades.recentes('ana').map(({ jogo }) => jogo)).toEqual(['Xadrez']);
  relogio.agora++;
  // Checked before limpar runs: recentes filters by age itself and doesn't depend on the cleanup.
  expect(atividades.recentes('ana')).toEqual([]);
  atividades.limpar();
  // The open session survives because its null end never compares as older than the limit.
  expect(atividades.exportar('ana').map(({ jogo }) => jogo)).toEqual(['Agora']);
});

test('quem não mostra o que joga não tem nada guardado, nem o de antes', () => {
  const { atividades, jogar } = cenario();
  jogar('Xadrez', MINUTO);
  // Left open on purpose, to show that hiding also deletes the session in progress.
  atividades.registrar('ana', 'Damas');
  atividades.definirVisivel('ana', false);
  expect(atividades.exportar('ana')).toEqual([]);
  jogar('Damas', MINUTO);
  expect(atividades.exportar('ana')).toEqual([]);
  atividades.definirVisivel('ana', true);
  expect(atividades.recentes('ana')).toEqual([]);
  jogar('Damas', MINUTO);
  expect(atividades.recentes('ana')).toHaveLength(1);
  // Uma conta que não existe não guarda nada.
  atividades.registrar('ninguém', 'Damas');
  expect(atividades.exportar('ninguém')).toEqual([]);
});

test('uma partida que o servidor deixou aberta termina onde começou', () => {
  const { relogio, servico, atividades } = cenario();
  atividades.registrar('ana', 'Xadrez');
  const inicio = relogio.agora;
  relogio.agora += MINUTO;
  // The minute that passed is not counted, since the end is set to the start.
  expect(servico().recentes('ana')).toEqual([{ jogo: 'Xadrez', ultimaVez: inicio, minutos: 0 }]);
});
