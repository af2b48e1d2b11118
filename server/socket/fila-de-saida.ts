import type { Server } from 'socket.io';
import type { Log } from '../../shared/log.ts';
import type { Conexao } from './conexoes.ts';

/** Quem é só lento volta com uma conexão nova, e a página busca de uma vez o que perdeu. */
const POR_LER_MAX = 4 * 1024 * 1024;

type Linha = Conexao['conn'];

/** Já, e não depois da despedida: ela esperaria a vez atrás de tudo o que não foi lido. */
function cortar(linha: Linha): void {
  linha.close(true);
  // Só o transporte por WebSocket tem um, que ainda guardaria o que já recebeu.
  const { socket } = linha.transport as unknown as { socket?: { terminate(): void } };
  socket?.terminate();
}

/** O transporte guarda tudo o que o cliente ainda não leu: quem pede e nunca lê esgotaria a memória. */
export function vigiarFilasDeSaida(io: Server, log: Log): void {
  io.engine.on('connection', (linha: Linha) => {
    let porLer = 0;
    linha.on('packetCreate', ({ data = '' }: { data?: string | Buffer }) => {
      const cabia = porLer <= POR_LER_MAX;
      porLer += data.length;
      if (!cabia || porLer <= POR_LER_MAX) return;
      log('warn', 'conexão cortada: não lê o que recebe');
      // Quem está mandando este pacote ainda conta com ela.
      setImmediate(cortar, linha);
    });
    linha.on('flush', () => {
      porLer = 0;
    });
  });
}
