import { type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { connect, isIP, type Socket, type TcpNetConnectOpts } from 'node:net';
import { connect as connectTls } from 'node:tls';
import { lookupSeguro } from './enderecos.ts';

/** Abre a conexão com o servidor de um endereço. O nome dele se resolve pelo `lookup` que vem junto. */
export type Conectar = (destino: TcpNetConnectOpts & { host: string }, seguro: boolean) => Socket;

const conectarDeVerdade: Conectar = (destino, seguro) =>
  seguro ? connectTls({ ...destino, servername: isIP(destino.host) ? '' : destino.host }) : connect(destino);

/** O que os testes trocam: a máquina deles não tem internet, e a guarda continua de pé. */
export interface Rede {
  lookup?: TcpNetConnectOpts['lookup'];
  conectar?: Conectar;
}

export interface PedidoGuardado {
  metodo?: 'GET' | 'POST';
  cabecalhos: Record<string, string | number>;
  corpo?: Buffer;
  /** Corta o pedido e a resposta, estejam onde estiverem. */
  sinal: AbortSignal;
}

/**
 * Um pedido a um endereço que veio de alguém e já passou por `urlPermitida`. A conexão é só dele: uma guardada por
 * outra parte do servidor nunca teria passado pela conferência do nome.
 */
export function pedirGuardado(
  endereco: URL,
  { metodo = 'GET', cabecalhos, corpo, sinal }: PedidoGuardado,
  { lookup = lookupSeguro, conectar = conectarDeVerdade }: Rede = {},
): Promise<IncomingMessage> {
  const seguro = endereco.protocol === 'https:';
  const [request, defaultPort] = seguro ? [requestHttps, 443] : [requestHttp, 80];
  const host = endereco.hostname.replace(/^\[|\]$/g, '');
  const port = Number(endereco.port) || defaultPort;
  return new Promise((pronto, falhar) => {
    const createConnection = () => conectar({ host, port, lookup }, seguro);
    const opcoes = { method: metodo, headers: cabecalhos, signal: sinal, defaultPort, createConnection };
    const pedido = request(endereco, opcoes, pronto);
    pedido.on('error', (falha) => falhar(sinal.aborted ? new Error('Tempo esgotado') : falha));
    pedido.end(corpo);
  });
}
