/*
 * Drives the music bot from end to end: chat commands over sockets, the HTTP routes beside them,
 * and what a second person in the call sees and hears about. `chamada` builds the same scene for
 * every test and fills the shared `api`, which `afterEach` closes. The search program is replaced
 * by a script from the tests folder, while ffmpeg is the real one and must be installed. Songs
 * reach the bot by two paths, the server's own download or a person's app that sends the sound in
 * parts, and both end in a message in the channel.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { type Cliente, criarSala } from '../../testes/tempo-real.ts';
import { lugarTemporario } from '../musica/temporario.ts';

const MUSICA_YTDLP = join(import.meta.dirname, '..', '..', 'testes', 'yt-dlp.mjs');
const BOT = 'bot-musica';

let api: Awaited<ReturnType<typeof subirApi>>;
afterEach(() => api.fechar());

/** Ana e Bia na voz de uma sala com o bot, cada uma com a sala aberta. */
async function chamada(ambiente = {}) {
  // The test's own settings come last so that they win over the defaults, as when `MUSICA_ATIVA`
  // turns the bot off.
  api = await subirApi({ MUSICA_YTDLP, STUN_URLS: ',', ...ambiente });
  const [ana, bia] = [api.pessoa('ana'), api.pessoa('bia')];
  const sala = criarSala(api.db, 'ana', 'bia');
  // The answer is not checked, so the same scene also serves the test where the bot is turned off.
  await ana.pedir('POST', `/salas/${sala.id}/bot-musica`);
  const [naAna, naBia] = [await ana.ligar(), await bia.ligar()];
  for (const quem of [naAna, naBia]) {
    await quem.pedir('sala:entrar', { salaId: sala.id });
    await quem.pedir('voz:entrar', { canalId: sala.voz });
    // Reading here discards what the setup caused. Bia enters last, so hers is the list that
    // starts empty; ana may still have bia's entry to read.
    await quem.ouviu();
  }
  const escrever = (quem: Cliente, texto: string, canalId = sala.texto) =>
    quem.pedir('chat:enviar', { salaId: sala.id, texto, canalId });
  return { ana, bia, naAna, naBia, sala, escrever, socketDoBot: `${BOT}:${sala.id}` };
}

/** A última coisa que se leu na conversa, esperando por ela. */
const lida = (quem: Cliente) =>
  expect.poll(async () => (await quem.ouviuDe('chat:mensagem')).at(-1)?.mensagem, { timeout: 10_000 });

