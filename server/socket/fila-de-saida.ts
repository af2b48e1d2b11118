import type { Server } from 'socket.io';
import type { Log } from '../../shared/log.ts';
import { sobras } from '../por-ler.ts';
import type { Conexao, Conexoes } from './conexoes.ts';

/** Quem é só lento volta com uma conexão nova, e a página busca de uma vez o que perdeu. */
const POR_LER_MAX = 4 * 1024 * 1024;
/** O mesmo, por todas as conexões de uma pessoa: cada uma delas poderia ficar sempre quase cheia. */
const POR_PESSOA_MAX = 8 * 1024 * 1024;
/** Depois de tanto mandado se olha de novo para todas: com um relógio, muitos juntos pediriam tudo entre duas vezes. */
const ENTRE_OLHADAS = 64 * 1024 * 1024;

type Linha = Conexao['conn'];

/** O que a biblioteca não mostra: a fila, e o WebSocket, que ainda guarda o que já recebeu dela. */
interface PorDentro {
  writeBuffer: readonly { data?: string | Buffer }[];
  transport: { socket?: { bufferedAmount: number; terminate(): void } };
}
const porDentro = (linha: Linha) => linha as unknown as PorDentro;

/** Já, e não depois da despedida: ela esperaria a vez atrás de tudo o que não foi lido. */
function cortar(linha: Linha, log: Log): void {
  log('warn', 'conexão cortada: não lê o que recebe');
  linha.close(true);
  porDentro(linha).transport.socket?.terminate();
}

function guardado({ conn }: Conexao): number {
  const { writeBuffer, transport } = porDentro(conn);
  return writeBuffer.reduce((soma, { data = '' }) => soma + data.length, transport.socket?.bufferedAmount ?? 0);
}

function cortarQuemNaoLe(conexoes: Conexoes, log: Log): void {
  for (const id of conexoes.contas()) {
    for (const { conn } of sobras(conexoes.da(id), guardado, POR_PESSOA_MAX)) cortar(conn, log);
  }
}

/** O transporte guarda tudo o que o cliente ainda não leu: quem pede e nunca lê esgotaria a memória. */
export function vigiarFilasDeSaida(io: Server, conexoes: Conexoes, log: Log): void {
  let mandado = 0;
  io.engine.on('connection', (linha: Linha) => {
    let porLer = 0;
    linha.on('packetCreate', ({ data = '' }: { data?: string | Buffer }) => {
      mandado += data.length;
      if (mandado > ENTRE_OLHADAS) {
        mandado = 0;
        // Uma volta do laço pode atender centenas de conexões, e o fim dela já seria tarde.
        process.nextTick(cortarQuemNaoLe, conexoes, log);
      }
      const cabia = porLer <= POR_LER_MAX;
      porLer += data.length;
      if (!cabia || porLer <= POR_LER_MAX) return;
      // Quem está mandando este pacote ainda conta com ela.
      setImmediate(cortar, linha, log);
    });
    linha.on('flush', () => {
      porLer = 0;
    });
  });
}
