/*
 * Drives one running API over HTTP and compares its answers with the database rows and the files
 * left on disk. `beforeAll` creates the room that most tests post to, and the tests share that
 * room, its database and its folders. So a test that fills the quota or takes a member out
 * restores that before it ends. Uploads that must be caught halfway go through `mandarAosPoucos`,
 * which leaves the request open while the test changes something between the first bytes and the
 * last. The two proxy tests are skipped when nginx is absent.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { get, request } from 'node:http';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { COTA_CHEIA, LIMITES } from '../../shared/anexos/index.ts';
import * as bot from '../../shared/bot-musica.ts';
import { Midia } from '../../shared/midia.ts';
import { subirApi } from '../../testes/api.ts';
import { png } from '../../testes/fotos.ts';
import { subirProxy, temNginx } from '../../testes/proxy.ts';
import { PARTE_MAX } from '../arquivos/receber.ts';
import { garantirFotoDoBot } from '../musica/foto.ts';
import { RAIZ } from '../raiz.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
let dona: ReturnType<typeof api.pessoa>;
let outra: ReturnType<typeof api.pessoa>;
let salaId: string;
let anexosDaSala: string;
// The order matters: the room id comes from the first response, and both the attachments path and
// the membership row are built from it. `entrarNaSala` is declared further down, which works
// because this callback runs only after the module has loaded.
beforeAll(async () => {
  api = await subirApi();
  dona = api.pessoa('dona');
  outra = api.pessoa('outra');
  salaId = ((await dona.pedir('POST', '/salas', { nome: 'Sala' })).corpo.sala as { id: string }).id;
  anexosDaSala = `/salas/${salaId}/anexos`;
  entrarNaSala('outra');
});
afterAll(() => api.fechar());

/**
 * Writes the membership row straight into the database and reads `salaId` at call time, so it
 * needs `beforeAll` to have created the room. It is called a second time after the test that
 * removes `outra`.
 */
const entrarNaSala = (quem: string) =>
  api.db
    .prepare("INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, 'membro', 0)")
    .run(salaId, quem);

const PNG = png(8, 8);
/**
 * Uploads still arriving show up here as files. Tests poll the list to know that the server has
 * begun writing, and again to see that it cleaned up.
 */
const temporarios = () => readdirSync(join(api.pasta, 'anexos', '.tmp'));

/** Um envio inteiro que ainda está no meio do caminho. */
function mandarAosPoucos(caminho: string, quem = dona) {
  // The request stays open until the caller writes and then ends or destroys it. Headers leave
  // with the first write, so a caller can still add one before that.
  const pedido = request(`${api.url}/api${caminho}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${quem.token}`, 'x-quorbel': '1' },
  });
  // Created together with the request so that the error listener is already in place when a test
  // destroys the connection. In that case the promise rejects instead of resolving with status and
  // body.
  const resposta = new Promise<[number | undefined, unknown]>((pronto, falhar) => {
    pedido.on('error', falhar);
    pedido.on('response', async (res) =>
      pronto([res.statusCode, JSON.parse(Buffer.concat(await res.toArray()).toString())]),
    );
  });
  return { pedido, resposta };
}

