import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import type { Configuracao } from '../shared/config.ts';
import type { Contas } from '../shared/contas/index.ts';
import type { Turnos } from '../shared/turnos.ts';
import { donoDoPedido } from './endereco.ts';
import { tokenDaRequisicao } from './sessao.ts';

/** Navegadores e proxies esperam a resposta antes de pedir outra coisa, e num pedaço só caberiam milhares de pedidos. */
const POR_CONEXAO_MAX = 10;

export interface OpcoesDaVez {
  contas: Contas;
  config: Configuracao;
  turnos: Turnos;
}

/** Quem entrou é uma pessoa só, por mais aparelhos que tenha. */
function deQuem(req: IncomingMessage, { contas, config }: OpcoesDaVez): [quem: string, semConta: boolean] {
  const conta = contas.sessoes.donoDaSessao(tokenDaRequisicao(req, config));
  return [conta ?? donoDoPedido(req, config), !conta];
}

/** Acaba quando chega a vez de quem fez o pedido. */
export const vezDoPedido = (req: IncomingMessage, opcoes: OpcoesDaVez): Promise<void> =>
  opcoes.turnos.vez(...deQuem(req, opcoes));

/** Cada pedido HTTP passa a esperar a vez de quem o fez, antes de qualquer um que já atenda neste servidor. */
export function atenderPorVez(server: Server, opcoes: OpcoesDaVez): void {
  server.on('connection', opcoes.turnos.aoChegar);
  const atendem = server.listeners('request');
  server.removeAllListeners('request');
  const semResposta = new WeakMap<Socket, number>();
  const somar = (socket: Socket, mais: 1 | -1): number => {
    const agora = (semResposta.get(socket) ?? 0) + mais;
    semResposta.set(socket, agora);
    return agora;
  };
  server.on('request', async (req: IncomingMessage, res: ServerResponse) => {
    const { socket } = req;
    // O que veio junto com o pedido a mais ainda chega aqui.
    if (socket.destroyed) return;
    res.once('close', () => somar(socket, -1));
    if (somar(socket, 1) > POR_CONEXAO_MAX) {
      socket.destroy();
      return;
    }
    await vezDoPedido(req, opcoes);
    // Quem foi embora levou o corpo do pedido.
    if (socket.destroyed) return;
    for (const atender of atendem) atender.call(server, req, res);
  });
}
