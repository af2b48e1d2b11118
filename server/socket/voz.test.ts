/*
 * Starts a realtime server for each test, connects clients to it and compares what they hear with
 * what the change should have announced. Most tests begin from the same call, built by a helper:
 * one person streams, one watches, one stays out of voice. A test then makes a change, waits on
 * the client that made it, and reads the others. Reading consumes, so a later reading shows just
 * what arrived since, and leftovers must be drained before the step under test. Some tests also
 * reach into the server's own registries and hooks, or move its clock by hand.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { NomeDeAnuncio } from '../../shared/protocolo/tempo-real.ts';
import { type Cliente, subirTempoReal, type TempoRealDeTeste } from '../../testes/tempo-real.ts';

let tr: TempoRealDeTeste;
beforeEach(async () => {
  tr = await subirTempoReal();
});
afterEach(() => tr.fechar());

/** Ana e Bia na voz, com outra tela aberta; Bia transmite e Ana assiste; Caio só olha a sala. */
async function chamada() {
  // Ana creates the room, and the later tests rely on it: she deletes channels, hands out roles
  // and outranks bia when moving her.
  const sala = tr.criarSala('ana', 'bia', 'caio');
  const outro = tr.canais.criar(sala.id, 'ana', { nome: 'Outro', tipo: 'voz' });
  if (!outro.ok) throw new Error(outro.erro);
  const clientes: Cliente[] = [];
  for (const id of ['ana', 'bia', 'caio']) {
    const cliente = await tr.ligar(id);
    clientes.push(cliente);
    await cliente.pedir('sala:entrar', { salaId: sala.id });
    // Caio opens the room but stays out of voice, so he stands for what the rest of the room
    // hears.
    if (id !== 'caio') await cliente.pedir('voz:entrar', { canalId: sala.voz });
  }
  const [ana, bia, caio] = clientes as [Cliente, Cliente, Cliente];
  const iniciada = await bia.pedir('stream:iniciar', { salaId: sala.id, titulo: 'Tela' });
  if (!iniciada.ok) throw new Error(iniciada.erro);
  await ana.pedir('stream:assistir', { id: iniciada.transmissao.id });
  // Ana and Bia close the room's screen but remain in voice. What they still hear comes from being
  // in the call, so a notice sent just to those with the room open would show up as missing.
  for (const quem of [ana, bia]) quem.socket.emit('sala:sair', { salaId: sala.id });
  // Empties what clients have heard so far, so setup notices don't count as results. Clients
  // already closed are skipped, as in the test that closes bia and later calls this again.
  const calar = () => Promise.all(clientes.filter(({ socket }) => socket.connected).map((quem) => quem.ouviu()));
  await calar();
  return { sala, outro: outro.canal.id, ana, bia, caio, calar, transmissao: iniciada.transmissao.id };
}

type Chamada = Awaited<ReturnType<typeof chamada>>;
/** Presença e listas trazem a situação inteira; o que importa aqui é o que aconteceu. */
const SITUACAO = new Set(['sala:presenca', 'amigos:presenca', 'perfil:status', 'voz:estado', 'sala:transmissoes']);
/**
 * Reduces what a client heard to comparable names, in order of arrival. A voice ending keeps its
 * reason and its author, with "-" for an absent one: motivo "desconectado" by ana becomes "voz:fim
 * desconectado ana", and a deleted channel gives "voz:fim - -".
 */
const fatos = async (quem: Cliente) =>
  (await quem.ouviu()).flatMap(([nome, dados]) => {
    if (SITUACAO.has(nome)) return [];
    return nome === 'voz:fim' ? [`voz:fim ${dados.motivo ?? '-'} ${dados.por ?? '-'}`] : [nome];
  });