test('um arquivo vai inteiro e volta inteiro, em pedaços ou para baixar', async () => {
  // The accent, the quotes and the emoji each exercise a different rule of the download header
  // checked below.
  const nome = 'férias "de" 2026 😀.png';
  const enviado = await dona.pedir('POST', anexosDaSala, PNG, {
    'content-type': 'image/png',
    'x-nome': encodeURIComponent(nome),
  });
  const anexo = enviado.corpo.anexo as { id: string; nome: string };
  expect([enviado.status, anexo.nome]).toEqual([201, nome]);
  const buscar = (resto = '', cabecalhos = {}) =>
    outra.pedir('GET', `/anexos/${anexo.id}${resto}`, undefined, cabecalhos);
  const inteiro = await buscar();
  expect([inteiro.status, inteiro.headers.get('content-type')]).toEqual([200, 'image/png']);
  // `filename*` carries the exact name percent-encoded, while the plain `filename` is a fallback.
  // There the quotes become `_`, the emoji becomes `__` because it takes two UTF-16 units, and the
  // accented letter stays.
  expect(inteiro.headers.get('content-disposition')).toBe(
    `inline; filename*=UTF-8''${encodeURIComponent(nome)}; filename="férias _de_ 2026 __.png"`,
  );
  expect((await buscar('?baixar=1')).headers.get('content-disposition')).toMatch(/^attachment/);
  // Ranges include both ends. Byte 0 of a PNG is not a letter and bytes 1 to 3 spell "PNG", so the
  // answer must be exactly those three. The next request starts past the end of the image and gets
  // 416.
  const pedaco = await buscar('', { range: 'bytes=1-3' });
  expect([pedaco.status, String(pedaco.corpo)]).toEqual([206, 'PNG']);
  expect((await buscar('', { range: 'bytes=999-' })).status).toBe(416);
  // Someone outside the room gets 404 rather than 403, so the answer does not confirm that the
  // attachment exists.
  expect((await api.pessoa('estranha').pedir('GET', `/anexos/${anexo.id}`)).status).toBe(404);
  expect((await dona.pedir('GET', '/anexos/limites')).corpo).toEqual({
    tamanhoMax: null,
    cotaPorSala: LIMITES.porSala,
  });
});

test('um texto, que se comprimiria, chega com o tamanho que tem', async () => {
  // 5000 equal letters would shrink to a few bytes, so a compressed response would show a
  // `Content-Encoding` and could not announce 5000 as its length.
  const texto = Buffer.from('a'.repeat(5000));
  const enviado = await dona.pedir('POST', anexosDaSala, texto, { 'content-type': 'text/plain', 'x-nome': 'a.txt' });
  const { id } = enviado.corpo.anexo as { id: string };
  const { headers } = await dona.pedir('GET', `/anexos/${id}`);
  expect([headers.get('content-length'), headers.get('content-encoding')]).toEqual(['5000', null]);
});

test('em partes, cada uma na sua vez e até o fim', async () => {
  const mandar = (parte: string, cabecalhos: Record<string, string>, caminho = `${anexosDaSala}/partes`) =>
    dona.pedir('POST', caminho, Buffer.from(parte), { 'x-nome': 'a.txt', ...cabecalhos });
  // A part sent without `x-envio` opens a new upload, and the response brings its id. Two bytes
  // are sent here, so the next valid position for an upload opened this way is 2.
  const abrir = async () => (await mandar('ab', {})).corpo.envio as string;

  const envio = await abrir();
  // `x-posicao` must equal the bytes already received: "ab" leaves 2, and "cd" sent at 2 brings
  // the total to 4. The closing part may be empty, as the next request shows by finishing at
  // position 4 with a size of 4.
  expect((await mandar('cd', { 'x-envio': envio, 'x-posicao': '2' })).corpo).toEqual({ envio, recebido: 4 });
  const fim = await mandar('', { 'x-envio': envio, 'x-posicao': '4', 'x-final': '1' });
  expect([fim.status, fim.corpo.anexo]).toMatchObject([201, { tamanho: 4, tipo: 'text/plain' }]);

  const foraDeOrdem = await abrir();
  // A part without its position is refused with 409, and that also discards the upload. This is
  // why the next request, with the correct position 2, finds nothing and gets 404.
  expect((await mandar('x', { 'x-envio': foraDeOrdem })).status).toBe(409);
  expect((await mandar('x', { 'x-envio': foraDeOrdem, 'x-posicao': '2' })).status).toBe(404);

  // Alguém esvaziou a pasta no meio: nunca um arquivo cortado com resposta de sucesso.
  const cortado = await abrir();
  // The temporary files drop to zero bytes while the upload still counts 2 as received. The
  // position therefore matches, and only a comparison with the disk can reveal the loss.
  for (const nome of temporarios()) truncateSync(join(api.pasta, 'anexos', '.tmp', nome));
  const perdido = await mandar('cd', { 'x-envio': cortado, 'x-posicao': '2', 'x-final': '1' });
  expect([perdido.status, perdido.corpo.erro]).toEqual([404, 'O envio se perdeu no caminho. Tente de novo.']);

  // Four open uploads are the most `dona` may hold, so a fifth gets 429. This also proves that the
  // earlier uploads of this test no longer count, whether finished, refused or lost; otherwise one
  // of these four would not open.
  const abertos = [await abrir(), await abrir(), await abrir(), await abrir()];
  expect((await mandar('ab', {})).status).toBe(429);
  // `outra` belongs to the same room and sends the right id and position, yet an upload can be
  // continued only by whoever opened it.
  const deOutra = await outra.pedir('POST', `${anexosDaSala}/partes`, Buffer.from('x'), {
    'x-envio': abertos[0] ?? '',
    'x-posicao': '2',
  });
  expect(deOutra.status).toBe(404);
  // Closing all four shows that neither the 429 nor the attempt by `outra` disturbed them, and it
  // leaves no upload open for later tests.
  for (const aberto of abertos) {
    expect((await mandar('', { 'x-envio': aberto, 'x-posicao': '2', 'x-final': '1' })).status).toBe(201);
  }
});

