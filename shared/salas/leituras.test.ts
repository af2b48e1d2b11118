/*
 * Exercises history pages, search, unread marks and the personal export against a scenario
 * database rebuilt before each test. Time comes from the shared variable agora, which tests move
 * by hand, so age limits can be checked without waiting. The helper escrever sends through the
 * real message service and returns ids, which later steps use as page anchors and read marks. Some
 * tests insert rows directly when they need thousands of messages.
 */
import { setImmediate as proximaVolta } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import { aceita, criarCenario } from '../../testes/cenario.ts';
import * as bot from '../bot-musica.ts';
import { Salas } from './index.ts';
import type { PedidoDeHistorico } from './leituras.ts';
import { criarProcura } from './procura.ts';

const DIA_MS = 24 * 60 * 60 * 1000;

let agora = 0;
let cenario: ReturnType<typeof criarCenario>;
let salas: Salas;
// Starts at day 100 so that tests can step back several days and stay above zero. The restricted
// channel gets position -1, ahead of the others, so choosing a default channel has to skip it for
// people without access.
beforeEach(() => {
  agora = 100 * DIA_MS;
  cenario = criarCenario(() => agora);
  ({ salas } = cenario);
  for (const pessoa of ['ana', 'bia']) cenario.entrar('s', pessoa);
  cenario.db.exec(`INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em, acesso_restrito) VALUES
    ('dois', 's', 'dois', 'texto', 1, 0, 0), ('fechado', 's', 'fechado', 'texto', -1, 0, 1)`);
});

/**
 * A refused message throws at once, so a broken setup does not show up later as a puzzling
 * mismatch.
 */
function escrever(textos: readonly string[], { quem = 'dona', canal = 's-geral', sala = 's' } = {}): number[] {
  return textos.map((texto) => {
    const enviada = salas.mensagens.enviarMensagem(sala, quem, texto, null, canal);
    if (!enviada.ok) throw new Error(enviada.erro);
    return enviada.mensagem.id;
  });
}
const numeros = (quantas: number) => Array.from({ length: quantas }, (_, numero) => `${numero + 1}`);

test('uma página do canal: as mais novas, as de antes de uma, ou as que estão em volta dela', () => {
  const ids = escrever(numeros(120));
  escrever(['em outro canal'], { canal: 'dois' });
  // Message texts count from 1 and the array from 0, so id(60) is the id of the message whose text
  // is "60".
  const id = (numero: number) => ids[numero - 1] ?? 0;
  const pagina = (pedido: PedidoDeHistorico) => {
    const textos = salas.leituras.historico('s', 'ana', { canalId: 's-geral', ...pedido }).map(({ texto }) => texto);
    return `${textos.length}: ${textos[0]} a ${textos.at(-1)}`;
  };
  // Missing, 0 and NaN mean 50; 500 is cut to 100, -3 rises to 1, and 2.5 drops to 2.
  expect([undefined, 0, Number.NaN, 500, -3, 2.5].map((limite) => pagina({ limite }))).toEqual([
    '50: 71 a 120',
    '50: 71 a 120',
    '50: 71 a 120',
    '100: 21 a 120',
    '1: 120 a 120',
    '2: 119 a 120',
  ]);
  expect(pagina({ antesDe: id(60), limite: 10 })).toBe('10: 50 a 59');
  expect(pagina({ antesDe: id(1) })).toBe('0: undefined a undefined');
  // antesDe is ignored when aoRedor is present: 25 messages ending at 60 and 25 after it give 36
  // to 85.
  expect(pagina({ aoRedor: id(60), antesDe: id(2) })).toBe('50: 36 a 85');
  // Half of 5 rounds up to 3, so 58 to 60 and 61 to 63 make six.
  expect(pagina({ aoRedor: id(60), limite: 5 })).toBe('6: 58 a 63');
  expect(pagina({ aoRedor: id(120) })).toBe('25: 96 a 120');

  // Counts the database queries one page costs. With reactions on the last 100 messages, a page of
  // 100 must cost the same as a page of 1, which fails if reactions are fetched message by
  // message.
  const custo = (limite: number) => {
    const antes = cenario.consultas();
    salas.leituras.historico('s', 'ana', { canalId: 's-geral', limite });
    return cenario.consultas() - antes;
  };
  for (const mensagem of ids.slice(-100)) salas.acoes.reagir('s', 'ana', mensagem, '👍');
  expect(custo(100)).toBe(custo(1));

  // Sem canal, abre o primeiro em que a pessoa entra; "fechado" vem antes, e é da dona.
  escrever(['segredo'], { canal: 'fechado' });
  const abre = (quem: string, canalId?: string) =>
    salas.leituras.historico('s', quem, { limite: 1, canalId })[0]?.texto;
  cenario.sala('outra');
  // The owner lands in the restricted channel, ana in the next one. Naming the closed channel, a
  // channel of a room she is not in, or being an outsider all give an empty page, hence undefined.
  expect([abre('dona'), abre('ana'), abre('ana', 'fechado'), abre('ana', 'outra-geral'), abre('fora')]).toEqual([
    'segredo',
    '120',
    undefined,
    undefined,
    undefined,
  ]);
});

