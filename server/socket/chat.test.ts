/*
 * Exercises the chat events from end to end: each test starts a server, connects clients as
 * people, and checks both the reply to the one who asked and what the others heard. `tr` is
 * shared, so a test must fill it before calling `sala`, and `afterEach` closes it. Reading a
 * client's events also consumes them, which is why many steps drain a client first: the next check
 * then sees only what came after.
 */
import { afterEach, expect, test } from 'vitest';
import { type Cliente, subirTempoReal, type TempoRealDeTeste } from '../../testes/tempo-real.ts';

let tr: TempoRealDeTeste;
afterEach(() => tr.fechar());

/**
 * Connects one client per person and has each enter the room. The draining waits until everyone is
 * in, because a later arrival can still cause events for those who came before.
 */
async function sala(...pessoas: string[]) {
  const criada = tr.criarSala(...pessoas);
  const clientes: Cliente[] = [];
  for (const id of pessoas) {
    const cliente = await tr.ligar(id);
    await cliente.pedir('sala:entrar', { salaId: criada.id });
    clientes.push(cliente);
  }
  for (const cliente of clientes) await cliente.ouviu();
  return { ...criada, clientes };
}

const enviar = async (quem: Cliente, salaId: string, texto: string, canalId?: string): Promise<number> =>
  (await quem.escrever({ salaId, texto, canalId })).id;

test('uma mensagem chega a quem pode ler o canal, e o aviso a cada membro menos quem escreveu', async () => {
  tr = await subirTempoReal();
  const { id, texto, clientes } = await sala('ana', 'bia', 'caio');
  const [ana, bia, caio] = clientes as [Cliente, Cliente, Cliente];
  // These two connect without entering the room, so they show what reaches a person whose room is
  // closed.
  const outraAba = await tr.ligar('ana');
  const deCasa = await tr.ligar('bia');
  await Promise.all([ana, bia, caio, outraAba, deCasa].map((quem) => quem.ouviu()));

  // The text is longer than the notification carries: 300 characters go in, and the notice checked
  // below holds 140.
  await enviar(ana, id, 'a'.repeat(300));
  expect(await ana.nomes()).toEqual(['chat:mensagem']);
  expect(await bia.nomes()).toEqual(['chat:mensagem', 'notif:mensagem']);
  // The author's other tab hears nothing: the room is not open there, and the notification leaves
  // out whoever wrote.
  expect(await outraAba.nomes()).toEqual([]);
  const [aviso] = await deCasa.ouviuDe('notif:mensagem');
  expect(aviso).toMatchObject({ sala: { nome: 'Sala', tipo: 'sala' }, canal: { id: texto, nome: 'geral' } });
  expect(aviso?.mensagem.texto).toHaveLength(140);

  const cargo = tr.cargos.criar(id, 'ana', { nome: 'Mesa' });
  if (!cargo.ok) throw new Error(cargo.erro);
  tr.cargos.atribuir(id, 'ana', 'bia', cargo.cargo.id, true);
  // Seeing and entering are both limited to the role that only bia was given. Caio stays a member
  // of the room, so what he misses below is due to the channel and not to the room.
  const regras = { verRestrito: true, acessoRestrito: true, ver: [cargo.cargo.id], acessar: [cargo.cargo.id] };
  expect(tr.canais.definirPermissoes(texto, 'ana', regras)).toMatchObject({ ok: true });
  await Promise.all([bia.ouviu(), caio.ouviu()]);
  const segredo = await enviar(ana, id, 'só da mesa', texto);
  ana.socket.emit('chat:digitando', { salaId: id, canalId: texto });
  // Typing is emitted without waiting for a reply, so ana's events are awaited before looking at
  // what bia heard.
  await ana.ouviu();
  expect(await bia.nomes()).toEqual(['chat:mensagem', 'notif:mensagem', 'chat:digitando']);
  expect(await caio.nomes()).toEqual([]);
  // Caio is told that the message was not found, not that the channel is closed to him, so the
  // refusal does not reveal that it exists.
  const naoAcha = { ok: false, erro: 'Mensagem não encontrada.' };
  expect(await caio.pedir('chat:reagir', { salaId: id, mensagemId: segredo, emoji: '👍' })).toEqual(naoAcha);
  expect(await caio.pedir('chat:encaminhar', { salaId: id, mensagemId: segredo, destinos: [{ salaId: id }] })).toEqual(
    naoAcha,
  );
});

