import type { OnBeforeSendHeadersListenerDetails, OnHeadersReceivedListenerDetails, Session } from 'electron';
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
}

/**
 * As páginas do aplicativo vêm do disco, e o servidor não conhece essa origem. Quem responde por elas é a casca: só pelas
 * janelas dela, e só com o próprio servidor, que continua fechado aos outros.
 */
export function abrirSiteAsPaginas({ session: { webRequest }, site, paginas }: Opcoes): void {
  const filtro = { urls: [`${site}/*`, `${site.replace(/^http/, 'ws')}/*`] };
  function ehNosso({ initiatorOrigin, frame }: Pick<OnBeforeSendHeadersListenerDetails, 'initiatorOrigin' | 'frame'>) {
    return (!initiatorOrigin || DO_DISCO.includes(initiatorOrigin)) && (!frame || ehPaginaDoApp(frame.url, paginas));
  }
  webRequest.onBeforeSendHeaders(filtro, (detalhes, responder) => {
    responder(ehNosso(detalhes) ? { requestHeaders: semOrigem(detalhes.requestHeaders) } : {});
  });
  webRequest.onHeadersReceived(filtro, (detalhes: OnHeadersReceivedListenerDetails, responder) => {
    responder(ehNosso(detalhes) ? respostaAberta(detalhes.method, detalhes.responseHeaders) : {});
  });
}
