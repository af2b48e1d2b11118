import { fork } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as esperar } from 'node:timers/promises';
import type { Socket } from 'socket.io-client';
import { abrirSocket } from '../../testes/tempo-real.ts';
import { chamarGente, responder } from './gente.ts';
import { medir } from './quadro.ts';

const PESSOAS = 500;
/** O transporte nu já não dá conta de tantas: é aí que a diferença aparece, com a máquina ocupada ou não. */
const POR_SEGUNDO = 100;
const MENSAGENS = 2 * POR_SEGUNDO;
/** A presença de uma sala é contada no máximo uma vez por segundo. */
const ATE_CONTAR_MS = 1300;

interface Subido {
  porta: number;
  salaId: string;
  tokens: string[];
}

const ouvir = (socket: Socket, evento: string) => new Promise<unknown>((pronto) => socket.once(evento, pronto));

async function ligar(porta: number, token: string): Promise<Socket> {
  const socket = abrirSocket(`http://127.0.0.1:${porta}`, { token });
  await ouvir(socket, 'connect');
  return socket;
}

/** Um servidor com uma sala que todos têm aberta, menos uma pessoa. */
async function subir(qual: 'nosso' | 'nu') {
  const filho = fork(join(import.meta.dirname, 'tempo-real.filho.ts'), [qual, String(PESSOAS)]);
  const { porta, salaId, tokens } = await responder<Subido>(filho);
  const [tokenDoAutor = '', tokenDeFora = '', ...outros] = tokens;
  const autor = await ligar(porta, tokenDoAutor);
  await autor.emitWithAck('sala:entrar', { salaId });
  const gente = chamarGente(
    porta,
    outros.map((token) => ({ token, salaId })),
  );
  await gente.ler();
  const escrever = () => autor.emitWithAck('chat:enviar', { salaId, texto: String(Date.now()) });

  return {
    filho,
    escrever,
    /** Uma mensagem e o aviso dela, como chegam às pessoas. */
    async amostras(): Promise<unknown[]> {
      const fora = await ligar(porta, tokenDeFora);
      const amostras = Promise.all([ouvir(autor, 'chat:mensagem'), ouvir(fora, 'notif:mensagem')]);
      await escrever();
      await amostras;
      fora.close();
      return amostras;
    },
    /** O que chega a todos por causa de uma coisa só. */
    async bytesDe(fazer: () => Promise<unknown>): Promise<number> {
      await esperar(ATE_CONTAR_MS);
      await gente.leram();
      await fazer();
      await esperar(ATE_CONTAR_MS);
      return (await gente.leram()).bytes;
    },
    irEVir: async () => (await ligar(porta, tokenDeFora)).close(),
    /** A demora de que só uma entrega em cem passa, numa conversa que não para. */
    async demora(): Promise<number> {
      await gente.leram();
      for (let n = 0; n < MENSAGENS; n++) {
        escrever();
        await esperar(1000 / POR_SEGUNDO);
      }
      const demoras: number[] = [];
      while (demoras.length < MENSAGENS * outros.length) {
        await esperar(100);
        demoras.push(...(await gente.leram()).demoras);
      }
      return demoras.sort((a, b) => a - b)[Math.floor(demoras.length * 0.99)] ?? Number.NaN;
    },
  };
}

const [nosso, nu] = [await subir('nosso'), await subir('nu')];
nu.filho.send({ amostras: await nosso.amostras() });
await medir({
  nome: `sala de ${PESSOAS}: os bytes de uma mudança de presença, contra os de uma mensagem`,
  teto: 0.2,
  unidade: '×',
  // Ir e vir são duas mudanças.
  rodada: async () => (await nosso.bytesDe(nosso.irEVir)) / 2 / (await nosso.bytesDe(nosso.escrever)),
});
await medir({
  nome: `sala de ${PESSOAS}: a demora de ${POR_SEGUNDO} mensagens por segundo com todos lendo, contra o transporte nu`,
  teto: 0.5,
  unidade: '×',
  rodada: async () => (await nosso.demora()) / (await nu.demora()),
});
process.exit();