test('cada jeito de sair da voz manda exatamente os seus avisos', async () => {
  // After the name and the action come three expected lists: for bia, who leaves, for ana, who
  // stays in the call, and for caio, who just has the room open. Null for bia means her own
  // connection closes, so there is nothing to read from her. Order inside a list matters, because
  // toEqual compares position by position.
  const casos: [string, (c: Chamada) => unknown, string[] | null, string[], string[]][] = [
    [
      'sair',
      ({ bia }) => bia.socket.emit('voz:sair'),
      ['sala:voz', 'stream:encerrada'],
      ['voz:saiu', 'sala:voz', 'stream:encerrada'],
      ['voz:saiu', 'sala:voz'],
    ],
    [
      'outro aparelho',
      async ({ sala }) => (await tr.ligar('bia')).pedir('voz:entrar', { canalId: sala.voz }),
      ['voz:fim outro-aparelho -', 'stream:encerrada'],
      ['voz:saiu', 'stream:encerrada', 'voz:entrou'],
      ['voz:saiu'],
    ],
    [
      'desconectada por alguém',
      ({ ana, sala }) => ana.pedir('voz:mover', { salaId: sala.id, usuarioId: 'bia' }),
      ['voz:fim desconectado ana', 'sala:voz', 'stream:encerrada'],
      ['voz:saiu', 'sala:voz', 'stream:encerrada'],
      ['voz:saiu', 'sala:voz'],
    ],
    [
      'movida por alguém',
      ({ ana, sala, outro }) => ana.pedir('voz:mover', { salaId: sala.id, usuarioId: 'bia', canalId: outro }),
      ['voz:mover'],
      [],
      [],
    ],
    [
      'canal excluído',
      ({ sala }) => {
        // Deleting takes two steps: the record goes first, then the hook tells the realtime side.
        // The hook is called by hand here, and the notices expected below depend on it.
        tr.canais.excluir(sala.voz, 'ana');
        tr.tempoReal.ganchos.aoExcluirCanal?.(sala.voz, sala.id);
      },
      ['stream:espectador-saiu', 'stream:encerrada', 'voz:fim - -', 'sala:voz'],
      ['stream:espectador-saiu', 'voz:fim - -', 'sala:voz'],
      ['sala:voz'],
    ],
    [
      'entra direto em outro canal',
      ({ bia, outro }) => bia.pedir('voz:entrar', { canalId: outro }),
      ['stream:encerrada'],
      ['stream:encerrada'],
      [],
    ],
    [
      'a conexão cai',
      ({ bia }) => bia.socket.close(),
      null,
      ['voz:saiu', 'sala:voz', 'stream:host-caiu'],
      ['voz:saiu', 'sala:voz'],
    ],
    [
      'a conexão cai numa troca de versão',
      ({ bia }) => {
        // Announcing the version change before the close is what sets this case apart from the
        // previous one: the same close now tells ana and caio nothing.
        tr.tempoReal.aoTrocarDeVersao();
        bia.socket.close();
      },
      null,
      [],
      [],
    ],
  ];
  for (const [nome, sair, paraQuemSai, paraQuemFica, paraASala] of casos) {
    const situacao = await chamada();
    const { ana, bia, caio } = situacao;
    // Kept before the action runs, because the poll below looks for this connection on the server
    // after it has closed.
    const id = bia.id;
    await sair(situacao);
    if (paraQuemSai) expect(await fatos(bia), `${nome}: quem sai`).toEqual(paraQuemSai);
    else await expect.poll(() => tr.io.sockets.sockets.has(id)).toBe(false);
    expect(await fatos(ana), `${nome}: quem fica`).toEqual(paraQuemFica);
    expect(await fatos(caio), `${nome}: a sala`).toEqual(paraASala);
    // The cases share one server and the same three accounts. Connections left open, such as bia's
    // second device, would still be in the next case's way, so the server drops them here.
    for (const socket of tr.io.sockets.sockets.values()) socket.disconnect(true);
  }
});

