/*
 * Exercises the role service against a scenario rebuilt for each test: room s with its owner, an
 * admin and three plain members. The helpers act as the owner, who stands above every role, so
 * setup is not blocked by the level rules under test. Roles are stacked by position, a member's
 * level follows from their highest role, and permissions are bit masks. Most checks compare whole
 * lists of outcomes, so the order of calls inside them matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { criarCenario, dizer } from '../../testes/cenario.ts';
import { type Cargos, NIVEL_ADMIN, NIVEL_DONO } from './index.ts';

const SEM_PERMISSAO = 'Você não tem permissão para gerenciar cargos.';
const ACIMA = 'Esse cargo está acima (ou no mesmo nível) do seu.';

let cenario: ReturnType<typeof criarCenario>;
let cargos: Cargos;
// Every test starts with no roles, so the exact positions and levels expected below do not depend
// on the other tests.
beforeEach(() => {
  cenario = criarCenario();
  ({ cargos } = cenario);
  for (const pessoa of ['ana', 'bia', 'caio']) cenario.entrar('s', pessoa);
  cenario.entrar('s', 'admin', 'admin');
});

/** Cria pela dona, um abaixo do outro: o primeiro nome fica no alto. */
function criar(...nomes: string[]): string[] {
  // A new role enters at position 1 and pushes the others up, so criar('a', 'b') leaves a at 2 and
  // b at 1. A refusal throws, so a broken setup is not mistaken for a failed check.
  return nomes.map((nome) => {
    const resultado = cargos.criar('s', 'dona', { nome });
    if (!resultado.ok) throw new Error(resultado.erro);
    return resultado.cargo.id;
  });
}
/**
 * The fallback to '' only satisfies the type checker, since destructured ids may be undefined.
 */
const permitir = (cargoId: string | undefined, permissoes: number) =>
  cargos.editar(cargoId ?? '', 'dona', { permissoes });
const dar = (pessoa: string, cargoId: string | undefined) => cargos.atribuir('s', 'dona', pessoa, cargoId ?? '', true);
/**
 * Gives the stack from top to bottom as text, such as "2 alto", so one comparison covers order and
 * numbering.
 */
const ordem = () => cargos.listar('s').map(({ nome, posicao }) => `${posicao} ${nome}`);

// Ana holds the middle role, with bit 4 to manage roles, so her level is 2. The role above and her
// own are both refused; only the one below passes.
test('cada um só mexe no que está abaixo do próprio nível', () => {
  const [alto = '', meu = '', baixo = ''] = criar('alto', 'meu', 'baixo');
  permitir(meu, 4);
  dar('ana', meu);
  dar('bia', alto);
  // excluir comes last because the other three calls need the role to exist.
  const tentar = (cargo: string) =>
    [
      cargos.editar(cargo, 'ana', { cor: '#FFaa00' }),
      cargos.atribuir('s', 'ana', 'caio', cargo, true),
      cargos.mover(cargo, 'ana', 'baixo'),
      cargos.excluir(cargo, 'ana'),
    ].map((resultado) => resultado.ok || resultado.erro);
  expect([alto, meu, baixo].map(tentar)).toEqual([Array(4).fill(ACIMA), Array(4).fill(ACIMA), Array(4).fill(true)]);
  expect(ordem()).toEqual(['2 alto', '1 meu']);

  // The new role lands below Ana's, so the role itself is allowed and each refusal that follows
  // comes from the person, the caller or the room.
  const [novo = ''] = criar('novo');
  expect(cargos.atribuir('s', 'ana', 'bia', novo, true)).toMatchObject({
    erro: 'Essa pessoa está acima (ou no mesmo nível) de você.',
  });
  // Ana is at her own level, yet may give herself a role that lies below it.
  expect(cargos.atribuir('s', 'ana', 'ana', novo, true)).toEqual({ ok: true });
  expect(cargos.atribuir('s', 'ana', 'fora', novo, true)).toMatchObject({ erro: 'Essa pessoa não está na sala.' });
  expect(cargos.editar(novo, 'caio', {})).toMatchObject({ erro: SEM_PERMISSAO });
  cenario.sala('outra');
  expect(cargos.atribuir('outra', 'dona', 'dona', novo, true)).toMatchObject({ erro: 'Cargo não encontrado.' });
});

