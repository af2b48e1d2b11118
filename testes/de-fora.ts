import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Buscar } from '../shared/atividades/index.ts';

/** O que um serviço responde: um JSON, um status sem nada que preste, ou o que o teste fizer com a resposta. */
type Resposta = object | number | ((res: ServerResponse) => void);

/**
 * Os serviços que esta máquina não alcança, num servidor só. `servicos` diz o que cada endereço responde, sem o
 * `https://`; o que não está lá responde 404. Os pedidos ficam em `pedidos`, na ordem.
 */
export async function subirServicosDeFora(servicos: Record<string, (pergunta: URLSearchParams) => Resposta>) {
  const pedidos: string[] = [];
  const servidor = createServer((req, res) => {
    const { pathname, search, searchParams } = new URL(req.url ?? '', 'http://x');
    pedidos.push(pathname.slice(1) + search);
    const resposta = servicos[pathname.slice(1)]?.(searchParams) ?? 404;
    if (typeof resposta === 'function') resposta(res);
    else if (typeof resposta === 'number') res.writeHead(resposta, { 'content-type': 'text/html' }).end('<h1>Ops</h1>');
    else res.setHeader('content-type', 'application/json').end(JSON.stringify(resposta));
  });
  await new Promise<void>((pronto) => servidor.listen(0, '127.0.0.1', pronto));
  const { port } = servidor.address() as AddressInfo;
  const buscar: Buscar = (endereco, opcoes) =>
    fetch(String(endereco).replace('https://', `http://127.0.0.1:${port}/`), opcoes);
  return {
    servicos,
    pedidos,
    buscar,
    /** O que se pediu desde a última vez, sem a pergunta. */
    caminhos: () => pedidos.splice(0).map((pedido) => pedido.replace(/\?.*/, '')),
    fechar(): Promise<void> {
      servidor.closeAllConnections();
      return new Promise((pronto) => servidor.close(() => pronto()));
    },
  };
}

export type ServicosDeFora = Awaited<ReturnType<typeof subirServicosDeFora>>;