test('quem está na chamada sabe de todos nela com outra tela aberta, e só dela', async () => {
  const { sala, outro, ana, bia, caio } = await chamada();
  // Turns the voice states ana heard into lists of names, one per announcement. The length of the
  // outer list therefore counts announcements: an empty one means silence, and two entries would
  // mean she was told twice. It also checks that they concern her own channel.
  const mudos = async () =>
    (await ana.ouviuDe('voz:estado')).map(({ salaId, canalId, participantes }) => {
      expect([salaId, canalId]).toEqual([sala.id, sala.voz]);
      return participantes.map(({ usuario, mudo }) => usuario + (mudo ? ' muda' : ''));
    });
  bia.socket.emit('voz:estado', { mudo: true });
  await bia.ouviu();
  expect(await mudos()).toEqual([['ana', 'bia muda']]);
  await caio.pedir('voz:entrar', { canalId: outro });
  expect(await mudos()).toEqual([]);
  await caio.pedir('voz:entrar', { canalId: sala.voz });
  expect(await mudos()).toEqual([['ana', 'bia muda', 'caio']]);
  // Quem também tem a sala aberta ouve uma vez só.
  await ana.pedir('sala:entrar', { salaId: sala.id });
  caio.socket.emit('voz:sair');
  await caio.ouviu();
  expect(await mudos()).toEqual([['ana', 'bia muda']]);
});

test('mover pede permissão e estar acima, menos para si', async () => {
  const { sala, outro, ana, bia, caio } = await chamada();
  // Gives true on success or the error text on refusal, so one comparison covers both.
  const mover = async (quem: Cliente, usuarioId: string, canalId?: string) => {
    const resposta = await quem.pedir('voz:mover', { salaId: sala.id, usuarioId, canalId });
    return resposta.ok || resposta.erro;
  };
  const cargo = tr.cargos.criar(sala.id, 'ana', { nome: 'Guia', permissoes: 127 });
  if (!cargo.ok) throw new Error(cargo.erro);
  expect(await mover(caio, 'bia')).toBe('Você não tem permissão para mover membros.');
  // Both receive the same role. Caio now passes the permission check that stopped him above, but
  // is still refused, this time because bia stands at his level.
  for (const id of ['caio', 'bia']) tr.cargos.atribuir(sala.id, 'ana', id, cargo.cargo.id, true);
  expect(await mover(caio, 'bia')).toBe('Essa pessoa está acima (ou no mesmo nível) de você.');
  // Moving himself skips the rank comparison, so the answer is about his not being in voice.
  expect(await mover(caio, 'caio')).toBe('Essa pessoa não está na voz desta sala.');
  expect(await mover(ana, 'bot-musica')).toBe('O Bot de Música não está na voz.');
  for (const canalId of [sala.texto, 'x'])
    expect(await mover(ana, 'bia', canalId)).toBe('Canal de voz não encontrado.');
  await bia.ouviu();
  // Moving someone to the channel they are already in succeeds and sends nothing. Array items are
  // evaluated left to right, so the move has finished before bia is read.
  expect([await mover(ana, 'bia', sala.voz), await bia.nomes()]).toEqual([true, []]);
  expect([await mover(bia, 'bia', outro), (await bia.ouviuDe('voz:mover'))[0]]).toEqual([
    true,
    { canal: { id: outro, nome: 'Outro', sala_id: sala.id, tipo: 'voz' }, por: 'bia' },
  ]);
  // Quem fosse levado a um canal cheio ficaria sem chamada nenhuma.
  const usuario = { id: 'caio', usuario: 'caio', cor: '', avatar: null };
  // Fills the other channel directly in the voice registry, without sockets: conexao-0 to
  // conexao-11 make the twelve allowed. Bia is still in the first channel, since voz:mover asks
  // her page to move and this client doesn't act on it.
  for (let n = 0; n < 12; n++) tr.voz.entrar(`conexao-${n}`, { canalId: outro, usuario, bot: true });
  expect([await mover(ana, 'bia', outro), await bia.ouviuDe('voz:mover')]).toEqual([
    'Esse canal de voz está cheio (máximo 12).',
    [],
  ]);
});

