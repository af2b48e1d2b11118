/*
 * Exercises the room, channel, invitation and account-data routes end to end against one API
 * started for the whole file. The tests combine HTTP requests, live sockets and direct calls to
 * the server's services and database. They share that server and its data, so each one passes its
 * own prefix to `criarTurma` and works with separate accounts and a separate room. Order matters
 * inside a test: marks and baselines are taken before the change they are compared with, and large
 * volumes are inserted straight into the database.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { contarConsultas } from '../../testes/cenario.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  api = await subirApi();
});
afterAll(() => api.fechar());

/** Ana é dona, Bia é membro, Caio está de fora. */
async function criarTurma(prefixo: string) {
  // The prefix keeps account names apart between tests: 'a' gives 'aana', 'abia' and 'acaio'. The
  // cast restores the three-element tuple that `map` widens to an array, so destructuring doesn't
  // yield possibly undefined people.
  const [ana, bia, caio] = ['ana', 'bia', 'caio'].map((nome) => api.pessoa(prefixo + nome)) as [
    ReturnType<typeof api.pessoa>,
    ReturnType<typeof api.pessoa>,
    ReturnType<typeof api.pessoa>,
  ];
  // The spaces around the name are deliberate: the invitation test expects plain 'Turma' back,
  // which covers trimming.
  const { sala } = (await ana.pedir('POST', '/salas', { nome: ' Turma ' })).corpo as { sala: { id: string } };
  const { convite } = (await ana.pedir('POST', `/salas/${sala.id}/convites`, {})).corpo as {
    convite: { codigo: string };
  };
  await bia.pedir('POST', `/convites/${convite.codigo}/aceitar`);
  // `sala` is a path prefix for HTTP requests, while `salaId` is the bare id that sockets and
  // direct service calls take.
  return { ana, bia, caio, sala: `/salas/${sala.id}`, salaId: sala.id, codigo: convite.codigo };
}

test('uma sala só existe para quem participa dela, em qualquer rota', async () => {
  const { ana, caio, sala } = await criarTurma('a');
  // Each pair is a method and the suffix added to the room's path; the empty suffix is the room
  // itself.
  const rotas: [string, string][] = [
    ['GET', ''],
    ['PATCH', ''],
    ['DELETE', ''],
    ['GET', '/membros'],
    ['GET', '/eu'],
    ['GET', '/ranking'],
    ['GET', '/convites'],
    ['GET', '/mensagens'],
    ['GET', '/fixadas'],
    ['GET', '/canais'],
    ['POST', '/canais'],
    ['POST', '/cargos'],
    ['POST', '/sair'],
    ['GET', '/icone'],
  ];
  for (const [metodo, resto] of rotas) {
    const de = await caio.pedir(metodo, sala + resto);
    const inventada = await ana.pedir(metodo, `/salas/inventada${resto}`);
    // An outsider asking about a real room must get the same body as a member asking about an
    // invented one, otherwise the difference would reveal that the room exists. The second
    // argument names the route suffix when the assertion fails.
    expect([de.status, de.corpo, inventada.corpo], resto).toEqual([404, { erro: 'Sala não encontrada.' }, de.corpo]);
  }
  // Ana belongs to the room, so this 403 comes from the blanked `x-quorbel` header. It is decided
  // before the rule that an owner can't leave, which answers with another message.
  const semMarca = await ana.pedir('POST', `${sala}/sair`, {}, { 'x-quorbel': '' });
  expect([semMarca.status, semMarca.corpo.erro]).toEqual([403, 'Requisição inválida.']);
});

