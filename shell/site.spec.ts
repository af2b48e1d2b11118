/*
 * Checks in a real browser that a page loaded from disk can use a server whose allowed origins
 * name somebody else. A small proxy stands where Electron would be: abrirSiteAsPaginas registers
 * its two listeners on a fake session, and the proxy passes request and response headers through
 * them on the way to the server. The first test drives a tiny bundled page over fetch, upload and
 * sockets, then loads the same page from an http address and expects a refusal. The second one
 * takes the app's own pages through the proxy into a room.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, request, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { expect } from '@playwright/test';
import { build } from 'esbuild';
import { entrarNaMesa, NAVEGADOR_DA_MESA, porMesa } from '../testes/mesa.ts';
import { abrirPessoa, criarSala, escrever, SENHA, test } from '../testes/pessoas.ts';
import { subirServidor } from '../testes/servidor.ts';
import { abrirSiteAsPaginas } from './site.ts';

// Como no Electron, a página lê os arquivos ao lado dela; da rede, só o que a casca abrir.
const args = NAVEGADOR_DA_MESA.args.filter((opcao) => opcao !== '--disable-web-security');
// With --disable-web-security the browser would skip its cross-origin checks, and the page from
// another address would no longer be refused.
test.use({ launchOptions: { ...NAVEGADOR_DA_MESA, args } });

type Detalhes = Record<string, unknown>;
type Mudar = (detalhes: Detalhes, responder: (mudanca: Detalhes) => void) => void;

/**
 * Port 0 lets the system choose a free port, which can be read only once the server is listening.
 */
async function escutar(servidor: Server): Promise<string> {
  await new Promise<void>((pronto) => servidor.listen(0, '127.0.0.1', pronto));
  return `http://127.0.0.1:${(servidor.address() as AddressInfo).port}`;
}

/** O servidor visto de dentro do aplicativo: cada pedido e cada resposta passam pelas mãos da casca. */
async function subirPelaCasca(porta: number, paginas: string[], quadro: () => string) {
  // Keeps the two registered listeners, ida for what goes out and volta for what comes back, so
  // that the proxy can call them itself.
  const mudar: Record<string, Mudar> = {};
  const webRequest = {
    onBeforeSendHeaders: (_filtro: unknown, fazer: Mudar) => Object.assign(mudar, { ida: fazer }),
    onHeadersReceived: (_filtro: unknown, fazer: Mudar) => Object.assign(mudar, { volta: fazer }),
  };
  abrirSiteAsPaginas({
    session: { webRequest } as never,
    site: 'http://x',
    paginas,
    // With no main page and no token the listeners add no Authorization. The one the page sets by
    // itself still gets through, since an accepted request loses only its Origin.
    pagina: () => undefined,
    token: () => null,
  });
  // Counts on the listener answering before it returns: the callers take the fields out of the
  // result at once, so a later answer would be lost.
  const perguntar = (qual: string, pedido: IncomingMessage, resto: Detalhes): Detalhes => {
    const resposta: Detalhes = {};
    const { method, headers } = pedido;
    const url = `http://x${pedido.url}`;
    // The Origin header plays the part of initiatorOrigin. A page from disk sends null and is
    // accepted; one served over http sends its own address and is not.
    const detalhes = { url, method, initiatorOrigin: headers.origin, frame: { url: quadro() }, ...resto };
    mudar[qual]?.(detalhes, (mudanca) => Object.assign(resposta, mudanca));
    return resposta;
  };
  const idaDe = (pedido: IncomingMessage) => {
    // For a request that is not accepted the listener answers with an empty object, and the
    // original headers go on unchanged.
    const { requestHeaders = pedido.headers } = perguntar('ida', pedido, { requestHeaders: pedido.headers });
    return { port: porta, method: pedido.method, path: pedido.url, headers: requestHeaders as Record<string, string> };
  };

  const servidor = createServer((pedido, resposta) => {
    const ida = request(idaDe(pedido), (volta) => {
      const { responseHeaders = volta.headers, statusLine } = perguntar('volta', pedido, {
        responseHeaders: volta.headers,
      });
      // Only an OPTIONS answer brings a statusLine. 'HTTP/1.1 200 OK' split at the spaces gives
      // 200 as its second piece, and that replaces whatever the server said to the preflight.
      const status = statusLine ? Number(String(statusLine).split(' ')[1]) : (volta.statusCode ?? 500);
      resposta.writeHead(status, responseHeaders as Record<string, string>);
      volta.pipe(resposta);
    });
    // A página aberta ainda tenta voltar quando o servidor de trás já acabou.
    ida.on('error', () => resposta.destroy());
    pedido.pipe(ida);
  });
  servidor.on('upgrade', (pedido, linha) => {
    // An upgrade request has no body to wait for, so it is ended right away.
    const ida = request(idaDe(pedido)).end();
    ida.on('error', () => linha.destroy());
    ida.on('upgrade', (volta, outra, comeco) => {
      const cabecalhos = Object.entries(volta.headers).map(([nome, valor]) => `${nome}: ${valor}\r\n`);
      // The upgrade event hands over a bare socket, so the status line and headers are written by
      // hand; the empty line closes them before the first frame.
      linha.write(`HTTP/1.1 101 Switching Protocols\r\n${cabecalhos.join('')}\r\n`);
      // A primeira mensagem pode vir junto com a resposta.
      linha.write(comeco);
      // pipe returns its destination, so this single chain joins the two sockets in both
      // directions.
      linha.pipe(outra).pipe(linha);
    });
  });
  return { url: await escutar(servidor), parar: () => servidor.close() };
}

