/*
 * Compares the project's real-time server with a bare socket.io transport in processor time per
 * message and memory per connection. Each server runs in its own child process, so its use can be
 * read apart from that of the clients here. The first round on the real server also captures the
 * packets that the bare one then replays, so it must come before any round on the bare one. After
 * that the measures alternate the two sides and compare their totals.
 */
import { fork } from 'node:child_process';
import { join } from 'node:path';
import type { Socket } from 'socket.io-client';
import { abrirSocket } from '../../testes/tempo-real.ts';
import { lerComoPagina, responder } from './gente.ts';
import { medir } from './quadro.ts';

const CONEXOES = 300;
const MENSAGENS = 20;
/** Os dois lados se alternam, para que a máquina ocupada pese igual em ambos. */
const VOLTAS = 10;

/** Um servidor com todas as pessoas ligadas e a mesma sala aberta. */
async function subir(qual: 'nosso' | 'nu') {
  const opcoes = { execArgv: [...process.execArgv, '--expose-gc'] };
  const filho = fork(join(import.meta.dirname, 'tempo-real.filho.ts'), [qual, String(CONEXOES)], opcoes);
  const { porta, salaId, canais, tokens } = await responder<{
    porta: number;
    salaId: string;
    canais: string[];
    tokens: string[];
  }>(filho);
  // Replies are bare numbers with nothing to tell them apart, so each request has to be answered
  // before the next one is sent.
  const gasto = (de: 'processador' | 'memoria'): Promise<number> => {
    filho.send(de);
    return responder(filho);
  };
  const ligar = async (token: string) => {
    const socket = abrirSocket(`http://127.0.0.1:${porta}`, { token });
    await new Promise<void>((pronto) => socket.once('connect', pronto));
    return socket;
  };

  const autor = await ligar(tokens[0] ?? '');
  // Read with the author already connected, so the difference covers only the other 299
  // connections and is divided by 299.
  const antes = await gasto('memoria');
  const outros: Socket[] = [];
  for (const token of tokens.slice(1)) outros.push(await ligar(token));
  const porConexao = ((await gasto('memoria')) - antes) / outros.length;
  for (const socket of [autor, ...outros]) await socket.emitWithAck('sala:entrar', { salaId });
  outros.forEach(lerComoPagina);

  /** O processador que o servidor gasta até todo mundo receber tudo. */
  async function escrever(canalId?: string): Promise<number> {
    const antes = await gasto('processador');
    const entregue = new Promise<void>((pronto) => {
      // The count is 299 listeners times 20 messages, 5,980 notifications. Listening starts before
      // the first send so none is missed, and the listeners come off at zero so that the next
      // round counts from its own start.
      let faltam = outros.length * MENSAGENS;
      const contar = () => {
        if (--faltam > 0) return;
        for (const socket of outros) socket.off('notif:mensagem', contar);
        pronto();
      };
      for (const socket of outros) socket.on('notif:mensagem', contar);
    });
    // Waiting for each acknowledgement sends the messages one after another instead of in a single
    // burst.
    for (let n = 0; n < MENSAGENS; n++) await autor.emitWithAck('chat:enviar', { salaId, canalId, texto: 'bom dia' });
    await entregue;
    return (await gasto('processador')) - antes;
  }

  return { filho, porConexao, canais, escrever, ouvinte: outros[0] as Socket };
}

const [nosso, nu] = [await subir('nosso'), await subir('nu')];
const ouvir = (evento: string) => new Promise((pronto) => nosso.ouvinte.once(evento, pronto));
/**
 * These listeners have to be in place before the first write, which is what produces both packets.
 */
const amostras = Promise.all([ouvir('chat:mensagem'), ouvir('notif:mensagem')]);
const [aberto, restrito] = nosso.canais;
await nosso.escrever(aberto);
// The samples reach the bare server before its first write, so its packets have the same fields as
// the real ones from then on.
nu.filho.send({ amostras: await amostras });
await nu.escrever();

async function razao(um: () => Promise<number>, outro: () => Promise<number>): Promise<number> {
  const somas = [0, 0] as [number, number];
  for (let volta = 0; volta < VOLTAS; volta++) {
    somas[0] += await um();
    somas[1] += await outro();
  }
  // Dividing the totals gives costlier turns more weight: 10 and 30 against 10 and 20 gives 40 /
  // 30, about 1.33, where averaging the ratios would give 1.25.
  return somas[0] / somas[1];
}

await medir({
  nome: `tempo real: uma mensagem a ${CONEXOES} conexões, contra o transporte nu`,
  teto: 1,
  unidade: '×',
  rodada: () => razao(() => nosso.escrever(aberto), nu.escrever),
});
await medir({
  nome: 'tempo real: uma mensagem num canal restrito, contra um aberto',
  teto: 1.5,
  unidade: '×',
  rodada: () =>
    razao(
      () => nosso.escrever(restrito),
      () => nosso.escrever(aberto),
    ),
});
await medir({
  nome: 'tempo real: memória de uma conexão parada, contra a do transporte nu',
  teto: 1.3,
  unidade: '×',
  // Memory was read once while the servers came up, so every round returns the same value.
  rodada: () => nosso.porConexao / nu.porConexao,
});
// Leaving closes the channel to both children, and each one exits when it sees the disconnect.
// Until then the open sockets would keep this process running.
process.exit();