test('o detalhe traz tudo o que a tela precisa, e a lista diz o que há por ler', async () => {
  const { ana, bia, sala, salaId } = await criarTurma('b');
  const canal = api.canais.padraoDeTexto(salaId)?.id ?? '';
  // 120 messages go past the limit of 100 that the assertions below expect both for the unread
  // count and for a page of history, so a plain count would fail.
  for (let n = 0; n < 120; n++) api.salas.mensagens.enviarMensagem(salaId, ana.id, `m ${n}`);
  const { corpo } = await bia.pedir('GET', sala);
  // Comparing arrays of keys also fixes their order. `membros` comes last because it is added when
  // the detail is written out, after the fields the route gathers.
  expect(Object.keys(corpo)).toEqual(
    'marca dm sala papel botMusica podeFixar canais categorias cargos eu canalPadrao lidaAte mensagens vozes transmissoes membros'.split(
      ' ',
    ),
  );
  expect(corpo).toMatchObject({
    dm: null,
    papel: 'membro',
    podeFixar: false,
    canalPadrao: canal,
    lidaAte: null,
    membros: [{ id: ana.id, papel: 'dono', status: 'offline', nivel: 1_000_000_000 }, { id: bia.id }],
  });
  const naLista = await bia.pedir('GET', '/salas');
  expect(naLista.corpo.salas).toMatchObject([{ id: salaId, membros: 2, naoLidas: { [canal]: 100 }, emVoz: 0 }]);

  // Asking for 500 messages still yields 100. The older page then reports `lidaAte` as null, so
  // fetching history over HTTP doesn't move the read mark.
  const pagina = await bia.pedir('GET', `${sala}/mensagens?canal=${canal}&limite=500`);
  const antiga = await bia.pedir('GET', `${sala}/mensagens?canal=${canal}&antesDe=50`);
  expect([(pagina.corpo.mensagens as unknown[]).length, antiga.corpo.lidaAte]).toEqual([100, null]);
});

test('a marca da sala diz se algo mudou entre lê-la e entrar nela', async () => {
  const { ana, bia, sala, salaId } = await criarTurma('m');
  const naBia = await bia.ligar();
  // Both marks are taken before Ana connects, so they serve as the baseline for everything that
  // follows.
  const [lista, detalhe] = [await bia.pedir('GET', '/salas'), await bia.pedir('GET', sala)];
  const entrar = () => naBia.pedir('sala:entrar', { salaId });
  // Entrar, aparecer e digitar não mudam o que a API responde.
  const naAna = await ana.ligar();
  await naAna.pedir('sala:entrar', { salaId });
  naAna.socket.emit('chat:digitando', { salaId });
  await naAna.ouviu();
  expect(await entrar()).toMatchObject({ ok: true, marca: detalhe.corpo.marca });
  // A message does change what the detail would answer, so entering afterwards must return a
  // different mark from the one read earlier.
  await naAna.pedir('chat:enviar', { salaId, texto: 'oi' });
  expect(await entrar()).not.toMatchObject({ marca: detalhe.corpo.marca });

  // Quem se liga sabe se a lista que tem ainda vale.
  const marcaAoLigar = async () => (await (await bia.ligar()).ouviuDe('servidor:versao'))[0]?.marca;
  // Each call opens a new connection and takes the mark from its first `servidor:versao` event.
  // The earlier list predates Ana's message, so its mark must differ; a list fetched now must
  // match.
  expect(await marcaAoLigar()).not.toBe(lista.corpo.marca);
  expect(await marcaAoLigar()).toBe((await bia.pedir('GET', '/salas')).corpo.marca);
});

