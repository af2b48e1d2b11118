/*
 * Exercises the structure of a room: creating, renaming, ordering and deleting channels, their
 * topics and their categories, with the limits and the permissions for each. Every test gets a new
 * `cenario` where `dona` owns room `s`, `ana` and `bia` are plain members, and the text channel
 * `s-geral` already exists. The helpers at the top reduce a result to the created item, its id or
 * the error text, so one list can hold successes and refusals side by side.
 */
import { beforeEach, expect, test } from 'vitest';
import { apagarExcluidos, criarCenario, dizer } from '../../testes/cenario.ts';
import { type Canais, normalizarNome } from './index.ts';

let cenario: ReturnType<typeof criarCenario>;
let canais: Canais;
beforeEach(() => {
  cenario = criarCenario();
  ({ canais } = cenario);
  for (const pessoa of ['ana', 'bia']) cenario.entrar('s', pessoa);
});

const criar = (nome: unknown, tipo = 'texto', quem = 'dona', categoriaId?: string) =>
  dizer(canais.criar('s', quem, { nome, tipo, categoriaId }), 'canal');

/**
 * For setup steps, where a refusal is not what is being tested: it throws with the error text, so
 * the test stops there and not at a later, confusing comparison.
 */
function criado(nome: string, tipo = 'texto'): string {
  const canal = criar(nome, tipo);
  if (typeof canal === 'string') throw new Error(canal);
  return canal.id;
}

/**
 * Returns the new id or the error message, both as plain text. Setup calls that ignore the result
 * will not notice a refusal.
 */
function topico(canalId: string, quem: string, nome: string): string {
  const resultado = canais.criarTopico(canalId, quem, nome);
  return resultado.ok ? resultado.canal.id : resultado.erro;
}

function categoria(nome: string, quem = 'dona'): string {
  const resultado = canais.criarCategoria('s', quem, nome);
  return resultado.ok ? resultado.categoria.id : resultado.erro;
}

test('o nome de um canal de texto vira endereço, e o de voz fica como veio', () => {
  const casos = {
    'Bate  Papo!': 'bate-papo',
    ' Ação_2 ': 'ação_2',
    '-- a — b --': 'a-b',
    '🦆 pato 🦆': 'pato',
    'cafe\u0301': 'cafe',
    İstanbul: 'istanbul',
    '!?🦆': '',
  };
  for (const [nome, esperado] of Object.entries(casos)) expect(normalizarNome(nome, 'texto'), nome).toBe(esperado);
  // A voice name is only trimmed at the ends: capitals, the inner double space and the `!`
  // survive.
  expect(normalizarNome(' Bate  Papo! ', 'voz')).toBe('Bate  Papo!');
});

test('um canal nasce depois dos do seu tipo, com nome só dele', () => {
  // Position 1, because `s-geral` holds 0. Each type counts on its own, so the first voice channel
  // starts again at 0.
  expect(criar('Meu Canal')).toMatchObject({ nome: 'meu-canal', tipo: 'texto', posicao: 1, criado_por: 'dona' });
  expect(criar('Geral', 'voz')).toMatchObject({ nome: 'Geral', posicao: 0, categoria_id: null });
  // Voice names are compared as written, so `Geral` and `geral` can live together. Text names are
  // normalised first, which is why `MEU canal` collides with `meu-canal` below.
  expect(criar('geral', 'voz')).toMatchObject({ nome: 'geral', posicao: 1 });
  // A topic does not reserve its name against new channels: creating `dúvidas` afterwards works.
  topico('s-geral', 'ana', 'dúvidas');
  cenario.sala('outra');
  const alheia = canais.criarCategoria('outra', 'dona', 'x');
  expect([
    criar('x', 'texto', 'ana'),
    criar('x', 'vídeo'),
    criar('x', 'texto', 'dona', alheia.ok ? alheia.categoria.id : ''),
    criar('🦆'),
    criar('MEU canal'),
    criar('dúvidas'),
  ]).toEqual([
    'Você não tem permissão para criar canais.',
    'Tipo de canal inválido.',
    'Categoria não encontrada.',
    'Dê um nome ao canal.',
    'Já existe um canal com esse nome.',
    expect.objectContaining({ nome: 'dúvidas' }),
  ]);
  // `listar` counts the topic too, so the loop ends with 41 rows: 40 channels and one topic. The
  // next channel is refused, so topics do not use up the channel limit.
  for (let numero = canais.listar('s').length; numero <= 40; numero++) criado(`c${numero}`);
  expect(criar('mais um')).toBe('Esta sala já tem canais demais.');
});

