import { fork } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as esperar } from 'node:timers/promises';
import type { Socket } from 'socket.io-client';
import { abrirSocket } from '../../testes/tempo-real.ts';
import { chamarGente, responder } from './gente.ts';
import { medir } from './quadro.ts';

const PESSOAS = 500;
/** Com folga, os dois lados demoram alguns milésimos de segundo, e a diferença é acaso. */
const APERTADO_MS = 100;
const CONVERSANDO_S = 2;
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
  const pedir = async (token: string, caminho: string, corpo: object = {}) => {
    const headers = { authorization: `Bearer ${token}`, 'x-quorbel': '1', 'content-type': 'application/json' };
    const url = `http://127.0.0.1:${porta}/api${caminho}`;
    const resposta = await fetch(url, { method: 'POST', headers, body: JSON.stringify(corpo) });
    if (!resposta.ok) throw new Error(`${caminho}: ${resposta.status}`);
    return resposta.json();
  };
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
    /** Alguém sai, e a volta dele é o que se mede. */
    async bytesDeEntrar(): Promise<number> {
      const { convite } = await pedir(tokenDoAutor, `/salas/${salaId}/convites`);
      await pedir(tokenDeFora, `/salas/${salaId}/sair`);
      return this.bytesDe(() => pedir(tokenDeFora, `/convites/${convite.codigo}/aceitar`));
    },
    trocarApelido: () =>
      pedir(tokenDoAutor, `/salas/${salaId}/membros/pessoa-1/apelido`, { apelido: `a ${Date.now()}` }),
    /** A demora de que só uma entrega em cem passa, numa conversa que não para. */
    async demora(porSegundo: number): Promise<number> {
      await gente.leram();
      const comeco = performance.now();
      const mensagens = CONVERSANDO_S * porSegundo;
      for (let n = 0; n < mensagens; n++) {
        await esperar(comeco + (n * 1000) / porSegundo - performance.now());
        escrever();
      }
      let demoras: number[] = [];
      while (demoras.length < mensagens * outros.length) {
        await esperar(100);
        demoras = demoras.concat((await gente.leram()).demoras);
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
  nome: `sala de ${PESSOAS}: os bytes de alguém que entra, contra os de uma mensagem`,
  teto: 1,
  unidade: '×',
  rodada: async () => (await nosso.bytesDeEntrar()) / (await nosso.bytesDe(nosso.escrever)),
});
await medir({
  nome: `sala de ${PESSOAS}: os bytes de um apelido novo, contra os de uma mensagem`,
  teto: 1,
  unidade: '×',
  rodada: async () => (await nosso.bytesDe(nosso.trocarApelido)) / (await nosso.bytesDe(nosso.escrever)),
});
/** Uma demora só pode ser a máquina, ocupada com outra coisa. */
async function apertaONu(porSegundo: number): Promise<boolean> {
  for (let vez = 0; vez < 3; vez++) if ((await nu.demora(porSegundo)) < APERTADO_MS) return false;
  return true;
}
let porSegundo = 100;
while (!(await apertaONu(porSegundo))) porSegundo *= 1.5;
await medir({
  nome: `sala de ${PESSOAS}: a demora de ${porSegundo} mensagens por segundo com todos lendo, contra o transporte nu`,
  teto: 0.5,
  unidade: '×',
  rodada: async () => (await nosso.demora(porSegundo)) / (await nu.demora(porSegundo)),
});
process.exit();