test('abrir e listar salas custa as mesmas consultas, por maiores que elas sejam', async () => {
  const { ana, bia, sala, salaId } = await criarTurma('g');
  api.salas.mensagens.enviarMensagem(salaId, bia.id, 'oi');
  const consultas = contarConsultas(api.db);
  // Returns two counts, one for opening the room and one for listing rooms, in that order, so both
  // can be compared at once.
  const medir = async () => {
    const feitas: number[] = [];
    for (const caminho of [sala, '/salas']) {
      // Nada do que se lembra das pessoas vale agora: conta a vez mais cara.
      api.db.exec('UPDATE usuarios SET xp = xp');
      // The counter is a running total, so a request's cost is the difference around it. Reading
      // it after the `xp` update keeps that statement out of the measurement.
      const antes = consultas();
      await bia.pedir('GET', caminho);
      feitas.push(consultas() - antes);
    }
    return feitas;
  };
  // This baseline has two members and two channels. The same requests are measured again after
  // thirty of each are added, and the counts must be equal, which a query per member or per
  // channel would break.
  const pequena = await medir();
  const inserir = {
    conta: api.db.prepare(
      `INSERT INTO usuarios (id, email, usuario, senha_hash, cor, criado_em) VALUES (?, ?, ?, '!', '#000000', 0)`,
    ),
    membro: api.db.prepare(`INSERT INTO membros (sala_id, usuario_id, entrou_em) VALUES (?, ?, 0)`),
    cargo: api.db.prepare(
      `INSERT INTO cargos (id, sala_id, nome, cor, posicao, criado_em) VALUES (?, ?, 'x', ?, ?, 0)`,
    ),
    posse: api.db.prepare('INSERT INTO membros_cargos (sala_id, usuario_id, cargo_id) VALUES (?, ?, ?)'),
    canal: api.db.prepare(
      `INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em, ver_restrito) VALUES (?, ?, 'x', 'texto', 1, 0, 1)`,
    ),
    regra: api.db.prepare('INSERT INTO canais_cargos VALUES (?, ?, 1, 1, 1)'),
  };
  // O cargo mais alto não tem cor: vale a do seguinte.
  for (const [posicao, cor] of ['#111111', '#222222', null].entries()) {
    // Bia holds all three roles, at positions 0, 1 and 2. `g2` is the highest but has a null
    // colour, so she is expected to show '#222222', from `g1`.
    inserir.cargo.run(`g${posicao}`, salaId, cor, posicao);
    inserir.posse.run(salaId, bia.id, `g${posicao}`);
  }
  for (let n = 0; n < 30; n++) {
    inserir.conta.run(`g-${n}`, `g-${n}@x.test`, `g-${n}`);
    inserir.membro.run(salaId, `g-${n}`);
    // The remainder deals the roles out in turn: `g-0` gets `g0`, `g-1` gets `g1`, `g-2` gets `g2`
    // and `g-3` gets `g0` again. The restricted channels follow the same pattern, and Bia sees
    // them all because she holds every role.
    inserir.posse.run(salaId, `g-${n}`, `g${n % 3}`);
    inserir.canal.run(`g-${n}`, salaId);
    inserir.regra.run(`g-${n}`, `g${n % 3}`);
  }
  expect(await medir()).toEqual(pequena);

  const { membros, canais, mensagens } = (await bia.pedir('GET', sala)).corpo as Record<string, object[]>;
  // Both totals are the original two plus the thirty inserted, which also shows that the equal
  // query counts weren't obtained by leaving rows out.
  expect([membros?.length, canais?.length]).toEqual([32, 32]);
  expect(membros?.slice(0, 2)).toMatchObject([
    { id: ana.id, cor_cargo: null, cargos: [] },
    { id: 'g-0', cor_cargo: '#111111', nivel: 0 },
  ]);
  const naLista = membros?.find((membro) => 'id' in membro && membro.id === bia.id);
  expect(naLista).toMatchObject({ cor_cargo: '#222222', nivel: 2 });
  // The author's colour on a message follows the same rule as in the member list, skipping the
  // colourless top role.
  expect(mensagens).toMatchObject([{ cor_cargo: '#222222' }]);
});

test('quem sai ou é removido ouve a última lista e mais nada; quem fica vê a sala sem ele', async () => {
  const { ana, bia, caio, sala, salaId, codigo } = await criarTurma('c');
  await caio.pedir('POST', `/convites/${codigo}/aceitar`);
  const [naAna, naBia] = await Promise.all([ana.ligar(), bia.ligar()]);
  await naAna.pedir('sala:entrar', { salaId });
  await naBia.pedir('sala:entrar', { salaId });
  await naBia.ouviu();

  // Bia is an ordinary member, so she can't remove Caio.
  expect((await bia.pedir('DELETE', `${sala}/membros/${caio.id}`)).status).toBe(403);
  expect((await ana.pedir('POST', `${sala}/sair`)).corpo.erro).toBe(
    'O dono não pode sair: exclua a sala ou transfira a posse.',
  );
  // `saiuSozinho` is false because Ana removed someone else; it tells a removal from a departure.
  expect((await ana.pedir('DELETE', `${sala}/membros/${bia.id}`)).corpo).toEqual({ ok: true, saiuSozinho: false });
  // The secret is written twice after Bia's removal, once through the service and once through
  // Ana's socket. Bia's client never leaves the room by itself, so the server has to stop
  // delivering to it: she may hear the final `sala:membros`, but no `chat:mensagem`.
  api.salas.mensagens.enviarMensagem(salaId, ana.id, 'segredo');
  await naAna.pedir('chat:enviar', { salaId, texto: 'segredo' });
  const ouvidos = await naBia.nomes();
  expect(ouvidos).toContain('sala:membros');
  expect(ouvidos).not.toContain('chat:mensagem');

  // Ana must still hear of the deletion although the room she was in no longer exists, so its
  // audience has to be worked out beforehand.
  expect((await ana.pedir('DELETE', sala)).corpo).toEqual({ ok: true });
  expect(await naAna.nomes()).toContain('sala:excluida');
});

