import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { montar } from './server/montagem.ts';
import { ehPrograma } from './server/raiz.ts';
import { guardarSoParaSi } from './server/so-para-si.ts';
import { conectarRedis } from './server/tempo-real.ts';
import { loadConfig } from './shared/config.ts';
import { versao } from './shared/db/index.ts';
import { criarLog, mensagemDe, pilhaDe } from './shared/log.ts';

/** O tempo para os clientes saírem sozinhos, antes de a conexão cair. */
const SAIDA_DOS_CLIENTES_MS = 1500;
const SAIDA_FORCADA_MS = 10_000;
/** Depois de uma queda todos voltam juntos, cada um com várias conexões. O sistema ainda corta em `somaxconn`. */
const CONEXOES_NA_PORTA = 8192;

export const config = loadConfig();
export const log = criarLog(config.nodeEnv === 'production');
const principal = ehPrograma(import.meta.url);
let encerrando = false;

for (const aviso of config.avisos) log('warn', aviso);
const montagem = comecar();
export const { app, server, io, db, contas, salas, canais, voz, anexos, midia, exclusoes, transmissoes, amigos } =
  montagem;
export const { correio, estatisticas, tempoReal } = montagem;

// Um disco cheio, ou quem lia o log e se foi: perdem-se linhas, e o servidor continua.
for (const saida of [process.stdout, process.stderr]) saida.on('error', () => {});
process.on('unhandledRejection', (falha) => log('error', 'unhandledRejection', { err: pilhaDe(falha) }));

function comecar() {
  try {
    if (principal) guardarSoParaSi(config.dbPath, log);
    return montar(config, log, () => encerrando);
  } catch (falha) {
    if (!principal) throw falha;
    // Com código, o erro é do sistema ou do SQLite; sem ele, é um defeito, que se acha pela pilha.
    const err = falha instanceof Error && 'code' in falha ? mensagemDe(falha) : pilhaDe(falha);
    log('error', `não consegui subir com o que DB_PATH aponta, ${config.dbPath}`, { err });
    process.exit(1);
  }
}

export async function listen(): Promise<Server> {
  await conectarRedis(io, config.redisUrl, log, tempoReal.aoPerderAvisos);
  return new Promise((pronto) => {
    server.on('error', (falha: NodeJS.ErrnoException) => {
      if (falha.code === 'EADDRINUSE') log('warn', `porta ${config.port} já em uso — assumindo servidor ativo`);
      else log('error', 'erro no servidor', { err: pilhaDe(falha) });
      // Dentro do aplicativo, a porta ocupada quer dizer que já há um servidor; sozinho, é o fim.
      if (principal && !server.listening) process.exit(1);
    });
    server.listen({ port: config.port, host: config.host, backlog: CONEXOES_NA_PORTA }, () => {
      const { port } = server.address() as AddressInfo;
      log('info', `Quorbel ouvindo em http://${config.host}:${port}`, {
        socketPath: config.socketPath,
        version: config.version,
        banco: config.dbPath,
        schema: versao(db),
        origins: config.allowedOrigins.length > 0 ? config.allowedOrigins : ['(a própria)'],
        turn: config.ice.turnUrls.length > 0 ? 'efêmero' : 'desligado',
        musica: montagem.musica ? 'ligada' : 'desligada',
        email: correio.configurado ? 'smtp' : 'desligado',
        doacoes: montagem.mercadoPago ? 'mercado pago' : 'pix manual',
      });
      exclusoes.continuar();
      pronto(server);
    });
  });
}

/** A saída em ordem, com a versão nova já no ar ao lado desta. */
export function shutdown(sinal: string): void {
  if (encerrando) return;
  encerrando = true;
  log('info', `recebi ${sinal} — encerrando`);
  for (const relogio of montagem.relogios) relogio.parar();
  montagem.musica?.encerrarTudo();
  montagem.passagem.salvarPassagem();
  tempoReal.aoTrocarDeVersao();
  // Só às conexões deste processo: com Redis, as das outras instâncias não têm para onde ir.
  io.local.emit('servidor:trocando');

  setTimeout(() => {
    log('warn', 'encerramento forçado após timeout');
    process.exit(0);
  }, SAIDA_FORCADA_MS).unref();
  setTimeout(async () => {
    // Uma conexão parada segura o servidor aberto; a que termina um pedido agora também vira uma.
    const ociosas = setInterval(() => server.closeIdleConnections(), 50);
    await io.close();
    clearInterval(ociosas);
    // O que importava já está gravado.
    await montagem.fecharBanco().catch(() => {});
    log('info', 'encerrado');
    process.exit(0);
  }, SAIDA_DOS_CLIENTES_MS);
}

if (principal) {
  for (const sinal of ['SIGTERM', 'SIGINT']) process.on(sinal, () => shutdown(sinal));
  // Os envios que ainda chegavam e a música não continuam sem este processo, nem depois de uma saída forçada ou de uma exceção.
  process.on('exit', () => {
    for (const { pasta } of [anexos, midia]) pasta.largarTemporarios();
    montagem.musica?.encerrarTudo();
  });
  listen().catch((falha) => {
    log('error', 'falha ao subir', { err: pilhaDe(falha) });
    process.exit(1);
  });
}
