/*
 * Exercises friendships, direct conversations, invitations and account deletion through the HTTP
 * routes and live connections, going straight to the services or the database where a scene needs
 * setting up. A single server and database serve all the tests, so each one uses people of its own
 * and what it creates stays there for the next ones. Live connections are opened before the action
 * whose events they must hear.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import * as fundador from '../../shared/fundador.ts';
import { subirApi } from '../../testes/api.ts';
import { contarConsultas } from '../../testes/cenario.ts';
import { criarPessoa } from '../../testes/tempo-real.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  api = await subirApi();
});
afterAll(() => api.fechar());

test('dois amigos se acham, conversam, e um bloqueio fecha a conversa', async () => {
  const [ana, bia] = [api.pessoa('ana'), api.pessoa('bia')];
  // She connects before the request is made, both to hear its event and to appear online in the
  // list further on.
  const naBia = await bia.ligar();
  expect((await ana.pedir('POST', '/amigos/pedidos', { usuarioId: 'bia' })).corpo.estado).toBe('enviado');
  expect(await naBia.nomes()).toContain('amigos:atualizar');
  expect((await bia.pedir('POST', '/amigos/ana/aceitar')).corpo.estado).toBe('amigos');
  expect((await ana.pedir('GET', '/amigos')).corpo.amigos).toMatchObject([{ id: 'bia', status: 'online' }]);

  const { dm } = (await ana.pedir('POST', '/dms', { usuarioId: 'bia' })).corpo as { dm: { salaId: string } };
  // Asking again finds the same conversation, hence 200 and not 201.
  expect((await ana.pedir('POST', '/dms', { usuarioId: 'bia' })).status).toBe(200);
  // An empty conversation shows up for whoever opened it but not for the other side; the first
  // message brings it into her list.
  expect((await bia.pedir('GET', '/dms')).corpo.dms).toEqual([]);
  const naAna = await ana.ligar();
  expect(await naAna.pedir('dm:enviar', { usuarioId: 'bia', texto: 'oi' })).toMatchObject({ ok: true });
  expect((await bia.pedir('GET', '/dms')).corpo.dms).toMatchObject([{ salaId: dm.salaId, naoLidas: 1 }]);

  await bia.pedir('POST', '/amigos/ana/bloquear');
  // The blocked person can still open the conversation, now marked as blocked.
  expect((await ana.pedir('GET', `/salas/${dm.salaId}`)).corpo.dm).toMatchObject({
    relacao: 'bloqueado',
    bloqueada: true,
  });
  // These are the lists of the one who was blocked: the friendship is gone and nothing in them
  // tells of the block.
  expect((await ana.pedir('GET', '/amigos')).corpo).toEqual({
    amigos: [],
    recebidos: [],
    enviados: [],
    bloqueados: [],
  });
});

test('as listas de quem conhece 500 pessoas custam as mesmas consultas que as de quem conhece 5', async () => {
  const gente = api.pessoa('popular');
  // Works through the services directly, with a half-open range: (0, 5) makes amigo0 to amigo4,
  // and (5, 500) adds the rest without repeating anybody.
  const conhecer = (de: number, ate: number) => {
    for (let n = de; n < ate; n++) {
      criarPessoa(api.db, `amigo${n}`);
      api.amigos.pedirPorId('popular', `amigo${n}`);
      api.amigos.aceitar(`amigo${n}`, 'popular');
      const conversa = api.amigos.abrirDm('popular', `amigo${n}`);
      // The friend is the one who writes, so the message counts as unread for popular.
      if (conversa.ok) api.salas.mensagens.enviarMensagem(conversa.salaId, `amigo${n}`, 'oi');
    }
  };
  // The counter keeps adding up, so each cost is the difference between two readings around one
  // request.
  const consultas = contarConsultas(api.db);
  async function custo(): Promise<number[]> {
    const custos: number[] = [];
    for (const caminho of ['/amigos', '/dms']) {
      const antes = consultas();
      const { corpo } = await gente.pedir('GET', caminho);
      custos.push(consultas() - antes);
      // Guards against a cheap but hollow answer: the first item must carry its unread count or
      // its presence, which are the parts that could cost a query per person.
      const [primeiro] = (corpo.amigos ?? corpo.dms) as object[];
      expect(primeiro).toMatchObject(caminho === '/dms' ? { naoLidas: 1 } : { status: 'offline' });
    }
    return custos;
  }
  conhecer(0, 5);
  const comCinco = await custo();
  conhecer(5, 500);
  // One extra query per friend would add 495 here, so the costs must be equal, not merely close.
  expect(await custo()).toEqual(comCinco);
});

test('o convite a um amigo chega na conversa dos dois, e vale uma vez', async () => {
  const [caio, duda] = [api.pessoa('caio'), api.pessoa('duda')];
  const { sala } = (await caio.pedir('POST', '/salas', { nome: 'Festa' })).corpo as { sala: { id: string } };
  const convidar = () => caio.pedir('POST', `/salas/${sala.id}/convidar`, { usuarioId: 'duda' });
  // The same call is repeated through the test, and its answer changes with the state: not
  // friends, friends, already in the room, removed.
  expect((await convidar()).corpo.erro).toBe('Só dá para convidar quem é seu amigo.');
  await caio.pedir('POST', '/amigos/pedidos', { usuarioId: 'duda' });
  await duda.pedir('POST', '/amigos/caio/aceitar');
  expect((await convidar()).status).toBe(201);
  const { dms } = (await duda.pedir('GET', '/dms')).corpo as { dms: { salaId: string }[] };
  const { mensagens } = (await duda.pedir('GET', `/salas/${dms[0]?.salaId}`)).corpo as {
    mensagens: { texto: string }[];
  };
  // The code is taken from the text of the message, as the guest would see it. It belongs to the
  // first invitation and must still work after the hundred created next.
  const [, codigo] =
    /^Te convidei para a sala "Festa"! http.*\/convite\/(\w{8})$/.exec(mensagens[0]?.texto ?? '') ?? [];
  // Quem já fez convites demais manda o último link comum, em vez de ouvir que revogue algum.
  for (let n = 0; n < 100; n++) await caio.pedir('POST', `/salas/${sala.id}/convites`, {});
  expect((await convidar()).status).toBe(201);
  expect((await duda.pedir('POST', `/convites/${codigo}/aceitar`)).corpo.jaEra).toBe(false);
  expect((await convidar()).corpo.erro).toBe('Essa pessoa já está na sala.');
  expect((await caio.pedir('GET', `/salas/${sala.id}/convidaveis`)).corpo.amigos).toMatchObject([
    { id: 'duda', naSala: true },
  ]);
  const { destinos } = (await duda.pedir('GET', '/encaminhar/destinos')).corpo as { destinos: { nome: string }[] };
  // One destination is the channel of the room she has just joined, the other her conversation
  // with caio.
  expect(destinos.map(({ nome }) => nome)).toEqual(['geral', 'caio']);
  // A quem foi tirado da sala só um convite novo serve, e o que ela gastou deu lugar a um.
  await caio.pedir('DELETE', `/salas/${sala.id}/membros/duda`);
  expect((await convidar()).status).toBe(201);
  // The spent invitation has already been replaced by the previous call, so this one finds no
  // place to free.
  expect((await convidar()).corpo.erro).toBe('Você já tem convites demais nesta sala. Revogue algum antes.');
});

test('uma conta leva embora os seus dados e, ao acabar, não deixa nada no disco nem nas telas', async () => {
  const senha = 'segredo bom';
  // The account is created through the real route because its deletion further on asks for the
  // password.
  const cadastro = await fetch(`${api.url}/api/auth/cadastrar`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({
      usuario: 'Eva',
      email: 'eva@x.test',
      senha,
      nomeCompleto: 'Eva Lima',
      nascimento: '1990-01-01',
      aceite: true,
    }),
  });
  const { token, usuario } = (await cadastro.json()) as { token: string; usuario: { id: string } };
  // Despite its name, this client belongs to apoio. Requests that pass comoEva carry Eva's token
  // and act as her; those without it act as apoio. Mixing the two up changes who is doing each
  // thing below.
  const eva = api.pessoa('apoio');
  const comoEva = { authorization: `Bearer ${token}` };
  const { sala } = (await eva.pedir('POST', '/salas', { nome: 'Da Eva' }, comoEva)).corpo as { sala: { id: string } };
  const anexo = (await eva.pedir('POST', `/salas/${sala.id}/anexos`, Buffer.from('oi'), comoEva)).corpo.anexo as {
    id: string;
  };
  api.salas.mensagens.enviarMensagem(sala.id, usuario.id, 'minha fala', anexo.id);
  // Puts apoio in the room directly, without an invitation, so that there is somebody left to be
  // told when the room disappears.
  api.db
    .prepare("INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, 'apoio', 'membro', 0)")
    .run(sala.id);
  const noApoio = await eva.ligar();
  await eva.pedir('POST', '/amigos/pedidos', { usuarioId: usuario.id });
  const { dm } = (await eva.pedir('POST', '/dms', { usuarioId: usuario.id })).corpo as { dm: { salaId: string } };
  const naConversa = { salaId: dm.salaId, texto: 'Oi, Eva' };
  await noApoio.pedir('sala:entrar', naConversa);
  expect(await noApoio.pedir('chat:enviar', naConversa)).toMatchObject({ ok: true });

  const dados = await eva.pedir('GET', '/conta/dados', undefined, comoEva);
  expect(dados.headers.get('content-disposition')).toBe('attachment; filename="quorbel-meus-dados.json"');
  // Arrays must match in length, so the conversation with apoio and the message written there by
  // the other side must not appear. The file was sent without a name header, which is why it is
  // called arquivo.
  expect(dados.corpo).toMatchObject({
    conta: { email: 'eva@x.test', nomeCompleto: 'Eva Lima' },
    salas: [{ nome: 'Da Eva', tipo: 'sala', papel: 'dono' }],
    mensagens: [{ sala: 'Da Eva', canal: 'geral', texto: 'minha fala', anexo: 'arquivo' }],
    sessoes: [{ aparelho: expect.any(String) }],
  });

  // These rooms belong to apoio, so Eva's departure empties her place in them instead of deleting
  // them, and the hook below runs once for each.
  for (const nome of ['Uma', 'Outra']) {
    const { corpo } = await eva.pedir('POST', '/salas', { nome });
    api.db
      .prepare("INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, 'membro', 0)")
      .run((corpo.sala as { id: string }).id, usuario.id);
  }
  const voltas: string[] = [];
  // The mock notes the departure and leaves a second note for the next turn of the event loop. The
  // alternation expected below appears if the deletion yields between rooms; done in one go, it
  // would be "ela sai" twice and then "os outros" twice.
  vi.spyOn(api.tempoReal.ganchos, 'aoSairDaSala').mockImplementation(() => {
    voltas.push('ela sai');
    setImmediate(() => voltas.push('os outros'));
  });
  expect((await eva.pedir('DELETE', '/conta', { senha: 'outra' }, comoEva)).corpo.erro).toBe('Senha incorreta.');
  // While her address is the founder's, the right password still gets 409. Configuring again
  // without an address undoes this, and has to come before the real deletion.
  fundador.configurar({ db: api.db, email: 'eva@x.test' });
  expect((await eva.pedir('DELETE', '/conta', { senha }, comoEva)).status).toBe(409);
  fundador.configurar({ db: api.db });
  expect((await eva.pedir('DELETE', '/conta', { senha }, comoEva)).corpo).toEqual({ ok: true });
  expect(voltas).toEqual(['ela sai', 'os outros', 'ela sai', 'os outros']);
  expect((await eva.pedir('GET', '/auth/eu', undefined, comoEva)).status).toBe(401);
  const ouvidos = await noApoio.ouviu();
  expect(ouvidos).toEqual(
    expect.arrayContaining([
      ['sala:excluida', { salaId: sala.id }],
      ['sala:excluida', { salaId: dm.salaId }],
      ['amigos:atualizar', {}],
    ]),
  );
  // The connection was already inside the conversation, and even so it can no longer write there.
  expect(await noApoio.pedir('chat:enviar', naConversa)).toMatchObject({ erro: 'Sala não encontrada.' });
  expect((await eva.pedir('GET', '/amigos')).corpo.enviados).toEqual([]);
  // The account's row may outlive the reply for a while, so this polls. The folders are checked
  // after it is gone.
  await expect.poll(() => api.contas.buscarUsuario(usuario.id)).toBeUndefined();
  expect(existsSync(join(api.pasta, 'anexos', sala.id))).toBe(false);
  expect(readdirSync(join(api.pasta, 'anexos', '.tmp'))).toEqual([]);
});
