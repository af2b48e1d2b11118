/*
 * Checks the two pure functions behind the member list, with no page involved: one splits people
 * into groups, the other merges a partial change into an ordered list. Both compare whole results,
 * so order matters as much as content.
 */
import { expect, test } from 'vitest';
import type { MembroDaSala, Presenca } from '../../protocolo/rotas.ts';
import { agruparMembros } from './lista.ts';
import { juntarMudancas } from './mudancas.ts';

test('cada pessoa aparece uma vez, no grupo mais alto que lhe cabe, por nome', () => {
  const cargos = [
    { id: 'apoio', nome: 'Apoio', cor: null, separar: 1, posicao: 1 },
    { id: 'oculto', nome: 'Oculto', cor: null, separar: 0, posicao: 9 },
    { id: 'monitoria', nome: 'Monitoria', cor: '#7fb2ff', separar: 1, posicao: 5 },
    { id: 'vazio', nome: 'Vazio', cor: null, separar: 1, posicao: 7 },
  ] as const;
  const pessoa = (id: string, usuario: string, cargosDela: string[] = [], papel: 'dono' | 'membro' = 'membro') => ({
    id,
    usuario,
    cargos: cargosDela,
    papel,
  });
  const membros = [
    pessoa('1', 'Dona fora', [], 'dono'),
    pessoa('2', 'Zé', ['oculto']),
    pessoa('3', 'Álvaro'),
    pessoa('4', 'Bia', ['apoio', 'monitoria']),
    pessoa('5', 'Bruno'),
    pessoa('6', 'Caio', ['monitoria']),
    pessoa('7', 'Duda', ['apoio']),
    pessoa('8', 'Bruno'),
  ];
  // Dona fora and Caio are offline: the owner still leads, while Caio loses his place in
  // Monitoria.
  const fora = new Set(['1', '6']);
  const grupos = agruparMembros(membros, cargos, (id) => !fora.has(id));
  // Bia holds roles at 1 and 5 and goes to the higher. Oculto is not separate, so Zé falls to
  // Online, and Vazio disappears. The two Brunos tie and keep their input order, 5 then 8.
  expect(grupos.map(({ titulo, cor, membros: doGrupo }) => [titulo, cor, doGrupo.map(({ id }) => id).join()])).toEqual([
    ['Líder', null, '1'],
    ['Monitoria', '#7fb2ff', '4'],
    ['Apoio', null, '7'],
    ['Online', null, '3,5,8,2'],
    ['Offline', null, '6'],
  ]);
  expect(agruparMembros([], cargos, () => true)).toEqual([]);
});

test('quem entra, muda ou sai troca só o próprio lugar na lista', () => {
  const membro = (id: string, papel = 'membro', usuario = id) =>
    ({ id, papel, usuario, nome_conta: id }) as MembroDaSala & Presenca;
  const antes = [membro('Duda', 'dono'), membro('ana'), membro('Bia'), membro('caio')];
  // Covers a promotion, a rename, an arrival, a departure and the departure of an id that was not
  // there.
  const agora = juntarMudancas(antes, {
    membros: [membro('caio', 'admin'), membro('ana', 'membro', 'Aninha'), membro('Beto')],
    sairam: ['Bia', 'nunca esteve'],
  });
  // Within a role the account name decides, ignoring case: ana precedes Beto, though a raw
  // comparison would put the capital first.
  expect(agora.map(({ usuario, papel }) => `${usuario} ${papel}`)).toEqual([
    'Duda dono',
    'caio admin',
    'Aninha membro',
    'Beto membro',
  ]);
});
