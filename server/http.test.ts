/*
 * Exercises the HTTP layers of a running server from outside: page addresses, hidden sources,
 * caching, compression, refused bodies, origins and fairness under load. One server, started with
 * an allowed origin and an owner's name, serves almost all the tests; the one about older pieces
 * starts its own, because its folder must be filled beforehand. Requests go through fetch when
 * normal handling is enough, and through a raw request when the exact path or the compressed bytes
 * matter. The accounts registered along the way stay on the shared server, so their names must
 * differ.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { brotliDecompressSync, gunzipSync } from 'node:zlib';
import { io } from 'socket.io-client';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ServidorDeTeste, subirServidor } from '../testes/servidor.ts';

const NOSSA = 'https://quorbel.test';
const FORA = 'https://fora.test';

let servidor: ServidorDeTeste;
beforeAll(async () => {
  // The ampersand in the name lets a later test see that values are escaped when they are put into
  // a page.
  servidor = await subirServidor({ ALLOWED_ORIGINS: NOSSA, RESPONSAVEL: 'Ana & Cia', CONTATO_EMAIL: 'oi@x.test' });
});
afterAll(() => servidor.parar());

/** O caminho vai como está escrito: um navegador arrumaria `..` e `%6a` antes de pedir. */
function pedirCru(path: string, headers: Record<string, string> = {}) {
  // Unlike fetch, this request does not decompress the body, so the caller gets the bytes as they
  // travelled.
  return new Promise<{ status: number | undefined; headers: NodeJS.Dict<unknown>; corpo: Buffer }>((pronto, falhar) => {
    request({ port: servidor.porta, path, headers }, async (res) => {
      const corpo = Buffer.concat(await res.toArray());
      pronto({ status: res.statusCode, headers: res.headers, corpo });
    })
      .on('error', falhar)
      .end();
  });
}

const pedir = async (caminho: string, opcoes?: RequestInit) => {
  const resposta = await fetch(servidor.url + caminho, opcoes);
  return { status: resposta.status, headers: resposta.headers, texto: await resposta.text() };
};

/**
 * Registers an account and returns the parsed reply without checking the status, so a refused
 * registration only shows up later as a missing token.
 */
async function cadastrar(usuario: string): Promise<{ token: string }> {
  const email = `${usuario}@x.test`;
  const conta = {
    usuario,
    email,
    senha: 'segredo bom',
    nomeCompleto: 'Ana Lima',
    nascimento: '1990-01-01',
    aceite: true,
  };
  const headers = { 'content-type': 'application/json' };
  const cadastro = await pedir('/api/auth/cadastrar', { method: 'POST', headers, body: JSON.stringify(conta) });
  return JSON.parse(cadastro.texto);
}

test('uma página respondida em qualquer profundidade encontra os seus arquivos', async () => {
  // Each case holds the path, the expected status and the expected base. The base climbs one level
  // for each slash after the first, so /quorbel/api/nada needs ../../ and so does /a/b/, where the
  // final slash counts too. The /convite case carries a broken percent escape and must still get
  // its page.
  const casos: [string, number, string | undefined][] = [
    ['/', 200, undefined],
    ['/entrar', 200, undefined],
    ['/convite/%E0%A4%A', 200, '../'],
    ['/nada', 404, undefined],
    ['/quorbel/app', 404, '../'],
    ['/quorbel/api/nada', 404, '../../'],
    ['/a/b/', 404, '../../'],
  ];
  for (const [caminho, status, base] of casos) {
    const resposta = await pedir(caminho);
    expect([resposta.status, /<base href="([^"]*)">/.exec(resposta.texto)?.[1]], caminho).toEqual([status, base]);
    const [, folha = ''] = /href="(css[^"]+)"/.exec(resposta.texto) ?? [];
    // Resolves the stylesheet as a browser would, first the base against the page address and then
    // the relative name against that.
    const endereco = new URL(folha, new URL(base ?? '', servidor.url + caminho));
    expect((await fetch(endereco)).headers.get('content-type'), caminho).toContain('text/css');
  }
  expect(await pedir('/api/nada')).toMatchObject({ status: 404, texto: '{"erro":"Rota não encontrada."}' });
});

