/*
 * Drives the whole real-time server through actual client connections: who gets in, what malformed
 * requests do, how a call survives a change of network, and what people hear when someone leaves,
 * a room is deleted or an account is ended. Each test has a fresh server in tr. Changes that do
 * not come from a socket are made in the data first and then announced through tempoReal.ganchos.
 * Reading a client's events also empties its list, so tests read once before the step that matters
 * and again after it.
 */
import { io } from 'socket.io-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type NomeDePedido, pedidos } from '../../shared/protocolo/tempo-real.ts';
import { abrirLinha } from '../../testes/linha.ts';
import { abrirSocket, entrar, subirTempoReal, type TempoRealDeTeste } from '../../testes/tempo-real.ts';

let tr: TempoRealDeTeste;
beforeEach(async () => {
  tr = await subirTempoReal();
});
afterEach(() => tr.fechar());

const esperar = (ms: number) => new Promise((pronto) => setTimeout(pronto, ms));
/**
 * Fixes a single transport and turns reconnection off, so a client that is cut stays cut. The port
 * can be that of an intermediate line instead of the server's.
 */
const ligarPor = (transporte: string, quem: string, porta = tr.porta) => {
  const auth = { token: tr.pessoa(quem) };
  const opcoes = { auth, transports: [transporte], reconnection: false, forceNew: true };
  return entrar(io(`http://127.0.0.1:${porta}`, opcoes));
};

test('só entra quem tem sessão e cadastro completo; o token da abertura vem antes do cookie', async () => {
  const token = tr.pessoa('ana');
  const incompleta = tr.pessoa('bia');
  tr.db.prepare(`UPDATE usuarios SET nascimento = NULL WHERE id = 'bia'`).run();
  const cookie = `outro=1; quorbel_sessao=${encodeURIComponent(token)}; mais=2`;
  // Each case is the opening data, the Cookie header and the expected outcome. An old token is
  // refused even beside a good cookie, so the cookie is no second chance. An object whose toString
  // is not a function throws when converted to text, and the truncated percent escape throws when
  // decoded; both must end as a plain refusal.
  const casos: [object, string, string][] = [
    [{ token }, '', 'entrou'],
    [{}, cookie, 'entrou'],
    [{ token: 'velho' }, cookie, 'não autenticado'],
    [{ token: { toString: 1 } }, cookie, 'não autenticado'],
    [{}, 'quorbel_sessao=%E0%A4%A', 'não autenticado'],
    [{}, '', 'não autenticado'],
    [{ token: incompleta }, '', 'Atualize seus dados cadastrais no Quorbel para continuar.'],
  ];
  for (const [auth, cabecalho, esperado] of casos) {
    const socket = tr.abrirConexao(auth, cabecalho ? { cookie: cabecalho } : {});
    const fim = await new Promise((pronto) => {
      socket.once('connect', () => pronto('entrou'));
      socket.once('connect_error', ({ message }) => pronto(message));
    });
    expect(fim, JSON.stringify([auth, cabecalho])).toBe(esperado);
  }
});

test('quem perde a sessão enquanto espera a vez de entrar já não entra', async () => {
  const { sessoes } = tr.contas;
  const { usuarioPorToken } = sessoes;
  // The first lookup accepts the token and schedules the end of the session for right afterwards.
  // Later lookups reach the real method, so entry is refused only if the session is checked again
  // when the connection's turn comes.
  vi.spyOn(sessoes, 'usuarioPorToken').mockImplementationOnce((token) => {
    setImmediate(() => sessoes.encerrarTodasAsSessoes('ana'));
    // The method was taken off its object above, so it needs sessoes back as its this.
    return usuarioPorToken.call(sessoes, token);
  });
  await expect(tr.ligar('ana')).rejects.toThrow('não autenticado');
  expect(tr.tempoReal.ganchos.conectado('ana')).toBe(false);
});