test('editar, reagir, votar, fixar e apagar: a resposta a quem pediu e o aviso aos outros', async () => {
  tr = await subirTempoReal();
  const { id: salaId, texto: canalId, clientes } = await sala('ana', 'bia');
  const [ana, bia] = clientes as [Cliente, Cliente];
  const mensagemId = await enviar(ana, salaId, 'oi');
  await bia.ouviu();
  const avisos = () => bia.nomes();

  // Saving the same text succeeds, but nothing changed, so bia hears nothing.
  expect(await ana.pedir('chat:editar', { salaId, mensagemId, texto: 'oi' })).toMatchObject({ ok: true });
  expect(await avisos()).toEqual([]);
  expect(await ana.pedir('chat:editar', { salaId, mensagemId, texto: 'olá' })).toMatchObject({
    ok: true,
    mensagem: { texto: 'olá' },
  });
  expect(await avisos()).toEqual(['chat:editada']);
  expect(await bia.pedir('chat:reagir', { salaId, mensagemId, emoji: '👍' })).toMatchObject({
    reacoes: [{ emoji: '👍', usuarios: [{ id: 'bia' }] }],
  });
  expect(await ana.pedir('chat:fixar', { salaId, mensagemId, fixar: true })).toMatchObject({ ok: true });
  // Pinning reaches the others as `chat:editada`, the same event as a change of text.
  expect(await avisos()).toEqual(['chat:reacoes', 'chat:editada']);
  expect(await bia.pedir('chat:apagar', { salaId, mensagemId })).toEqual({
    ok: false,
    erro: 'Só dá para apagar as suas mensagens.',
  });
  expect(await ana.pedir('chat:apagar', { salaId, mensagemId })).toEqual({ ok: true });
  const apagada = { salaId, canalId, mensagemId };
  // The deleted message was all bia had left to read, so the deletion is followed by a `chat:lido`
  // that brings her up to date.
  expect(await bia.ouviu()).toEqual([
    ['chat:apagada', apagada],
    ['chat:lido', apagada],
  ]);

  const enquete = { pergunta: 'Vamos?', opcoes: ['Sim', 'Não'], horas: 24 };
  const feita = await ana.escrever({ salaId, enquete });
  const votar = (opcao: unknown) => bia.pedir('chat:votar', { salaId, mensagemId: feita.id, opcao: opcao as number });
  // Converted to a number, null, '' and [] would all become 0 and count as a vote for the first
  // option. With two options the valid positions are 0 and 1, so 2 is the first one past the end.
  for (const opcao of [null, '', [], 2]) expect(await votar(opcao)).toEqual({ ok: false, erro: 'Opção inválida.' });
  expect(await votar(0)).toEqual({ ok: true });
  expect((await ana.ouviuDe('chat:editada')).at(-1)?.mensagem.enquete?.opcoes[0]?.votos).toEqual(['bia']);
});

test('numa sala cheia as reações de um segundo vão juntas, e quem reage vê a sua na hora', async () => {
  tr = await subirTempoReal();
  // Ana, bia and fifty more make 52 members, enough for the room to count as full. Only two of
  // them need to connect.
  const { id: salaId } = tr.criarSala('ana', 'bia', ...Array.from({ length: 50 }, (_, n) => `p${n}`));
  const [ana, bia] = [await tr.ligar('ana'), await tr.ligar('bia')];
  for (const quem of [ana, bia]) await quem.pedir('sala:entrar', { salaId });
  const mensagemId = await enviar(ana, salaId, 'oi');
  const viu = async (quem: Cliente) =>
    (await quem.ouviuDe('chat:reacoes')).map(({ reacoes }) => reacoes.map(({ emoji }) => emoji).join(' '));
  await Promise.all(['👍', '🎉', '❤️'].map((emoji) => bia.pedir('chat:reagir', { salaId, mensagemId, emoji })));
  // Each reaction returns to bia at once with the list so far. Only the first three notices are
  // compared, since a grouped one may follow.
  expect((await viu(bia)).slice(0, 3)).toEqual(['👍', '👍 🎉', '👍 🎉 ❤️']);
  const vistas: string[] = [];
  // `push` returns the new length, and each read takes only what is new, so the poll adds up
  // notices until ana has heard two.
  await expect.poll(async () => vistas.push(...(await viu(ana))), { timeout: 5000 }).toBe(2);
  // The first reaction goes out alone and the next two arrive together: ana never sees the state
  // with just two emojis.
  expect(vistas).toEqual(['👍', '👍 🎉 ❤️']);
});