test('as posições ficam sempre de 1 a n, e ninguém sobe um cargo até o seu', () => {
  const [a = '', b = '', c = '', d = ''] = criar('a', 'b', 'c', 'd');
  expect(ordem()).toEqual(['4 a', '3 b', '2 c', '1 d']);
  const mover = (cargo: string, direcao: string, quem = 'dona') => cargos.mover(cargo, quem, direcao).ok;
  // The first two calls are already at an end and change nothing, yet succeed. Then c passes b,
  // giving a, c, b, d, and a steps down, giving c, a, b, d.
  expect([mover(a, 'cima'), mover(d, 'baixo'), mover(c, 'cima'), mover(a, 'baixo')]).toEqual(Array(4).fill(true));
  expect(ordem()).toEqual(['4 c', '3 a', '2 b', '1 d']);
  cargos.excluir(a, 'dona');
  expect(ordem()).toEqual(['3 c', '2 b', '1 d']);
  permitir(b, 4);
  dar('ana', b);
  // Ana is at level 2 through b. Role d is below her at 1, but one step up would bring it level
  // with her own.
  expect(cargos.mover(d, 'ana', 'cima')).toMatchObject({ erro: 'Não dá para subir um cargo acima do seu.' });
  expect(ordem()).toEqual(['3 c', '2 b', '1 d']);
});

test('ninguém dá nem tira uma permissão que não tem', () => {
  const [gerente = '', guarda = ''] = criar('gerente', 'guarda');
  permitir(gerente, 4 | 64);
  permitir(guarda, 8);
  dar('ana', gerente);
  const bitsDepois = (permissoes: unknown) => {
    const resultado = cargos.editar(guarda, 'ana', { permissoes });
    return resultado.ok ? resultado.cargo.permissoes : resultado.erro;
  };
  // Each edit starts from the previous result. Ana controls only bits 4 and 64, so the 8 always
  // survives: asking 0 leaves 8, asking 127 adds just her two bits, undefined changes nothing, the
  // string '64' is read as a number, and an object that cannot be converted counts as 0.
  expect([0, 127, undefined, '64', { toString: 1 }].map(bitsDepois)).toEqual([8, 8 | 4 | 64, 8 | 4 | 64, 8 | 64, 8]);
  // On creation the excess bits are dropped silently: 127 is cut to 4 | 64 instead of being
  // refused.
  expect(cargos.criar('s', 'ana', { permissoes: 127 })).toMatchObject({ cargo: { permissoes: 4 | 64, posicao: 1 } });

  // Um cargo de baixo que pode mais: quem cuida dos cargos o tira, e não o dá nem a si.
  permitir(guarda, 1);
  const recusa = { erro: 'Esse cargo dá permissões que você não tem.' };
  for (const alvo of ['ana', 'caio']) expect(cargos.atribuir('s', 'ana', alvo, guarda, true)).toMatchObject(recusa);
  dar('caio', guarda);
  expect(cargos.atribuir('s', 'ana', 'caio', guarda, false)).toEqual({ ok: true });
});

test('permissões e níveis de cada um, um a um e a sala de uma vez', () => {
  const [alto, baixo] = criar('alto', 'baixo');
  permitir(alto, 1);
  permitir(baixo, 8);
  dar('ana', alto);
  dar('bia', baixo);
  // Pairs of permissions and level. Bit 1 alone gives Ana all of 127. A member without roles is at
  // level 0, while someone outside the room is at -1.
  const esperado: Record<string, [number, number]> = {
    dona: [127, NIVEL_DONO],
    admin: [127, NIVEL_ADMIN],
    ana: [127, 2],
    bia: [8, 1],
    caio: [0, 0],
    fora: [0, -1],
  };
  const niveis = cargos.niveisDaSala('s');
  for (const [pessoa, [permissoes, nivel]] of Object.entries(esperado)) {
    expect([cargos.permissoesDe('s', pessoa), cargos.nivel('s', pessoa)], pessoa).toEqual([permissoes, nivel]);
    // The map for the whole room has no entry for an outsider, so -1 stands in to match nivel.
    expect(niveis.get(pessoa) ?? -1, pessoa).toBe(nivel);
    for (const chave of ['expulsar', 'gerenciar_canais'] as const) {
      // quemPode and pode must agree for each person, including the owner and admin, whose power
      // comes from no role.
      expect(cargos.quemPode('s', chave).has(pessoa), `${pessoa} ${chave}`).toBe(cargos.pode('s', pessoa, chave));
    }
  }
  // Being above is strict: not even the owner is above herself, while Ana at 2 is above Bia at 1.
  expect([cargos.acimaDe('s', 'dona', 'dona'), cargos.acimaDe('s', 'ana', 'bia')]).toEqual([false, true]);
});

