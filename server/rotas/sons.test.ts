/*
 * Runs the sound routes and their socket events end to end against one API started for both tests.
 * HTTP calls add, list, download and delete sounds, while connected sockets record what each
 * person hears. Reading events with ouviuDe also consumes them, so each expectation covers what
 * arrived since the previous read, and the order of steps matters. The first test follows a room
 * sound through permissions, voice channels and deletion; the second follows a donor's entry sound
 * through arrivals, caching and loss of donor status.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  api = await subirApi();
});
afterAll(() => api.fechar());

/**
 * The three letters followed by 37 zero bytes, 40 in all: enough for the upload to be accepted as
 * audio/mpeg.
 */
const MP3 = Buffer.from('ID3'.padEnd(40, '\0'));
type Pessoa = ReturnType<typeof api.pessoa>;

/**
 * The room is created through the API, but members are inserted straight into the table, which
 * skips any joining flow. The voice channel used later is one the new room already has.
 */
async function criarSala(dona: Pessoa, ...membros: Pessoa[]) {
  const { sala } = (await dona.pedir('POST', '/salas', { nome: 'Sala' })).corpo as { sala: { id: string } };
  for (const { id } of membros) {
    api.db
      .prepare("INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, 'membro', 0)")
      .run(sala.id, id);
  }
  const voz = api.db.prepare<{ id: string }>("SELECT id FROM canais WHERE sala_id = ? AND tipo = 'voz'").get(sala.id);
  return { id: sala.id, voz: voz?.id ?? '' };
}
/**
 * The emoji travels percent-encoded because a header cannot carry it raw; the room test expects it
 * back as 🥁. The name goes as given, which lets a test send a malformed one.
 */
const mandar = (quem: Pessoa, caminho: string, nome = '') =>
  quem.pedir('POST', caminho, MP3, { 'content-type': 'audio/mpeg', 'x-nome-som': nome, 'x-emoji-som': '%F0%9F%A5%81' });

test('quem cuida da sala põe e tira sons, e quem está na voz os toca para o canal', async () => {
  const [dona, membro, fora] = [api.pessoa('dona'), api.pessoa('membro'), api.pessoa('fora')];
  const sala = await criarSala(dona, membro);
  const outra = await criarSala(fora, dona);
  const caminho = `/salas/${sala.id}/sons`;
  const [daDona, doMembro, doOutroCanal] = [await dona.ligar(), await membro.ligar(), await fora.ligar()];
  await doMembro.pedir('sala:entrar', { salaId: sala.id });

  expect(await mandar(membro, caminho, 'Rufar')).toMatchObject({ status: 403 });
  const posto = await mandar(dona, caminho, 'Rufar');
  const som = posto.corpo.som as { id: string };
  expect(posto).toMatchObject({ status: 201, corpo: { som: { nome: 'Rufar', emoji: '🥁', tipo: 'audio/mpeg' } } });
  // A lone % is not valid percent-encoding, and the upload ends with the same error as a missing
  // name.
  expect(await mandar(dona, caminho, '%')).toMatchObject({ status: 400, corpo: { erro: 'Dê um nome ao som.' } });
  // Exactly one announcement: the uploads refused with 403 and 400 sent nothing to the room.
  expect(await doMembro.ouviuDe('sala:sons')).toMatchObject([{ salaId: sala.id, sons: [{ id: som.id }] }]);
  expect((await membro.pedir('GET', caminho)).corpo).toMatchObject({ sons: [{}], podeGerenciar: false });

  const tocar = (quem: typeof daDona, somId = som.id) => quem.pedir('som:tocar', { somId });
  expect(await tocar(doMembro)).toMatchObject({ erro: 'Entre num canal de voz para tocar um som.' });
  for (const quem of [daDona, doMembro]) await quem.pedir('voz:entrar', { canalId: sala.voz });
  // With this socket in a voice channel of its own room, the refusal below can only come from the
  // sound belonging to another room, not from being out of voice.
  await doOutroCanal.pedir('voz:entrar', { canalId: outra.voz });
  expect(await tocar(doOutroCanal)).toMatchObject({ erro: 'Esse som não existe mais.' });
  expect(await tocar(doMembro)).toEqual({ ok: true });
  for (const quem of [daDona, doMembro]) {
    // The player hears the event too, and socketId names the connection that played it.
    expect(await quem.ouviuDe('som:tocar')).toMatchObject([{ somId: som.id, emoji: '🥁', socketId: doMembro.id }]);
  }
  expect(await doOutroCanal.ouviuDe('som:tocar')).toEqual([]);
  // Only the last of the three is checked, so the exact play at which the limit starts is left
  // open.
  const seguidos = [await tocar(doMembro), await tocar(doMembro), await tocar(doMembro)];
  expect(seguidos.at(-1)).toMatchObject({ erro: 'Calma: espere um pouco antes do próximo som.' });

  const arquivo = await membro.pedir('GET', `/sons/${som.id}`);
  expect([arquivo.status, arquivo.headers.get('content-type')]).toEqual([200, 'audio/mpeg']);
  expect(await fora.pedir('GET', `/sons/${som.id}`)).toMatchObject({ status: 404 });
  expect(await membro.pedir('DELETE', `${caminho}/${som.id}`)).toMatchObject({ status: 403 });
  // This person owns the other room and so passes its permission check; the 404 shows that a sound
  // is removed only through its own room.
  expect(await fora.pedir('DELETE', `/salas/${outra.id}/sons/${som.id}`)).toMatchObject({ status: 404 });
  expect(await dona.pedir('DELETE', `${caminho}/${som.id}`)).toMatchObject({ status: 200 });
  expect(await membro.pedir('GET', `/sons/${som.id}`)).toMatchObject({ status: 404 });
});

