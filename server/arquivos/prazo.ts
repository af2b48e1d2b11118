import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { recusarNoMeio } from './receber.ts';

const HORA_MS = 3_600_000;
const JANELA_MS = 60_000;
/** Menos que isto num minuto não é uma conexão lenta: é uma que parou, ou que só quer ocupar lugar. */
const MINIMO_POR_JANELA = 16 * 1024;

const temCorpo = ({ headers }: IncomingMessage): boolean =>
  headers['transfer-encoding'] !== undefined || Number(headers['content-length'] ?? 0) > 0;

/**
 * O prazo de um pedido que ainda chega. O do Node, de cinco minutos para o pedido inteiro, cortaria um arquivo grande
 * numa conexão lenta; aqui o que continua chegando tem o tempo de que precisa, e o que parou não.
 */
export function darPrazo(server: Server, janelaMs = JANELA_MS): void {
  server.requestTimeout = 24 * HORA_MS;
  server.prependListener('request', (req: IncomingMessage, res: ServerResponse) => {
    if (!temCorpo(req)) return;
    let vistos = req.socket.bytesRead;
    const relogio = setInterval(() => {
      const recebidos = req.socket.bytesRead - vistos;
      vistos += recebidos;
      if (req.complete) parar();
      else if (recebidos < MINIMO_POR_JANELA) recusarNoMeio(req, res, 408, 'O envio parou no caminho. Tente de novo.');
    }, janelaMs);
    const parar = () => {
      clearInterval(relogio);
      req.socket.off('close', parar);
    };
    req.once('close', parar);
    // De um pedido já recusado, a conexão que cai é o único sinal.
    req.socket.once('close', parar);
  });
}
