/*
 * Plays a share of the people inside a child process, driven by messages from its parent. People
 * either come back once, as after a dropped connection, or stay in their rooms as readers; those
 * readers later take turns writing. Each text is its own sending time, which is how a reader works
 * out the delay. The readers and the running totals are shared by the whole process, so reading
 * has to be requested before conversation.
 */
import { Agent, get } from 'node:http';
import { setTimeout as esperar } from 'node:timers/promises';
import type { Socket } from 'socket.io-client';
import { COOKIE } from '../../server/sessao.ts';
import { abrirSocket } from '../../testes/tempo-real.ts';
import { type Leitura, lerComoPagina, type Pedido, type Pessoa } from './gente.ts';

const VOLTA_MAX_MS = 500;
const MINUTO_MS = 60_000;
/** Quem escreve uma frase avisa duas vezes que está digitando. */
const ENTRE_AVISOS_MS = 2100;

async function entrar(porta: number, { token, salaId }: Pessoa): Promise<Socket> {
  // Como num navegador: de um endereço só, quem o cookie não apresenta espera a vez.
  const socket = abrirSocket(`http://127.0.0.1:${porta}`, {}, { cookie: `${COOKIE}=${token}` });
  // Both outcomes are awaited, so a refused connection rejects here instead of leaving the parent
  // waiting for an answer.
  await new Promise<void>((pronto, falhar) => socket.once('connect', pronto).once('connect_error', falhar));
  const { ok } = await socket.emitWithAck('sala:entrar', { salaId });
  if (!ok) throw new Error('a sala não abriu');
  return socket;
}

/** O que a página faz quando a conexão volta. */
async function voltar(porta: number, pessoa: Pessoa): Promise<void> {
  // Spreads the returns over half a second, so they do not all land in the same instant.
  await new Promise((pronto) => setTimeout(pronto, Math.random() * VOLTA_MAX_MS));
  const agent = new Agent({ keepAlive: true });
  const headers = { authorization: `Bearer ${pessoa.token}`, 'accept-encoding': 'gzip' };
  const buscar = (caminho: string) =>
    new Promise<void>((pronto, falhar) => {
      const pedido = get(`http://127.0.0.1:${porta}/api${caminho}`, { agent, headers }, (resposta) => {
        // The body is thrown away but must be drained, since 'end' does not fire on an unread
        // response. A status other than 200 rejects before that, and the later resolve changes
        // nothing.
        resposta.resume().once('end', pronto);
        if (resposta.statusCode !== 200) falhar(new Error(`${caminho}: ${resposta.statusCode}`));
      });
      pedido.once('error', falhar);
    });
  await entrar(porta, pessoa);
  const sala = `/salas/${pessoa.salaId}`;
  await Promise.all(['/salas', sala, `${sala}/mensagens`].map(buscar));
  // Closes only the HTTP connections; the socket opened above stays in the room.
  agent.destroy();
}

let leitura: Leitura = { demoras: [], bytes: 0 };
const leitores: { socket: Socket; salaId: string }[] = [];
async function ler(porta: number, pessoa: Pessoa): Promise<void> {
  const socket = await entrar(porta, pessoa);
  leitores.push({ socket, salaId: pessoa.salaId });
  lerComoPagina(socket);
  socket.on('chat:mensagem', ({ mensagem }) => leitura.demoras.push(Date.now() - Number(mensagem.texto)));
  socket.io.engine.on('packet', ({ data }) => {
    leitura.bytes += data?.length ?? 0;
  });
}

let conversa: ReturnType<typeof setInterval> | undefined;
function conversar(digitando: boolean): void {
  // A new request replaces the previous rhythm, so two conversations never overlap their timers.
  clearInterval(conversa);
  let vez = 0;
  // The minute is divided among the readers: with 250 of them a tick comes every 240 ms, and each
  // one writes once a minute. The typing notices hold a message back for 4.2 s, but ticks do not
  // wait for each other, so the rate stays the same.
  conversa = setInterval(async () => {
    const { socket, salaId } = leitores[vez++ % leitores.length] as (typeof leitores)[number];
    for (let avisos = 0; digitando && avisos < 2; avisos++) {
      socket.emit('chat:digitando', { salaId });
      await esperar(ENTRE_AVISOS_MS);
    }
    socket.emit('chat:enviar', { salaId, texto: String(Date.now()) });
  }, MINUTO_MS / leitores.length);
}

process.on('disconnect', () => process.exit());
process.on('message', async (pedido: Pedido) => {
  if (pedido.fazer === 'contar') {
    process.send?.(leitura);
    // A fresh object starts the next count; the listeners read the variable each time, so they
    // follow the swap.
    leitura = { demoras: [], bytes: 0 };
    return;
  }
  if (pedido.fazer === 'conversar') {
    conversar(pedido.digitando);
    process.send?.('pronto');
    return;
  }
  const { porta, pessoas } = pedido;
  // If one person fails, the rejection goes unhandled and Node ends this process with an error
  // status, which the parent is listening for.
  await Promise.all(pessoas.map((pessoa) => (pedido.fazer === 'ler' ? ler : voltar)(porta, pessoa)));
  process.send?.('pronto');
});