test('nenhum pedido malformado derruba o servidor nem muda algo para os outros', async () => {
  const sala = tr.criarSala('ana', 'bia');
  const [ana, bia] = [await tr.ligar('ana'), await tr.ligar('bia')];
  for (const quem of [ana, bia]) await quem.pedir('sala:entrar', { salaId: sala.id });
  await ana.pedir('voz:entrar', { canalId: sala.voz });
  // Lets the notices from joining arrive, so that the reading below discards them and they are not
  // blamed on the malformed requests.
  await esperar(150);
  await ana.ouviu();

  const lixo: unknown[] = [null, 7, 'x', [], { toString: 1 }, [{ salaId: sala.id }], Buffer.from('x'), {}];
  const nomes = Object.keys(pedidos) as NomeDePedido[];
  for (const nome of nomes) {
    for (const valor of lixo) {
      // Puts the same bad value in every field the request declares, so each field's own check is
      // reached and not just the check on the whole.
      const campos = Object.fromEntries(Object.keys(pedidos[nome]).map((campo) => [campo, valor]));
      // The third shape carries a real room, which gets past a missing or invalid salaId and
      // exercises what comes after it. With 8 values, 3 shapes and 3 ways of sending, plus one
      // bare emit, each request name is sent 73 times.
      for (const pedido of [valor, campos, { ...campos, salaId: sala.id }]) {
        bia.socket.emit(nome, pedido);
        bia.socket.emit(nome, pedido, () => {});
        // A last argument that is not a function must not be called as the reply.
        bia.socket.emit(nome, pedido, 'não é função');
      }
    }
    bia.socket.emit(nome);
  }
  // ana is read twice, before and after bia's events are collected, so that effects arriving late
  // are also caught.
  const ouvidos = new Set(await ana.nomes());
  await bia.ouviu();
  for (const nome of await ana.nomes()) ouvidos.add(nome);
  // Entrar e sair da própria sala, e a atividade vazia, são pedidos válidos.
  expect([...ouvidos].filter((nome) => nome !== 'sala:presenca')).toEqual([]);
  // Bad input has to be turned away by validation; an error line here would mean that a handler
  // threw.
  expect(tr.linhas.filter((linha) => linha.startsWith('error'))).toEqual([]);
  expect(await ana.pedir('chat:enviar', { salaId: sala.id, texto: 'oi' })).toMatchObject({ ok: true });
});

test('um defeito de dentro responde "Erro interno." e fica no log', async () => {
  const ana = await tr.ligar('ana');
  // Makes the membership check throw inside the handler. The caller gets only the generic text,
  // while the real message stays in the log. Nothing needs restoring, since the next test builds
  // another server.
  tr.salas.ehMembro = () => {
    throw new Error('banco ocupado');
  };
  expect(await ana.pedir('sala:entrar', { salaId: 'x' })).toEqual({ ok: false, erro: 'Erro interno.' });
  expect(tr.linhas.at(-1)).toBe('error erro não tratado no tempo real {"onde":"sala:entrar","err":"banco ocupado"}');
});

test('uma linha que emudece não custa a chamada nem a transmissão de quem volta por outra rede', async () => {
  const sala = tr.criarSala('ana', 'bia');
  const linha = await abrirLinha(tr.porta);
  // This connection goes through the intermediate line, so it can fall silent without the server
  // being told that it closed.
  const antiga = await entrar(abrirSocket(`http://127.0.0.1:${linha.porta}`, { token: tr.pessoa('ana') }));
  const bia = await tr.ligar('bia');
  for (const quem of [antiga, bia]) {
    await quem.pedir('sala:entrar', { salaId: sala.id });
    await quem.pedir('voz:entrar', { canalId: sala.voz });
  }
  const iniciada = await antiga.pedir('stream:iniciar', { salaId: sala.id });
  if (!iniciada.ok) throw new Error(iniciada.erro);
  const { transmissao, tokenRetomada } = iniciada;
  await bia.pedir('stream:assistir', { id: transmissao.id });
  linha.emudecer();

  // Without naming the earlier connection, the newcomer looks like a second device, and the call
  // stays with the old one.
  const semDizer = await tr.ligar('ana');
  expect(await semDizer.pedir('voz:entrar', { canalId: sala.voz, retomar: true })).toMatchObject({
    outroAparelho: true,
  });
  // Naming the silent connection lets the same account take its place in the call. The broadcast
  // is then resumed separately, with the token received when it started.
  const nova = await tr.ligar('ana', { anterior: antiga.id });
  expect(await nova.pedir('voz:entrar', { canalId: sala.voz, retomar: true })).toMatchObject({ ok: true });
  expect(await nova.pedir('stream:retomar', { id: transmissao.id, tokenRetomada })).toMatchObject({ ok: true });
  // The viewer sees the host drop and come back under the same broadcast, instead of the broadcast
  // ending.
  expect(await bia.nomes()).toEqual(expect.arrayContaining(['stream:host-caiu', 'stream:host-voltou']));

  // Só a própria conta encerra uma conexão assim.
  await tr.ligar('ana', { anterior: bia.id });
  // An identifier that is not text must be ignored without harming the connection that sent it.
  await tr.ligar('ana', { anterior: { toString: 1 } });
  expect([bia.socket.connected, nova.socket.connected]).toEqual([true, true]);
  antiga.socket.close();
  await linha.fechar();
});