test('quem tem o cargo de expulsar só remove quem está abaixo', () => {
  const [alto, baixo] = criar('alto', 'baixo');
  permitir(baixo, 8);
  dar('ana', baixo);
  dar('bia', alto);
  const remover = (quem: string, alvo: string) => dizer(cenario.salas.membros.remover('s', quem, alvo), 'saiuSozinho');
  const recusa = 'Você não tem permissão para remover essa pessoa.';
  // Ana has bit 8 but Bia is higher; Bia is higher than Caio but her role has no permission. Only
  // the third has both, and false there means Caio did not leave on his own.
  expect([remover('ana', 'bia'), remover('bia', 'caio'), remover('ana', 'caio')]).toEqual([recusa, recusa, false]);
  // O cargo de quem sai não volta com a pessoa.
  cenario.salas.membros.remover('s', 'ana', 'ana');
  cenario.entrar('s', 'ana');
  expect(cargos.permissoesDe('s', 'ana')).toBe(0);
});

test('os campos de um cargo: ausente fica, vazio é um valor', () => {
  const novo = (dados: object) => dizer(cargos.criar('s', 'dona', dados), 'cargo');
  // With no name given a default is used, while the blank name in the next check is refused.
  expect(novo({})).toMatchObject({ nome: 'novo cargo', cor: null, separar: 0, permissoes: 0 });
  expect(novo({ nome: ' ' })).toBe('Dê um nome ao cargo.');
  // In turn: no hash, too short, letters outside hex, a trailing line break, and a value that is
  // not text.
  expect(['aabbcc', '#abc', '#gggggg', '#aabbcc\n', 7].map((cor) => novo({ cor }))).toEqual(
    Array(5).fill('Cor inválida.'),
  );
  const [id = ''] = criar('a'.repeat(40));
  const editar = (dados: object) => dizer(cargos.editar(id, 'dona', dados), 'cargo');
  // The name was cut to 32 characters on creation, the colour is stored in lower case and separar
  // becomes 1.
  expect(editar({ cor: '#AABBCC', separar: true })).toMatchObject({ nome: 'a'.repeat(32), cor: '#aabbcc', separar: 1 });
  expect(editar({ nome: 'b' })).toMatchObject({ nome: 'b', cor: '#aabbcc', separar: 1 });
  expect(editar({ nome: '' })).toBe('Dê um nome ao cargo.');
  expect(editar({ cor: null, separar: 0 })).toMatchObject({ cor: null, separar: 0 });
});

test('quem pode criar um cargo, e quantos cabem', () => {
  cenario.sala('dm', 'dm');
  const criarComo = (sala: string, quem: string) => dizer(cargos.criar(sala, quem, {}), 'cargo');
  // An outsider is told the room does not exist, not that a permission is lacking.
  expect(criarComo('s', 'fora')).toBe('Sala não encontrada.');
  expect(criarComo('dm', 'dona')).toBe('Conversa direta não tem cargos.');
  expect(criarComo('s', 'ana')).toBe(SEM_PERMISSAO);
  // String is called with the undefined of each slot, so all thirty roles get the same name;
  // repeated names are accepted, and only the count stops the next one.
  criar(...Array.from({ length: 30 }, String));
  expect(criarComo('s', 'dona')).toBe('No máximo 30 cargos por sala.');
});

test('o próprio apelido é de cada um; o dos outros, de quem está acima', () => {
  const [chefia] = criar('chefia');
  permitir(chefia, 16);
  dar('ana', chefia);
  const apelidar = (quem: string, alvo: string, apelido?: unknown, sala = 's') =>
    dizer(cargos.definirApelido(sala, quem, alvo, apelido), 'apelido');
  // The leading space goes before the cut to 32, otherwise only 31 letters would remain.
  expect(apelidar('caio', 'caio', ` ${'x'.repeat(40)}`)).toBe('x'.repeat(32));
  // A blank nickname clears it and is stored as null; the owner's call below, with no nickname at
  // all, does the same.
  expect(apelidar('ana', 'caio', ' ')).toBeNull();
  expect(apelidar('dona', 'dona')).toBeNull();
  // Caio has no permission over others, though he could change his own. The admin below has it,
  // but stands under the owner.
  expect(apelidar('caio', 'bia', 'Bi')).toBe('Você não tem permissão para alterar apelidos.');
  expect(apelidar('admin', 'dona', 'Do')).toBe('Essa pessoa está acima (ou no mesmo nível) de você.');
  expect(apelidar('ana', 'fora', 'Fô')).toBe('Essa pessoa não está na sala.');
  cenario.sala('dm', 'dm');
  expect(apelidar('dona', 'dona', 'Do', 'dm')).toBe('Conversa direta não tem apelido.');
});
