/*
 * Checks which requests leave the shell with the account token. A valid image request is the base,
 * and each refused case changes one field of it: the address, the resource type, the window, the
 * frame or the origin. The token comes in through the bridge and is gone once the window navigates
 * to the sign-in page.
 */
import { pathToFileURL } from 'node:url';
import { afterEach, expect, test } from 'vitest';
import { abrirCasca, fecharCascas } from '../testes/casca.ts';

afterEach(fecharCascas);

test('o token que a página dá só vai nas imagens e nos sons dela, ao site exato, e acaba com ela', async () => {
  const casca = await abrirCasca({ ambiente: { QUORBEL_SITE: 'https://quorbel.test/app/' } });
  await casca.aprontar();
  const ponte = await casca.ponte();
  const pagina = pathToFileURL(casca.janela().cargas[0] ?? '').href;
  const frame = { url: pagina, parent: null };
  const foto = { url: 'https://quorbel.test/app/api/anexos/1', resourceType: 'image', webContentsId: 1, frame };

  // Passes one request through the listener and returns the Authorization it would carry. The
  // Range header must survive in every case, or media could not be fetched in pieces.
  function levou(pedido: object): string | undefined {
    let levados: Record<string, string> = {};
    const requestHeaders = { Range: 'bytes=0-' };
    casca.sistema.antesDePedir?.({ ...foto, requestHeaders, ...pedido }, (resposta: { requestHeaders?: object }) => {
      levados = { ...requestHeaders, ...resposta.requestHeaders };
    });
    expect(levados.Range).toBe('bytes=0-');
    return levados.Authorization;
  }

  expect(levou({})).toBeUndefined();
  await ponte.usarToken('da Ana');
  expect([levou({}), levou({ resourceType: 'media' })]).toEqual(['Bearer da Ana', 'Bearer da Ana']);
  // '/app/../outro' is resolved to '/outro' and fails the path prefix. '/app/..%2Foutro' keeps the
  // prefix, so only the check for encoded slashes turns it down.
  const semToken: object[] = [
    ...[
      'https://quorbel.test:8443/app/api/anexos/1',
      'http://quorbel.test/app/api/anexos/1',
      'https://quorbel.test/apps/1',
      'https://quorbel.test/app/../outro',
      'https://quorbel.test/app/..%2Foutro',
      'https://quorbel.test/app/..%5coutro',
      'https://quorbel.test.outro.test/app/1',
      'https://quorbel.test@outro.test/app/1',
      'https://outro.test/?https://quorbel.test/app/1',
    ].map((url) => ({ url })),
    { resourceType: 'xhr' },
    { resourceType: 'subFrame' },
    { webContentsId: 2 },
    { webContentsId: undefined },
    { frame: null },
    { frame: { url: 'https://outro.test/', parent: null } },
    { frame: { url: pagina, parent: frame } },
    { initiatorOrigin: 'https://outro.test' },
  ];
  for (const pedido of semToken) expect(levou(pedido), JSON.stringify(pedido)).toBeUndefined();

  await ponte.usarToken('da Bia');
  expect(levou({ initiatorOrigin: 'file://' })).toBe('Bearer da Bia');
  // Quem sai da conta vai à página de entrar.
  casca.janela().navegar(pagina.replace('app.', 'entrar.'));
  expect(levou({})).toBeUndefined();
});
