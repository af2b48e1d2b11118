/*
 * Checks, through HTTP requests and socket clients against one shared server, that losing a right
 * ends the voice and transmissions resting on it, and that a restricted channel stays hidden from
 * those who cannot see it. The tests build their own rooms, since the server and its people last
 * from the first test to the last. The usual path is to connect, drain what was heard, change a
 * right, and compare both the events received and the state held by api.voz and api.transmissoes.
 * The last test measures queries and broadcasts instead.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { contarConsultas } from '../../testes/cenario.ts';
import { type Cliente, criarPessoa, criarSala } from '../../testes/tempo-real.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  api = await subirApi({ CHAT_BURST: '1000' });
});
afterAll(() => api.fechar());

type Pessoa = ReturnType<typeof api.pessoa>;
/**
 * Takes the id of the first value in the body whatever its key, so it serves both roles and
 * channels as long as the created object comes first.
 */
const idDe = ({ corpo }: { corpo: object }): string => Object.values(corpo)[0].id;
/**
 * Reading empties what each client has heard, so later checks see only what follows.
 */
const calar = (...quem: Cliente[]) => Promise.all(quem.map((cada) => cada.ouviu()));

/**
 * A refused transmission throws at once, so callers always get an id, plus the token needed to
 * resume after a drop.
 */
async function transmitir(quem: Cliente, salaId: string, titulo: string) {
  const iniciada = await quem.pedir('stream:iniciar', { salaId, titulo });
  if (!iniciada.ok) throw new Error(iniciada.erro);
  return { id: iniciada.transmissao.id, tokenRetomada: iniciada.tokenRetomada };
}

/** Uma sala com um canal de voz que só o cargo "Diretoria" vê: Bia o tem, e Caio não. */
async function salaComSegredo() {
  const [ana, bia, caio] = ['ana', 'bia', 'caio'].map(api.pessoa) as [Pessoa, Pessoa, Pessoa];
  const sala = criarSala(api.db, 'ana', 'bia', 'caio');
  const rota = `/salas/${sala.id}`;
  const novoCargo = async (nome: string, permissoes = 0) =>
    idDe(await ana.pedir('POST', `${rota}/cargos`, { nome, permissoes }));
  const dar = (quem: string, cargoId: string, sim = true) =>
    ana.pedir('POST', `${rota}/membros/${quem}/cargos`, { cargoId, sim });
  const papel = (quem: string, qual: string) => ana.pedir('POST', `${rota}/membros/${quem}/papel`, { papel: qual });
  const cargo = await novoCargo('Diretoria');
  await dar('bia', cargo);
  // Both seeing and entering are restricted, and the role is listed only under acessar; that is
  // enough for bia to see the channel too.
  const permissoes = { verRestrito: true, acessoRestrito: true, acessar: [cargo] };
  const canal = idDe(await ana.pedir('POST', `${rota}/canais`, { nome: 'Diretoria', tipo: 'voz', permissoes }));

  /** Uma página com a sala aberta e, se for o caso, na voz. */
  async function ligar(pessoa: Pessoa, canalId?: string): Promise<Cliente> {
    // The room is opened before voice. Without canalId the page only watches, which suits someone
    // who may not enter the channel.
    const cliente = await pessoa.ligar();
    await cliente.pedir('sala:entrar', { salaId: sala.id });
    if (canalId) expect(await cliente.pedir('voz:entrar', { canalId })).toMatchObject({ ok: true });
    return cliente;
  }
  return { ana, bia, caio, sala, rota, cargo, canal, novoCargo, dar, papel, ligar };
}

type Segredo = Awaited<ReturnType<typeof salaComSegredo>>;