test.skipIf(!temNginx())(
  'atrás de um proxy que recusa corpos de 1 MB, um arquivo maior chega em partes (pede nginx)',
  async () => {
    const proxy = await subirProxy(Number(new URL(api.url).port));
    onTestFinished(() => proxy.parar());
    // One byte more than three full parts, so the loop below sends four and the last holds a
    // single byte.
    const arquivo = randomBytes(3 * PARTE_MAX + 1);
    const mandar = async (caminho: string, corpo: Buffer, cabecalhos: Record<string, string> = {}) => {
      const resposta = await fetch(`${proxy.url}/api${anexosDaSala}${caminho}`, {
        method: 'POST',
        headers: { authorization: `Bearer ${dona.token}`, 'x-quorbel': '1', ...cabecalhos },
        body: new Uint8Array(corpo),
      });
      // A refusal may come from the proxy itself, whose body is not JSON, so only successful
      // answers are parsed.
      return { status: resposta.status, corpo: resposta.ok ? await resposta.json() : null };
    };
    expect((await mandar('', arquivo)).status).toBe(413);
    let envio = '';
    let anexo = { id: '' };
    // Positions run 0, P, 2P and 3P for a part size P. The first request has no `x-envio` because
    // the id is still empty. At 2P the test 3P >= 3P + 1 fails, and at 3P it passes, so only the
    // fourth part carries `x-final` and its response brings the finished attachment.
    for (let posicao = 0; posicao < arquivo.length; posicao += PARTE_MAX) {
      const { corpo } = await mandar('/partes', arquivo.subarray(posicao, posicao + PARTE_MAX), {
        'x-posicao': String(posicao),
        ...(envio && { 'x-envio': envio }),
        ...(posicao + PARTE_MAX >= arquivo.length && { 'x-final': '1' }),
      });
      envio = corpo.envio;
      anexo = corpo.anexo;
    }
    const volta = await fetch(`${proxy.url}/api/anexos/${anexo.id}`, {
      headers: { authorization: `Bearer ${dona.token}` },
    });
    expect(Buffer.from(await volta.arrayBuffer()).equals(arquivo)).toBe(true);
    await proxy.parar();
  },
);

