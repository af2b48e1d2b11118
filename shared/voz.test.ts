/*
 * Checks who may enter, share and leave voice channels, with a fixed map of channels that accepts
 * any account. The `entrar` helper takes the account from the first letter of the connection's id,
 * so 'a' and 'a-celular' are two devices of one person.
 */
import { expect, test } from 'vitest';
import type { LinhaDeCanal } from './protocolo/registros.ts';
import { Voz } from './voz.ts';

const pessoa = (id: string) => ({ id, usuario: id, cor: '#fff', avatar: null });

function voz() {
  // The room also comes from the first letter: a1 and a2 share one, b1 is in another.
  const canal = (id: string, tipo: string) => ({ id, tipo, sala_id: `sala de ${id[0]}`, nome: id }) as LinhaDeCanal;
  const canais = new Map(['a1', 'a2', 'b1'].map((id) => [id, canal(id, 'voz')]));
  canais.set('texto', canal('texto', 'texto'));
  const registro = new Voz({ canalDoMembro: (id) => canais.get(id) });
  const entrar = (socketId: string, canalId: string, extras = {}) =>
    registro.entrar(socketId, { canalId, usuario: pessoa(socketId[0] ?? ''), ...extras });
  return { registro, entrar };
}

test('um canal cheio só abre lugar para o outro aparelho de quem já está nele', () => {
  const { registro, entrar } = voz();
  // Eleven people, and the bot below takes the twelfth place.
  for (const letra of 'abcdefghijk') entrar(letra, 'a1');
  registro.entrar('bot', { canalId: 'a1', usuario: pessoa('bot-musica'), bot: true });
  expect(entrar('z', 'a1')).toEqual({ ok: false, erro: 'Esse canal de voz está cheio (máximo 12).' });
  expect(entrar('a-celular', 'a1', { retomar: true })).toMatchObject({ outroAparelho: true });
  // The old device leaves as the new one enters, so the total stays at 12.
  expect(entrar('a-celular', 'a1')).toMatchObject({ ok: true, substituidos: [{ socketId: 'a', salaId: 'sala de a' }] });
  expect([registro.canalDoSocket('a'), registro.estatisticas().emVoz]).toEqual([null, 12]);
  expect(entrar('z', 'texto')).toMatchObject({ erro: 'Esse canal não é de voz.' });
  expect(entrar('z', 'x')).toMatchObject({ erro: 'Canal não encontrado.' });
});

test('trocar de canal deixa o anterior, e só quem divide um canal se sinaliza', () => {
  const { registro, entrar } = voz();
  entrar('a', 'a1');
  entrar('b', 'a1');
  expect([registro.podeSinalizar('a', 'b'), registro.podeSinalizar('a', 'a')]).toEqual([true, false]);
  const mudou = entrar('a', 'a2', { surdo: true });
  expect(mudou).toMatchObject({ ok: true, jaPresentes: [] });
  expect(registro.podeSinalizar('a', 'b')).toBe(false);
  expect(Object.keys(registro.daSala('sala de a'))).toEqual(['a1', 'a2']);
  expect(registro.doCanal('a2')[0]).not.toHaveProperty('salaId');
  // 'não' isn't a boolean and is ignored; the microphone stays muted from entering deafened.
  registro.definirEstado('a', { surdo: false, mudo: 'não' });
  expect(registro.participanteDoSocket('a')).toMatchObject({ mudo: true, surdo: false });
  // Evaluated left to right: emptying a2 already removed 'a', so `sair` finds nobody.
  expect([registro.esvaziarCanal('a2').length, registro.sair('a'), registro.canalDoSocket('b')]).toEqual([
    1,
    null,
    'a1',
  ]);
});

test('só ganha experiência quem ouve e tem companhia de gente', () => {
  const { registro, entrar } = voz();
  entrar('a', 'a1');
  entrar('b', 'a1', { surdo: true });
  entrar('c', 'b1');
  registro.entrar('bot', { canalId: 'b1', usuario: pessoa('bot-musica'), bot: true });
  // b can't hear, so gains nothing, but is still company for a; c has just the bot.
  expect([registro.quemGanhaXp(), registro.quemEstaNaVoz()]).toEqual([['a'], ['a', 'b', 'c']]);
});
