import type { EventEmitter } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { Server } from 'socket.io';
import type { Configuracao } from '../shared/config.ts';

/** O que a biblioteca de transporte põe no pedido que vira um WebSocket; o teste ao lado acusa quando isto muda. */
interface PedidoDeWebSocket extends IncomingMessage {
  websocket?: Pick<EventEmitter, 'on' | 'removeAllListeners'> & { terminate(): void };
}

const QUADROS = ['message', 'ping', 'pong'];
/** Respostas a quem confere a linha, e o que os outros limites ainda leem para recusar. */
const DE_SOBRA = { deUmaVez: 1000, porSegundo: 20 } as const;

/**
 * Num pedaço só da rede cabem dez mil quadros vazios, e o servidor os lê todos antes de atender outra pessoa. Quem manda
 * muito mais do que os outros limites deixam passar é cortado aqui, antes de dizer quem é e também depois de despedido.
 */
export function cortarEnxurradas(io: Server, { limits }: Pick<Configuracao, 'limits'>): void {
  const deUmaVez = limits.eventosBurst + limits.signalBurst + DE_SOBRA.deUmaVez;
  const cadaMs = 1000 / (limits.eventosPerSec + limits.signalPerSec + DE_SOBRA.porSegundo);

  function vigiar({ websocket }: PedidoDeWebSocket): void {
    if (!websocket) return;
    // Quando o que já veio teria chegado, no ritmo certo. Cada conexão parada guarda só este número.
    let emDia = 0;
    const contar = () => {
      const agora = performance.now();
      emDia = Math.max(emDia, agora) + cadaMs;
      if (emDia - agora <= deUmaVez * cadaMs) return;
      websocket.terminate();
      // O resto do pedaço ainda se lê, mas já não é para ninguém.
      for (const quadro of QUADROS) websocket.removeAllListeners(quadro);
    };
    for (const quadro of QUADROS) websocket.on(quadro, contar);
  }
  // Ele existe logo depois dos cabeçalhos, e antes do primeiro quadro.
  io.engine.on('headers', (_cabecalhos: object, req: PedidoDeWebSocket) => process.nextTick(vigiar, req));
}