test('fontes e páginas por preencher não saem, de que jeito forem pedidas', async () => {
  // The same sources are asked for plainly, with escaped letters (%73 is s, %6a is j), with dot
  // segments and with a doubled slash, since a check on the literal text alone would miss some of
  // these.
  const caminhos = [
    '/js/entrar.ts',
    '/js/entrar.t%73',
    '/%6as/entrar.ts',
    '/fonts/../js/entrar.ts',
    '//js/entrar.ts',
    '/css/tokens.css',
    '/shared/config.ts',
    '/shared/client/api.ts',
    '/server.ts',
    '/%2e%2e/package.json',
  ];
  for (const caminho of caminhos) expect((await pedirCru(caminho)).status, caminho).toBe(404);
  for (const caminho of ['/privacidade', '/privacidade.html', '/%70rivacidade.html']) {
    const { corpo } = await pedirCru(caminho);
    // Double braces mark a blank still to be filled in, so none may reach the reader, even through
    // the file name or an escaped letter.
    expect(corpo.toString(), caminho).not.toContain('{{');
  }
  expect((await pedir('/termos')).texto).toContain('Ana &amp; Cia');
});

test('a página que troca a senha não fica em cache nem conta de onde veio', async () => {
  const { headers } = await pedir('/redefinir-senha');
  expect([headers.get('cache-control'), headers.get('referrer-policy')]).toEqual(['no-store', 'no-referrer']);
  const outra = await pedir('/entrar');
  expect([outra.headers.get('cache-control'), outra.headers.get('referrer-policy')]).toEqual([
    'no-cache',
    'same-origin',
  ]);
  // no-cache still lets the browser keep the page, but it must ask again each time; sending back
  // the ETag gets a 304 instead of the whole page.
  const conhecida = { 'if-none-match': outra.headers.get('etag') ?? '' };
  expect((await pedirCru('/entrar', conhecida)).status).toBe(304);
});

/** Os códigos e estilos que uma página pede, com os nomes de agora. */
const pecasDe = async (pagina: string) =>
  [...(await pedir(pagina)).texto.matchAll(/(?:href|src)="((?:css|js|shared)\/[^"]+)"/g)].map(([, nome]) => `/${nome}`);

test('uma peça sai comprimida como quem pede aceita, vale para sempre, e um pedaço dela sai como é', async () => {
  // The first piece found is the stylesheet and the rest are scripts, which relies on their order
  // in the page.
  const [folha = '', ...codigos] = await pecasDe('/entrar');
  expect(folha).toMatch(/^\/css\/login-/);
  const inteira = await pedirCru(folha, { 'accept-encoding': 'gzip' });
  const texto = gunzipSync(inteira.corpo);
  expect(inteira.headers).toMatchObject({
    'content-encoding': 'gzip',
    'content-type': 'text/css; charset=utf-8',
    'cache-control': 'public, max-age=31536000, immutable',
    vary: 'Accept-Encoding',
  });
  const menor = await pedirCru(folha, { 'accept-encoding': 'gzip, deflate, br, zstd' });
  expect(menor.headers['content-encoding']).toBe('br');
  expect(brotliDecompressSync(menor.corpo)).toEqual(texto);
  // With no accept-encoding header the piece must come uncompressed and match the unzipped bytes.
  expect((await pedirCru(folha)).corpo).toEqual(texto);
  const pedaco = await pedirCru(folha, { 'accept-encoding': 'gzip', range: 'bytes=10-2009' });
  expect([pedaco.status, pedaco.headers['content-encoding']]).toEqual([206, undefined]);
  // A range includes its last byte while subarray excludes its end, so bytes 10-2009 are 2000
  // bytes, taken here as 10 to 2010.
  expect(pedaco.corpo).toEqual(texto.subarray(10, 2010));

  // O que um código importa já está na página, e nada mais.
  const importados = new Set<string>();
  for (const codigo of codigos) {
    const { texto: fonte } = await pedir(codigo);
    // Matches only relative imports with no space before the quote, as they appear in minified
    // code.
    for (const [, de = ''] of fonte.matchAll(/(?:from|import)"(\.[^"]+)"/g)) {
      importados.add(new URL(de, servidor.url + codigo).pathname);
    }
  }
  // Comparing sets catches both a shared import the page fails to announce and one it announces
  // for nothing.
  expect(new Set(codigos.filter((codigo) => codigo.startsWith('/shared/')))).toEqual(importados);
});

test('uma página de uma versão antiga ainda acha as peças dela depois da troca', async () => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-versoes-'));
  const antiga = join(pasta, 'paginas', 'js', 'app-ANTIGA00.js');
  const vencida = join(pasta, 'paginas', 'js', 'app-VENCIDA0.js');
  mkdirSync(dirname(antiga), { recursive: true });
  for (const caminho of [antiga, vencida]) writeFileSync(caminho, 'antes()');
  // Sets the file's modification time to 1970, so of two otherwise equal files only this one is
  // too old to be served.
  utimesSync(vencida, 0, 0);
  // The old pieces must already be beside the database when the server starts.
  const novo = await subirServidor({ DB_PATH: join(pasta, 'q.db') });
  const status = async (caminho: string) => (await fetch(novo.url + caminho)).status;
  expect([await status('/js/app-ANTIGA00.js'), await status('/js/app-VENCIDA0.js')]).toEqual([200, 404]);
  // E as desta esperam pela próxima.
  for (const peca of await pecasDe('/app')) expect(existsSync(join(pasta, 'paginas', peca)), peca).toBe(true);
  await novo.parar();
  rmSync(pasta, { recursive: true });
});