test('de quem abre conexões demais sai a mais antiga, menos a da chamada', async () => {
  const sala = tr.criarSala('ana');
  const abertas = [await tr.ligar('ana')];
  await abertas[0]?.pedir('voz:entrar', { canalId: sala.voz });
  for (let n = 0; n < 31; n++) abertas.push(await tr.ligar('ana'));
  const ligadas = () => abertas.map(({ socket }) => socket.connected);
  // Of 32 connections 30 remain: the first is spared for being in the call, so the second and
  // third go in its place. It polls because a client learns of its closing a little later.
  await expect.poll(ligadas).toEqual([true, false, false, ...Array(29).fill(true)]);
});

test('quem saiu da sala não ouve mais nada dela, em nenhuma conexão', async () => {
  const sala = tr.criarSala('ana', 'bia');
  // bia has two connections: one will be in the call and broadcasting, the other only has the room
  // open. Both must stop hearing the room.
  const [ana, bia, outra] = [await tr.ligar('ana'), await tr.ligar('bia'), await tr.ligar('bia')];
  for (const quem of [ana, bia, outra]) await quem.pedir('sala:entrar', { salaId: sala.id });
  for (const quem of [ana, bia]) await quem.pedir('voz:entrar', { canalId: sala.voz });
  await bia.pedir('stream:iniciar', { salaId: sala.id });
  await Promise.all([ana.ouviu(), bia.ouviu(), outra.ouviu()]);

  expect(tr.salas.membros.remover(sala.id, 'ana', 'bia')).toMatchObject({ ok: true });
  // The membership is already gone from the data; this call is what takes the live connections out
  // of the call, the broadcast and the room.
  tr.tempoReal.ganchos.aoSairDaSala?.(sala.id, 'bia');
  expect((await bia.ouviu()).map(([nome, dados]) => [nome, dados])).toEqual([
    ['voz:fim', { canalId: sala.voz, motivo: 'fora-da-sala' }],
    ['stream:encerrada', { id: expect.any(String) }],
  ]);
  expect(await ana.nomes()).toEqual(expect.arrayContaining(['voz:saiu', 'voz:estado', 'sala:transmissoes']));

  // A chat message and a role change reach the room by different paths, and neither may arrive at
  // bia's connections.
  await ana.pedir('chat:enviar', { salaId: sala.id, texto: 'segredo' });
  tr.tempoReal.ganchos.aoMudarSala?.(sala.id, 'sala:cargos', { cargos: [] });
  expect([await bia.nomes(), await outra.nomes()]).toEqual([[], []]);
  // Sending is refused too, so removal covers what she can do as well as what she hears.
  expect(await bia.pedir('chat:enviar', { salaId: sala.id, texto: 'oi' })).toEqual({
    ok: false,
    erro: 'Sala não encontrada.',
  });
});

