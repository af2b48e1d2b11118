/*
 * Runs a test server with real socket clients and plays out a direct conversation between two
 * friends: messages, calls, shared screens, presence, blocking and forwarding. Each test gets a
 * fresh server and starts from amigas(), which leaves ana and bia inside the open conversation
 * with nothing left to read. Reading a client's events also empties them, so the exact lists
 * compared below depend on draining everyone before the step being checked. Domain objects such as
 * tr.amigos are sometimes changed directly, and then the matching hook in tr.tempoReal.ganchos is
 * called by hand.
 */
import { writeFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { limparArquivo } from '../../shared/formatos/index.ts';
import { type Cliente, subirTempoReal, type TempoRealDeTeste } from '../../testes/tempo-real.ts';

let tr: TempoRealDeTeste;
beforeEach(async () => {
  tr = await subirTempoReal();
});
afterEach(() => tr.fechar());

/**
 * Both connect before the friendship exists, which is made directly on the domain object. Each
 * then opens the conversation, and the final reads throw away what the set-up caused, so the first
 * list a test reads holds only its own events.
 */
async function amigas() {
  const [ana, bia] = [await tr.ligar('ana'), await tr.ligar('bia')];
  tr.amigos.pedirPorId('ana', 'bia');
  tr.amigos.aceitar('bia', 'ana');
  const aberta = tr.amigos.abrirDm('ana', 'bia');
  if (!aberta.ok) throw new Error(aberta.erro);
  const { salaId } = aberta;
  const voz = tr.canais.listar(salaId).find(({ tipo }) => tipo === 'voz')?.id ?? '';
  for (const quem of [ana, bia]) await quem.pedir('sala:entrar', { salaId });
  await Promise.all([ana.ouviu(), bia.ouviu()]);
  return { ana, bia, salaId, voz };
}

/**
 * Voice counts arrive as a side effect of people coming and going, and would disturb the exact
 * lists, so they are left out.
 */
const semVoz = async (quem: Cliente) => (await quem.nomes()).filter((nome) => nome !== 'voz:estado');

test('uma mensagem direta chega às duas pessoas em qualquer tela, até alguém bloquear', async () => {
  const { ana, bia, salaId } = await amigas();
  // A second connection of ana that never opens the conversation: it shows what a device on
  // another screen receives.
  const celular = await tr.ligar('ana');
  await Promise.all([celular, ana, bia].map((quem) => quem.ouviu()));

  expect(tr.amigos.listarDms('bia')).toEqual([]);
  expect(await bia.pedir('dm:enviar', { usuarioId: 'ana', texto: 'oi' })).toMatchObject({ ok: true, salaId });
  // The phone has no room open, so it gets a notification in place of chat:mensagem. Bia has the
  // room open and sent the message, so she gets the chat event and no notification.
  expect(await semVoz(celular)).toEqual(['notif:mensagem', 'dm:mensagem']);
  expect(await semVoz(bia)).toEqual(['chat:mensagem', 'dm:mensagem', 'chat:lido']);
  // Closing hides the conversation from bia's list; the next message from ana must bring it back,
  // hence the length of 1 below.
  tr.amigos.fecharDm(salaId, 'bia');
  expect(await ana.pedir('chat:enviar', { salaId, texto: 'olá' })).toMatchObject({ ok: true });
  expect(await semVoz(bia)).toEqual(['chat:mensagem', 'dm:mensagem', 'notif:mensagem']);
  expect(tr.amigos.listarDms('bia')).toHaveLength(1);

  // Message 1 has to exist: forwarding looks the message up before it examines any destination,
  // and would otherwise answer 'Mensagem não encontrada.' instead of the refusal caused by the
  // block.
  const pedido = { salaId, mensagemId: 1 };
  tr.amigos.bloquear('bia', 'ana');
  const recusas = [
    await ana.pedir('chat:enviar', { salaId, texto: 'x' }),
    await ana.pedir('dm:enviar', { usuarioId: 'bia', texto: 'x' }),
    await ana.pedir('dm:chamar', { salaId }),
    await ana.pedir('chat:encaminhar', { ...pedido, destinos: [{ salaId }] }),
  ];
  // An accepted request turns into false here, so it cannot pass for one of the expected texts.
  expect(recusas.map((recusa) => !recusa.ok && recusa.erro)).toEqual([
    'Sua mensagem não pôde ser entregue: vocês não podem conversar agora.',
    'Não é possível conversar com essa pessoa.',
    'Não é possível ligar para essa pessoa.',
    'Vocês não podem conversar agora.',
  ]);
});

test('uma chamada toca nos aparelhos da outra pessoa, e para em todos quando alguém atende, recusa ou sai', async () => {
  const { ana, bia, salaId, voz } = await amigas();
  const celular = await tr.ligar('bia');
  const tela = await tr.ligar('caio');
  // Ana belongs to the conversation but is not in voice, while caio is an outsider and is told
  // that the conversation was not found, not that he should join the call.
  expect(await ana.pedir('dm:chamar', { salaId })).toMatchObject({ erro: 'Entre na chamada antes de ligar.' });
  expect(await tela.pedir('dm:chamar', { salaId })).toMatchObject({ erro: 'Conversa não encontrada.' });
  await ana.pedir('voz:entrar', { canalId: voz });
  await Promise.all([ana, bia, celular].map((quem) => quem.ouviu()));

  expect(await ana.pedir('dm:chamar', { salaId })).toEqual({ ok: true });
  expect(await celular.ouviuDe('dm:chamada')).toMatchObject([{ salaId, canalId: voz, de: { id: 'ana' } }]);
  // Bia's phone answers for all her devices, so her other connection must stop ringing as well.
  // Caio's refusal has to be ignored: toMatchObject also compares the length of a list, and a
  // second dm:recusada would fail the check.
  celular.socket.emit('dm:recusar', { salaId, perdida: true });
  tela.socket.emit('dm:recusar', { salaId });
  // An emit without a reply gives nothing to await, so both senders are read first, before looking
  // at what reached ana.
  await Promise.all([celular.ouviu(), tela.ouviu()]);
  expect(await ana.ouviuDe('dm:recusada')).toMatchObject([{ por: { id: 'bia' }, perdida: true }]);
  expect(await semVoz(bia)).toEqual(['dm:chamada', 'dm:chamada-fim']);

  // Answering on one connection silences the other, which hears only that the ringing ended.
  await bia.pedir('voz:entrar', { canalId: voz });
  expect(await semVoz(celular)).toEqual(['dm:chamada-fim']);
  // With bia already in the channel there is nobody to ring, and the answer says so with jaEsta.
  expect(await ana.pedir('dm:chamar', { salaId })).toEqual({ ok: true, jaEsta: true });
  // Um aparelho que estava sem linha responde depois de ela já ter atendido em outro.
  celular.socket.emit('dm:recusar', { salaId, perdida: true });
  await celular.ouviu();
  expect(await ana.ouviuDe('dm:recusada')).toEqual([]);
  // Two transmissions start, a camera and one with no type given, yet the phone must hear a single
  // dm:transmissao.
  await ana.pedir('stream:iniciar', { salaId, tipo: 'camera' });
  await ana.pedir('stream:iniciar', { salaId });
  expect(await celular.ouviuDe('dm:transmissao')).toMatchObject([{ salaId, de: { id: 'ana' } }]);

  // Bia leaves while ana stays, and the phone hears nothing. The end of the call is announced when
  // ana, the last one inside, leaves too.
  bia.socket.emit('voz:sair');
  await bia.ouviu();
  expect(await semVoz(celular)).toEqual([]);
  await ana.ouviu();
  ana.socket.emit('voz:sair');
  expect(await ana.ouviuDe('dm:chamada-fim')).toEqual([{ salaId }]);
  // O número de pessoas em voz é coisa de sala, não de conversa.
  expect(await semVoz(celular)).toEqual(['dm:chamada-fim']);

  // A conta de quem liga acaba, e a conversa com ela.
  await ana.pedir('voz:entrar', { canalId: voz });
  await ana.pedir('dm:chamar', { salaId });
  await celular.ouviu();
  // The room is closed before the hook runs, so its members and channels are handed over as
  // arguments. The phone was still ringing and must hear the end of the call before the removal of
  // the room.
  tr.salas.fechar(salaId);
  tr.tempoReal.ganchos.aoExcluirSala(salaId, { membros: ['ana', 'bia'], canais: [voz] });
  expect(await semVoz(celular)).toEqual(['dm:chamada-fim', 'sala:excluida']);
});

test('quem liga sem parar espera, por qualquer conexão; quem é atendido liga quantas vezes quiser', async () => {
  const { ana, bia, salaId, voz } = await amigas();
  const celular = await tr.ligar('ana');
  /** Desliga e liga de novo: é a ligação que conta, não a chamada em que se está. */
  const ligar = async (quem: Cliente) => {
    await quem.pedir('voz:entrar', { canalId: voz });
    const { ok } = await quem.pedir('dm:chamar', { salaId });
    quem.socket.emit('voz:sair');
    await quem.ouviu();
    return ok;
  };
  // Calls go one after another because the expected answers depend on their order; in parallel, it
  // would be uncertain which ones were refused.
  const ligacoes = async (...deQuem: Cliente[]) => {
    const feitas: boolean[] = [];
    for (const quem of deQuem) feitas.push(await ligar(quem));
    return feitas;
  };
  // Three calls pass and the next two are refused, although they alternate between two
  // connections: the count belongs to the account.
  expect(await ligacoes(ana, celular, ana, ana, celular)).toEqual([true, true, true, false, false]);
  expect(await bia.ouviuDe('dm:chamada')).toHaveLength(3);
  // One call comes back after 30,000 ms. At 29,999 ana is still refused, while bia, who has her
  // own count, gets through; one millisecond later ana has exactly one call.
  tr.avancar(29_999);
  expect(await ligacoes(ana, bia)).toEqual([false, true]);
  tr.avancar(1);
  expect(await ligacoes(ana, ana)).toEqual([true, false]);

  // A linha que cai enquanto toca não perde a ligação, mas também não é um jeito de ligar sem parar.
  const deVolta = await tr.ligar('ana', { anterior: 'a que caiu' });
  // The clock has not moved since ana's last refusal, so the one accepted call comes from
  // reconnecting and not from waiting.
  expect(await ligacoes(deVolta, deVolta)).toEqual([true, false]);

  tr.avancar(30_000);
  // The 30,000 ms give back one call, yet five pass in a row, because bia answers each time before
  // both hang up.
  for (let vez = 0; vez < 5; vez++) {
    await ana.pedir('voz:entrar', { canalId: voz });
    expect(await ana.pedir('dm:chamar', { salaId })).toEqual({ ok: true });
    await bia.pedir('voz:entrar', { canalId: voz });
    for (const quem of [ana, bia]) quem.socket.emit('voz:sair');
    await Promise.all([ana.ouviu(), bia.ouviu()]);
  }
  // Uma tela que começa e acaba sem parar também seria um aviso por vez na frente dela.
  await ana.pedir('voz:entrar', { canalId: voz });
  for (let vez = 0; vez < 5; vez++) {
    const tela = await ana.pedir('stream:iniciar', { salaId });
    if (tela.ok) ana.socket.emit('stream:encerrar', { id: tela.transmissao.id });
  }
  // Five screens started and stopped, but the notices obey a limit of three, just like unanswered
  // calls.
  expect(await bia.ouviuDe('dm:transmissao')).toHaveLength(3);
});

test('depois de um bloqueio nenhuma porta leva de volta à chamada, nem à tela de quem estava nela', async () => {
  const { ana, bia, salaId, voz } = await amigas();
  const celular = await tr.ligar('bia');
  for (const quem of [ana, bia]) await quem.pedir('voz:entrar', { canalId: voz });
  // Both transmit before the block, which leaves two things to try afterwards: bia's token for
  // resuming her own screen, and the id of ana's for watching it.
  const [tela, dela] = [await ana.pedir('stream:iniciar', { salaId }), await bia.pedir('stream:iniciar', { salaId })];
  if (!tela.ok || !dela.ok) throw new Error('ninguém transmitiu');
  const { tokenRetomada } = dela;
  const { id } = tela.transmissao;
  await bia.pedir('stream:assistir', { id });
  tr.amigos.bloquear('ana', 'bia');
  // Blocking on the domain object does not end the call by itself here; this hook makes the server
  // check the rights again.
  tr.tempoReal.ganchos.aoMudarDireitos(salaId);
  expect(await bia.ouviuDe('voz:fim')).toHaveLength(1);

  const entrar = { canalId: voz };
  // Each attempt is awaited in the order written. Keeping them under names lets the comparison
  // below show which one was accepted.
  const recusas = {
    entrar: await bia.pedir('voz:entrar', entrar),
    retomar: await bia.pedir('voz:entrar', { ...entrar, retomar: true }),
    outroAparelho: await celular.pedir('voz:entrar', entrar),
    quemBloqueou: await ana.pedir('voz:entrar', entrar),
    ligar: await bia.pedir('dm:chamar', { salaId }),
    mover: await bia.pedir('voz:mover', { salaId, usuarioId: 'bia', canalId: voz }),
    transmitir: await celular.pedir('stream:iniciar', { salaId, tipo: 'camera' }),
    voltarATransmitir: await bia.pedir('stream:retomar', { id: dela.transmissao.id, tokenRetomada }),
    assistir: await bia.pedir('stream:assistir', { id }),
  };
  expect(Object.entries(recusas).filter(([, { ok }]) => ok)).toEqual([]);
  // Signals have no reply to inspect, so what matters is that neither event name reaches ana.
  bia.socket.emit('voz:sinal', { para: ana.id, dados: {} });
  bia.socket.emit('signal', { para: ana.id, dados: {} });
  await bia.ouviu();
  expect((await ana.nomes()).filter((nome) => nome.endsWith('signal') || nome.endsWith('sinal'))).toEqual([]);
  expect(tr.voz.doCanal(voz)).toEqual([]);
});

test('a presença chega a quem é amigo, sem nenhuma sala em comum aberta', async () => {
  const { bia } = await amigas();
  // The friend must see invisivel as plain offline; the real status may not appear in the event.
  tr.tempoReal.ganchos.aoTrocarStatus?.('ana', 'ocupado');
  tr.tempoReal.ganchos.aoTrocarStatus?.('ana', 'invisivel');
  expect(await bia.ouviuDe('amigos:presenca')).toEqual([
    { usuarioId: 'ana', status: 'ocupado', online: true },
    { usuarioId: 'ana', status: 'offline', online: false },
  ]);
});

test('quem está invisível vai e vem sem que a outra pessoa ouça nada', async () => {
  const { ana, bia, salaId } = await amigas();
  tr.contas.perfil.definirStatus('bia', 'invisivel');
  bia.socket.close();
  await expect.poll(() => tr.tempoReal.ganchos.conectado('bia')).toBe(false);
  // The server already knows that bia left; the pause leaves time for a delayed notice to arrive.
  await new Promise((pronto) => setTimeout(pronto, 150));
  // Draining ana here sets the starting point of the final check, which covers bia's second visit:
  // connecting, entering, leaving, entering again and closing.
  await ana.ouviu();

  const escondida = await tr.ligar('bia');
  expect(await escondida.pedir('sala:entrar', { salaId })).toMatchObject({ online: ['ana'] });
  expect(await escondida.nomes()).toEqual(['perfil:status', 'servidor:versao']);
  escondida.socket.emit('sala:sair', { salaId });
  await escondida.pedir('sala:entrar', { salaId });
  escondida.socket.close();
  await expect.poll(() => tr.tempoReal.ganchos.conectado('bia')).toBe(false);
  await new Promise((pronto) => setTimeout(pronto, 150));
  expect(await ana.ouviu()).toEqual([]);
});

test('um arquivo encaminhado é uma cópia; quem foi removido, banido ou posto para fora no meio dela não envia', async () => {
  const { ana, bia, salaId } = await amigas();
  const temporario = tr.anexos.temporario();
  writeFileSync(temporario, 'conteúdo');
  const guardado = tr.anexos.guardarArquivo({
    salaId,
    usuarioId: 'ana',
    nome: 'nota.txt',
    ...(await limparArquivo(temporario)),
  });
  if (!guardado.ok) throw new Error(guardado.erro);
  const { id: mensagemId } = await ana.escrever({ salaId, anexoId: guardado.anexo.id });
  const pedido = { salaId, mensagemId };

  const sala = tr.criarSala('caio', 'ana');
  await bia.ouviu();
  // The destination is ana herself, which leads back to the same conversation. The copy has no
  // text, so the notification shows the file name.
  expect(await bia.pedir('chat:encaminhar', { ...pedido, destinos: [{ usuarioId: 'ana' }] })).toMatchObject({
    ok: true,
  });
  const [copia] = await ana.ouviuDe('notif:mensagem');
  expect(copia?.mensagem.texto).toBe('📎 nota.txt');

  // Keeps the real method, bound to its object, because the property is replaced in each round
  // below. Every wrapper calls this one and not the previous wrapper, so the losses do not pile
  // up.
  const copiar = tr.anexos.copiarPara.bind(tr.anexos);
  const banir = (banido: string | null) => tr.db.prepare("UPDATE usuarios SET banido = ? WHERE id = 'ana'").run(banido);
  // Removal comes last because it is never undone: the earlier cases need ana still in caio's
  // room, or the check before the copy would refuse her and the loss in the middle would never be
  // tried.
  const perdas = [
    () => banir('conta'),
    () => tr.contas.sessoes.encerrarTodasAsSessoes('ana'),
    () => tr.salas.membros.remover(sala.id, 'caio', 'ana'),
  ];
  for (const perder of perdas) {
    // The right is lost after the file is copied and before the handler continues, which is
    // exactly the gap that its second check covers.
    tr.anexos.copiarPara = async (...valores) => {
      const copiado = await copiar(...valores);
      perder();
      return copiado;
    };
    const celular = await tr.ligar('ana');
    expect(await celular.pedir('chat:encaminhar', { ...pedido, destinos: [{ salaId: sala.id }] })).toEqual({
      ok: false,
      erro: 'Destino não encontrado.',
    });
    // Lifts the ban so that the next round can connect with a valid account.
    banir(null);
  }
  expect(tr.salas.leituras.historico(sala.id, 'caio')).toEqual([]);
});