test('quem perde o direito a um canal de voz sai dele na hora, com o que transmitia e assistia', async () => {
  // Restricts access without listing any role, so having "Diretoria" is no longer enough.
  const fechar = { permissoes: { acessoRestrito: true } };
  /** Como a pessoa entra no canal, e como deixa de poder. */
  const casos: [string, (s: Segredo) => Promise<() => Promise<{ status: number }>>][] = [
    [
      'regras do canal',
      async ({ ana, canal }) =>
        () =>
          ana.pedir('PATCH', `/canais/${canal}`, fechar),
    ],
    [
      'cargo tirado',
      async ({ dar, cargo }) =>
        () =>
          dar('bia', cargo, false),
    ],
    [
      'cargo excluído',
      async ({ ana, cargo }) =>
        () =>
          ana.pedir('DELETE', `/cargos/${cargo}`),
    ],
    [
      'cargo que deixa de gerenciar canais',
      async ({ ana, cargo, dar, novoCargo }) => {
        // Bia receives the second role and loses "Diretoria" during the preparation, so her access
        // rests on this role alone. If she kept both, lowering it to 0 would take nothing from
        // her.
        const gerente = await novoCargo('Gerente', 2);
        await dar('bia', gerente);
        await dar('bia', cargo, false);
        return () => ana.pedir('PATCH', `/cargos/${gerente}`, { permissoes: 0 });
      },
    ],
    [
      'admin que deixa de ser',
      async ({ cargo, dar, papel }) => {
        // The same care with the admin role: without "Diretoria", being an admin is the one thing
        // that opens the channel to her.
        await papel('bia', 'admin');
        await dar('bia', cargo, false);
        return () => papel('bia', 'membro');
      },
    ],
  ];
  for (const [nome, preparar] of casos) {
    const segredo = await salaComSegredo();
    const { sala, canal, ligar } = segredo;
    // Preparation runs before anyone connects and returns the step that takes the right away, kept
    // for when both are already in the call.
    const perder = await preparar(segredo);
    const [ana, bia] = [await ligar(segredo.ana, canal), await ligar(segredo.bia, canal)];
    const [daAna, daBia] = [await transmitir(ana, sala.id, 'a'), await transmitir(bia, sala.id, 'b')];
    // Each watches the other, so bia's loss has to be cleaned up on both sides: the screen she
    // shares and the place she holds as a viewer.
    await ana.pedir('stream:assistir', { id: daBia.id });
    await bia.pedir('stream:assistir', { id: daAna.id });
    await calar(ana, bia);

    expect((await perder()).status, nome).toBe(200);
    // Kept in a variable because a second read would come back empty.
    const naBia = await bia.ouviu();
    expect(naBia, nome).toContainEqual(['voz:fim', { canalId: canal, motivo: 'sem-acesso' }]);
    expect(naBia, nome).toContainEqual(['stream:encerrada', { id: daBia.id }]);
    const naAna = await ana.ouviu();
    expect(naAna, nome).toContainEqual(['voz:saiu', { canalId: canal, socketId: bia.id }]);
    expect(naAna, nome).toContainEqual(['stream:espectador-saiu', { id: daAna.id, socketEspectador: bia.id }]);
    // Only bia may go: ana stays in the channel and her transmission continues, now with zero
    // viewers.
    expect(api.voz.doCanal(canal), nome).toMatchObject([{ usuarioId: 'ana' }]);
    expect(api.transmissoes.daSala(sala.id), nome).toMatchObject([{ id: daAna.id, espectadores: 0 }]);
    // The next case connects the same two people again, so no connection may linger from this one.
    for (const { socket } of [ana, bia]) socket.close();
  }
});

test('a transmissão que esperava o dono acaba se ele perde o canal antes de voltar', async () => {
  const { ana, bia, sala, canal, cargo, dar, ligar } = await salaComSegredo();
  const [naAna, naBia] = [await ligar(ana, canal), await ligar(bia, canal)];
  const { id, tokenRetomada } = await transmitir(naBia, sala.id, 'x');
  await naAna.pedir('stream:assistir', { id });
  naBia.socket.close();
  // The dropped transmission leaves the room's list while it waits for its owner. The right is
  // taken only after that, when bia is no longer in voice and the removal has to find the waiting
  // transmission itself.
  await expect.poll(() => api.transmissoes.daSala(sala.id)).toEqual([]);
  await dar('bia', cargo, false);
  expect(await naAna.nomes()).toContain('stream:encerrada');
  const volta = await ligar(bia);
  // The token was valid when issued, but cannot revive what ended in the meantime.
  expect(await volta.pedir('stream:retomar', { id, tokenRetomada })).toMatchObject({ ok: false });
});