test('renomear compara com todos os nomes do tipo, até os dos tópicos', () => {
  const id = criado('um');
  const doTopico = topico(id, 'ana', 'Dois três');
  topico(id, 'ana', 'quatro');
  const renomear = (canal: string, nome: unknown, quem = 'dona') => dizer(canais.renomear(canal, quem, nome), 'canal');
  // Having opened the topic does not let `ana` rename it. `Quatro` becomes `quatro` and hits the
  // name of a topic, a stricter check than the one at creation.
  expect([renomear('nenhum', 'x'), renomear(doTopico, 'x', 'ana'), renomear(id, '!'), renomear(id, 'Quatro')]).toEqual([
    'Canal não encontrado.',
    'Você não tem permissão para renomear canais.',
    'Nome inválido.',
    'Já existe um canal com esse nome.',
  ]);
  // Normalises to the name the channel already has; it must not collide with itself.
  expect(renomear(id, 'UM')).toMatchObject({ id, nome: 'um' });
  // Renaming a topic normalises its name like a channel's, though at creation the spaces and
  // capitals were kept.
  expect(renomear(doTopico, 'Dois três')).toMatchObject({ nome: 'dois-três', topico_de: id });
});

test('quem escreve num canal abre tópicos nele, e quem abriu os apaga', () => {
  const cat = categoria('Conversas');
  // Set before the topic opens, so that the topic can be seen to come out in the same category as
  // its channel.
  canais.definirCategoria('s-geral', 'dona', cat);
  const id = topico('s-geral', 'ana', ' Dúvidas  de Física ');
  expect(canais.buscar(id)).toMatchObject({
    nome: 'Dúvidas  de Física',
    topico_de: 's-geral',
    posicao: 0,
    categoria_id: cat,
    criado_por: 'ana',
    ver_restrito: 0,
  });
  cenario.sala('dm', 'dm');
  const leitura = criado('leitura');
  const fechado = criado('fechado');
  canais.definirPermissoes(leitura, 'dona', { escritaRestrita: true });
  canais.definirPermissoes(fechado, 'dona', { acessoRestrito: true });
  // The wording tells how much a person may know. A channel `ana` cannot enter is answered as not
  // found, just like a voice channel, while one she can read but not write in gets its own
  // message.
  expect([
    topico(criado('Voz', 'voz'), 'ana', 'x'),
    topico(id, 'ana', 'x'),
    topico('dm-geral', 'dona', 'x'),
    topico(fechado, 'ana', 'x'),
    topico(leitura, 'ana', 'x'),
    topico('s-geral', 'ana', ' '),
    topico('s-geral', 'bia', 'Dúvidas  de Física'),
  ]).toEqual([
    'Canal não encontrado.',
    'Não dá para criar um tópico dentro de outro tópico.',
    'Conversa direta não tem tópicos.',
    'Canal não encontrado.',
    'Você não pode escrever neste canal.',
    'Dê um nome ao tópico.',
    'Já existe um tópico com esse nome neste canal.',
  ]);

  const semPermissao = 'Você não tem permissão para excluir canais.';
  expect(dizer(canais.excluir(id, 'bia'), 'canal')).toBe(semPermissao);
  // Opening a topic gives `ana` a say over it only while she can enter its channel. Once the
  // channel is hidden she is refused, and the empty request further down lifts all restrictions
  // and gives it back.
  canais.definirPermissoes('s-geral', 'dona', { verRestrito: true });
  expect(dizer(canais.excluir(id, 'ana'), 'canal')).toBe(semPermissao);
  canais.definirPermissoes('s-geral', 'dona', {});
  expect(dizer(canais.excluir(id, 'ana'), 'canal')).toMatchObject({ id });

  // Uma pessoa só não toma o lugar de todos; quem cuida dos canais pode.
  for (let numero = 0; numero < 10; numero++) topico('s-geral', 'ana', `a${numero}`);
  expect(topico('s-geral', 'ana', 'mais um')).toBe('Você já abriu 10 tópicos nesta sala. Exclua algum antes.');
  // `dona` goes past ten topics because she manages channels, but the room's own ceiling still
  // applies to her. The loop does not look at results, so it shows only that the ceiling is
  // reached with no more than 70 topics, counted over the whole room: the refusal comes from
  // another channel.
  for (let numero = 0; numero < 60; numero++) topico('s-geral', 'dona', `t${numero}`);
  expect(topico(leitura, 'dona', 'x')).toBe('Esta sala já tem tópicos demais. Exclua alguns antigos.');
});

