/*
 * Checks in a real browser which requests carry the account token once the shell handles media.
 * Two local servers play the site and an outsider, and both write the authorization they receive
 * into one shared record. A temporary page loaded from disk then asks for images, a video, frames
 * and a fetch, some passing through redirects. The record is compared whole, and afterwards the
 * token is swapped and removed while the page stays open.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from '@playwright/test';
import { NAVEGADOR_DA_MESA } from '../testes/mesa.ts';
import { pedirMidiaPelaCasca } from '../testes/rede.ts';

// As molduras de outros sites ficam no processo da página, onde o teste também vê o que elas pedem.
const args = [...NAVEGADOR_DA_MESA.args, '--disable-site-isolation-trials'];
test.use({ launchOptions: { ...NAVEGADOR_DA_MESA, args } });

const FOTO = readFileSync('public/favicon.png');

/** Um servidor que anota com que token cada coisa lhe foi pedida. `respostas` são idas a outro lugar, ou páginas. */
async function subir(pedidos: Record<string, string | undefined>, respostas: Record<string, string>) {
  const servidor: Server = createServer(({ url = '', headers }, resposta) => {
    // 'nada' marks a request that came without a token; a path absent from the record was not
    // requested at all.
    pedidos[url] = headers.authorization ?? 'nada';
    const outra = respostas[url];
    if (outra?.startsWith('http')) resposta.writeHead(302, { location: outra }).end();
    else if (outra) resposta.setHeader('content-type', 'text/html').end(outra);
    else resposta.setHeader('content-type', 'image/png').end(FOTO);
  });
  // Port 0 lets the system pick a free one, so the address can be read only after listening
  // starts.
  await new Promise<void>((pronto) => servidor.listen(0, '127.0.0.1', pronto));
  return { servidor, url: `http://127.0.0.1:${(servidor.address() as AddressInfo).port}` };
}

test('o token vai com a mídia que a janela pede ao site, e com mais nada, por onde quer que o pedido passe', async ({
  page,
}) => {
  const pedidos: Record<string, string | undefined> = {};
  const noSite: Record<string, string> = {};
  const deFora: Record<string, string> = {};
  const site = await subir(pedidos, noSite);
  const fora = await subir(pedidos, deFora);
  const raiz = `${site.url}/quorbel`;
  // Filled in only now because the redirects need both ports. Each server looks its answers up at
  // request time, so late entries still count.
  noSite['/quorbel/sai'] = `${fora.url}/chegou-do-site`;
  noSite['/quorbel/vizinho'] = `${site.url}/do-vizinho`;
  deFora['/entra'] = `${raiz}/veio-de-fora`;
  deFora['/pagina'] = `<img src="${raiz}/da-moldura">`;

  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-midia-'));
  const pagina = join(pasta, 'app.html');
  // Near misses sit among the real cases: one path merely begins with the same letters as the
  // site's, and one outside address carries the site's address in its query.
  const imagens = [
    ...[`${raiz}/foto`, `${raiz}/sai`, `${raiz}/vizinho`, `${site.url}/quorbel-falso`],
    ...[`${fora.url}/entra`, `${fora.url}/quorbel/?site=${raiz}`],
  ];
  const soltas = imagens.map((src) => `<img src="${src}">`).join('');
  const srcdoc = `<iframe srcdoc="<img src='${raiz}/da-moldura-vazia'>"></iframe>`;
  writeFileSync(
    pagina,
    `${soltas}<video src="${raiz}/video"></video><iframe src="${fora.url}/pagina"></iframe>${srcdoc}
     <script>fetch('${raiz}/programa')</script>`,
  );
  let token: string | null = 'segredo';
  // The token goes in as a function, so the reassignment further down reaches the handler without
  // setting it up again.
  await pedirMidiaPelaCasca(page, { site: raiz, paginas: [pagina], token: () => token });
  await page.goto(pathToFileURL(pagina).href);

  const meu = 'Bearer segredo';
  // Fourteen distinct paths, redirect targets included. Repeated requests for one path share a
  // key, so they don't disturb the count.
  await expect.poll(() => Object.keys(pedidos).length).toBe(14);
  expect(pedidos).toEqual({
    '/quorbel/foto': meu,
    '/quorbel/video': meu,
    '/quorbel/sai': meu,
    '/chegou-do-site': 'nada',
    '/quorbel/vizinho': meu,
    '/do-vizinho': 'nada',
    '/quorbel-falso': 'nada',
    '/entra': 'nada',
    '/quorbel/veio-de-fora': meu,
    [`/quorbel/?site=${raiz}`]: 'nada',
    '/pagina': 'nada',
    '/quorbel/da-moldura': 'nada',
    '/quorbel/da-moldura-vazia': 'nada',
    '/quorbel/programa': 'nada',
  });

  // Outra conta entrou, e depois saiu.
  for (const [novo, esperado] of [
    ['outro', 'Bearer outro'],
    [null, 'nada'],
  ] as const) {
    token = novo;
    // Each round asks for a path of its own, /de-outro and then /de-null, so an earlier answer
    // can't satisfy the poll.
    await page.evaluate((src) => Object.assign(new Image(), { src }), `${raiz}/de-${novo}`);
    await expect.poll(() => pedidos[`/quorbel/de-${novo}`]).toBe(esperado);
  }
  for (const { servidor } of [site, fora]) servidor.close();
  rmSync(pasta, { recursive: true });
});
