/*
 * Runs the friends class and its target parser against the scenario database, with direct SQL for
 * states the tested methods do not set up. Each database test calls criar for its own people and
 * clock, then walks one story in order, so later expectations depend on the calls before them.
 * Refusals are compared by their text, and dizer lets one expectation take either the named field
 * or that text.
 */
import { expect, test } from 'vitest';
import { criarCenario, dizer } from '../../testes/cenario.ts';
import * as bot from '../bot-musica.ts';
import { Amigos, interpretarAlvo, LIMITES, NAO_ACHEI } from './index.ts';

/**
 * The id doubles as the user name, and codes count up from 10000 in argument order, so
 * criar('ana', 'bia') gives bia 10001. The clock moves by one on each reading, so two readings are
 * never equal.
 */
function criar(...pessoas: string[]) {
  const { db, salas, entrar } = criarCenario();
  const inserir = db.prepare(
    `INSERT INTO usuarios (id, email, usuario, codigo, senha_hash, cor, criado_em) VALUES (?, ?, ?, ?, '!', '#000', 0)`,
  );
  for (const [numero, id] of pessoas.entries()) inserir.run(id, `${id}@y.test`, id, String(10_000 + numero));
  let agora = 1000;
  const amigos = new Amigos(db, { now: () => agora++ });
  return { db, salas, entrar, amigos };
}

test('o nome e o código saem do fim do texto, com os espaços e o # que vierem', () => {
  const casos: [unknown, string?, string?][] = [
    ['maria#12345', 'maria', '12345'],
    [' maria # 12345 ', 'maria', '12345'],
    ['#12345', '', '12345'],
    ['maria silva 123456789', 'maria silva 1', '23456789'],
    ['a##1234', 'a#', '1234'],
    ['maria#123'],
    ['maria'],
    [undefined],
    [{ toString: 1 }],
  ];
  // Rows with only the input leave codigo undefined, so the expected value becomes undefined too.
  // The parser takes at most eight digits: of 123456789 the leading 1 stays in the name.
  for (const [texto, nome, codigo] of casos) expect(interpretarAlvo(texto)).toEqual(codigo && { nome, codigo });
  const comeco = performance.now();
  // The leading a keeps trim from removing the spaces. With x before the digits the backward scan
  // stops at once; without it the scan crosses all 65,000 spaces, a single time.
  interpretarAlvo(`a${' '.repeat(65_000)}x1234`);
  interpretarAlvo(`a${' '.repeat(65_000)}1234`);
  expect(performance.now() - comeco).toBeLessThan(1000);
});

test('os outros veem de uma pessoa só o que ela mostra, e nada da conta dela', () => {
  const { db, amigos } = criar('ana');
  db.exec(`UPDATE usuarios SET capa = 'capa/x.png', doador_nivel = 3, doador_tag = 0, steam_id = '7', steam_tag = 0,
    parceiro_em = 5, bio = 'Oi', nome_completo = 'Ana Lima', status = 'invisivel', pontos = 9 WHERE id = 'ana'`);
  // The first update fills capa and sets doador_nivel to 3, yet neither shows until the second one
  // sets doador_em and doador_tag. toEqual also fails on an extra field with a value, so email or
  // nome_completo cannot slip in.
  const ana = {
    id: 'ana',
    usuario: 'ana',
    codigo: '10000',
    cor: '#000',
    avatar: null,
    capa: null,
    fundo: null,
    xp: 0,
    doador: 0,
    fundador: false,
    steam: true,
    steamTag: false,
    parceiro: true,
    bio: 'Oi',
  };
  expect(amigos.usuarioPublico('ana')).toEqual(ana);
  db.exec("UPDATE usuarios SET doador_em = 5, doador_tag = 1, steam_tag = 1 WHERE id = 'ana'");
  expect(amigos.usuarioPublico('ana')).toEqual({ ...ana, capa: 'capa/x.png', doador: 3, steamTag: true });
  expect(amigos.usuarioPublico('ninguém')).toBeUndefined();
});

test('pedidos, amizades e bloqueios passam de um ao outro só pelos caminhos certos', () => {
  const { amigos } = criar('ana', 'bia');
  const dois = () => [amigos.relacao('ana', 'bia'), amigos.relacao('bia', 'ana')];
  expect(dizer(amigos.pedir('ana', 'BIA#10001'), 'estado')).toBe('enviado');
  expect(dois()).toEqual(['enviado', 'recebido']);
  expect(dizer(amigos.pedir('ana', '10001'), 'estado')).toBe('Você já mandou um pedido para bia.');
  // Only the receiver can accept: the pending row runs from ana to bia, and aceitar looks for one
  // from bia to ana.
  expect(dizer(amigos.aceitar('ana', 'bia'), 'estado')).toBe('Pedido não encontrado.');
  expect(dizer(amigos.pedir('ana', '#10000'), 'estado')).toBe('Esse código é o seu. 🙂');
  expect(dizer(amigos.pedirPorId('ana', bot.ID), 'estado')).toBe('O Bot de Música não faz amizades. 🎵');
  // Pedir de volta é aceitar.
  expect(dizer(amigos.pedirPorId('bia', 'ana'), 'estado')).toBe('amigos');
  expect([amigos.idsDosAmigos('ana'), amigos.idsDosAmigos('bia')]).toEqual([['bia'], ['ana']]);

  expect(amigos.bloquear('ana', 'bia').ok).toBe(true);
  expect(dois()).toEqual(['bloqueei', 'bloqueado']);
  // Um bloqueio e um código errado respondem igual.
  expect(dizer(amigos.pedirPorId('bia', 'ana'), 'estado')).toBe(NAO_ACHEI);
  expect(dizer(amigos.pedir('bia', 'ana#99999'), 'estado')).toBe(NAO_ACHEI);
  // bia is blocked but has blocked nobody, so her list must not give ana's block away.
  expect(amigos.listar('bia').bloqueados).toEqual([]);
  expect(amigos.bloquear('bia', 'ana').ok).toBe(true);
  expect(dois()).toEqual(['bloqueei', 'bloqueei']);
  expect(amigos.desbloquear('ana', 'bia').ok).toBe(true);
  // Each block is a separate row, so lifting ana's leaves bia's in place.
  expect(dois()).toEqual(['bloqueado', 'bloqueei']);
  expect(amigos.desbloquear('bia', 'ana').ok).toBe(true);
  expect(dois()).toEqual([null, null]);
  expect(dizer(amigos.remover('ana', 'bia'), 'usuario')).toBe('Não há nada entre vocês para desfazer.');
});