test('o som de entrada é de doadores, e toca só quando a pessoa chega', async () => {
  const [ana, bia] = [api.pessoa('ana'), api.pessoa('bia')];
  const sala = await criarSala(ana, bia);
  const outro = api.canais.criar(sala.id, 'ana', { nome: 'Outro', tipo: 'voz' });
  if (!outro.ok) throw new Error(outro.erro);
  expect(await mandar(ana, '/perfil/som-entrada')).toMatchObject({ status: 403 });
  // Writes the donor mark directly: a number makes ana a donor, null takes it away while her
  // stored sound stays.
  const doar = (em: number | null) => api.db.prepare("UPDATE usuarios SET doador_em = ? WHERE id = 'ana'").run(em);
  doar(1);
  const { usuario } = (await mandar(ana, '/perfil/som-entrada')).corpo as { usuario: { somEntrada: string } };
  const v = usuario.somEntrada;

  const [daBia, daAna, celular] = [await bia.ligar(), await ana.ligar(), await ana.ligar()];
  await daBia.pedir('voz:entrar', { canalId: sala.voz });
  // The extra fields let the same helper enter normally or with retomar.
  const entrar = (quem: typeof daAna, mais: object = {}) => quem.pedir('voz:entrar', { canalId: sala.voz, ...mais });
  const tocou = async () => (await daBia.ouviuDe('som:entrada')).length;
  await entrar(daAna);
  expect(await daBia.ouviuDe('som:entrada')).toEqual([{ canalId: sala.voz, socketId: daAna.id, usuarioId: 'ana', v }]);
  expect(await daAna.ouviuDe('som:entrada')).toHaveLength(1);
  // Ana is already in this channel on another connection, so a second one coming in is not an
  // arrival. Going to the other channel and back is, hence the 1 further down.
  await entrar(celular);
  expect(await tocou()).toBe(0);
  await celular.pedir('voz:entrar', { canalId: outro.canal.id });
  await entrar(celular);
  expect(await tocou()).toBe(1);
  celular.socket.emit('voz:sair');
  // Resuming after a drop stays silent, even though voz:sair was sent just before.
  await entrar(celular, { retomar: true });
  expect(await tocou()).toBe(0);

  // The version is the stored file's path, so it has to be encoded to fit in the query.
  const baixar = (versao: string) => bia.pedir('GET', `/sons-entrada/ana?v=${encodeURIComponent(versao)}`);
  const guardado = async (versao: string) => (await baixar(versao)).headers.get('cache-control');
  expect([await guardado(v), await guardado('velha')]).toEqual([
    'private, max-age=31536000, immutable',
    'private, no-cache',
  ]);
  doar(null);
  celular.socket.emit('voz:sair');
  await entrar(celular);
  // Without donor status the stored sound neither plays nor downloads, even when asked for by its
  // right version.
  expect([await tocou(), (await baixar(v)).status]).toEqual([0, 404]);
  expect(await ana.pedir('DELETE', '/perfil/som-entrada')).toMatchObject({ corpo: { usuario: { somEntrada: null } } });
});