test('a busca acha trechos em todas as conversas da pessoa, e só nelas', async () => {
  cenario.sala('outra');
  cenario.sala('dm', 'dm');
  cenario.entrar('dm', 'ana');
  // Nicknames are set as well, to show that a direct conversation is titled with the account name
  // and not the nickname.
  cenario.db.exec("UPDATE usuarios SET usuario = 'Dona Lia' WHERE id = 'dona'; UPDATE membros SET apelido = 'x'");
  escrever(['uma capivara', 'CAPIVARAS no lago']);
  escrever(['capivara secreta'], { canal: 'fechado' });
  escrever(['capivara alheia'], { sala: 'outra', canal: 'outra-geral' });
  escrever(['a capivara é nossa'], { sala: 'dm', canal: 'dm-geral' });
  const achar = async (q: unknown, salaId?: string, quem = 'ana') =>
    (await salas.busca.buscarMensagens(quem, { q, salaId }))?.map(({ texto }) => texto);
  expect(await salas.busca.buscarMensagens('ana', { q: 'capivara' })).toMatchObject([
    { texto: 'a capivara é nossa', conversa: '@Dona Lia', conversa_tipo: 'dm', canal_nome: 'geral' },
    { texto: 'CAPIVARAS no lago', conversa: 's', conversa_tipo: 'sala', canal_nome: 'geral' },
    { texto: 'uma capivara' },
  ]);
  expect(
    await Promise.all([achar('capivara', 'dm'), achar('capivara', 'outra'), achar('capivara', undefined, 'fora')]),
  ).toEqual([['a capivara é nossa'], [], []]);
  // With the other person gone from the conversation, the title falls back to a fixed word.
  cenario.db.exec("DELETE FROM membros WHERE sala_id = 'dm' AND usuario_id = 'dona'");
  expect(await salas.busca.buscarMensagens('ana', { q: 'nossa' })).toMatchObject([{ conversa: '@conversa' }]);
});

test('cada termo vale pelo que está escrito, menos maiúsculas e acentos, com o índice ou sem ele', async () => {
  const textos = [
    'desconto de 10% hoje',
    'são 100 reais',
    'caminho c:\\temp_1',
    'disse "oi" e saiu',
    'viva o 🇧🇷 sempre',
    'Ação e reação',
    'um tres quatro cinco seis onze',
    'oi',
    'Мой ёжик, їжак',
    'Αθήνα, ΟΔΌΣ',
    'мой'.normalize('NFD'),
    'tiếng Việt, 한국어',
  ];
  escrever(textos);
  // Each pair is a query and the positions in textos it should find, newest message first. In the
  // long query the one-letter "u" is dropped and the next six terms fill the limit, so "sete" is
  // never required and the text still matches.
  const casos: [unknown, number[]][] = [
    ['a b', []],
    [' ', []],
    [{ toString: 1 }, []],
    ['10%', [0]],
    ['10', [1, 0]],
    ['\\temp_1', [2]],
    ['tempX1', []],
    ['"oi"', [3]],
    ['oi', [7, 3]],
    ['🇧🇷', [4]],
    ['o\u0007i\u0000', [7, 3]],
    ['REACAO acao', [5]],
    ['reação'.normalize('NFD'), [5]],
    ['ÇÃ', [5, 2]],
    ['ao', [5, 1]],
    ['\u0301\u0301', []],
    ['u um tres quatro cinco seis onze sete', [6]],
    ['hoje de', [0]],
    ['OR NOT*', []],
    ['мой', [10, 8]],
    ['МОИ', [10, 8]],
    ['ёжик їжак', [8]],
    ['ежик', [8]],
    ['αθήνα οδός', [9]],
    ['ΑΘΗΝΑ', [9]],
    ['TIENG việt 한국어'.normalize('NFD'), [11]],
  ];
  const conferir = async (servico: Salas) => {
    for (const [q, esperados] of casos) {
      const achados = (await servico.busca.buscarMensagens('ana', { q }))?.map(({ texto }) => textos.indexOf(texto));
      expect(achados, JSON.stringify(q)).toEqual(esperados);
    }
  };
  await conferir(salas);
  // The same cases must give the same answers once the index table is gone, through a service
  // built after the drop.
  cenario.db.exec('DROP TABLE mensagens_fts');
  await conferir(new Salas(cenario.db));
});