test('os sinais só passam entre quem divide o canal, e de quem transmite a quem assiste', async () => {
  const { ana, bia, caio, calar } = await chamada();
  const mandar = async (
    de: Cliente,
    para: unknown,
    evento: 'voz:sinal' | 'signal' = 'voz:sinal',
    dados: unknown = 1,
  ) => {
    de.socket.emit(evento, { para, dados });
    await de.ouviu();
    // Reads the three clients, not just the intended one, so a signal delivered to the wrong
    // person would also appear. An empty list means nobody got it.
    return (await Promise.all([ana, bia, caio].map((quem) => quem.ouviuDe(evento)))).flat();
  };
  expect(await mandar(ana, bia.id)).toEqual([{ de: ana.id, dados: 1 }]);
  expect(await mandar(ana, bia.id, 'signal')).toEqual([{ de: ana.id, dados: 1 }]);
  const barrados: [Cliente, unknown][] = [
    [caio, ana.id],
    [ana, ana.id],
    [ana, caio.id],
    [ana, 'u:caio'],
    [ana, ['x']],
    [ana, 'bot-musica:x'],
  ];
  for (const [de, para] of barrados) expect(await mandar(de, para), String(para)).toEqual([]);
  expect(await mandar(ana, bia.id, 'voz:sinal', '')).toEqual([]);
  // Os que ainda chegam depois de alguém sair não enchem o log.
  expect(await mandar(caio, 'x'.repeat(9000), 'signal')).toEqual([]);
  // The stream signal handler cuts the target to 40 characters before logging, so even a
  // 9000-character one leaves a line under 100. Just two lines are expected, though more signals
  // than that were refused.
  expect(tr.linhas.filter((linha) => linha.includes('sinalização')).map((linha) => linha.length < 100)).toEqual([
    true,
    true,
  ]);
  await caio.pedir('voz:entrar', { canalId: tr.voz.canalDoSocket(ana.id) ?? '' });
  await calar();
  // Sharing the channel is enough for voice signals, but not for stream ones: caio neither streams
  // to ana nor watches her, so the first list is empty and the second has one entry.
  expect([await mandar(caio, ana.id, 'signal'), (await mandar(caio, ana.id)).length]).toEqual([[], 1]);
});

test('quem transmitia e volta a tempo encontra os espectadores; quem não volta perde a transmissão', async () => {
  const { sala, ana, bia, calar, transmissao } = await chamada();
  const token = tr.transmissoes.buscar(transmissao)?.tokenRetomada;
  bia.socket.close();
  await expect.poll(() => tr.tempoReal.ganchos.conectado('bia')).toBe(false);
  expect(await ana.ouviuDe('stream:host-caiu')).toEqual([{ id: transmissao, gracaMs: 45_000 }]);

  const volta = await tr.ligar('bia');
  const alheia = await tr.ligar('caio');
  // The token is right but the account isn't, and having the token alone must not hand over the
  // stream.
  expect(await alheia.pedir('stream:retomar', { id: transmissao, tokenRetomada: token })).toMatchObject({
    erro: 'Essa transmissão não é sua.',
  });
  // In UTF-8 these 4 characters take 6 bytes. A token like this must get the ordinary refusal, not
  // an exception.
  expect(await volta.pedir('stream:retomar', { id: transmissao, tokenRetomada: 'ação' })).toMatchObject({
    erro: 'Token inválido.',
  });
  const retomada = await volta.pedir('stream:retomar', { id: transmissao, tokenRetomada: token });
  expect(retomada).toMatchObject({ ok: true, transmissao: { id: transmissao, espectadores: 1 } });
  expect(JSON.stringify(retomada)).not.toContain(token);
  expect(await ana.ouviuDe('stream:host-voltou')).toEqual([{ id: transmissao, hostSocket: volta.id }]);
  // No usuario field here: the server adds it when a viewer arrives, and ana was already watching.
  // The streamer can thus tell a rebuilt link from a newcomer.
  expect(await volta.ouviuDe('stream:espectador-entrou')).toEqual([{ id: transmissao, socketEspectador: ana.id }]);
  // Quem só perdeu o caminho até quem transmite pede de novo, e também não está chegando.
  expect(await ana.pedir('stream:assistir', { id: transmissao })).toMatchObject({ ok: true });
  expect(await volta.ouviuDe('stream:espectador-entrou')).toEqual([{ id: transmissao, socketEspectador: ana.id }]);
  // Retomar é também abrir a sala.
  expect(await volta.pedir('chat:enviar', { salaId: sala.id, texto: 'voltei' })).toMatchObject({ ok: true });

  volta.socket.close();
  await expect.poll(() => tr.tempoReal.ganchos.conectado('bia')).toBe(false);
  await calar();
  // The grace period includes its last millisecond: at exactly 45,000 ms collecting ends nothing,
  // and at 45,001 the stream is over. Collection is called by hand, since moving the clock alone
  // announces nothing.
  tr.avancar(45_000);
  tr.tempoReal.coletar();
  expect(await ana.nomes()).toEqual([]);
  tr.avancar(1);
  tr.tempoReal.coletar();
  expect(await fatos(ana)).toEqual(['stream:encerrada']);
});

