/*
 * Runs `enviarAnexo` in a browser page against routes that each test answers itself, checking how
 * files are split and how failures end. The page's `enviar` turns every outcome into a string: the
 * attachment id, "cancelado" or the error message. Routes are set before the first send, and the
 * answers they give drive each case.
 */
import { expect, type Page, type Request, test } from '@playwright/test';
import { abrirBancada, pararRelogio } from '../../../testes/bancada.ts';

/**
 * One `AbortController` serves the whole page, so once `desistir` is aborted, later calls to
 * `enviar` are cancelled as well.
 */
const abrir = (page: Page) =>
  abrirBancada(
    page,
    `import { enviarAnexo } from './shared/client/anexos/enviar.ts';
     const plataforma = { servidor: '', token: () => null };
     window.desistir = new AbortController();
     window.enviar = (bytes, esperarLinha) => {
       const arquivo = new File([new Uint8Array(bytes)], 'férias.bin');
       return enviarAnexo(plataforma, 's', arquivo, { sinal: desistir.signal, esperarLinha })
         .then(({ id }) => id, (erro) => (erro.cancelado ? 'cancelado' : erro.message));
     };`,
  );

test('só acima de 512 KiB um arquivo vai em partes, uma depois da outra', async ({ page }) => {
  const pedidos: string[] = [];
  const anotar = (pedido: Request) => {
    const { 'x-nome': nome, 'x-posicao': posicao, 'x-envio': envio, 'x-final': final } = pedido.headers();
    const rota = pedido.url().split('/anexos')[1];
    // `join` writes a missing header as nothing, which explains the runs of spaces in the expected
    // text: a whole file has no position, upload id or final mark.
    pedidos.push([rota, nome, posicao, envio, final, pedido.postDataBuffer()?.length].join(' '));
  };
  await page.route('**/api/**', (rota) => {
    anotar(rota.request());
    return rota.fulfill({ json: { envio: 'e1', anexo: { id: 'a1' } } });
  });
  await abrir(page);
  // 524,288 bytes is exactly 512 KiB and goes whole. One byte more gives a part of 524,288 at
  // position 0 and a last part of 1 byte at 524,288.
  const casos: [number, string[]][] = [
    [524_288, [' f%C3%A9rias.bin    524288']],
    [524_289, ['/partes f%C3%A9rias.bin 0   524288', '/partes f%C3%A9rias.bin 524288 e1 1 1']],
  ];
  for (const [bytes, esperados] of casos) {
    expect(await page.evaluate(`enviar(${bytes})`)).toBe('a1');
    // `splice(0)` also empties the list, so the next case starts with no requests.
    expect(pedidos.splice(0)).toEqual(esperados);
  }
});

test('um envio que o servidor esqueceu começa de novo, e o que falha sempre termina', async ({ page }) => {
  const posicoes: (string | undefined)[] = [];
  let esquecer = 1;
  await page.route('**/api/**', (rota) => {
    const { 'x-posicao': posicao } = rota.request().headers();
    posicoes.push(posicao);
    // The counter drops only for parts after the first. One 404 at 524,288 therefore gives the
    // positions 0, 524288, 0, 524288.
    if (posicao !== '0' && esquecer-- > 0) return rota.fulfill({ status: 404, json: { erro: 'O envio se perdeu.' } });
    return rota.fulfill({ json: { envio: 'e1', anexo: { id: 'a1' } } });
  });
  await abrir(page);
  expect(await page.evaluate('enviar(600_000, async () => {})')).toBe('a1');
  expect(posicoes).toEqual(['0', '524288', '0', '524288']);
  // Infinity minus one is still Infinity, so every later part fails and the send has to give up by
  // itself.
  esquecer = Number.POSITIVE_INFINITY;
  expect(await page.evaluate('enviar(600_000, async () => {})')).toBe('O envio se perdeu.');
  await page.unroute('**/api/**');
  await page.route('**/api/**', (rota) => rota.abort());
  expect(await page.evaluate('enviar(1, async () => {})')).toBe('Falha ao enviar o arquivo. Confira a conexão.');
});

test('uma recusa diz por quê, uma linha muda não segura o envio para sempre, e quem desiste não ouve nada', async ({
  page,
}) => {
  await pararRelogio(page);
  const respostas = [
    { status: 413, json: { erro: 'A sala está cheia.' } },
    { status: 413, body: '<html>' },
    { status: 200, body: '' },
  ];
  await page.route('**/api/**', (rota) => {
    const resposta = respostas.shift();
    // The fourth request finds the array empty and gets no answer at all, which leaves it hanging
    // for the silence case.
    return resposta ? rota.fulfill(resposta) : undefined;
  });
  await abrir(page);
  expect(await page.evaluate('enviar(1)')).toBe('A sala está cheia.');
  expect(await page.evaluate('enviar(1)')).toContain('limite do proxy');
  expect(await page.evaluate('enviar(1)')).toBe('Falha ao enviar o arquivo. Confira a conexão.');
  // `void` keeps `evaluate` from waiting for the promise, which could not settle before the clock
  // moves.
  await page.evaluate('void (window.mudo = enviar(1))');
  await page.clock.fastForward(61_000);
  expect(await page.evaluate('mudo')).toBe('Falha ao enviar o arquivo. Confira a conexão.');
  await page.evaluate('void (window.largado = enviar(600_000), desistir.abort())');
  expect(await page.evaluate('largado')).toBe('cancelado');
  // The signal stays aborted, so even a new send ends as cancelled.
  expect(await page.evaluate('enviar(1)')).toBe('cancelado');
});