test('uma palavra comum no servidor e rara nas conversas da pessoa ainda é achada, sem parar o servidor', async () => {
  const { db } = cenario;
  cenario.sala('outra');
  const [minha] = escrever(['bom dia, capivara']);
  // Bulk rows go into a room ana is not in, directly by SQL. Her own message came first, so a
  // search that stopped after a fixed number of server-wide matches would miss it.
  db.exec(`
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10001)
    INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em)
      SELECT 'outra', 'outra-geral', 'dona', 'bom dia', 0 FROM n
  `);
  const achar = async (quem: string, q: string) =>
    (await salas.busca.buscarMensagens(quem, { q }))?.map(({ id }) => id);
  expect(await achar('ana', 'bom dia')).toEqual([minha]);
  const daDona = await achar('dona', 'bom dia');
  // Her message has id 1 and the 10,001 bulk rows follow, up to 10,002. Fifty results counting
  // down from there end at 9953.
  expect([daDona?.length, daDona?.[0], daDona?.[49]]).toEqual([50, 10_002, 9953]);
  // Duas letras não cabem no índice: só lendo tudo se sabe que não estão em lugar nenhum.
  let voltas = 0;
  let achadas: unknown;
  // Deliberately not awaited: the loop below counts event loop turns while the search runs. At
  // least five turns show that it gives way to other work during a full read.
  achar('dona', 'zq').then((ids) => {
    achadas = ids;
  });
  while (achadas === undefined) {
    await proximaVolta();
    voltas++;
  }
  expect(achadas).toEqual([]);
  expect(voltas).toBeGreaterThanOrEqual(5);
  // Quem ainda digita só quer a última.
  const [anterior, ultima] = await Promise.all([salas.busca.buscarMensagens('dona', { q: 'zq' }), achar('dona', 'bo')]);
  expect([anterior, ultima?.length]).toEqual([null, 50]);
});

