/*
 * Checks the content security policy from both sides. The first test walks through the
 * application's real pages, where the listener set by `abrirPessoa` turns a violation written to
 * the console into an error. The second copies the policy header from the running server onto a
 * small probe site, whose script tries what must be allowed and then what must be refused. Both
 * use the same application server, and the first repeats its walk behind nginx when that is
 * installed.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect } from '@playwright/test';
import { abrirPessoa, criarSala, escrever, test } from './pessoas.ts';
import { subirProxy, temNginx } from './proxy.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor();
});
test.afterAll(() => servidor.parar());

/**
 * A base64 PNG with three uses: the avatar that is uploaded, the probe's inline and blob images,
 * and the body of the faked outside answers.
 */
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

test('nenhuma página pede o que a política dela nega, com ou sem o prefixo de um proxy', async ({ browser }) => {
  // Without nginx the loop covers the direct address alone, and the test still runs.
  const proxy = temNginx() ? await subirProxy(servidor.porta) : null;
  for (const raiz of [servidor.url, ...(proxy ? [proxy.url] : [])]) {
    // Quem abre uma página assim ouve o que a política barra.
    const ana = await abrirPessoa(browser, raiz, 'Ana');
    const foto = await ana.request.post(`${raiz}/api/perfil/avatar`, {
      headers: { 'X-Quorbel': '1', 'Content-Type': 'image/png' },
      data: Buffer.from(PIXEL, 'base64'),
    });
    expect(foto.status()).toBe(200);
    const convite = await criarSala(ana, 'Estudos');
    await escrever(ana, 'oi');
    // The message is plain text, so the image awaited here is the uploaded avatar, loaded under
    // the policy.
    await expect(ana.locator('.msg img')).toBeVisible();
    // Uploading, creating the room and writing needed the session. From here on the pages are
    // visited signed out.
    await ana.context().clearCookies();
    const caminhos = ['/', '/entrar', '/cadastrar', '/esqueci-senha', '/redefinir-senha', '/privacidade', '/termos'];
    // The invite is already a complete link, while the paths need the root in front: behind the
    // proxy, `/entrar` becomes `/quorbel/entrar`. The last path is there to cover an address
    // outside the list of pages.
    for (const endereco of [convite, ...[...caminhos, '/nada/aqui'].map((caminho) => raiz + caminho)]) {
      const resposta = await ana.goto(endereco);
      expect(resposta?.headers()['content-security-policy'], endereco).toContain("frame-ancestors 'self'");
    }
  }
  await proxy?.parar();
});

/** O que as páginas usam ou vão usar, e depois o que só um texto malicioso usaria. */
const PROVA = `
  const barrados = [];
  document.addEventListener('securitypolicyviolation', ({ effectiveDirective }) => barrados.push(effectiveDirective));
  const vez = () => new Promise((pronto) => setTimeout(pronto, 100));
  const elemento = (nome, campos) => Object.assign(document.createElement(nome), campos);
  const carregar = (nome, src, evento) => new Promise((pronto, falhar) => {
    const novo = elemento(nome, { src, onerror: () => falhar(new Error(nome + ' ' + src)) });
    novo.addEventListener(evento, pronto);
    document.body.append(novo);
  });
  const pixel = 'data:image/png;base64,${PIXEL}';
  const bytes = Uint8Array.from(atob('${PIXEL}'), (letra) => letra.charCodeAt(0));
  const som = new Uint8Array(46);
  new Uint32Array(som.buffer, 0, 11).set([0x46464952, 38, 0x45564157, 0x20746d66, 16, 0x10001, 8000, 8000, 0x80001, 0x61746164, 2]);

  window.permitido = async () => {
    const local = URL.createObjectURL(new Blob([bytes]));
    for (const src of ['http://fora.test/a.png', 'https://fora.test/a.png', pixel, local]) await carregar('img', src, 'load');
    await carregar('audio', URL.createObjectURL(new Blob([som], { type: 'audio/wav' })), 'loadedmetadata');
    await fetch(local);
    const contexto = new OfflineAudioContext(1, 128, 48000);
    await contexto.audioWorklet.addModule('/filtro.js');
    const filtro = new AudioWorkletNode(contexto, 'filtro');
    await new Promise((pronto) => { filtro.port.onmessage = pronto; });
    await navigator.serviceWorker.register('/sw.js');
    new WebSocket('ws://' + location.host);
    document.body.setAttribute('style', 'color: rgb(1, 2, 3)');
    await vez();
    return [...barrados, getComputedStyle(document.body).color];
  };
  window.negado = async () => {
    barrados.length = 0;
    document.body.append(elemento('script', { textContent: 'window.invadida = 1' }));
    document.body.append(elemento('script', { src: 'http://fora.test/a.js' }));
    document.body.append(elemento('base', { href: 'http://fora.test/' }));
    document.body.append(elemento('iframe', { src: 'http://fora.test/' }));
    document.body.insertAdjacentHTML('beforeend', '<img src="data:," onerror="window.invadida = 1"><style>p { color: red }</style>');
    // Numa máquina cheia, o que foi barrado demora a ser dito.
    for (let n = 0; n < 50 && new Set(barrados).size < 5; n++) await vez();
    return [window.invadida, ...new Set(barrados)].map(String).sort();
  };`;