test('o bot entra na voz como mais um, conta no chat o que toca, e sai com quem o tira', async () => {
  const { ana, bia, naAna, naBia, sala, escrever, socketDoBot } = await chamada();
  // A música se procura, e as mensagens que vêm depois do comando não esperam por ela.
  const pedida = escrever(naAna, '/play canção 600hz 3s');
  await escrever(naAna, 'já vem');
  const antes = await naBia.ouviu();
  // Signals are left out because they can fall anywhere between the others. The rest must keep
  // this order: the bot is already in the call, and shown as loading, before the message written
  // after the command arrives.
  expect(antes.flatMap(([nome]) => (nome === 'voz:sinal' ? [] : [nome]))).toEqual([
    'voz:entrou',
    'voz:estado',
    'sala:voz',
    'musica:carregando',
    'chat:mensagem',
    'notif:mensagem',
  ]);
  expect(antes[0]).toMatchObject(['voz:entrou', { participante: { socketId: socketDoBot, bot: true, mudo: false } }]);
  expect(await pedida).toEqual({ ok: true });

  const tocando = '🎶 Tocando agora: canção 600hz 3s (0:03) — Canal de Teste\n📨 Pedido por ana\nhttps://';
  await lida(naBia).toMatchObject({ usuario_id: BOT, bot: true });
  const { corpo } = await bia.pedir('GET', `/salas/${sala.id}/mensagens?canal=${sala.texto}`);
  const mensagens = corpo.mensagens as { texto: string }[];
  // The command itself is not kept as a message: the history holds what ana wrote and what the bot
  // announced, in that order.
  expect(mensagens.map(({ texto }) => texto)).toEqual(['já vem', expect.stringContaining(tocando)]);
  // O que o bot conta não fica por ler.
  expect(api.salas.leituras.naoLidas('bia', [sala.texto])).toEqual({ [sala.texto]: 1 });

  expect(await escrever(naBia, '/volume 200')).toEqual({ ok: false, erro: 'Use um volume de 1 a 150.' });
  // Without `canalId` the move takes the bot out of the call instead of to another channel.
  const mover = (quem: Cliente, canalId?: string) =>
    quem.pedir('voz:mover', { salaId: sala.id, usuarioId: BOT, canalId });
  expect(await mover(naBia)).toMatchObject({ erro: 'Você não tem permissão para mover membros.' });
  expect(await mover(naAna, sala.texto)).toEqual({ ok: false, erro: 'Canal de voz não encontrado.' });
  // Clears what bia has heard so far, so the `voz:saiu` read below belongs to this move.
  await naBia.ouviu();
  expect(await mover(naAna)).toEqual({ ok: true });
  expect(await naBia.ouviuDe('voz:saiu')).toContainEqual({ canalId: sala.voz, socketId: socketDoBot });
  expect(await mover(naAna)).toEqual({ ok: false, erro: 'O Bot de Música não está na voz.' });

  // Tirado da sala, ele se cala na hora, e sem uma palavra.
  await escrever(naAna, '/play chuva');
  // The song must be playing before the bot is removed, otherwise there would be no sound or
  // ffmpeg process to stop.
  await lida(naBia).toMatchObject({ texto: expect.stringContaining('agora: chuva') });
  await ana.pedir('DELETE', `/salas/${sala.id}/bot-musica`);
  const depois = (await naBia.ouviu()).map(([nome]) => nome);
  expect([depois.includes('voz:saiu'), depois.includes('chat:mensagem')]).toEqual([true, false]);
  // `pgrep` exits with 1 when nothing matches, and `-P` limits the search to children of this
  // process. It is polled because a process takes a moment to end.
  await expect.poll(() => spawnSync('pgrep', ['-P', String(process.pid), 'ffmpeg']).status).toBe(1);
});