test('um canal privado não chega, nem pelo nome, a quem não pode vê-lo', async () => {
  const { ana, bia, sala, salaId } = await criarTurma('d');
  const naBia = await bia.ligar();
  const { canal } = (await ana.pedir('POST', `${sala}/canais`, { nome: 'Diretoria', tipo: 'texto' })).corpo as {
    canal: { id: string };
  };
  // Each call gives only the lists that arrived since the previous one, with the channel names of
  // a list joined by commas. An empty result therefore means that nothing was announced in
  // between.
  const listas = async () =>
    (await naBia.ouviuDe('sala:canais')).map(({ canais }) => canais.map(({ nome }) => nome).join());
  expect(await listas()).toEqual(['geral,diretoria,Geral']);
  // Viewing becomes restricted and `ver` names nobody, so the next list Bia receives has to drop
  // the channel.
  await ana.pedir('PATCH', `/canais/${canal.id}`, { permissoes: { verRestrito: true, ver: [] } });
  expect(await listas()).toEqual(['geral,Geral']);
  for (const metodo of ['PATCH', 'DELETE']) {
    // The answer is 404 and not 403, because a refusal for lack of permission would confirm that
    // the channel exists.
    const resposta = await bia.pedir(metodo, `/canais/${canal.id}`);
    expect([resposta.status, resposta.corpo.erro]).toEqual([404, 'Canal não encontrado.']);
  }
  // O nome novo fica; a categoria que não existe recusa o resto e não anuncia nada.
  const meio = await ana.pedir('PATCH', `/canais/${canal.id}`, { nome: 'Chefia', categoriaId: 'x' });
  // The 403 is for the category, while the name, handled first, is already stored in lower case as
  // 'chefia'.
  expect([meio.status, api.canais.buscar(canal.id)?.nome, await listas()]).toEqual([403, 'chefia', []]);
  const cargo = await ana.pedir('POST', `${sala}/cargos`, { nome: 'Monitoria', permissoes: 0 });
  expect(cargo.status).toBe(201);
  expect((await bia.pedir('POST', `${sala}/membros/${bia.id}/apelido`, { apelido: 'Bibi' })).corpo).toEqual({
    ok: true,
    apelido: 'Bibi',
  });
  // The nickname takes the place of the user name in the member list. Ana has none, and her test
  // account's user name equals her id.
  expect(api.salas.membros.listarMembros(salaId).map(({ usuario }) => usuario)).toEqual([ana.id, 'Bibi']);
});

test('um convite vale como se pediu, e mostra a sala só por fora', async () => {
  const { ana, caio, sala } = await criarTurma('e');
  const criar = async (pedido: object) =>
    (await ana.pedir('POST', `${sala}/convites`, pedido)).corpo.convite as {
      codigo: string;
      criado_em: number;
      expira_em: number | null;
      usos_max: number | null;
    };
  // Seven days, or 604,800,000 ms, is the term expected whenever the request gives no usable one.
  const seteDias = 7 * 24 * 60 * 60 * 1000;
  // A missing, zero or non-numeric term falls back to the default, and only an explicit null means
  // no expiry. `{ toString: 1 }` survives JSON but makes numeric conversion throw, since its
  // `toString` can't be called, so it checks that such input doesn't break the route.
  for (const [pedido, prazo] of [
    [{}, seteDias],
    [{ expiraEmMs: 0 }, seteDias],
    [{ expiraEmMs: 'x' }, seteDias],
    [{ expiraEmMs: { toString: 1 } }, seteDias],
    [{ expiraEmMs: 1000 }, 1000],
    [{ expiraEmMs: null }, null],
  ] as const) {
    const { criado_em: criado, expira_em: expira } = await criar(pedido);
    // Subtracting the invitation's own two timestamps makes the comparison exact, whatever time
    // the request took.
    expect(expira === null ? null : expira - criado).toBe(prazo);
  }
  // O que não é um número nunca vira um convite sem limite.
  expect([(await criar({ usosMax: 'x' })).usos_max, (await criar({})).usos_max]).toEqual([0, null]);
  // With a single use allowed, looking at the invitation must not spend it: Caio still gets in
  // afterwards, and only then does the code answer 404. The lower-case lookup also shows that
  // letter case is ignored, while the reply carries the code as issued.
  const { codigo } = await criar({ usosMax: 1 });
  const porFora = await fetch(`${api.url}/api/convites/${codigo.toLowerCase()}`);
  expect(await porFora.json()).toEqual({
    convite: { codigo, salaNome: 'Turma', salaCor: expect.any(String), salaIcone: null, membros: 2 },
  });
  expect((await caio.pedir('POST', `/convites/${codigo}/aceitar`)).corpo.jaEra).toBe(false);
  expect((await fetch(`${api.url}/api/convites/${codigo}`)).status).toBe(404);
});