test('uma sala excluída esvazia as chamadas e avisa cada membro, com a sala aberta ou não', async () => {
  const sala = tr.criarSala('ana', 'bia', 'caio');
  const [ana, bia, caio] = [await tr.ligar('ana'), await tr.ligar('bia'), await tr.ligar('caio')];
  for (const quem of [ana, bia]) {
    await quem.pedir('sala:entrar', { salaId: sala.id });
    await quem.pedir('voz:entrar', { canalId: sala.voz });
  }
  await Promise.all([ana.ouviu(), bia.ouviu(), caio.ouviu()]);
  // Members and channels are collected while the room still exists, because the hook needs them
  // after it has been deleted.
  const de = { membros: tr.salas.idsDosMembros(sala.id), canais: [sala.voz, sala.texto] };
  tr.salas.excluir(sala.id, 'ana');
  tr.tempoReal.ganchos.aoExcluirSala?.(sala.id, de);
  expect(await bia.nomes()).toEqual(['sala:excluida', 'voz:fim', 'voz:estado', 'sala:transmissoes']);
  // caio never opened the room, so he hears of the deletion as a member but gets nothing about the
  // call.
  expect(await caio.ouviu()).toEqual([['sala:excluida', { salaId: sala.id }]]);
  expect(tr.voz.estatisticas()).toEqual({ canaisAtivos: 0, emVoz: 0 });
});

test('uma conta encerrada ouve o último aviso e cai de um jeito que a página tenta voltar', async () => {
  for (const transporte of ['websocket', 'polling']) {
    const ana = await ligarPor(transporte, 'ana');
    await ana.ouviu();
    // Both listeners go on before the account is ended, since the notice and the drop follow each
    // other closely.
    const motivo = new Promise((pronto) => ana.socket.once('disconnect', pronto));
    const aviso = new Promise((pronto) => ana.socket.once('conta:excluida', () => pronto('ouviu')));
    tr.tempoReal.ganchos.aoUsuario('ana', 'conta:excluida', {});
    // Comes right after the notice, so closing has to let what is already queued go out first, on
    // either transport.
    tr.tempoReal.ganchos.aoEncerrarConta('ana');
    // After 'transport close' socket.io-client tries again by itself; after a disconnect ordered
    // by the server it would not.
    expect([await aviso, await motivo], transporte).toEqual(['ouviu', 'transport close']);
    expect(tr.tempoReal.ganchos.conectado('ana')).toBe(false);
  }
});

test('a tela de quem foi posto para fora acaba na hora, sem esperar que ele volte', async () => {
  const sala = tr.criarSala('ana', 'bia');
  const [ana, bia] = [await tr.ligar('ana'), await tr.ligar('bia')];
  for (const quem of [ana, bia]) {
    await quem.pedir('sala:entrar', { salaId: sala.id });
    await quem.pedir('voz:entrar', { canalId: sala.voz });
  }
  const iniciada = await ana.pedir('stream:iniciar', { salaId: sala.id });
  if (!iniciada.ok) throw new Error(iniciada.erro);
  const { id } = iniciada.transmissao;
  expect(await bia.pedir('stream:assistir', { id })).toMatchObject({ ok: true });
  const fim = new Promise((pronto) => bia.socket.once('stream:encerrada', pronto));
  tr.tempoReal.ganchos.aoEncerrarConta?.('ana');
  // The viewer is told that the broadcast ended, without the waiting period given to a host whose
  // connection merely dropped.
  expect(await fim).toEqual({ id });
  expect(tr.transmissoes.buscar(id)).toBeNull();
});

test('quem foi posto para fora sai da chamada na hora, mesmo que já não leia o que recebe', async () => {
  const sala = tr.criarSala('ana', 'bia');
  const linha = await abrirLinha(tr.porta);
  const ana = await ligarPor('polling', 'ana', linha.porta);
  const bia = await tr.ligar('bia');
  for (const quem of [ana, bia]) {
    await quem.pedir('sala:entrar', { salaId: sala.id });
    await quem.pedir('voz:entrar', { canalId: sala.voz });
  }
  await bia.ouviu();
  // From here the farewell cannot reach ana, so a departure that waited for her to read it would
  // leave her in the call.
  linha.emudecer({ soRespostas: true });
  tr.tempoReal.ganchos.aoUsuario('ana', 'conta:excluida', {});
  tr.tempoReal.ganchos.aoEncerrarConta('ana');
  expect(await bia.nomes()).toContain('voz:saiu');
  // Only bia is still counted in voice, and ana's account no longer has a connection.
  expect([tr.voz.estatisticas().emVoz, tr.tempoReal.ganchos.conectado('ana')]).toEqual([1, false]);
  ana.socket.close();
  await linha.fechar();
});