test('o aplicativo de alguém busca a música e manda o som, e o servidor a busca se ele não conseguir', async () => {
  const { bia, ana, naAna, naBia, escrever } = await chamada();
  naBia.socket.emit('musica:sou-baixador');
  // Gives the server time to take the offer in before ana asks for a song.
  await naBia.ouviu();
  let pedido = '';
  // Leaves the order's id in `pedido` as soon as the app is asked, but the promise resolves when
  // the command is answered, and that waits for the app's `musica:dados`. Callers must therefore
  // poll `pedido`, send the data and await the promise last; awaiting it at once would hold back
  // the very data it needs.
  const pedir = async (oQue: string) => {
    const pedida = escrever(naAna, `/play ${oQue}`);
    const [aoApp] = await naBia.ouviuDe('musica:baixar');
    expect(aoApp?.consulta).toBe(`ytsearch1:${oQue}`);
    pedido = aoApp?.pedido ?? '';
    return pedida;
  };
  /** Um pedaço do som, que pode parecer outra coisa. */
  const parte = (quem: typeof bia, posicao: string, pedaco: string | Buffer, final = '0') =>
    quem.pedir('POST', `/musica/pedidos/${pedido}`, Buffer.from(pedaco), {
      'x-posicao': posicao,
      'x-final': final,
      'content-type': 'application/json',
    });

  const pedida = pedir('chuva');
  await expect.poll(() => pedido).not.toBe('');
  // The order exists, but no part is accepted until the app has said which song it found.
  expect((await parte(bia, '0', '{}')).status).toBe(404);
  // What an app says is not shown as it came: the line breaks become one space, the huge duration
  // appears as 3:00:00, and the link in the message ends in the id instead of being this address.
  const dados = { id: 'abcdef', title: 'Chuva\n\nno telhado', duration: 9e9, webpage_url: 'https://mau.test/x' };
  // Ana knows the order's id but was not the one asked, so her answer must count for nothing. If
  // it did, the message below would end in `outra1`.
  naAna.socket.emit('musica:dados', { pedido, dados: { id: 'outra1' } });
  naBia.socket.emit('musica:dados', { pedido, dados });
  expect(await pedida).toEqual({ ok: true });

  expect((await parte(ana, '0', '{}')).status).toBe(404);
  // Five bytes of broken JSON under a JSON content type are accepted and counted, so the route
  // must take the body as raw bytes and not parse it.
  expect(await parte(bia, '0', '{"a":')).toMatchObject({ status: 200, corpo: { recebido: 5 } });
  // Uma parte repetida estragaria o som: o pedido acaba, e o servidor baixa a mesma música.
  expect(await parte(bia, '', '{"a":')).toMatchObject({ status: 409, corpo: { erro: 'Fora de ordem.' } });
  await lida(naAna).toMatchObject({
    texto: expect.stringMatching(/^🎶 Tocando agora: Chuva no telhado \(3:00:00\)\n.*\n.*abcdef$/),
  });

  // Emptied so that the next poll waits for the new order instead of finding the old id.
  pedido = '';
  const outra = pedir('sol');
  await expect.poll(() => pedido).not.toBe('');
  naBia.socket.emit('musica:dados', { pedido, dados: { id: 'ghijkl', title: 'Sol' } });
  expect(await outra).toEqual({ ok: true });
  // O servidor está de pé há dias, e o sistema limpou a pasta temporária.
  rmSync(join(lugarTemporario('quorbel-musica-apps'), String(process.pid)), { recursive: true });
  // A real minute of sound, since this one has to play after `/skip`.
  const som = execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'sine=d=60', '-f', 'ogg', '-']);
  expect((await parte(bia, '0', som.subarray(0, 1000))).corpo).toEqual({ recebido: 1000 });
  // The position is the number of bytes already delivered, so the second part starts at 1000. The
  // final mark turns the answer from a byte count into `ok`.
  expect((await parte(bia, '1000', som.subarray(1000), '1')).corpo).toEqual({ ok: true });
  const guardado = join(lugarTemporario('quorbel-musica-apps'), String(process.pid), `${pedido}.audio`);
  // The file matches byte for byte, which also shows that the folder removed above was created
  // again.
  expect(readFileSync(guardado)).toEqual(som);
  await naAna.ouviu();
  await escrever(naAna, '/skip');
  await lida(naAna).toMatchObject({ texto: expect.stringContaining('agora: Sol') });
  await escrever(naAna, '/stop');
  // Checked right after the answer to `/stop`, without polling: the file must be gone by the time
  // the command is answered.
  expect(existsSync(guardado)).toBe(false);
});

test('sem onde escrever, o bot continua a tocar, e o servidor de pé', async () => {
  const { naAna, escrever } = await chamada();
  // The trigger makes every insert of a bot message fail, while people's messages are still
  // written.
  api.db.exec(`CREATE TRIGGER cheio BEFORE INSERT ON mensagens WHEN NEW.usuario_id = '${BOT}'
    BEGIN SELECT RAISE(ABORT, 'disco cheio'); END`);
  for (const oQue of ['estragado', 'sol 60s']) expect(await escrever(naAna, `/play ${oQue}`)).toEqual({ ok: true });
  // A que não toca se conta fora de qualquer pedido, e a seguinte não pode ficar à espera disso.
  await expect.poll(() => escrever(naAna, '/seek 0:50'), { interval: 1000 }).toEqual({ ok: true });
  // With writing possible again, `/np` shows that the song kept playing through the failures and
  // that the bot can speak once more.
  api.db.exec('DROP TRIGGER cheio');
  expect(await escrever(naAna, '/np')).toEqual({ ok: true });
  await lida(naAna).toMatchObject({ texto: expect.stringContaining('agora: sol 60s') });
});

test('num servidor sem o bot, um comando é uma mensagem como as outras', async () => {
  const { ana, naAna, escrever } = await chamada({ MUSICA_ATIVA: '0' });
  // The answer carries the stored message, whereas a command the bot handles is answered with `ok`
  // alone.
  expect(await escrever(naAna, '/play chuva')).toMatchObject({ ok: true, mensagem: { texto: '/play chuva' } });
  // The upload route still answers when the bot is off, with an error of its own, so an app can
  // tell this from an unknown order.
  const parte = await ana.pedir('POST', '/musica/pedidos/x', Buffer.from('som'));
  expect([parte.status, parte.corpo.erro]).toEqual([404, 'Bot de Música desligado.']);
});