test('uma busca feita para demorar não segura as dos outros, e a que não acaba responde o que achou até ali', async () => {
  const { db } = cenario;
  const encher = db.prepare(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
     INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em) SELECT 's', 's-geral', 'dona', ?, 0 FROM n`,
  );
  // Each text holds 13 runs of 150 letters "a", each closed by a "b". The 180-letter query never
  // fits in a run but nearly matches at many positions, which makes it costly for a naive
  // comparison.
  encher.run(1000, `${'a'.repeat(150)}b`.repeat(13));
  const desde = performance.now();
  expect(await salas.busca.buscarMensagens('dona', { q: 'a'.repeat(180) })).toEqual([]);
  expect(performance.now() - desde).toBeLessThan(500);

  const [antiga] = escrever(['zq do começo, завтра']);
  encher.run(2000, 'nada');
  const [nova] = escrever(['zq do fim']);
  // Feeds the search a made-up clock that advances half of passoMs at each reading. Steps of 1 let
  // it reach both messages, while steps of 1200 end it after the newest, with 2000 filler rows
  // still between it and the older one.
  const procurarLendo = (passoMs: number, termo = 'zq') => {
    let lido = 0;
    return criarProcura(db, () => (lido += passoMs / 2))({ usuarioId: 'dona', termos: [termo] });
  };
  expect([await procurarLendo(1), await procurarLendo(1200)]).toEqual([[nova, antiga], [nova]]);
  // O que o índice acha não espera pela leitura, também noutro alfabeto.
  expect(await procurarLendo(1200, 'завтра')).toEqual([antiga]);
});

test('por ler: o que os outros escreveram depois da marca, ou nos últimos dias de um canal nunca aberto', () => {
  const canais = ['s-geral', 'dois'];
  const contar = (quem: string) => salas.leituras.naoLidas(quem, canais);
  // Only bia's joining date moves, to two days ago, so her count starts later than ana's.
  cenario.db.prepare('UPDATE membros SET entrou_em = ? WHERE usuario_id = ?').run(agora - 2 * DIA_MS, 'bia');
  const [antiga] = escrever(['de oito dias atrás']);
  cenario.db.prepare('UPDATE mensagens SET criado_em = ?').run(agora - 8 * DIA_MS);
  agora -= 7 * DIA_MS;
  escrever(['de sete dias atrás, na conta']);
  agora += 6 * DIA_MS;
  const [lida] = escrever(['de ontem']);
  agora += DIA_MS;
  // The window's edge is inclusive: for ana the message exactly seven days old counts along with
  // yesterday's, and the eight-day one does not. For bia just yesterday's remains, the owner wrote
  // them all, and the outsider gets nothing.
  expect([contar('ana'), contar('bia'), contar('dona'), contar('fora')]).toEqual([
    { 's-geral': 2 },
    { 's-geral': 1 },
    {},
    {},
  ]);

  const marcar = (id = 0, canal = 's-geral', quem = 'ana') => aceita(salas.leituras.marcarLida('s', quem, canal, id));
  // Marking the older message after the newer one is accepted, but the check below expects the
  // mark to stay at the newer one. The third call names a message from another channel and is
  // refused.
  expect([marcar(lida), marcar(antiga), marcar(lida, 'dois'), marcar(lida, 's-geral', 'fora')]).toEqual([
    true,
    true,
    'Mensagem não encontrada.',
    'Você não participa dessa sala.',
  ]);
  expect([salas.leituras.leitura('ana', 's-geral'), salas.leituras.leitura('ana', 'dois'), contar('ana')]).toEqual([
    lida,
    null,
    {},
  ]);

  escrever(numeros(150), { canal: 'dois' });
  escrever(['só uma']);
  // 150 messages are waiting in this channel, but the count stops at 100.
  expect(contar('ana')).toEqual({ 's-geral': 1, dois: 100 });
  // Quem escreve leu tudo até ali.
  escrever(['cheguei'], { quem: 'ana', canal: 'dois' });
  expect(contar('ana')).toEqual({ 's-geral': 1 });
  expect(salas.leituras.naoLidas('ana', [])).toEqual({});
});

test('uma mensagem apagada não deixa nada por ler a quem não tinha outra na conta', () => {
  const ficamEmDia = () => {
    const [ops = 0] = escrever(['ops']);
    aceita(salas.acoes.apagarMensagem('s', 'dona', ops));
    // The bot is left out because the check is about people.
    return salas.leituras.soFaltava('s', 's-geral', ops).filter((id) => id !== bot.ID);
  };
  expect(ficamEmDia()).toEqual(['ana', 'bia']);
  const [fica = 0] = escrever(['fica']);
  aceita(salas.leituras.marcarLida('s', 'ana', 's-geral', fica));
  aceita(salas.membros.definirBotMusica('s', 'dona', true));
  escrever(['Tocando agora'], { quem: bot.ID });
  // bia still has "fica" unread, so the deleted message was not her last one. The bot's message
  // does not keep ana off the list, although she never marked it as read.
  expect(ficamEmDia()).toEqual(['ana']);
  // Quem nunca abriu o canal não tem mais na conta o que ficou velho.
  agora += 8 * DIA_MS;
  // Eight days on, "fica" has left the window for bia, who never opened the channel, so nothing
  // else was waiting for her.
  expect(ficamEmDia()).toEqual(['ana', 'bia']);
  escrever(['depois']);
  expect(salas.leituras.soFaltava('s', 's-geral', fica)).toEqual([]);
});

test('a cópia de tudo o que a pessoa escreveu acaba no que havia quando ela a pediu', () => {
  escrever(numeros(201), { quem: 'ana' });
  const levadas: string[] = [];
  for (const pagina of salas.leituras.mensagensDe('ana')) {
    levadas.push(...pagina.map(({ texto }) => texto));
    // A message sent midway must not enter the copy. It is sent only if a page ends exactly at 200
    // texts, so the page size has to divide 200 for this test to prove anything.
    if (levadas.length === 200) escrever(['depois'], { quem: 'ana' });
  }
  expect(levadas).toEqual(numeros(201));
});