test.skipIf(!temNginx())('o que alguém pede e não lê não espera no disco do proxy (pede nginx)', async () => {
  const proxy = await subirProxy(api.porta);
  onTestFinished(() => proxy.parar());
  const publicados = join(RAIZ, 'public', 'updates');
  const instalador = join(publicados, `${randomUUID()}.exe`);
  // With `recursive`, `mkdirSync` returns the first folder it had to create, or undefined when all
  // existed. The cleanup therefore removes the folder only if this test made it, and otherwise
  // just the installer, leaving other published files alone.
  const nova = mkdirSync(publicados, { recursive: true });
  onTestFinished(() => rmSync(nova ?? instalador, { recursive: true }));
  // Starts empty and is stretched below to 100 MB by `truncateSync`, which fills with zeros
  // without the test having to write them. The stored attachment is stretched the same way.
  writeFileSync(instalador, '');
  const { corpo } = await dona.pedir('POST', anexosDaSala, Buffer.from('oi'));
  const anexo = api.anexos.buscar((corpo.anexo as { id: string }).id);
  if (!anexo) throw new Error(corpo.erro);
  // Muito mais do que cabe na memória das conexões.
  for (const arquivo of [instalador, api.anexos.caminho(anexo)]) truncateSync(arquivo, 100_000_000);

  const headers = { authorization: `Bearer ${dona.token}` };
  for (const caminho of [`/updates/${basename(instalador)}`, `/api/anexos/${anexo.id}`]) {
    // The listener must exist before the request leaves, or the event could pass unseen. It yields
    // the server's own response object, which lets the test measure what the API handed over and
    // not what the client got.
    const atendido = once(api.server, 'request');
    const semLer = get(proxy.url + caminho, { headers });
    const [, resposta] = await atendido;
    // Waits for the headers but never reads the body, so the client side stays paused and the data
    // backs up towards the API.
    await once(semLer, 'response');
    // Starting at -1 keeps the first reading from counting as stillness: with 0 bytes sent,
    // `andou` returns 0 - (-1) = 1. From the second call on, it returns the bytes written since
    // the previous one.
    let enviados = -1;
    const andou = () => {
      const antes = enviados;
      enviados = resposta.socket?.bytesWritten ?? 0;
      return enviados - antes;
    };
    // A result of 0 means that nothing moved between two readings about 300 ms apart, so the
    // connections are full and the API is waiting.
    await expect.poll(andou, { interval: 300, timeout: 10_000 }).toBe(0);
    // Had the proxy spooled the body to disk, it would have taken all 100 MB and the response
    // would be finished. An unfinished one shows that the rest still waits in the API.
    expect(resposta.writableFinished, caminho).toBe(false);
    semLer.destroy();
  }
});

test('acima da cota o envio é recusado com a resposta lida, e não deixa nada para trás', async () => {
  api.db.prepare('UPDATE anexos SET tamanho = 0').run();
  const [{ id } = { id: '' }] = api.db.prepare<{ id: string }>('SELECT id FROM anexos LIMIT 1').all();
  // With every other attachment at zero, this row alone fills the room to 1000 bytes below its
  // quota, so the 3 MB body cannot fit while a tiny one still does.
  api.db.prepare('UPDATE anexos SET tamanho = ? WHERE id = ?').run(LIMITES.porSala - 1000, id);
  const grande = Buffer.alloc(3_000_000, 1);
  expect((await dona.pedir('POST', anexosDaSala, grande)).corpo.erro).toBe(COTA_CHEIA);

  // Sem `Content-Length`, só a contagem diz que passou.
  const semTamanho = mandarAosPoucos(anexosDaSala);
  semTamanho.pedido.end(grande);
  expect(await semTamanho.resposta).toEqual([413, { erro: COTA_CHEIA }]);

  // A aba se fecha no meio.
  const abandonado = mandarAosPoucos(anexosDaSala);
  abandonado.pedido.write('metade');
  // Closing the connection before the temporary file exists would prove nothing, so the test first
  // waits for it to appear.
  await expect.poll(temporarios).toHaveLength(1);
  abandonado.pedido.destroy();
  await expect(abandonado.resposta).rejects.toThrow();
  // Polled because the server learns of the closed connection on its own time, after the client
  // has already seen the error.
  await expect.poll(temporarios).toHaveLength(0);
  // Empties the quota again, since the following tests upload to this same room.
  api.db.prepare('UPDATE anexos SET tamanho = 0').run();
});

