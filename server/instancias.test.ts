/*
 * Runs several server processes over one database file and checks what people connected to
 * different ones notice of each other: through Redis, across a Redis restart, and while a new
 * process replaces an old one. Whatever a test opens registers its own closing in a shared list,
 * undone after the test and before the database and folder go. The Redis cases are skipped where
 * it is not available.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Contas } from '../shared/contas/index.ts';
import type { Banco } from '../shared/db/banco.ts';
import { abrir } from '../shared/db/index.ts';
import { Salas } from '../shared/salas/index.ts';
import { subirRedis, temRedis } from '../testes/redis.ts';
import { type ServidorDeTeste, subirServidor } from '../testes/servidor.ts';
import { abrirSocket, type Cliente, criarPessoa, criarSala, entrar } from '../testes/tempo-real.ts';

let pasta: string;
let db: Banco;
const aoFim: (() => unknown)[] = [];
beforeEach(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-instancias-'));
  // The test opens the same file the servers receive in DB_PATH, so people, rooms and channels it
  // creates directly are there for every instance.
  db = abrir(join(pasta, 'q.db'));
});
afterEach(async () => {
  // `splice(0)` empties the list as it takes it, so the next test starts clean. Reversed, sockets
  // close before their servers, and servers before the Redis they use.
  for (const fazer of aoFim.splice(0).reverse()) await fazer();
  db.close();
  rmSync(pasta, { recursive: true });
});

async function subir(ambiente: Record<string, string> = {}): Promise<ServidorDeTeste> {
  const servidor = await subirServidor({ DB_PATH: join(pasta, 'q.db'), ...ambiente });
  aoFim.push(() => servidor.parar());
  return servidor;
}

/**
 * The closing is registered before waiting for the entry, so a socket that fails to get in is
 * still closed at the end.
 */
async function ligar(servidor: ServidorDeTeste, token: string): Promise<Cliente> {
  const socket = abrirSocket(servidor.url, { token });
  aoFim.push(() => socket.close());
  return entrar(socket);
}

test.skipIf(!temRedis)('com Redis, as instâncias falam com as mesmas pessoas (pede redis-server)', async () => {
  const redis = await subirRedis();
  aoFim.push(redis.parar);
  const REDIS_URL = redis.url;
  const [uma, outra] = [await subir({ REDIS_URL }), await subir({ REDIS_URL })];
  const [tokenDaAna, tokenDaBia] = [criarPessoa(db, 'ana'), criarPessoa(db, 'bia')];
  const sala = criarSala(db, 'ana', 'bia');
  const [ana, bia] = [await ligar(uma, tokenDaAna), await ligar(outra, tokenDaBia)];
  for (const quem of [ana, bia]) await quem.pedir('sala:entrar', { salaId: sala.id });
  // The listener goes in before the message is sent; afterwards, the message could already have
  // passed.
  const ouvida = new Promise((pronto) => bia.socket.once('chat:mensagem', ({ mensagem }) => pronto(mensagem.texto)));
  await ana.pedir('chat:enviar', { salaId: sala.id, texto: 'oi do outro lado' });
  expect(await ouvida).toBe('oi do outro lado');

  // Um canal fechado ou excluído numa instância tira da voz quem está nele pela outra.
  const outro = new Salas(db).canais.criar(sala.id, 'ana', { nome: 'Outro', tipo: 'voz' });
  if (!outro.ok) throw new Error(outro.erro);
  // Both requests go to Ana's instance while Bia is in voice on the other. Restricting the channel
  // tells her the reason; deleting it ends the call with just the channel's id.
  for (const [method, canalId, porque] of [
    ['PATCH', sala.voz, { motivo: 'sem-acesso' }],
    ['DELETE', outro.canal.id, {}],
  ] as const) {
    expect(await bia.pedir('voz:entrar', { canalId })).toMatchObject({ ok: true });
    const tirada = new Promise((pronto) => bia.socket.once('voz:fim', pronto));
    await fetch(`${uma.url}/api/canais/${canalId}`, {
      method,
      headers: { 'content-type': 'application/json', 'x-quorbel': '1', authorization: `Bearer ${tokenDaAna}` },
      body: JSON.stringify({ permissoes: { acessoRestrito: true } }),
    });
    expect(await tirada).toEqual({ canalId, ...porque });
  }

  // Uma senha trocada numa instância fecha as conexões que a conta tem na outra.
  const token = new Contas(db).redefinicao.pedirRedefinicao('bia@x.test')?.token;
  const caiu = new Promise((pronto) => bia.socket.once('disconnect', pronto));
  const trocada = await fetch(`${uma.url}/api/auth/redefinir`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-quorbel': '1' },
    body: JSON.stringify({ token, senha: 'senha novinha' }),
  });
  // `transport close` means the connection itself went down under the client, not that the server
  // merely disconnected the socket, which socket.io reports as `io server disconnect`.
  expect([trocada.status, await caiu]).toEqual([200, 'transport close']);
});

