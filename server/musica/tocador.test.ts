/*
 * Runs the player with a real ffmpeg and watches its events, its log and the processes it starts.
 * `abrirTocador` collects events and log lines in arrays and closes the player when the test ends.
 * Where a test needs more, it passes its own `lancar`, to record arguments, to keep the processes
 * for measuring, or to fail on purpose.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test as teste } from 'vitest';
import { temPrograma } from '../../testes/programas.ts';
import { Tocador } from './tocador.ts';

const test = teste.skipIf(!temPrograma('ffmpeg'));

let pasta = '';
let curta = '';
beforeAll(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-tocador-'));
  curta = join(pasta, 'curta.wav');
  spawnSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'sine=440:duration=0.5', curta]);
});
afterAll(() => rmSync(pasta, { recursive: true }));

function abrirTocador(opcoes: Partial<ConstructorParameters<typeof Tocador>[0]> = {}) {
  const linhas: string[] = [];
  const eventos: string[] = [];
  const log = (_: string, msg: string, extra?: object) => linhas.push(`${msg} ${JSON.stringify(extra)}`);
  const tocador = new Tocador({ log, ...opcoes });
  tocador.on('fim', () => eventos.push('fim'));
  tocador.on('erro', (texto) => eventos.push(texto));
  onTestFinished(() => tocador.fechar());
  return { tocador, eventos, linhas };
}

test('uma música acaba em fim, e o que não é música, ou a falta do ffmpeg, em erro: sempre depois da resposta', async () => {
  const { tocador, eventos, linhas } = abrirTocador();
  let pacotes = 0;
  tocador.on('rtp', () => pacotes++);
  await tocador.tocar({ arquivo: curta });
  expect(tocador.tocando).toBe(true);
  await expect.poll(() => eventos, { timeout: 5000 }).toEqual(['fim']);
  // Half a second in packets of 20 ms is 25 packets. A precision of -1 accepts a difference below
  // 5, since the encoder may add a little at the ends.
  expect([tocador.tocando, pacotes]).toEqual([false, expect.closeTo(25, -1)]);
  expect(tocador.posicao()).toBeCloseTo(0.5, 1);

  // Uma lista faria o ffmpeg abrir outro arquivo.
  const lista = join(pasta, 'lista.wav');
  // The name says WAV, but the content is a list that points to a song that does play. Only the
  // refusal of the format keeps it from being opened.
  writeFileSync(lista, `ffconcat version 1.0\nfile curta.wav\n`);
  await tocador.tocar({ arquivo: lista });
  // `splice(1)` takes out what came after the first `fim`, so the poll sees an empty array until
  // the error arrives.
  await expect.poll(() => eventos.splice(1)).toEqual(['Não consegui tocar essa música.']);
  expect(linhas).toEqual([expect.stringMatching(/^ffmpeg terminou com erro .*lista\.wav/)]);

  const semFfmpeg = 'O tocador não está instalado no servidor.';
  const quebra = () => {
    throw new Error('sem memória');
  };
  // A missing binary is reported by the process's `error` event, while `quebra` throws during the
  // launch itself. Both have to end in the same text.
  for (const opcoes of [{ binario: '/nada/ffmpeg' }, { lancar: quebra }]) {
    const outro = abrirTocador(opcoes);
    await outro.tocador.tocar({ arquivo: curta });
    // Even an error thrown at launch is told through `setImmediate`, so nothing has been heard yet
    // when `tocar` has just resolved.
    expect(outro.eventos).toEqual([]);
    await expect.poll(() => outro.eventos).toEqual([semFfmpeg]);
  }
});

/** O máximo que um processo já ocupou, em MB; zero depois de ele acabar. */
function memoriaDe(pid?: number): number {
  try {
    // The system gives this peak in kB, so 204800 would be 200 MB.
    return Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0) / 1024;
  } catch {
    return 0;
  }
}