test('o que se transmite num canal não se mostra a quem não o vê, e aparece a quem passa a vê-lo', async () => {
  const { ana, bia, caio, sala, rota, canal, papel, ligar } = await salaComSegredo();
  const [naBia, noCaio] = [await ligar(bia), await ligar(caio, sala.voz)];
  const naAna = await ligar(ana, canal);
  await calar(naBia, noCaio);
  const { id } = await transmitir(naAna, sala.id, 'Demissões');
  const titulos = async (quem: Cliente) =>
    (await quem.ouviuDe('sala:transmissoes')).map(({ transmissoes }) => transmissoes.map(({ titulo }) => titulo));
  // Caio gets no event at all, not even an empty list, which would hint that something had
  // changed.
  expect([await titulos(naBia), await titulos(noCaio)]).toEqual([[['Demissões']], []]);
  await transmitir(noCaio, sala.id, 'Férias');
  expect([await titulos(naBia), await titulos(noCaio)]).toEqual([[['Demissões', 'Férias']], [['Férias']]]);

  // Reads the same fact in four places: entering by socket, the room's route, the list of rooms
  // and the voice summary. They must agree for each person: 2 everywhere for bia, 1 everywhere for
  // caio.
  const oQueLe = async (pessoa: Pessoa, pagina: Cliente) => {
    const entrada = await pagina.pedir('sala:entrar', { salaId: sala.id });
    const { salas } = (await pessoa.pedir('GET', '/salas')).corpo as { salas: { id: string; transmissoes: number }[] };
    return [
      entrada.ok && entrada.transmissoes.length,
      ((await pessoa.pedir('GET', rota)).corpo.transmissoes as object[]).length,
      salas.find((cada) => cada.id === sala.id)?.transmissoes,
      JSON.stringify((await pessoa.pedir('GET', '/voz/salas')).corpo).match(/"aoVivo":true/g)?.length,
    ];
  };
  expect([await oQueLe(bia, naBia), await oQueLe(caio, noCaio)]).toEqual([
    [2, 2, 2, 2],
    [1, 1, 1, 1],
  ]);
  // Knowing the id is not enough to watch, and being moved by someone who has access does not open
  // the channel either.
  expect(await noCaio.pedir('stream:assistir', { id })).toMatchObject({ erro: 'Você não tem acesso a esse canal.' });
  expect(await naAna.pedir('voz:mover', { salaId: sala.id, usuarioId: 'caio', canalId: canal })).toEqual({
    ok: false,
    erro: 'Essa pessoa não pode entrar nesse canal.',
  });

  await calar(naAna, naBia, noCaio);
  // Keeps the order of arrival and drops other events, so the lists below also fix that
  // transmissions come before channels.
  const oQueMudou = async () => {
    const ouvidos = await noCaio.ouviu();
    return ouvidos.flatMap(([nome, dados]) => {
      if (nome === 'sala:canais') return `${dados.canais.length} canais`;
      return nome === 'sala:transmissoes' ? dados.transmissoes.map(({ titulo }) => titulo).join() : [];
    });
  };
  await papel('caio', 'admin');
  expect(await oQueMudou()).toEqual(['Demissões,Férias', '3 canais']);
  await papel('caio', 'membro');
  expect(await oQueMudou()).toEqual(['Férias', '2 canais']);
});