test('um envio que não chegou inteiro ao disco, ou de quem já não é da sala, nunca é dado por certo', async () => {
  const semPasta = mandarAosPoucos(anexosDaSala);
  semPasta.pedido.write('metade');
  await expect.poll(temporarios).toHaveLength(1);
  // On systems that let an open file lose its name, later writes can still succeed. The loss then
  // shows only when the upload is to be kept, and the answer must be 500 rather than 201.
  for (const nome of temporarios()) rmSync(join(api.pasta, 'anexos', '.tmp', nome));
  semPasta.pedido.end('o resto');
  expect(await semPasta.resposta).toEqual([500, { erro: 'Não consegui guardar o arquivo.' }]);

  const breve = (await dona.pedir('POST', '/salas', { nome: 'Breve' })).corpo.sala as { id: string };
  // Each entry holds who uploads, to which room, and the DELETE that ends that right midway. The
  // first takes `outra` out of the room, and the second deletes a whole room under its own owner.
  const fins: [typeof dona, string, string][] = [
    [outra, salaId, `/salas/${salaId}/membros/outra`],
    [dona, breve.id, `/salas/${breve.id}`],
  ];
  for (const [quem, sala, fim] of fins) {
    const envio = mandarAosPoucos(`/salas/${sala}/anexos`, quem);
    envio.pedido.write('metade');
    await expect.poll(temporarios).toHaveLength(1);
    // Access was valid when the first bytes arrived, so the 404 below can only come from looking
    // at it again once the body is complete.
    expect((await dona.pedir('DELETE', fim)).status).toBe(200);
    envio.pedido.end('o resto');
    expect(await envio.resposta, fim).toEqual([404, { erro: 'Sala não encontrada.' }]);
    // Read without polling: the temporary file must already be gone when the refusal reaches the
    // client.
    expect(temporarios()).toEqual([]);
  }
  // Later tests make requests as `outra`, who must be a member again.
  entrarNaSala('outra');
});

test('o que ainda chegava quando a sessão acabou não muda nada, e ouve o mesmo que qualquer pedido sem ela', async () => {
  // The spy only counts token lookups and lets the real method answer.
  const olhar = vi.spyOn(api.contas.sessoes, 'usuarioPorToken');
  onTestFinished(() => olhar.mockRestore());
  const pasta = (nome: string) => readdirSync(join(api.pasta, nome), { recursive: true, withFileTypes: true });
  // Counts files at any depth, including temporary ones, and ignores folders, which an upload may
  // create without leaving anything in them.
  const arquivos = () => ['anexos', 'midia', 'sons', 'figurinhas'].flatMap(pasta).filter((um) => um.isFile()).length;
  const post = (await dona.pedir('POST', '/comunidade/posts', { comFoto: true })).corpo.post as { id: number };
  const antes = arquivos();
  const caminhos = [
    '/perfil/avatar',
    `/salas/${salaId}/icone`,
    `/salas/${salaId}/figurinhas`,
    `/salas/${salaId}/sons`,
    anexosDaSala,
    `${anexosDaSala}/partes`,
    `/comunidade/posts/${post.id}/foto`,
    `/comunidade/posts/${post.id}/foto/partes`,
  ];
  for (const caminho of caminhos) {
    // A second session of the same account, so that ending it leaves the shared `dona` token valid
    // for the rest of the tests.
    const roubada = api.pessoa('dona');
    olhar.mockClear();
    const envio = mandarAosPoucos(caminho, roubada);
    envio.pedido.setHeader('content-type', 'image/png').write(PNG.subarray(0, 20));
    // One lookup means that the server has already accepted the session for this request. Ending
    // it any earlier would test only the ordinary refusal of an invalid token.
    await expect.poll(() => olhar.mock.calls.length).toBe(1);
    api.contas.sessoes.encerrarSessao(roubada.token);
    envio.pedido.end(PNG.subarray(20));
    expect(await envio.resposta, caminho).toEqual([401, { erro: 'Faça login para continuar.' }]);
  }
  expect(arquivos()).toBe(antes);
});