test('quem retomou a transmissão sem voltar à voz também para de transmitir quando sai da sala', async () => {
  const { sala, ana, bia, calar, transmissao } = await chamada();
  const tokenRetomada = tr.transmissoes.buscar(transmissao)?.tokenRetomada;
  // The new connection names the one it replaces. Resuming is refused while another connection of
  // the same account is in voice, so the success below also shows that the old one no longer
  // counts there.
  const volta = await tr.ligar('bia', { anterior: bia.id });
  expect(await volta.pedir('stream:retomar', { id: transmissao, tokenRetomada })).toMatchObject({ ok: true });
  await volta.ouviu();
  await calar();
  tr.salas.membros.remover(sala.id, 'ana', 'bia');
  // Bia resumed without re-entering voice, so removing her from the call cannot end the stream. It
  // ends because the hook also closes streams by room and account.
  tr.tempoReal.ganchos.aoSairDaSala?.(sala.id, 'bia');
  expect([await volta.nomes(), await fatos(ana)]).toEqual([['stream:encerrada'], ['stream:encerrada']]);
  volta.socket.emit('signal', { para: ana.id, dados: 1 });
  await volta.ouviu();
  expect(await ana.ouviu()).toEqual([]);
});

test('quem já fala por outro aparelho não retoma, fora da chamada, a transmissão do que caiu', async () => {
  const { sala, bia, transmissao } = await chamada();
  const tokenRetomada = tr.transmissoes.buscar(transmissao)?.tokenRetomada;
  const celular = await tr.ligar('bia');
  bia.socket.close();
  // A stream whose owner dropped leaves the room's list at once but can still be resumed, as the
  // last line of this test shows.
  await expect.poll(() => tr.transmissoes.daSala(sala.id)).toEqual([]);
  await celular.pedir('voz:entrar', { canalId: sala.voz });
  const volta = await tr.ligar('bia');
  expect(await volta.pedir('stream:retomar', { id: transmissao, tokenRetomada })).toEqual({
    ok: false,
    erro: 'Você entrou na voz por outro aparelho.',
  });
  // The phone is the connection that is in voice, so the check that refused the other one lets it
  // through with the same token.
  expect(await celular.pedir('stream:retomar', { id: transmissao, tokenRetomada })).toMatchObject({ ok: true });
});

test('o canal excluído leva também a transmissão que esperava o dono voltar', async () => {
  const { sala, bia, transmissao } = await chamada();
  const tokenRetomada = tr.transmissoes.buscar(transmissao)?.tokenRetomada;
  const volta = await tr.ligar('bia', { anterior: bia.id });
  tr.canais.excluir(sala.voz, 'ana');
  tr.tempoReal.ganchos.aoExcluirCanal?.(sala.voz, sala.id);
  // With the stream gone from the registry, the channel access check finds no channel to judge and
  // lets the request pass, so the answer comes from the resume itself.
  expect(await volta.pedir('stream:retomar', { id: transmissao, tokenRetomada })).toMatchObject({
    erro: 'Transmissão não encontrada.',
  });
});