/**
 * The probe site, by path, as content type and body. An empty service worker is enough to test
 * registration. The audio filter compiles a WebAssembly module before it posts its message, so
 * `permitido` can only finish if the policy lets that compile.
 */
const ARQUIVOS: Record<string, [string, string]> = {
  '/': ['text/html', '<!doctype html><body><script src="/prova.js"></script>'],
  '/prova.js': ['text/javascript', PROVA],
  '/sw.js': ['text/javascript', ''],
  '/filtro.js': [
    'text/javascript',
    `registerProcessor('filtro', class extends AudioWorkletProcessor {
      constructor() {
        super();
        new WebAssembly.Module(Uint8Array.of(0, 97, 115, 109, 1, 0, 0, 0));
        this.port.postMessage('pronto');
      }
      process() {}
    });`,
  ],
};

test('a política admite o que as páginas usam, e nenhum programa de fora', async ({ page }) => {
  // If the header were absent the policy would be empty, nothing would be barred, and the list of
  // refusals below wouldn't match.
  const politica = (await fetch(servidor.url)).headers.get('content-security-policy') ?? '';
  const prova = createServer(({ url = '' }, resposta) => {
    const [tipo, conteudo] = ARQUIVOS[url] ?? ['text/plain', ''];
    resposta.setHeader('content-type', tipo).setHeader('content-security-policy', politica).end(conteudo);
  });
  // Port 0 lets the system pick a free one, which can be read only once the server is listening.
  await new Promise<void>((pronto) => prova.listen(0, '127.0.0.1', pronto));
  // The outside host is answered here for both http and https, so the test needs no network and
  // its images do load.
  await page.route(/fora\.test/, (rota) =>
    rota.fulfill({ contentType: 'image/png', body: Buffer.from(PIXEL, 'base64') }),
  );
  await page.goto(`http://127.0.0.1:${(prova.address() as AddressInfo).port}`);
  // The result is every barred directive followed by the body's colour. A lone colour means that
  // nothing was barred and that the style attribute took effect.
  expect(await page.evaluate('permitido()')).toEqual(['rgb(1, 2, 3)']);
  // This must run second, because it empties the list of violations that the first call reports.
  // The inline and the outside script share one directive, so five distinct names remain. The
  // sixth entry, 'undefined', is the marker an injected script would have set to 1.
  expect(await page.evaluate('negado()')).toEqual([
    'base-uri',
    'frame-src',
    'script-src-attr',
    'script-src-elem',
    'style-src-elem',
    'undefined',
  ]);
  prova.close();
});