test('a leitura limpa os outros aparelhos da pessoa, mesmo antes de a sala abrir; escrever de longe também', async () => {
  tr = await subirTempoReal();
  const { id: salaId, texto: canalId, clientes } = await sala('ana', 'bia');
  const mensagemId = await enviar(clientes[0] as Cliente, salaId, 'oi');
  // Neither device of bia has entered the room: being a member is enough to mark it as read.
  const [celular, computador] = [await tr.ligar('bia'), await tr.ligar('bia')];
  await computador.ouviu();
  celular.socket.emit('chat:lido', { salaId, canalId, mensagemId });
  // No message has this id. It must neither produce a second notice nor move the mark past the
  // real message.
  celular.socket.emit('chat:lido', { salaId, canalId, mensagemId: 999 });
  await celular.ouviu();
  expect(await computador.ouviuDe('chat:lido')).toEqual([{ salaId, canalId, mensagemId }]);
  expect(tr.salas.leituras.leitura('bia', canalId)).toBe(mensagemId);

  // Com a outra sala fechada, ninguém rola a conversa dela até o fim.
  const outra = tr.criarSala('ana', 'bia');
  await celular.pedir('sala:entrar', { salaId });
  await celular.pedir('chat:encaminhar', { salaId, mensagemId, destinos: [{ salaId: outra.id }] });
  // Forwarding into the other room counts as having read it, so the computer clears it although no
  // `chat:lido` was sent.
  expect(await computador.ouviuDe('chat:lido')).toMatchObject([{ salaId: outra.id }]);
});

test('quem só tinha por ler a mensagem apagada fica em dia, e quem não entra no canal não ouve dele', async () => {
  tr = await subirTempoReal();
  const { id: salaId, texto: canalId, clientes } = await sala('ana', 'bia', 'caio');
  const [ana, bia, caio] = clientes as [Cliente, Cliente, Cliente];
  // Bia reads up to this message, so the next one is her only unread. Caio reads nothing and still
  // has this one pending, which is why the deletion below does not bring him up to date.
  bia.socket.emit('chat:lido', { salaId, canalId, mensagemId: await enviar(ana, salaId, 'fica') });
  await bia.ouviu();
  const apagar = async () => {
    const mensagemId = await enviar(ana, salaId, 'ops', canalId);
    await ana.pedir('chat:apagar', { salaId, mensagemId });
    return mensagemId;
  };
  const mensagemId = await apagar();
  expect(await bia.ouviuDe('chat:lido')).toEqual([{ salaId, canalId, mensagemId }]);
  expect([await ana.ouviuDe('chat:lido'), await caio.ouviuDe('chat:lido')]).toEqual([[], []]);

  // Both restrictions are on and no role is listed, so bia loses the channel while staying in the
  // room.
  const regras = { verRestrito: true, acessoRestrito: true, ver: [], acessar: [] };
  expect(tr.canais.definirPermissoes(canalId, 'ana', regras)).toMatchObject({ ok: true });
  await bia.ouviu();
  await apagar();
  // Neither the message, nor its deletion, nor a `chat:lido` may reach her now.
  expect(await bia.nomes()).toEqual([]);
});

test('cada limite recusa com o seu texto, e só gasta quem passou pelas conferências', async () => {
  // Two tokens and no refill: what a request spends is gone for the rest of the test.
  tr = await subirTempoReal({ CHAT_BURST: '2', CHAT_PER_SEC: '0' });
  const { id: salaId, clientes } = await sala('ana');
  const [ana] = clientes as [Cliente];
  const fora = { ok: false, erro: 'Sala não encontrada.' };
  // Three refusals against a balance of two: if a wrong room cost a token, the first real message
  // below would already fail.
  for (let n = 0; n < 3; n++) expect(await ana.pedir('chat:enviar', { salaId: 'x', texto: 'oi' })).toEqual(fora);
  const mensagemId = await enviar(ana, salaId, 'um');
  const pedido = { salaId, mensagemId };
  // An empty list of destinations is refused before spending, so the second token is still there
  // for the next message.
  expect(await ana.pedir('chat:encaminhar', { ...pedido, destinos: [] })).toMatchObject({
    erro: 'Escolha para onde encaminhar.',
  });
  await enviar(ana, salaId, 'dois');
  const devagar = { ok: false, erro: 'Devagar com as mensagens.' };
  expect(await ana.pedir('chat:enviar', { salaId, texto: 'três' })).toEqual(devagar);
  expect(await ana.pedir('chat:apagar', pedido)).toEqual(devagar);
  expect(await ana.pedir('chat:encaminhar', { ...pedido, destinos: [{ salaId }] })).toEqual(devagar);
  // Pinning draws on the same empty balance as writing, but answers with its own text.
  expect(await ana.pedir('chat:fixar', { ...pedido, fixar: true })).toEqual({ ok: false, erro: 'Devagar.' });
  const emojis = ['👍', '❤️'];
  // The replies in this loop are not checked; it only spends the reactions' balance, which is
  // separate from that of messages. The request after it is the one that must be refused.
  for (let n = 0; n < 20; n++) await ana.pedir('chat:reagir', { ...pedido, emoji: emojis[n % 2] });
  expect(await ana.pedir('chat:reagir', { ...pedido, emoji: '👍' })).toMatchObject({
    erro: 'Calma aí com as reações.',
  });
});

