import type {
  OnBeforeSendHeadersListenerDetails,
  OnHeadersReceivedListenerDetails,
  Session,
  WebContents,
} from 'electron';
import { ehPaginaDoApp } from './janela.ts';

/** De onde um pedido das páginas do disco diz vir. */
const DO_DISCO = ['file://', 'null'];

/** O que faz do servidor um site que qualquer página pode ler; `*` não vale para o token. */
const ABERTO: Readonly<Record<string, string>> = {
  'access-control-allow-origin': '*',
  'access-control-allow-headers': '*, Authorization',
  'access-control-allow-methods': '*',
  'access-control-expose-headers': '*',
  'access-control-max-age': '7200',
};

type Cabecalhos<Valor> = Readonly<Record<string, Valor>>;

const sem = <Valor>(cabecalhos: Cabecalhos<Valor>, fora: (nome: string) => boolean): Record<string, Valor> =>
  Object.fromEntries(Object.entries(cabecalhos).filter(([nome]) => !fora(nome.toLowerCase())));

/** Para o servidor, o pedido não vem de página nenhuma. */
export const semOrigem = (cabecalhos: Cabecalhos<string>): Record<string, string> =>
  sem(cabecalhos, (nome) => nome === 'origin');

const semToken = (cabecalhos: Cabecalhos<string>): Record<string, string> =>
  sem(cabecalhos, (nome) => nome === 'authorization');

/** A mesma resposta, legível para a página. A pergunta que o navegador faz antes de um pedido é sempre aceita. */
export function respostaAberta(
  metodo: string,
  cabecalhos: Cabecalhos<string[]> = {},
): { responseHeaders: Record<string, string | string[]>; statusLine?: string } {
  const responseHeaders = { ...sem(cabecalhos, (nome) => nome.startsWith('access-control-')), ...ABERTO };
  return metodo === 'OPTIONS' ? { responseHeaders, statusLine: 'HTTP/1.1 200 OK' } : { responseHeaders };
}

interface Opcoes {
  session: Pick<Session, 'webRequest'>;
  /** O endereço do servidor, sem barra no fim. */
  site: string;
  paginas: readonly string[];
  /** A página da janela principal, a única que tem conta. */
  pagina: () => Pick<WebContents, 'id'> | undefined;
  /** O token de quem entrou nela. */
  token: () => string | null;
}

/** Tudo o que sai pela rede: um pedido ao site pode acabar noutro lugar, e é lá que ele precisa chegar sem o token. */
const NA_REDE = { urls: ['http://*/*', 'https://*/*', 'ws://*/*', 'wss://*/*'] };
/** O que a página pede por um endereço, sem poder pôr cabeçalhos. */
const DE_MIDIA: readonly OnBeforeSendHeadersListenerDetails['resourceType'][] = ['image', 'media'];

/**
 * As páginas do aplicativo vêm do disco, e o servidor não conhece essa origem. Quem responde por elas é a casca: só pelas
 * janelas dela, e só com o próprio servidor, que continua fechado aos outros. Às imagens, aos vídeos e aos sons que a
 * janela principal pede a ele, a casca também põe o token, e o navegador os busca aos pedaços, quando fazem falta.
 */
export function abrirSiteAsPaginas({ session: { webRequest }, site, paginas, pagina, token }: Opcoes): void {
  const raiz = new URL(`${site}/`);
  /**
   * O nome do site cabe no endereço de outro, e outra porta é outro servidor. Uma barra escrita em código o proxy desfaz
   * antes de escolher a quem entregar: `/quorbel/..%2Fvizinho` é do vizinho.
   */
  function ehDoSite(url: string): boolean {
    const { origin, pathname } = new URL(url.replace(/^ws/, 'http'));
    return origin === raiz.origin && pathname.startsWith(raiz.pathname) && !/%(2f|5c)/i.test(pathname);
  }
  type Pedido = Pick<OnBeforeSendHeadersListenerDetails, 'url' | 'initiatorOrigin' | 'frame'>;
  const ehNosso = ({ url, initiatorOrigin, frame }: Pedido): boolean =>
    ehDoSite(url) &&
    (!initiatorOrigin || DO_DISCO.includes(initiatorOrigin)) &&
    (!frame || ehPaginaDoApp(frame.url, paginas));
  /** Só o documento da janela: o que houver dentro dele, ou noutra, não tem conta. */
  const levaToken = ({ resourceType, webContentsId, frame }: OnBeforeSendHeadersListenerDetails): boolean =>
    DE_MIDIA.includes(resourceType) && frame?.parent === null && webContentsId === pagina()?.id;

  webRequest.onBeforeSendHeaders(NA_REDE, (detalhes, responder) => {
    const { url, requestHeaders } = detalhes;
    if (!ehDoSite(url)) return responder({ requestHeaders: semToken(requestHeaders) });
    if (!ehNosso(detalhes)) return responder({});
    const meu = levaToken(detalhes) ? token() : null;
    responder({ requestHeaders: { ...semOrigem(requestHeaders), ...(meu && { Authorization: `Bearer ${meu}` }) } });
  });
  webRequest.onHeadersReceived(NA_REDE, (detalhes: OnHeadersReceivedListenerDetails, responder) => {
    responder(ehNosso(detalhes) ? respostaAberta(detalhes.method, detalhes.responseHeaders) : {});
  });
}