test('pedidos demais esperam; as listas seguem a ordem dos nomes em português', () => {
  const nomes = Array.from({ length: LIMITES.pedidosPendentes + 1 }, (_, numero) => `p${numero}`);
  const { db, amigos } = criar('eu', ...nomes);
  const respostas = nomes.map((id) => dizer(amigos.pedirPorId('eu', id), 'estado'));
  // With 101 targets, the hundredth request finds 99 pending and passes; the last finds 100 and is
  // refused.
  expect(respostas.at(-2)).toBe('enviado');
  expect(respostas.at(-1)).toBe('Você tem pedidos pendentes demais. Espere alguns responderem.');
  db.exec("UPDATE usuarios SET usuario = 'Éder' WHERE id = 'p0'; UPDATE usuarios SET usuario = 'eva' WHERE id = 'p1'");
  // The comparison is on text, so p10 to p19 survive beside p0, p1 and p2; they sort after eva and
  // slice drops them. Plain character order would put Éder after eva.
  db.exec("UPDATE usuarios SET usuario = 'Davi' WHERE id = 'p2'; DELETE FROM amizades WHERE para_id > 'p2'");
  expect(
    amigos
      .listar('eu')
      .enviados.map(({ usuario }) => usuario)
      .slice(0, 3),
  ).toEqual(['Davi', 'Éder', 'eva']);
});

test('dois conhecidos têm uma conversa só, que cada um mostra ou esconde', () => {
  const { db, salas, entrar, amigos } = criar('ana', 'bia');
  const abrir = (eu: string, outro: string) => amigos.abrirDm(eu, outro);
  expect(dizer(abrir('bia', 'ana'), 'nova')).toBe('Adicione essa pessoa como amiga para mandar mensagem.');
  for (const pessoa of ['ana', 'bia']) entrar('s', pessoa);
  const nova = abrir('bia', 'ana');
  if (!nova.ok) throw new Error(nova.erro);
  const { salaId } = nova;
  const listas = () => ['ana', 'bia'].map((eu) => amigos.listarDms(eu).map(({ outro }) => outro.id));
  expect([nova.nova, listas()]).toEqual([true, [[], ['ana']]]);
  amigos.reabrirDm(salaId);
  expect(amigos.fecharDm(salaId, 'bia').ok).toBe(true);
  expect(listas()).toEqual([['bia'], []]);
  // Opening again finds the same room and puts it back in bia's list.
  expect([dizer(abrir('bia', 'ana'), 'nova'), dizer(abrir('ana', 'bia'), 'salaId')]).toEqual([false, salaId]);
  expect(listas()).toEqual([['bia'], ['ana']]);
  expect([amigos.outroDaDm(salaId, 'ana'), amigos.outroDaDm(salaId, 'dona')]).toEqual(['bia', undefined]);
  expect(amigos.ehDm(salaId)).toMatchObject({ a_id: 'ana', b_id: 'bia' });
  for (const [sala, quem] of [
    ['s', 'ana'],
    [salaId, 'dona'],
  ] as const) {
    expect(amigos.fecharDm(sala, quem)).toMatchObject({ erro: 'Conversa não encontrada.' });
  }

  // A última mensagem põe a conversa na frente de outra mais nova.
  expect(dizer(abrir('ana', 'dona'), 'nova')).toBe(true);
  expect(amigos.listarDms('ana').map(({ outro }) => outro.id)).toEqual(['dona', 'bia']);
  expect(salas.mensagens.enviarMensagem(salaId, 'ana', 'oi').ok).toBe(true);
  expect(amigos.listarDms('ana').map(({ outro }) => outro.id)).toEqual(['bia', 'dona']);

  // Sem sala em comum a conversa não se abre de novo, mas quem já está nela continua falando.
  db.exec("DELETE FROM membros WHERE sala_id = 's' AND usuario_id = 'ana'");
  // abrirDm checks permission before it looks for an existing conversation, so the old room does
  // not help here.
  expect(dizer(abrir('ana', 'bia'), 'nova')).toBe('Adicione essa pessoa como amiga para mandar mensagem.');
  expect(salas.mensagens.enviarMensagem(salaId, 'ana', 'ainda aqui').ok).toBe(true);
  // bia opened the conversation and is its dono_id, yet holds only the membro role.
  expect(salas.administra(salaId, 'bia')).toBe(false);
  amigos.bloquear('ana', 'bia');
  expect(amigos.dmBloqueada(salaId)).toBe(true);
  expect(dizer(abrir('bia', 'ana'), 'nova')).toBe('Não é possível conversar com essa pessoa.');
});