test.skipIf(!temRedis)(
  'o que se perde num reinício do Redis se lê de novo, e quem foi tirado cai (pede redis-server)',
  async () => {
    const redis = await subirRedis();
    aoFim.push(redis.parar);
    const [uma, outra] = [await subir({ REDIS_URL: redis.url }), await subir({ REDIS_URL: redis.url })];
    // The cast fixes the length at three, so the tokens taken by position count as strings and not
    // as possibly undefined.
    const [tokenDaAna, ...tokens] = ['ana', 'bia', 'caio'].map((nome) => criarPessoa(db, nome)) as [
      string,
      string,
      string,
    ];
    const sala = criarSala(db, 'ana', 'bia', 'caio');
    const [ana, bia, caio] = [
      await ligar(uma, tokenDaAna),
      await ligar(outra, tokens[0]),
      await ligar(outra, tokens[1]),
    ];
    for (const quem of [ana, bia, caio]) await quem.pedir('sala:entrar', { salaId: sala.id });

    // With Redis down, five messages and Caio's removal happen on Ana's instance, while Bia and
    // Caio hang on the other, which cannot be told.
    await redis.parar();
    for (let n = 0; n < 5; n++) await ana.pedir('chat:enviar', { salaId: sala.id, texto: `${n}` });
    await fetch(`${uma.url}/api/salas/${sala.id}/membros/caio`, {
      method: 'DELETE',
      headers: { 'x-quorbel': '1', authorization: `Bearer ${tokenDaAna}` },
    });
    await bia.ouviu();
    // Both promises have to exist before Redis returns, because its return is what sets off the
    // two events: Bia is told that notices were lost, and Caio, no longer a member, is
    // disconnected.
    const [relida, caiu] = [
      new Promise((ok) => bia.socket.once('servidor:avisos-perdidos', ok)),
      new Promise((ok) => caio.socket.once('disconnect', ok)),
    ];
    await redis.voltar();
    await Promise.all([relida, caiu]);
    const ouvidas: string[] = [];
    bia.socket.on('chat:mensagem', ({ mensagem }) => ouvidas.push(mensagem.texto));
    // Each attempt sends another message, as the link between instances may take a while to work
    // again. It answers with the first text heard, not the latest: had the old `0` arrived late,
    // it would stay in first place and the poll would never pass.
    const escrever = async () => {
      await ana.pedir('chat:enviar', { salaId: sala.id, texto: 'de volta' });
      return ouvidas[0];
    };
    // Nada do que se disse sem ele chega depois, fora do lugar.
    await expect.poll(escrever).toBe('de volta');
    expect([uma, outra].map((servidor) => /unhandledRejection/.test(servidor.log()))).toEqual([false, false]);
    expect(bia.socket.connected).toBe(true);
  },
);

// There is no Redis here: the two processes share just the database file, and the state of the
// call has to pass from one to the other.
test('uma versão nova assume com gente na voz, e a transmissão continua com quem assistia', async () => {
  const velha = await subir();
  const [tokenDaAna, tokenDaBia] = [criarPessoa(db, 'ana'), criarPessoa(db, 'bia')];
  const sala = criarSala(db, 'ana', 'bia');
  // `retomar` tells a person coming back to a call from one entering it for the first time; it is
  // true for the arrivals at the new instance.
  const chegar = async (servidor: ServidorDeTeste, token: string, retomar = false) => {
    const quem = await ligar(servidor, token);
    await quem.pedir('sala:entrar', { salaId: sala.id });
    await quem.pedir('voz:entrar', { canalId: sala.voz, retomar });
    return quem;
  };
  const [ana, bia] = [await chegar(velha, tokenDaAna), await chegar(velha, tokenDaBia)];
  const iniciada = await ana.pedir('stream:iniciar', { salaId: sala.id });
  if (!iniciada.ok) throw new Error(iniciada.erro);
  const { id } = iniciada.transmissao;
  await bia.pedir('stream:assistir', { id });

  const nova = await subir();
  const aviso = new Promise((pronto) => bia.socket.once('servidor:trocando', () => pronto('trocando')));
  // What Ana heard before the switch is taken out here, so the exact list checked further down
  // holds just what came after.
  await ana.ouviu();
  velha.processo.kill('SIGTERM');
  expect(await aviso).toBe('trocando');
  // Bia moves first and alone, which leaves a moment with the viewer on the new instance and the
  // broadcaster still on the old.
  bia.socket.close();
  const biaNaNova = await chegar(nova, tokenDaBia, true);
  // Ninguém é mostrado saindo: quem some já está do outro lado.
  expect(await ana.nomes()).toEqual(['servidor:trocando']);
  // Ana ainda está na velha, que não espera por ela para terminar.
  const anaNaNova = await chegar(nova, tokenDaAna, true);
  await biaNaNova.ouviu();
  // The id and the resume token come from the old instance. The one spectator is Bia, who did not
  // ask to watch again after moving.
  expect(await anaNaNova.pedir('stream:retomar', { id, tokenRetomada: iniciada.tokenRetomada })).toMatchObject({
    ok: true,
    transmissao: { id, titulo: 'ana', espectadores: 1 },
  });
  const ouvidos = await biaNaNova.ouviu();
  expect(ouvidos).toContainEqual(['stream:host-voltou', { id, hostSocket: anaNaNova.id }]);
  // Every `voz:estado` heard brings a list of participants, and the last one counts: earlier ones
  // may describe the call before the broadcast was resumed.
  const lista = ouvidos.flatMap(([nome, dados]) => (nome === 'voz:estado' ? [dados.participantes] : [])).at(-1);
  expect(lista?.find(({ usuarioId }) => usuarioId === 'bia')?.assistindo).toBe(true);
  expect(await velha.fim).toBe(0);
});