/** Uma página pequena que faz de tudo um pouco com o servidor, e conta o que conseguiu. */
const PAGINA = `
  import { io } from 'socket.io-client';
  const PNG = Uint8Array.from(atob('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='), (c) => c.charCodeAt(0));
  const falhou = (erro) => 'falhou: ' + erro.message;
  window.usar = async (site, cadastro) => {
    const pedir = async (metodo, caminho, corpo, token) => {
      const headers = { 'X-Quorbel': '1', 'Content-Type': 'application/json' };
      if (token) headers.Authorization = 'Bearer ' + token;
      return fetch(site + '/api' + caminho, { method: metodo, headers, body: corpo && JSON.stringify(corpo) });
    };
    const ligar = (transports, token) => new Promise((pronto) => {
      const linha = io(site, { transports, auth: { token }, reconnection: false, forceNew: true });
      linha.on('connect', () => { pronto(linha.io.engine.transport.name); linha.close(); });
      linha.on('connect_error', (erro) => pronto(falhou(erro)));
    });
    try {
      const { token, usuario } = await (await pedir('POST', '/auth/cadastrar', cadastro)).json();
      const foto = await new Promise((pronto) => {
        const envio = new XMLHttpRequest();
        envio.upload.onprogress = () => {};
        envio.open('POST', site + '/api/perfil/avatar');
        envio.setRequestHeader('Authorization', 'Bearer ' + token);
        envio.setRequestHeader('X-Quorbel', '1');
        envio.setRequestHeader('Content-Type', 'image/png');
        envio.onloadend = () => pronto(envio.status);
        envio.send(PNG);
      });
      const lida = await fetch(site + '/api/avatares/' + usuario.id, { headers: { Authorization: 'Bearer ' + token } });
      return {
        eu: (await (await pedir('GET', '/auth/eu', undefined, token)).json()).usuario.usuario,
        apagar: (await pedir('DELETE', '/perfil/avatar', undefined, token)).status,
        foto, lida: [lida.status, lida.headers.get('content-type')],
        ice: (await fetch(site + '/api/ice')).status,
        websocket: await ligar(['websocket'], token),
        polling: await ligar(['polling'], token),
      };
    } catch (erro) {
      return falhou(erro);
    }
  };`;

test('a página do disco usa o servidor inteiro, também o que escolhe as origens; uma de outro lugar, não', async ({
  page,
}) => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-disco-'));
  const pagina = join(pasta, 'app.html');
  const { outputFiles } = await build({
    stdin: { contents: PAGINA, resolveDir: join(import.meta.dirname, '..') },
    bundle: true,
    write: false,
    format: 'iife',
  });
  // A closing script tag inside the bundle would end the inline script too early. Within a
  // JavaScript string the added backslash changes nothing.
  const html = `<!doctype html><script>${outputFiles[0]?.text.replaceAll('</script', '<\\/script')}</script>`;
  writeFileSync(pagina, html);
  const servidor = await subirServidor({ ALLOWED_ORIGINS: 'https://outro.test', CADASTRO_BURST: '100' });
  // The page address is asked for on each request, because the test navigates the same page to
  // another place later on.
  const casca = await subirPelaCasca(servidor.porta, [pagina], () => page.url());

  const cadastro = (usuario: string) => ({
    ...{ usuario, email: `${usuario}@x.test`, senha: SENHA, nomeCompleto: 'Bia Lima', nascimento: '1995-03-10' },
    aceite: true,
  });
  const usar = (quem: string) =>
    page.evaluate(
      ([site, dados]) => (window as unknown as { usar: (...dados: unknown[]) => Promise<unknown> }).usar(site, dados),
      [casca.url, cadastro(quem)] as const,
    );

  await page.goto(pathToFileURL(pagina).href);
  expect(await usar('Bia')).toEqual({
    eu: 'Bia',
    foto: 200,
    lida: [200, 'image/png'],
    apagar: 200,
    ice: 200,
    websocket: 'websocket',
    polling: 'polling',
  });
  // The same HTML, now served over http, so that only the place it comes from differs.
  const fora = createServer((_pedido, resposta) => resposta.setHeader('content-type', 'text/html').end(html));
  await page.goto(await escutar(fora));
  // Here the listeners leave the response as it is, without the open access headers, so the
  // browser rejects the first fetch and the page hands back the message.
  expect(await usar('Caio')).toBe('falhou: Failed to fetch');

  fora.close();
  casca.parar();
  await servidor.parar();
  rmSync(pasta, { recursive: true });
});

test('a pessoa cria a conta e entra numa sala do servidor que escolhe as origens', async ({ browser, page }) => {
  const servidor = await subirServidor({ ALLOWED_ORIGINS: 'https://outro.test', CADASTRO_BURST: '100' });
  // Starts empty because the app's pages need the proxy's address before their own paths are
  // known. The proxy holds this same array, so the paths must be pushed into it; a new array would
  // go unnoticed.
  const paginas: string[] = [];
  const casca = await subirPelaCasca(servidor.porta, paginas, () => page.url());
  const mesa = await porMesa(casca.url);
  paginas.push(...['app.html', 'entrar.html'].map((nome) => fileURLToPath(mesa.endereco(nome))));
  // Ana talks to the server directly, without the proxy, so her message has to cross from an
  // ordinary browser to the page from disk.
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, 'Duas janelas');

  await mesa.abrir(page);
  await entrarNaMesa(page, 'Bia');
  await page.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: 'Criar uma sala' }).click();
  await page.getByRole('menuitem', { name: 'Entrar com um convite' }).click();
  await page.getByLabel('Código ou link do convite').fill(link);
  await page.keyboard.press('Enter');
  await escrever(ana, 'do navegador');
  await expect(page.getByText('do navegador')).toBeVisible();

  mesa.apagar();
  casca.parar();
  await servidor.parar();
});
