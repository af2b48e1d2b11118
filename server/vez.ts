import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { Configuracao } from '../shared/config.ts';
import type { Contas } from '../shared/contas/index.ts';
import type { Turnos } from '../shared/turnos.ts';
import { donoDoPedido } from './endereco.ts';
import { CALMA } from './limites.ts';
import { tokenDaRequisicao } from './sessao.ts';

interface Opcoes {
  contas: Contas;
  config: Configuracao;
  turnos: Turnos;
}

/** Cada pedido HTTP passa a esperar a vez de quem o fez, antes de qualquer um que já atenda neste servidor. */
export function atenderPorVez(server: Server, { contas, config, turnos }: Opcoes): void {
  server.on('connection', turnos.aoChegar);
  const atendem = server.listeners('request');
  server.removeAllListeners('request');
  server.on('request', async (req: IncomingMessage, res: ServerResponse) => {
    // Quem entrou é uma pessoa só, por mais aparelhos que tenha.
    const conta = contas.sessoes.donoDaSessao(tokenDaRequisicao(req, config));
    const quem = conta ?? donoDoPedido(req, config);
    if (turnos.cheio(quem)) {
      res.writeHead(429, { 'Content-Type': 'application/json' }).end(JSON.stringify({ erro: CALMA }));
      return;
    }
    await turnos.vez(quem, !conta);
    // Quem foi embora levou o corpo do pedido.
    if (req.socket.destroyed) return;
    for (const atender of atendem) atender.call(server, req, res);
  });
}