test('um bloqueio encerra a chamada e as telas da conversa, e nela só resta apagar o que é seu', async () => {
  const [davi, eva] = [api.pessoa('davi'), api.pessoa('eva')];
  await davi.pedir('POST', '/amigos/pedidos', { usuarioId: 'eva' });
  await eva.pedir('POST', '/amigos/davi/aceitar');
  const { dm } = (await davi.pedir('POST', '/dms', { usuarioId: 'eva' })).corpo as { dm: { salaId: string } };
  const { salaId } = dm;
  const canalId = api.canais.listar(salaId).find(({ tipo }) => tipo === 'voz')?.id ?? '';
  const [noDavi, naEva] = [await davi.ligar(), await eva.ligar()];
  for (const quem of [noDavi, naEva]) {
    await quem.pedir('sala:entrar', { salaId });
    await quem.pedir('voz:entrar', { canalId });
  }
  const { id } = await transmitir(noDavi, salaId, 'x');
  await naEva.pedir('stream:assistir', { id });
  const { id: mensagemId } = await noDavi.escrever({ salaId, texto: 'oi' });
  await calar(noDavi, naEva);

  await eva.pedir('POST', '/amigos/davi/bloquear');
  for (const quem of [noDavi, naEva]) {
    // The order and any extra events do not matter here, only that both sides hear these three
    // endings.
    expect(await quem.nomes()).toEqual(expect.arrayContaining(['voz:fim', 'stream:encerrada', 'dm:chamada-fim']));
  }
  expect([api.voz.daSala(salaId), api.transmissoes.canaisDaSala(salaId)]).toEqual([{}, []]);

  const pedido = { salaId, mensagemId };
  // Davi wrote the message and could normally change it, so these refusals come from the block
  // alone.
  const recusas = [
    await noDavi.pedir('chat:editar', { ...pedido, texto: 'volta' }),
    await noDavi.pedir('chat:reagir', { ...pedido, emoji: '👍' }),
    await noDavi.pedir('chat:fixar', { ...pedido, fixar: true }),
    await noDavi.pedir('chat:votar', { ...pedido, opcao: 0 }),
  ];
  expect(recusas).toEqual(recusas.map(() => ({ ok: false, erro: 'Vocês não podem conversar agora.' })));
  // Neither of these events has a reply; the proof is that eva hears nothing.
  noDavi.socket.emit('chat:digitando', { salaId });
  noDavi.socket.emit('dm:recusar', { salaId });
  await noDavi.ouviu();
  expect(await naEva.nomes()).toEqual([]);
  expect(await noDavi.pedir('chat:apagar', pedido)).toEqual({ ok: true });
  expect(await naEva.nomes()).toEqual(['chat:apagada', 'chat:lido']);
});

test('o custo de fechar um canal não cresce com quem está dentro dele, nem com o tamanho da sala', () => {
  const consultas = contarConsultas(api.db);
  const transporte = api.io.of('/').adapter;
  const mandar = transporte.broadcast;
  let pacotes = 0;
  // Counts each broadcast and still delivers it; apply keeps the adapter as this.
  transporte.broadcast = (...pacote) => {
    pacotes++;
    mandar.apply(transporte, pacote);
  };
  const fechar = (membros: number, naVoz: number) => {
    const pessoas = Array.from({ length: membros }, (_, n) => `membro ${n}`);
    for (const id of pessoas) criarPessoa(api.db, id);
    const sala = criarSala(api.db, ...pessoas);
    // Skips "membro 0", who owns the room and would keep the right. With 13 members and 12 in
    // voice, numbers 1 to 12 go in, and all must be out at the end.
    for (const id of pessoas.slice(1, 1 + naVoz)) {
      const usuario = { id, usuario: id, cor: '#000000', avatar: null };
      api.voz.entrar(`conexão de ${id}`, { canalId: sala.voz, usuario });
    }
    api.canais.definirPermissoes(sala.voz, 'membro 0', { verRestrito: true });
    // The counters never go back to zero, so the cost is the difference around the hook; creating
    // people and changing the permissions stay outside it.
    const antes = [consultas(), pacotes] as const;
    api.tempoReal.ganchos.aoMudarDireitos(sala.id);
    expect(api.voz.doCanal(sala.voz)).toEqual([]);
    return { consultas: consultas() - antes[0], pacotes: pacotes - antes[1] };
  };
  // Removing twelve people must take exactly as many queries as removing one, and 300 members may
  // not cost more than 13 do.
  const cheio = fechar(13, 12);
  expect(fechar(13, 1).consultas).toBe(cheio.consultas);
  // Numa sala cheia quem só a olha nem ouve cada um sair.
  const grande = fechar(300, 12);
  expect([grande.consultas <= cheio.consultas, grande.pacotes <= cheio.pacotes]).toEqual([true, true]);
  transporte.broadcast = mandar;
});