test('um JSON é um arquivo como os outros, e uma falha ao entregar não fica no navegador', async () => {
  const json = Buffer.from('{"a":1}');
  // A JSON body sent to an upload route must be stored as raw bytes, not parsed as request data.
  // The size has to match the 7 bytes of `{"a":1}`, even with a trailing slash in the path.
  const enviado = await dona.pedir('POST', `${anexosDaSala}/`, json, { 'content-type': 'application/json' });
  expect(enviado.corpo.anexo).toMatchObject({ tamanho: json.length });
  const { id, arquivo } = enviado.corpo.anexo as { id: string; arquivo: string };
  const buscar = (cabecalhos = {}) => dona.pedir('GET', `/anexos/${id}`, undefined, cabecalhos);
  expect((await buscar({ 'if-match': '"outra versão"' })).status).toBe(412);

  const noDisco = join(api.pasta, 'anexos', arquivo);
  rmSync(noDisco);
  expect((await buscar()).corpo.erro).toBe('Arquivo não está mais disponível.');
  // A folder under the file's name exists but cannot be read as a file, which forces a failure
  // during delivery. The 500 must carry no `Cache-Control`, or the browser could keep the failure.
  mkdirSync(noDisco);
  const falhou = await buscar();
  expect([falhou.status, falhou.corpo, falhou.headers.get('cache-control')]).toEqual([500, '', null]);
});

test('o arquivo de uma conversa fechada só abre para quem entra nela, e um vencido diz que venceu', async () => {
  const canal = (await dona.pedir('POST', `/salas/${salaId}/canais`, { nome: 'diretoria', tipo: 'texto' })).corpo
    .canal as { id: string };
  await dona.pedir('PATCH', `/canais/${canal.id}`, { permissoes: { acessoRestrito: true } });
  const { id } = (await dona.pedir('POST', anexosDaSala, PNG)).corpo.anexo as { id: string };
  const ver = async (quem: typeof dona) => (await quem.pedir('GET', `/anexos/${id}`)).status;
  // The attachment is not part of any message yet, so every member of the room may open it.
  // Sending it in the restricted channel below is what narrows access to those who can enter
  // there.
  expect([await ver(dona), await ver(outra)]).toEqual([200, 200]);
  expect(api.salas.mensagens.enviarMensagem(salaId, dona.id, '', id, canal.id).ok).toBe(true);
  expect([await ver(dona), await ver(outra)]).toEqual([200, 404]);
  api.db.prepare('UPDATE anexos SET expirado_em = 1 WHERE id = ?').run(id);
  // Access is decided before expiry: `dona` learns that the file expired, while `outra` still gets
  // the 404 of someone who may not see it.
  expect([await ver(dona), await ver(outra)]).toEqual([410, 404]);
});