test('um arquivo que mente sobre si não leva a memória do servidor, e toca no compasso ou não toca', async () => {
  const honesto = join(pasta, 'honesto.m4a');
  spawnSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'sine=440:duration=2', honesto]);
  const MUITAS = 60_000_000;
  /** Números de uma tabela do índice, a partir do nome dela. */
  type Mentira = [tabela: string, posicao: number, valor: number];
  const casos: Record<string, Mentira[]> = {
    'de milhões de pedaços': [
      ['stsz', 8, 1],
      ['stsz', 12, MUITAS],
      ['stts', 12, MUITAS],
      ['stsc', 16, MUITAS],
    ],
    'oitenta vezes mais depressa': [['stts', 16, 12]],
  };
  for (const [nome, mentiras] of Object.entries(casos)) {
    const falso = readFileSync(honesto);
    // Positions count from the first letter of the table's name, and the number is written over
    // the old one in four bytes, most significant first. The file keeps its size; only what it
    // says about itself changes.
    for (const [tabela, posicao, valor] of mentiras) falso.writeUInt32BE(valor, falso.indexOf(tabela) + posicao);
    const arquivo = join(pasta, 'falso.m4a');
    writeFileSync(arquivo, falso);

    const processos: ChildProcess[] = [];
    const { tocador, eventos } = abrirTocador({
      lancar: ((...comando: Parameters<typeof spawn>) => {
        const processo = spawn(...comando);
        processos.push(processo);
        return processo;
      }) as typeof spawn,
    });
    let memoriaMB = 0;
    // The figure disappears with the process, so it is read every 5 ms. It is already a peak, so a
    // later reading still shows a rise that fell between two.
    const medida = setInterval(() => {
      for (const { pid } of processos) memoriaMB = Math.max(memoriaMB, memoriaDe(pid));
    }, 5);
    let pacotes = 0;
    tocador.on('rtp', () => pacotes++);
    const comeco = performance.now();
    await tocador.tocar({ arquivo });
    // Either ending will do, `fim` or an error, as long as exactly one comes.
    await expect.poll(() => eventos.length, { timeout: 10_000 }).toBe(1);
    const passaramMs = performance.now() - comeco;
    clearInterval(medida);
    expect(memoriaMB, nome).toBeLessThan(200);
    // Cada pacote são 20 ms de som.
    expect(pacotes * 20, nome).toBeLessThan(passaramMs + 100);
  }
});

test('o que se pede enquanto a música ainda começa vale', async () => {
  const pedidos: string[][] = [];
  const { tocador, eventos } = abrirTocador({
    lancar: ((programa: string, argumentos: string[], opcoes: object) => {
      pedidos.push(argumentos);
      return spawn(programa, argumentos, opcoes);
    }) as typeof spawn,
  });
  const depoisDe = (opcao: string) => pedidos.at(-1)?.[(pedidos.at(-1)?.indexOf(opcao) as number) + 1];

  const comeco = tocador.tocar({ arquivo: curta });
  // `tocar` is still waiting for the port here. `parar` changes the round, so the launch is given
  // up and `pedidos` stays empty.
  tocador.parar();
  await comeco;
  // With nothing loaded these three have no effect: the position stays 0, not 3.
  await Promise.all([tocador.retomar(), tocador.irPara(3), tocador.definirVolume(1)]);
  expect([pedidos, tocador.tocando, tocador.posicao()]).toEqual([[], false, 0]);

  // Held, not playing: the new position and volume are only noted, and the first `retomar` uses
  // them. The second finds the song already playing, hence a single launch.
  tocador.segurar({ arquivo: curta, volume: 0.5 });
  await tocador.irPara(0.25);
  await tocador.definirVolume(1.5);
  expect([pedidos.length, tocador.posicao()]).toEqual([0, 0.25]);
  await tocador.retomar();
  await tocador.retomar();
  expect([pedidos.length, depoisDe('-ss'), depoisDe('-af')]).toEqual([
    1,
    '0.25',
    expect.stringMatching(/volume=1.50$/),
  ]);

  // Um ffmpeg que ninguém mais ouve acaba sozinho, muito antes da música.
  tocador.fechar();
  // The same command again, from the start of the song, now that the port is closed.
  const semNinguem = spawn('ffmpeg', pedidos[0]?.map((parte) => (parte === '0.25' ? '0' : parte)) ?? []);
  expect(await once(semNinguem, 'close')).not.toEqual([0, null]);
  expect(eventos).toEqual([]);
});