test('a sala fica sempre com um canal de texto, e um canal leva seus tópicos e mensagens', async () => {
  const { db } = cenario;
  const excluir = (id: string) => dizer(canais.excluir(id, 'dona'), 'canal');
  const daSala = topico('s-geral', 'ana', 'x');
  // The topic is stored with the text type but does not count as a text channel, so `s-geral` is
  // still the last one.
  expect(excluir('s-geral')).toBe('A sala precisa de pelo menos um canal de texto.');
  expect(excluir(criado('Voz', 'voz'))).toMatchObject({ nome: 'Voz' });
  criado('outro');
  // Puts a message inside the topic, not the channel, to show that deletion reaches two levels
  // down.
  db.prepare(
    `INSERT INTO mensagens (sala_id, usuario_id, texto, criado_em, canal_id) VALUES ('s', 'ana', 'oi', 0, ?)`,
  ).run(daSala);
  expect(excluir('s-geral')).toMatchObject({ id: 's-geral' });
  // The topic is gone from the list as soon as its channel is deleted, before the cleanup below
  // removes the stored messages.
  expect(canais.listar('s').map(({ nome }) => nome)).toEqual(['outro']);
  await apagarExcluidos(db);
  expect(db.prepare('SELECT * FROM mensagens').all()).toEqual([]);
  expect(excluir('s-geral')).toBe('Canal não encontrado.');
});

test('a ordem vem de uma lista só, e só mexe nos canais da sala', () => {
  const [a, b, voz] = [criado('a'), criado('b'), criado('Voz', 'voz')];
  cenario.sala('outra');
  const nomes = (ordem: unknown, quem = 'dona') => {
    const resultado = canais.reordenar('s', quem, ordem);
    return resultado.ok ? resultado.canais.map(({ nome, posicao }) => `${nome} ${posicao}`) : resultado.erro;
  };
  // The position is the index in the list received, gaps included: `Voz` 0, `b` 1, `a` 4. `geral`
  // was not named and keeps 0, and text channels are listed before voice whatever the order sent.
  expect(nomes([voz, b, 'outra-geral', { toString: 1 }, a])).toEqual(['geral 0', 'b 1', 'a 4', 'Voz 0']);
  // It stood at index 2 of the list; still being 0 shows that another room's channel was left
  // alone.
  expect(canais.buscar('outra-geral')).toMatchObject({ posicao: 0 });
  expect(nomes('a')).toBe('Ordem inválida.');
  expect(nomes([], 'ana')).toBe('Você não tem permissão para reordenar canais.');
});

test('a sala abre no primeiro canal de texto em que a pessoa pode entrar', () => {
  const segundo = criado('segundo');
  topico('s-geral', 'ana', 'x');
  canais.definirPermissoes('s-geral', 'dona', { acessoRestrito: true });
  const padrao = (pessoa?: string) => canais.padraoDeTexto('s', pessoa)?.id;
  // Without a person it is simply the first channel, rights ignored. `dona` passes the
  // restriction, `ana` is sent on to the second channel, and someone outside the room gets none.
  expect([padrao(), padrao('dona'), padrao('ana'), padrao('fora')]).toEqual(['s-geral', 's-geral', segundo, undefined]);
});