test('o Bot de Música tem a foto dele, mesmo depois de um backup que só trouxe o banco, ou da foto antiga', async () => {
  const ver = () => dona.pedir('GET', `/avatares/${bot.ID}`);
  expect([(await ver()).headers.get('content-type'), bot.usuario().avatar]).toEqual([
    'image/png',
    api.contas.buscarUsuario(bot.ID)?.avatar,
  ]);
  // A second `Midia` over the same folder deletes the file without touching the database, which
  // keeps pointing to it, just as after a backup that brought only the database.
  const midia = new Midia({ raiz: join(api.pasta, 'midia') });
  midia.remover(bot.usuario().avatar);
  expect((await ver()).corpo.erro).toBe('Sem imagem.');
  const garantir = () =>
    garantirFotoDoBot({ dbPath: join(api.pasta, 'q.db'), contas: api.contas, midia, log: () => {} });
  garantir();
  expect((await ver()).status).toBe(200);

  // Here a photo exists but is a different one. The size serves as its identity: first that of the
  // small PNG, then that of `vinil.png` once `garantir` has replaced it.
  const antiga = midia.guardarAvatar(PNG, 'image/png', api.contas.buscarUsuario(bot.ID)?.avatar);
  if (antiga.ok) api.contas.perfil.definirAvatar(bot.ID, antiga.caminho);
  expect((await ver()).headers.get('content-length')).toBe(String(PNG.length));
  garantir();
  const vinil = statSync(join(import.meta.dirname, '..', 'musica', 'vinil.png')).size;
  expect((await ver()).headers.get('content-length')).toBe(String(vinil));
});

test('várias trocas de foto ao mesmo tempo não deixam fotos sem dono', async () => {
  // The zeros after the image add 1 MB, giving the three simultaneous uploads time to overlap.
  const foto = Buffer.concat([PNG, Buffer.alloc(1_000_000)]);
  const guardadas = () => ['perfil', 'sala'].map((pasta) => readdirSync(join(api.pasta, 'midia', pasta)));
  const antes = guardadas();
  for (const caminho of ['/perfil/avatar', `/salas/${salaId}/icone`]) {
    const trocar = () => dona.pedir('POST', caminho, foto, { 'content-type': 'image/png' });
    // Each upload replaces a photo that another may be replacing too. The DELETE removes only the
    // one in use at the end, so any file left by the other two would show up in the comparison
    // below.
    await Promise.all([trocar(), trocar(), trocar()]);
    expect((await dona.pedir('DELETE', caminho)).status).toBe(200);
  }
  expect(guardadas()).toEqual(antes);
});

test('uma foto de perfil vale um ano pela versão dela, e a da sala só troca quem pode', async () => {
  const { usuario } = (await dona.pedir('POST', '/perfil/avatar', PNG, { 'content-type': 'image/png' })).corpo as {
    usuario: { avatar: string };
  };
  const cache = async (v: string) =>
    (await outra.pedir('GET', `/avatares/dona?v=${encodeURIComponent(v)}`)).headers.get('cache-control');
  // The stored avatar value doubles as the version in the address. When it matches the current
  // one, the response may be kept for 31536000 seconds, or 365 days; any other value gets only
  // five minutes.
  expect([await cache(usuario.avatar), await cache('antiga')]).toEqual([
    'private, max-age=31536000, immutable',
    'private, max-age=300',
  ]);
  expect((await dona.pedir('POST', '/perfil/capa', PNG, { 'content-type': 'image/png' })).corpo.erro).toBe(
    'A capa do perfil é exclusiva para doadores. Apoie o Quorbel para liberar.',
  );

  const icone = `/salas/${salaId}/icone`;
  const trocar = (quem: typeof dona) => quem.pedir('POST', icone, PNG, { 'content-type': 'image/png' });
  const { sala } = (await trocar(dona)).corpo as { sala: { icone: string } };
  expect((await trocar(outra)).status).toBe(403);
  // One file in the folder shows that the refused upload stored nothing. The count relies on the
  // previous test having left this folder empty.
  expect([(await outra.pedir('GET', icone)).status, readdirSync(join(api.pasta, 'midia', 'sala')).length]).toEqual([
    200, 1,
  ]);
  expect((await dona.pedir('DELETE', icone)).status).toBe(200);
  expect([existsSync(join(api.pasta, 'midia', sala.icone)), (await outra.pedir('GET', icone)).status]).toEqual([
    false,
    404,
  ]);
});
