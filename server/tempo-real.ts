import type { Server as ServidorHttp } from 'node:http';
import { createRequire } from 'node:module';
import { Server } from 'socket.io';
import type { Configuracao } from '../shared/config.ts';
import type { Contas } from '../shared/contas/index.ts';
import { type Log, mensagemDe } from '../shared/log.ts';
import { criarDesconhecidos } from './desconhecidos.ts';
import { cortarEnxurradas } from './enxurrada.ts';
import { podeUsarCookie } from './origem.ts';

const ESPERA_DO_REDIS_MS = 5000;

/** O servidor de tempo real, sobre o mesmo servidor HTTP. */
export function criarTempoReal(
  server: ServidorHttp,
  { config, contas, encerrando }: { config: Configuracao; contas: Contas; encerrando: () => boolean },
): Server {
  const desconhecidos = criarDesconhecidos(config, contas);
  const io = new Server(server, {
    path: config.socketPath,
    maxHttpBufferSize: config.limits.maxSignalBytes,
    pingInterval: 20_000,
    pingTimeout: 25_000,
    // A página do aplicativo vem de outra origem, com o próprio token: o cookie é que não vai com qualquer uma.
    cors: ({ headers }, pronto) => pronto(null, { origin: true, credentials: podeUsarCookie(headers, config) }),
    allowRequest(req, pronto) {
      // Em JSONP a resposta é um programa, que qualquer site carrega com o cookie, sem `Origin`, e lê.
      const comoPrograma = new URL(req.url ?? '', 'http://x').searchParams.has('j');
      // Quem voltasse a esta versão, de saída, acharia nela a própria conexão de antes ainda na chamada.
      pronto(null, !comoPrograma && !encerrando() && desconhecidos.cabe(req));
    },
  });
  desconhecidos.vigiar(io);
  cortarEnxurradas(io, config);
  return io;
}

/**
 * Com Redis, um aviso alcança as conexões de todas as instâncias; sem ele, o servidor segue sozinho. Enquanto ele está
 * fora os avisos entre elas se perdem, e `aoVoltar` corre quando já chegam de novo.
 */
export async function conectarRedis(io: Server, url: string, log: Log, aoVoltar: () => void): Promise<void> {
  if (!url) return;
  let conectado = false;
  const clientes: { destroy(): void }[] = [];
  try {
    const exigir = createRequire(import.meta.url);
    const { createClient } = exigir('redis') as typeof import('redis');
    const { createAdapter } = exigir('@socket.io/redis-adapter') as typeof import('@socket.io/redis-adapter');
    const publicador = createClient({
      url,
      // Guardados para depois, os avisos encheriam a memória e chegariam todos de uma vez, velhos.
      disableOfflineQueue: true,
      socket: {
        connectTimeout: ESPERA_DO_REDIS_MS,
        // A primeira conexão falha logo; depois dela, uma queda tenta de novo para sempre.
        reconnectStrategy: (tentativas) => conectado && Math.min(tentativas * 100, 3000),
      },
    });
    const assinante = publicador.duplicate();
    const publicar = publicador.publish.bind(publicador);
    Object.assign(publicador, {
      publish: (...aviso: Parameters<typeof publicar>) => publicar(...aviso).catch(() => 0),
    });
    clientes.push(publicador, assinante);
    // Um erro que ninguém ouve derrubaria o processo.
    for (const cliente of [publicador, assinante]) {
      cliente.on('error', (falha) => {
        if (conectado) log('warn', 'conexão com o Redis falhou', { err: mensagemDe(falha) });
      });
      cliente.on('ready', () => {
        if (conectado) aoVoltar();
      });
    }
    // Um endereço que aceita a conexão e nunca responde seguraria a subida para sempre.
    const prazo = new Promise<never>((_, falhar) => {
      setTimeout(() => falhar(new Error('o Redis não respondeu')), ESPERA_DO_REDIS_MS).unref();
    });
    await Promise.race([prazo, Promise.all([publicador.connect(), assinante.connect()])]);
    conectado = true;
    io.adapter(createAdapter(publicador, assinante));
    log('info', 'adapter Redis conectado');
  } catch (falha) {
    for (const cliente of clientes) {
      try {
        cliente.destroy();
      } catch {
        // Já estava fechado.
      }
    }
    log('error', 'adapter Redis indisponível — seguindo em instância única', { err: mensagemDe(falha) });
  }
}