test('uma conversa de anos é excluída na hora, e sai do banco sem parar o servidor', async () => {
  const { ana, bia, sala, salaId } = await criarTurma('h');
  const { canal } = (await ana.pedir('POST', `${sala}/canais`, { nome: 'antigo', tipo: 'texto' })).corpo as {
    canal: { id: string };
  };
  const guardadas = () =>
    api.db.prepare<{ n: number }>('SELECT count(*) AS n FROM mensagens WHERE sala_id = ?').get(salaId)?.n ?? 0;
  // One recursive statement generates 10,000 rows, far quicker than sending as many messages, and
  // enough for the deletion to be caught halfway.
  const encher = (canalId: string | undefined) =>
    api.db
      .prepare(
        `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
         INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em) SELECT ?, ?, ?, 'bom dia ' || i, i FROM n`,
      )
      .run(salaId, canalId ?? '', ana.id);

  encher(canal.id);
  const papel = (qual: string) =>
    api.db.prepare('UPDATE membros SET papel = ? WHERE sala_id = ? AND usuario_id = ?').run(qual, salaId, bia.id);
  // Bia needs the right to delete channels when the request is made; it is taken away again once
  // rows have started to go.
  papel('admin');
  // Left without `await` so the request is still running while the next line polls each
  // millisecond for the first missing rows.
  const exclusao = bia.pedir('DELETE', `/canais/${canal.id}`);
  await expect.poll(guardadas, { interval: 1, timeout: 10_000 }).toBeLessThan(10_000);
  // O que já começou a sair do banco estava decidido: perder o direito agora não muda nada.
  papel('membro');
  expect((await exclusao).corpo).toEqual({ ok: true });
  expect(api.salas.mensagens.enviarMensagem(salaId, ana.id, 'oi', null, canal.id)).toMatchObject({
    erro: 'Canal não encontrado.',
  });
  // Outra exclusão não espera por esta.
  const { corpo } = await ana.pedir('POST', `${sala}/canais`, { nome: 'antigo', tipo: 'texto' });
  // The second channel reuses the name of the one being deleted. Its own deletion finishes while
  // messages of the first are still stored, as the count above zero right after it shows.
  expect((await ana.pedir('DELETE', `/canais/${(corpo.canal as { id: string }).id}`)).status).toBe(200);
  expect(guardadas()).toBeGreaterThan(0);
  await expect.poll(guardadas, { timeout: 10_000 }).toBe(0);

  encher(api.canais.padraoDeTexto(salaId)?.id);
  // The same holds for a whole room: it answers 404 at once with messages still in the table, and
  // in the end both the messages and the room's own record are gone.
  expect((await ana.pedir('DELETE', sala)).status).toBe(200);
  expect((await bia.pedir('GET', sala)).status).toBe(404);
  expect(guardadas()).toBeGreaterThan(0);
  await expect.poll(() => [guardadas(), api.salas.buscar(salaId)], { timeout: 10_000 }).toEqual([0, undefined]);
});

test('os dados de quem escreve há anos são lidos enquanto vão, e não todos antes', async () => {
  const { ana, salaId } = await criarTurma('i');
  api.db
    .prepare(
      `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
       INSERT INTO mensagens (sala_id, usuario_id, texto, criado_em) SELECT ?, ?, 'bom dia ' || i, i FROM n`,
    )
    .run(salaId, ana.id);
  // Asking for no compression lets the body travel as it is written.
  const headers = { authorization: `Bearer ${ana.token}`, 'accept-encoding': 'identity' };
  // `fetch` resolves once the headers arrive, with the body still unread, so the deletion that
  // follows happens in the middle of the response.
  const resposta = await fetch(`${api.url}/api/conta/dados`, { headers });
  // A resposta já começou; se a leitura tivesse acabado, esta ainda iria.
  api.db.prepare("DELETE FROM mensagens WHERE texto = 'bom dia 10000'").run();
  const { mensagens, sessoes } = (await resposta.json()) as { mensagens: { texto: string }[]; sessoes: object[] };
  // Ending at 9999 proves that the last row was read after the deletion; a server that loaded
  // everything first would have sent 10,000.
  expect([mensagens.length, mensagens.at(-1)?.texto, sessoes.length]).toEqual([9999, 'bom dia 9999', 1]);
});