test('transmitir pede estar na voz daquela sala, e assistir pede entrar no canal', async () => {
  const { sala, outro, ana, bia, caio, transmissao } = await chamada();
  expect(await caio.pedir('stream:iniciar', { salaId: sala.id })).toEqual({
    ok: false,
    erro: 'Entre num canal de voz para transmitir.',
    precisaVoz: true,
  });
  expect(await ana.pedir('stream:iniciar', { salaId: 'x' })).toMatchObject({ erro: 'Sala não encontrada.' });
  // Na tela dela já é outra sala.
  expect(await ana.pedir('stream:iniciar', { salaId: sala.id })).toMatchObject({
    transmissao: { titulo: 'ana', tipo: 'tela' },
    tokenRetomada: expect.any(String),
  });
  await caio.pedir('voz:entrar', { canalId: outro });
  expect(await caio.pedir('stream:assistir', { id: transmissao })).toMatchObject({
    erro: 'Entre no canal de voz para assistir.',
    canalId: sala.voz,
  });
  // Restricting the channel changes the answer to the same request: access is checked before
  // watching, so caio no longer gets the canalId that invited him to enter.
  tr.canais.definirPermissoes(sala.voz, 'ana', { acessoRestrito: true });
  expect(await caio.pedir('stream:assistir', { id: transmissao })).toEqual({
    ok: false,
    erro: 'Você não tem acesso a esse canal.',
  });
  // These requests get no error reply when they come from someone who neither watches nor owns the
  // stream, so the proof is that the viewer count is still 1.
  for (const evento of ['stream:parar', 'stream:encerrar'] as const) caio.socket.emit(evento, { id: transmissao });
  await caio.ouviu();
  expect(tr.transmissoes.buscar(transmissao)?.espectadores.size).toBe(1);
  await ana.ouviu();
  await bia.ouviu();
  ana.socket.emit('stream:parar', { id: transmissao });
  await ana.ouviu();
  expect(await bia.ouviuDe('stream:espectador-saiu')).toEqual([{ id: transmissao, socketEspectador: ana.id }]);
});

test('numa sala cheia, quem mexe em algo sem parar é visto na hora pela chamada, e uma vez por segundo pelos outros', async () => {
  const { sala, ana, bia, caio, calar } = await chamada();
  const membro = tr.db.prepare(
    "INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, 'membro', 0)",
  );
  // Members are written straight to the database and never connect; they exist to make the room
  // large, 53 people with the original three.
  for (let n = 0; n < 50; n++) {
    tr.pessoa(`p${n}`);
    membro.run(sala.id, `p${n}`);
  }
  const VEZES = 8;
  const casos: [string, (vez: number) => unknown, NomeDeAnuncio[]][] = [
    ['silencia e volta', (vez) => ana.socket.emit('voz:estado', { mudo: vez % 2 === 0 }), ['voz:estado']],
    [
      'sai e entra',
      async () => {
        ana.socket.emit('voz:sair');
        await ana.pedir('voz:entrar', { canalId: sala.voz });
      },
      ['voz:estado', 'voz:saiu', 'sala:voz'],
    ],
    [
      'transmite e para',
      async () => {
        const tela = await ana.pedir('stream:iniciar', { salaId: sala.id });
        if (tela.ok) ana.socket.emit('stream:encerrar', { id: tela.transmissao.id });
      },
      ['sala:transmissoes', 'voz:estado'],
    ],
    [
      'troca de música',
      (vez) => ana.socket.emit('sala:ouvindo', { musica: { artista: 'x', titulo: String(vez) } }),
      ['sala:ouvindo'],
    ],
  ];
  await ana.pedir('sala:entrar', { salaId: sala.id });
  for (const [nome, fazer, anuncios] of casos) {
    await calar();
    for (let vez = 0; vez < VEZES; vez++) await fazer(vez);
    await ana.ouviu();
    const [daChamada, deFora] = [await bia.ouviu(), await caio.ouviu()];
    for (const anuncio of anuncios) {
      // Eight rounds may show up at most twice per kind for caio, while bia, in the call, must
      // hear at least eight announcements. Music is left out of that second check.
      expect(deFora.filter(([qual]) => qual === anuncio).length, `${nome}: ${anuncio}`).toBeLessThanOrEqual(2);
    }
    if (nome !== 'troca de música') expect(daChamada.length, nome).toBeGreaterThanOrEqual(VEZES);
  }
  // O que ficou por contar chega sozinho, como estiver.
  ana.socket.emit('voz:estado', { mudo: true });
  // Nothing else happens after this last change, so it must arrive without another event to push
  // it. The latest state caio heard is what counts.
  await expect
    .poll(async () => (await caio.ouviuDe('voz:estado')).at(-1)?.participantes.find((p) => p.usuarioId === 'ana')?.mudo)
    .toBe(true);
});