test('categorias: nomes, limites, vizinhas, e os canais de uma que se foi', () => {
  // Category names may repeat, unlike channel names, and a long one is cut to 32 characters
  // instead of refused.
  const [a, b, c] = [categoria('A'), categoria('A'), categoria('c'.repeat(40))];
  const ordem = () => canais.listarCategorias('s').map(({ id, posicao }) => [id, posicao]);
  const mover = (id: string, direcao: string) => canais.moverCategoria(id, 'dona', direcao).ok;
  expect(canais.buscarCategoria(c)).toMatchObject({ nome: 'c'.repeat(32), posicao: 2 });
  // Moving the first one up or the last one down succeeds and changes nothing.
  expect([mover(a, 'cima'), mover(c, 'baixo')]).toEqual([true, true]);
  expect(ordem()).toEqual([
    [a, 0],
    [b, 1],
    [c, 2],
  ]);
  canais.definirCategoria('s-geral', 'dona', a);
  canais.excluirCategoria(a, 'dona');
  expect(canais.buscar('s-geral')).toMatchObject({ categoria_id: null });
  // Deleting `a` left positions 1 and 2. The move swaps the two neighbours and numbers them again
  // from 0, closing the gap.
  expect(mover(c, 'cima')).toBe(true);
  expect(ordem()).toEqual([
    [c, 0],
    [b, 1],
  ]);

  cenario.sala('outra');
  const alheia = canais.criarCategoria('outra', 'dona', 'x');
  expect(canais.definirCategoria('s-geral', 'dona', alheia.ok ? alheia.categoria.id : '')).toMatchObject({
    erro: 'Categoria não encontrada.',
  });
  expect(canais.definirCategoria('s-geral', 'dona', '')).toMatchObject({ ok: true });
  expect([
    categoria(' '),
    dizer(canais.renomearCategoria(b, 'dona', ''), 'categoria'),
    dizer(canais.renomearCategoria(a, 'dona', 'x'), 'categoria'),
    categoria('x', 'ana'),
    dizer(canais.renomearCategoria(b, 'ana', 'x'), 'categoria'),
    dizer(canais.excluirCategoria(b, 'ana'), 'salaId'),
    dizer(canais.moverCategoria(b, 'ana', 'cima'), 'salaId'),
    dizer(canais.definirCategoria('s-geral', 'ana', b), 'canal'),
  ]).toEqual([
    'Dê um nome à categoria.',
    'Dê um nome à categoria.',
    'Categoria não encontrada.',
    'Você não tem permissão para criar categorias.',
    'Você não tem permissão para renomear categorias.',
    'Você não tem permissão para excluir categorias.',
    'Você não tem permissão para organizar categorias.',
    'Você não tem permissão para organizar canais.',
  ]);
  // `b` and `c` remain at this point, so 18 more make exactly 20. The category made in the other
  // room does not count here.
  for (let numero = 2; numero < 20; numero++) categoria('x');
  expect(categoria('x')).toBe('No máximo 20 categorias por sala.');
});

test('um cargo que gerencia canais muda a estrutura; ter criado um canal não basta', () => {
  const { cargos, db } = cenario;
  // Makes `bia` the creator directly in the database, since she lacks the permission to create a
  // channel herself.
  db.prepare(`UPDATE canais SET criado_por = 'bia' WHERE id = 's-geral'`).run();
  // Permission value 2 is enough for `ana` to create a channel without any other role.
  const cargo = cargos.criar('s', 'dona', { permissoes: 2 });
  if (cargo.ok) cargos.atribuir('s', 'dona', 'ana', cargo.cargo.id, true);
  expect(criar('novo', 'texto', 'ana')).toMatchObject({ criado_por: 'ana' });
  expect(dizer(canais.renomear('s-geral', 'bia', 'x'), 'canal')).toBe('Você não tem permissão para renomear canais.');
  // The creator may set the channel's rules even though renaming it was just refused.
  expect(canais.definirPermissoes('s-geral', 'bia', {})).toMatchObject({ ok: true });
});
