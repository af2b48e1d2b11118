import type { Page } from '@playwright/test';
import { abrirSiteAsPaginas } from '../shell/site.ts';

type Pedido = Record<string, unknown>;
type AntesDeIr = (pedido: Pedido, responder: (mudanca: { requestHeaders?: Record<string, string> }) => void) => void;

/**
 * A mídia que uma página pede passa pela casca, como no Electron: cada pedido e cada passo de um redirecionamento, com os
 * cabeçalhos que o passo anterior levou.
 */
export async function pedirMidiaPelaCasca(
  page: Page,
  { site, paginas, token }: { site: string; paginas: readonly string[]; token: () => string | null },
): Promise<void> {
  let antesDeIr: AntesDeIr = (_pedido, responder) => responder({});
  const webRequest = {
    onBeforeSendHeaders(_filtro: unknown, fazer: AntesDeIr) {
      antesDeIr = fazer;
    },
    onHeadersReceived() {},
  };
  abrirSiteAsPaginas({ session: { webRequest } as never, site, paginas, pagina: () => ({ id: 1 }), token });

  const depurador = await page.context().newCDPSession(page);
  const { frameTree } = await depurador.send('Page.getFrameTree');
  const levados = new Map<string, Record<string, string>>();
  depurador.on('Fetch.requestPaused', ({ requestId, redirectedRequestId = '', frameId, resourceType, request }) => {
    const daJanela = frameId === frameTree.frame.id;
    const cabecalhos = levados.get(redirectedRequestId) ?? request.headers;
    const pedido = {
      url: request.url,
      method: request.method,
      resourceType: resourceType.toLowerCase(),
      requestHeaders: cabecalhos,
      webContentsId: 1,
      frame: { url: page.url(), parent: daJanela ? null : {} },
    };
    antesDeIr(pedido, ({ requestHeaders = cabecalhos }) => {
      levados.set(requestId, requestHeaders);
      const headers = Object.entries(requestHeaders).map(([name, value]) => ({ name, value }));
      // Quem fecha a página no meio de um pedido não o espera.
      depurador.send('Fetch.continueRequest', { requestId, headers }).catch(() => {});
    });
  });
  const patterns = (['Image', 'Media'] as const).map((resourceType) => ({ urlPattern: 'http*', resourceType }));
  await depurador.send('Fetch.enable', { patterns });
}