test('um corpo que os leitores recusam responde "Erro interno.", e o log não o repete', async () => {
  const json = { 'content-type': 'application/json', 'x-quorbel': '1' };
  const desistente = request(`${servidor.url}/api/auth/esqueci`, { method: 'POST', headers: json });
  // Sends one byte of a body and hangs up, so the server sees an aborted request, which must leave
  // no trace in the log.
  desistente.on('error', () => {}).write('{', () => desistente.destroy());
  // In order: JSON cut short, a bare string instead of an object, an unquoted word that a parser's
  // message could quote, and a body of more than 64 KiB.
  const corpos = ['{', '"texto"', '{"senha":segredo}', JSON.stringify({ email: 'x'.repeat(65_536) })];
  for (const body of corpos) {
    const resposta = await pedir('/api/auth/esqueci', { method: 'POST', headers: json, body });
    expect(resposta, body.slice(0, 9)).toMatchObject({ status: 500, texto: '{"erro":"Erro interno."}' });
  }
  expect(servidor.log()).toContain('o corpo não é JSON');
  // The word from the third body stands in for a password here; finding it would mean the parser's
  // own message was logged.
  expect(servidor.log()).not.toMatch(/segredo|aborted/);
  expect((await pedir('/quorbel/healthz')).status).toBe(200);
});

test('a lista ICE e o tempo real são de quem é daqui, ou traz o próprio token', async () => {
  const ice = (origin?: string) => pedir('/api/ice', origin ? { headers: { origin } } : {});
  expect([(await ice()).status, (await ice(NOSSA)).status]).toEqual([200, 200]);
  expect(await ice(FORA)).toMatchObject({ status: 403, texto: '{"erro":"origem não permitida"}' });

  const { token } = await cadastrar('Ana');
  const cookie = `quorbel_sessao=${token}`;
  // Each case gives the extra headers, the auth data and the expected outcome. A browser attaches
  // cookies by itself, so a cookie from a foreign origin proves nothing about the page, while a
  // token sent explicitly shows that the page holds it.
  const casos = [
    [{ cookie }, {}, 'entrou'],
    [{ cookie, origin: servidor.url }, {}, 'entrou'],
    [{ cookie, origin: NOSSA }, {}, 'entrou'],
    [{ cookie, origin: FORA }, {}, 'Origem não permitida.'],
    [{ cookie, origin: FORA }, { token }, 'entrou'],
  ] as const;
  for (const transporte of ['polling', 'websocket']) {
    for (const [extraHeaders, auth, esperado] of casos) {
      // forceNew keeps the client from reusing an earlier connection, which would carry the
      // previous case's headers.
      const conexao = io(servidor.url, { transports: [transporte], forceNew: true, auth, extraHeaders });
      const fim = await new Promise((pronto) => {
        conexao.once('connect', () => pronto('entrou'));
        conexao.once('connect_error', ({ message }) => pronto(message));
      });
      conexao.close();
      expect(fim, `${transporte} ${JSON.stringify([extraHeaders, auth])}`).toBe(esperado);
    }
  }

  const podeLer = async (origin: string) => {
    const { headers } = await pedir('/socket.io/?EIO=4&transport=polling', { headers: { origin } });
    return ['origin', 'credentials'].map((qual) => headers.get(`access-control-allow-${qual}`));
  };
  // The foreign origin gets a reply without its own name in the allow header, so a browser will
  // not let that page read it.
  expect([await podeLer(NOSSA), await podeLer(FORA)]).toEqual([
    [NOSSA, 'true'],
    [FORA, null],
  ]);
});

test('quem entrou passa na frente de uma enxurrada de endereços que não existem', async () => {
  const { token } = await cadastrar('Bia');
  let respondidos = 0;
  // All 400 start at once and are not awaited, so they compete with the requests below.
  const enxurrada = Array.from({ length: 400 }, (_, n) => pedir(`/nada-${n}`).then(() => respondidos++));
  let atendida = 0;
  // Requests with a token go one after another until 300 of the 400 are answered. Stopping there
  // keeps the flood going during the whole count.
  for (; respondidos < 300; atendida++) await pedir('/api/auth/eu', { headers: { authorization: `Bearer ${token}` } });
  // Atrás das páginas dos outros, caberiam umas vinte vezes.
  expect(atendida).toBeGreaterThan(30);
  // Waits for the remaining ones so that none is still open when the server stops.
  await Promise.all(enxurrada);
});