test('"digitando" sai uma vez a cada 2 s por canal, e não volta a quem digita', async () => {
  tr = await subirTempoReal();
  const { id: salaId, texto: canalId, clientes } = await sala('ana', 'bia');
  const [ana, bia] = clientes as [Cliente, Cliente];
  const digitar = async () => {
    ana.socket.emit('chat:digitando', { salaId, canalId });
    await ana.ouviu();
    return (await bia.ouviuDe('chat:digitando')).length;
  };
  const vezes = [await digitar(), await digitar()];
  tr.avancar(1999);
  vezes.push(await digitar());
  tr.avancar(1);
  vezes.push(await digitar());
  // The first goes out and the second, at the same instant, does not. At 1999 ms it is still too
  // soon; one more makes 2000, and it goes out again.
  expect(vezes).toEqual([1, 0, 0, 1]);
});

test('encaminhar leva o texto a cada destino, com o comentário logo depois', async () => {
  tr = await subirTempoReal();
  const { id: salaId, clientes } = await sala('ana', 'bia');
  const [ana, bia] = clientes as [Cliente, Cliente];
  const outra = tr.criarSala('bia', 'ana');
  const mensagemId = await enviar(ana, salaId, 'notícia');
  await bia.ouviu();
  const alheia = tr.criarSala('caio');
  const destinos: unknown[] = [
    { salaId: outra.id },
    { salaId: alheia.id },
    { toString: 1 },
    { salaId: outra.id, canalId: 'x' },
  ];
  // The errors follow the order of the destinations, and one failure does not stop the others.
  // `enviadas` counts places, not messages: it is 1 although the text and the comment both arrive.
  expect(await ana.pedir('chat:encaminhar', { salaId, mensagemId, destinos, comentario: ' veja ' })).toEqual({
    ok: true,
    enviadas: 1,
    erros: ['Destino não encontrado.', 'Destino não encontrado.', 'Canal não encontrado.'],
  });
  const avisos = await bia.ouviuDe('notif:mensagem');
  expect(avisos.map((aviso) => [aviso.salaId, aviso.mensagem.texto])).toEqual([
    [outra.id, 'notícia'],
    [outra.id, 'veja'],
  ]);
  // Only the forwarded text carries the mark; the comment is an ordinary message.
  expect(tr.salas.leituras.historico(outra.id, 'bia').map(({ encaminhada }) => encaminhada)).toEqual([true, false]);
  // With no destination reached, the whole request fails with that destination's error instead of
  // succeeding with zero sent.
  expect(await ana.pedir('chat:encaminhar', { salaId, mensagemId, destinos: [{ salaId: alheia.id }] })).toEqual({
    ok: false,
    erro: 'Destino não encontrado.',
  });
});

test('encaminhar gasta uma ficha por mensagem, todas antes da primeira, e cada lugar recebe uma vez', async () => {
  // The sums of this test: 7 tokens, 1 for the original message, 4 for two places with text and
  // comment, and 2 left.
  tr = await subirTempoReal({ CHAT_BURST: '7', CHAT_PER_SEC: '0' });
  const { id: salaId, clientes } = await sala('ana', 'bia');
  const [ana, bia] = clientes as [Cliente, Cliente];
  const [outra, mais] = [tr.criarSala('bia', 'ana'), tr.criarSala('bia', 'ana')];
  const mensagemId = await enviar(ana, salaId, 'notícia');
  const levar = (destinos: object[], comentario?: string) =>
    ana.pedir('chat:encaminhar', { salaId, mensagemId, destinos, comentario });
  await bia.ouviu();
  // The first two are the same place, once by room and once by its text channel, so only two
  // places remain.
  const repetidos = [{ salaId: outra.id }, { salaId: outra.id, canalId: outra.texto }, { salaId: mais.id }];
  expect(await levar(repetidos, 'veja')).toEqual({ ok: true, enviadas: 2, erros: [] });
  expect((await bia.ouviuDe('notif:mensagem')).map((aviso) => aviso.salaId)).toEqual(
    [outra, outra, mais, mais].map(({ id }) => id),
  );
  // Restam duas: para três, nenhuma sai.
  const tres = [{ salaId }, { salaId: outra.id }, { salaId: mais.id }];
  expect(await levar(tres)).toEqual({ ok: false, erro: 'Devagar com as mensagens.' });
  expect(await bia.ouviuDe('notif:mensagem')).toEqual([]);
  // The refusal above spent nothing: this one still goes out and leaves one token.
  expect(await levar([{ usuarioId: 'bia' }])).toMatchObject({ enviadas: 1 });
  const conversa = tr.amigos.conversaDe('ana', 'bia');
  // The person and the conversation with them are the same place, so one token is enough, and it
  // is the last.
  expect(await levar([{ usuarioId: 'bia' }, { salaId: conversa }])).toMatchObject({ enviadas: 1 });
  expect(await levar([{ salaId }])).toMatchObject({ ok: false });
});
