import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import type { Configuracao } from '../shared/config.ts';
import type { Contas } from '../shared/contas/index.ts';
import type { Turnos } from '../shared/turnos.ts';
import { donoDoPedido } from './endereco.ts';
import { sobras } from './por-ler.ts';
import { tokenDaRequisicao } from './sessao.ts';

/** Navegadores e proxies esperam a resposta antes de pedir outra coisa, e num pedaço só caberiam milhares de pedidos. */
const POR_CONEXAO_MAX = 10;
const MIB = 1024 ** 2;
/** Quanto fica na memória das respostas que uma pessoa não lê, ou que não leem todas as que um endereço junta. */
const POR_LER_MAX = { comConta: 32 * MIB, semConta: 128 * MIB };
/** Contada em passos, a resposta que só começa não guarda mais do que as outras por ainda ter o cabeçalho. */
const PASSO = 20_000;

export interface OpcoesDaVez {
  contas: Contas;
  config: Configuracao;
  turnos: Turnos;
}

/** O que se comprime na hora, e por isso não diz o tamanho, espera inteiro fora da fila, ao lado do que o comprime. */
function porLer(res: ServerResponse): number {
  // Quem lê tudo o que já saiu não deixa nada à espera: uma página que só começa passa na frente dos que não leem.
  if (res.writableLength === 0) return 0;
  const comprimindo = res.hasHeader('Content-Encoding') && !res.hasHeader('Content-Length');
  return Math.ceil(res.writableLength / PASSO) * PASSO + (comprimindo ? MIB : 0);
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
  /**
   * As respostas que cada um ainda não leu até o fim, a que alguém leu por último no fim, e quantas se abriram desde que
   * se olhou para todas.
   */
  const abertas = new Map<string, { dela: Set<ServerResponse>; novas: number }>();
  function abrirResposta(res: ServerResponse, quem: string, semConta: boolean): void {
    const respostas = abertas.get(quem) ?? { dela: new Set(), novas: 0 };
    const { dela } = respostas;
    const cabem = semConta ? POR_LER_MAX.semConta : POR_LER_MAX.comConta;
    // Com milhares de pedidos que não acabam de chegar, olhar para todos a cada novo ocuparia o servidor.
    if (++respostas.novas > dela.size / 50) {
      respostas.novas = 0;
      // Das que guardam o mesmo tanto, sai a que ninguém lê há mais tempo.
      for (const parada of sobras([...dela].reverse(), porLer, cabem)) parada.destroy();
    }
    dela.add(res);
    abertas.set(quem, respostas);
    res.on('drain', () => {
      if (dela.delete(res)) dela.add(res);
    });
    res.once('close', () => {
      dela.delete(res);
      if (dela.size === 0) abertas.delete(quem);
    });
  }
  server.on('request', async (req: IncomingMessage, res: ServerResponse) => {
    const { socket } = req;
    // O que veio junto com o pedido a mais ainda chega aqui.
    if (socket.destroyed) return;
    res.once('close', () => somar(socket, -1));
    if (somar(socket, 1) > POR_CONEXAO_MAX) {
      socket.destroy();
      return;
    }
    // Atrás de outra na mesma conexão, a resposta ficaria inteira na memória, e para sempre se a conexão caísse.
    if (!res.socket) await new Promise((livre) => res.once('socket', livre));
    const dono = deQuem(req, opcoes);
    await opcoes.turnos.vez(...dono);
    // Quem foi embora levou o corpo do pedido.
    if (socket.destroyed) return;
    abrirResposta(res, ...dono);
    for (const atender of atendem) atender.call(server, req, res);
  });
}
