/*
 * Exercises the API client inside a real page, with the network answered by the test. `abrir`
 * loads the client, puts it on `window.api`, intercepts requests under `/api/` and returns a list
 * that goes on filling as they leave. The tests then call the client through `page.evaluate` and
 * compare either that list or what the caller receives: a value, a readable failure, or the keys
 * left in `localStorage`.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../testes/bancada.ts';

declare global {
  interface Window {
    api: typeof import('./api.ts') & typeof import('../../public/js/api.ts');
  }
}

type Resposta = { status?: number; json?: unknown; body?: string } | 'queda';

/** A página com a API respondida aqui mesmo; devolve o que ela pediu, do jeito que saiu. */
async function abrir(page: Page, resposta: Resposta = { json: {} }, caminho = '/app'): Promise<string[]> {
  const pedidos: string[] = [];
  await abrirBancada(
    page,
    `import * as api from './shared/client/api.ts';
     import * as daPagina from './public/js/api.ts';
     Object.assign(window, { api: { ...api, ...daPagina } });`,
    {
      folha: 'base.css',
      caminho,
    },
  );
  // The bench script sets `window.api` when it runs, so calls made before that would find nothing
  // there.
  await page.waitForFunction(() => 'api' in window);
  await page.route('**/api/**', (rota) => {
    const pedido = rota.request();
    const { 'x-quorbel': marca, 'content-type': tipo } = pedido.headers();
    // Absent headers and an empty body are filtered out, so a plain read is just `GET /api/salas`,
    // while a `1` after the path is the `X-Quorbel` mark.
    const partes = [
      pedido.method(),
      new URL(pedido.url()).href.replace(/^https?:\/\/[^/]+/, ''),
      marca,
      tipo,
      pedido.postData(),
    ];
    pedidos.push(partes.filter(Boolean).join(' '));
    return resposta === 'queda' ? rota.abort() : rota.fulfill(resposta);
  });
  return pedidos;
}

test('a raiz sai do endereço da página, com ou sem prefixo', async ({ page }) => {
  const raiz = () => page.evaluate(() => window.api.BASE);
  await abrir(page);
  expect(await raiz()).toBe('');
  await abrir(page, {}, '/quorbel/app');
  expect(await raiz()).toBe('/quorbel');
});

// The slash in `a/b` must leave as `%2F`, or the code would turn into two path segments.
test('só o que muda algo leva a marca, e só com corpo vai o tipo dele', async ({ page }) => {
  const pedidos = await abrir(page);
  await page.evaluate(async () => {
    const { quorbelApi: api } = window.api;
    const { pedir } = api;
    const salaId: string = '1';
    await pedir('GET', '/salas');
    await pedir('POST', '/auth/sair');
    await pedir('PATCH', `/salas/${salaId}`, { nome: 'a' });
    await pedir('DELETE', '/conta', { senha: 's' });
    await api.verConvite('a/b');
    await api.mensagens('1');
    await api.mensagens('1', 9, '2');
  });
  expect(pedidos).toEqual([
    'GET /api/salas',
    'POST /api/auth/sair 1',
    'PATCH /api/salas/1 1 application/json {"nome":"a"}',
    'DELETE /api/conta 1 application/json {"senha":"s"}',
    'GET /api/convites/a%2Fb',
    'GET /api/salas/1/mensagens',
    'GET /api/salas/1/mensagens?antesDe=9&canal=2',
  ]);
});

test('toda falha chega com um texto para mostrar', async ({ page }) => {
  // An error status with an unreadable body still has its number to show, hence `Erro 502`. A
  // successful status whose JSON is cut short or empty rejects while being parsed, never becomes
  // an `ErroApi`, and gets the same text as a dropped connection.
  const casos: [Resposta, unknown][] = [
    [{ status: 409, json: { erro: 'Já existe.' } }, ['Já existe.', 409, { erro: 'Já existe.' }]],
    [{ status: 502, body: '<html>caiu</html>' }, ['Erro 502', 502, null]],
    ['queda', ['Não consegui falar com o servidor.', null, null]],
    // O servidor que reinicia corta a resposta no meio.
    [{ body: '{"salas":[' }, ['Não consegui falar com o servidor.', null, null]],
    [{ status: 204 }, ['Não consegui falar com o servidor.', null, null]],
  ];
  for (const [resposta, esperado] of casos) {
    // Drops the previous case's answer before the page is opened again for the next one.
    await page.unrouteAll();
    await abrir(page, resposta);
    // The failure is taken apart inside the page, where `instanceof` sees the same `ErroApi`
    // class; only plain values cross back to the test. An unexpected success returns a string,
    // which matches no case.
    const visto = await page.evaluate(async () => {
      const { quorbelApi, ErroApi, textoDaFalha } = window.api;
      try {
        return `resolveu ${await quorbelApi.pedir('GET', '/salas')}`;
      } catch (falha) {
        const { status, corpo } = falha instanceof ErroApi ? falha : { status: null, corpo: null };
        return [textoDaFalha(falha), status, corpo];
      }
    });
    expect(visto).toEqual(esperado);
  }
});

test('sem sessão não há conta; um servidor com defeito não parece falta de sessão', async ({ page }) => {
  // `eu` turns a 401 alone into `null` and rethrows the rest, so `falhou` stands for a rejection
  // and cannot be confused with having no session.
  const eu = () => page.evaluate(() => window.api.quorbelApi.eu().catch(() => 'falhou'));
  await abrir(page, { status: 401, json: { erro: 'Faça login para continuar.' } });
  expect(await eu()).toBeNull();
  await page.unrouteAll();
  await abrir(page, { status: 500, json: { erro: 'Erro interno.' } });
  expect(await eu()).toBe('falhou');
});

test('o aparelho não guarda token, e sair leva as salas mesmo sem o servidor', async ({ page }) => {
  // Runs before the page's own scripts, so the client finds these keys already there when it
  // loads.
  await page.addInitScript(() => {
    localStorage.setItem('quorbel.token', 'antigo');
    localStorage.setItem('quorbel:cache-salas:1', '{}');
    localStorage.setItem('quorbel.tema', 'fica');
  });
  await abrir(page, 'queda');
  const chaves = () => page.evaluate(() => Object.keys(localStorage).sort());
  expect(await chaves()).toEqual(['quorbel.tema', 'quorbel:cache-salas:1']);
  // The request fails and the caller still hears of it, but `sair` clears the cached rooms in a
  // `finally`, so they go either way. The theme belongs to the device and stays.
  expect(await page.evaluate(() => window.api.quorbelApi.sair().catch(() => 'falhou'))).toBe('falhou');
  expect(await chaves()).toEqual(['quorbel.tema']);
});
