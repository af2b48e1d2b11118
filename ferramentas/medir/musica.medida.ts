/*
 * Measures what playing music costs the process that hosts it: extra processor time, extra chat
 * delay and the time until the first sound. For the first two, turns with music played here
 * alternate with turns where a neighbouring process plays it, while another child writes in the
 * chat. The delay is computed together with the processor time and handed to the second
 * measurement through a shared list, so their order matters. The last part uses a real browser as
 * the listener.
 */
import { fork } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as esperar } from 'node:timers/promises';
import { abrirOuvido } from '../../testes/ouvido.ts';
import { subirTempoReal } from '../../testes/tempo-real.ts';
import { abrirNavegadorDeChamadas } from '../navegador.ts';
import { responder } from './gente.ts';
import type { Escrita } from './musica.filho.ts';
import { abrirSalas, abrirSom, OUVINTES, SALAS } from './musica.salas.ts';
import { medir } from './quadro.ts';

const VOLTA_MS = 1000;
/** Os dois lados se alternam, para que a máquina ocupada pese igual em ambos. */
const VOLTAS = 10;
const ASSENTAR_MS = 500;

/**
 * The child knows 'chat' by name; 'salas' falls into its last branch, the one that plays music.
 */
const abrirFilho = (papel: 'chat' | 'salas') => fork(join(import.meta.dirname, 'musica.filho.ts'), [papel]);

const tr = await subirTempoReal({ CHAT_BURST: '1000000' });
const { id: salaId } = tr.criarSala('ana');
const quemEscreve = abrirFilho('chat');
quemEscreve.send({ porta: tr.porta, token: tr.pessoa('ana'), salaId } satisfies Escrita);
await responder(quemEscreve);
const nossas = await abrirSalas();

/**
 * O silêncio do servidor: a mesma música, dos mesmos ffmpeg a outros tantos ouvintes, sai de outro processo. A máquina
 * trabalha igual, e a diferença é só o que o servidor faz.
 */
const vizinho = abrirFilho('salas');
await responder(vizinho);
const vizinhas = {
  async fazer(oQue: 'tocar' | 'parar') {
    vizinho.send(oQue);
    await responder(vizinho);
  },
  tocar: () => vizinhas.fazer('tocar'),
  parar: () => vizinhas.fazer('parar'),
};

/**
 * The clock starts only after the music has settled, so the cost of starting it is left out. The
 * processor time covers this process alone, from the request to the writer until its answer, and
 * is converted from microseconds to milliseconds.
 */
async function volta({ tocar, parar }: { tocar: () => Promise<unknown>; parar: () => unknown }) {
  await tocar();
  await esperar(ASSENTAR_MS);
  const antes = process.cpuUsage();
  quemEscreve.send(VOLTA_MS);
  const demoras = await responder<number[]>(quemEscreve);
  const { user, system } = process.cpuUsage(antes);
  await parar();
  return { demoras, gastoMs: (user + system) / 1000 };
}

/**
 * Sorts the array it receives in place. With 200 delays it takes index 190; with none the result
 * is NaN.
 */
const noventaECinco = (demoras: number[]): number =>
  demoras.sort((a, b) => a - b)[Math.floor(demoras.length * 0.95)] ?? Number.NaN;

async function comparar() {
  const lados = { silencio: { demoras: [] as number[], gastoMs: 0 }, musica: { demoras: [] as number[], gastoMs: 0 } };
  for (let vez = 0; vez < VOLTAS; vez++) {
    for (const [lado, salas] of [
      [lados.silencio, vizinhas],
      [lados.musica, nossas],
    ] as const) {
      const { demoras, gastoMs } = await volta(salas);
      lado.demoras.push(...demoras);
      lado.gastoMs += gastoMs;
    }
  }
  const { silencio, musica } = lados;
  // Ten turns of 1000 ms make 10,000 ms for each side. If the music turns spend 500 ms more of
  // processor time than the silent ones, the result is 5 % of one core.
  return {
    nucleo: (100 * (musica.gastoMs - silencio.gastoMs)) / (VOLTAS * VOLTA_MS),
    demora: noventaECinco(musica.demoras) / noventaECinco(silencio.demoras),
  };
}

const medidas: Awaited<ReturnType<typeof comparar>>[] = [];
await medir({
  nome: `${SALAS} salas com ${OUVINTES} ouvintes, no processo do servidor`,
  teto: 10,
  unidade: ' % de um núcleo',
  async rodada() {
    const medida = await comparar();
    medidas.push(medida);
    return medida.nucleo;
  },
});
await medir({
  nome: 'a demora do chat ao lado delas, contra a do silêncio (p95)',
  teto: 1.2,
  unidade: '×',
  // Takes the delay left by a round of the previous measurement instead of running everything
  // again. Each value is used once, and an empty list gives NaN.
  rodada: () => medidas.pop()?.demora ?? Number.NaN,
});
// The neighbour exits when the channel closes, so its music no longer competes with the
// measurement that follows.
vizinho.disconnect();

const navegador = await abrirNavegadorDeChamadas();
const page = await navegador.newPage();
/**
 * The callback names ouvido before it exists. That works because signals are expected only after
 * conectar, further down; one arriving earlier would throw.
 */
const { conexoes, tocador } = abrirSom((_, sinal) => ouvido.receber(sinal));
const ouvido = await abrirOuvido(page, { aoSinal: (sinal) => conexoes.sinal('ana', sinal), tons: [440, 1000] });
/**
 * Waits until the number of tones heard, over all the lists, is exactly the one asked for,
 * checking every 10 ms.
 */
const ouvirTons = (quantos: number) =>
  page.waitForFunction(`ouvido.tons().flat().length === ${quantos}`, null, { polling: 10 });
conexoes.conectar('ana');
await medir({
  nome: 'do arquivo pronto ao primeiro som',
  teto: 1,
  unidade: ' s',
  async rodada() {
    const comeco = performance.now();
    await tocador.tocar({ arquivo: nossas.arquivo });
    await ouvirTons(2);
    const ouviu = performance.now();
    tocador.parar();
    // The next round must begin in silence, or the tail of this sound would count as its first.
    await ouvirTons(0);
    return (ouviu - comeco) / 1000;
  },
});
await navegador.close();
nossas.fechar();
quemEscreve.kill();
await tr.fechar();
// As conexões do bot ainda seguram o processo.
process.exit();
