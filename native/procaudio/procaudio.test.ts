/*
 * Cross-compiles the native module, runs it under Wine and checks what it reports about windows,
 * processes and sound. The setup builds two variants of the module and a helper program into one
 * temporary folder, and the tests inside the group share that folder and the fake Windows started
 * over it. A function given to `windows.rodar` travels as source text and its answer comes back as
 * JSON, so it can use nothing from the surrounding scope. For that reason each of them loads its
 * own modules through `requerer` and returns plain data, and the expectations run out here.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { compilar } from '../../ferramentas/nativo.ts';
import { carregarProcaudio, type Procaudio } from './index.ts';
import { subirWindows, temWindows } from './prova/windows.ts';

test('fora do Windows o módulo falta, e quem o carrega fica sabendo', () => {
  expect(() => carregarProcaudio(tmpdir())).toThrow('O módulo procaudio não foi encontrado.');
});

// Na integração contínua ele tem de rodar: lá a falta de um programa é um erro.
const PEDE = 'pede g++-mingw-w64-x86-64-posix, wine, wine64, xvfb e xauth';
// Skipped only where the tools are missing and `CI` is unset. The 180 s limit is longer than the
// 120 s after which `rodar` stops Wine, so a hung program still fails with its own output instead
// of a bare timeout.
describe.skipIf(!temWindows() && !process.env.CI)(`num Windows (${PEDE})`, { timeout: 180_000 }, () => {
  let pasta: string;
  let windows: ReturnType<typeof subirWindows>;
  beforeAll(async () => {
    expect(temWindows(), PEDE).toBe(true);
    pasta = mkdtempSync(join(tmpdir(), 'quorbel-procaudio-'));
    // The builds do not depend on one another. `com-som.node` takes `prova/som.cpp` in place of
    // `processo.cpp`, so the sound test runs on a source whose samples are known in advance.
    await Promise.all([
      compilar(['captura.cpp', 'janelas.cpp', 'modulo.cpp', 'processo.cpp'], join(pasta, 'procaudio.node')),
      compilar(['captura.cpp', 'janelas.cpp', 'modulo.cpp', 'prova/som.cpp'], join(pasta, 'com-som.node')),
      compilar(['prova/janelas.cpp'], join(pasta, 'janelas.exe')),
    ]);
    windows = subirWindows(pasta);
  }, 180_000);
  afterAll(() => {
    // `windows` is still undefined when a build failed. Wine stops first because its prefix lives
    // inside the folder that is deleted next.
    windows?.parar();
    rmSync(pasta, { recursive: true, force: true });
  });

  test('conta as janelas, de quem elas são e o que cobre a tela', async () => {
    const visto = await windows.rodar(async (requerer) => {
      const { spawn } = requerer('node:child_process') as typeof import('node:child_process');
      const procaudio: Procaudio = requerer('./procaudio.node');
      // The upper case is deliberate: the program is started as `janelas.exe`, so finding its
      // titles shows that the name is compared without regard to case.
      const titulos = () => procaudio.windowTitlesOf('JANELAS.exe');
      // Polls for about 30 s, 300 times 100 ms, then gives up without an error; a condition that
      // was not met shows up in the comparisons at the end.
      const ate = async (certo: () => boolean) => {
        for (let i = 0; i < 300 && !certo(); i++) await new Promise((pronto) => setTimeout(pronto, 100));
      };
      const jogo = spawn('janelas.exe', { stdio: 'ignore' });
      await ate(() => titulos().includes('Jogo – ação') && procaudio.gameWindows()[0]?.title === 'Jogo – ação');
      const deDentro = spawn('janelas.exe', ['de dentro'], { stdio: 'ignore' });
      const daLoja = () => procaudio.gameWindows().find(({ title }) => title === 'Da loja');
      // The title alone is not enough: the window has to be attributed to the second process.
      await ate(() => daLoja()?.pid === deDentro.pid);
      // Gathered while both programs still run, since killing them takes their windows away. The
      // last two entries ask about process ids and window ids that should match nothing.
      const resposta = {
        pids: [jogo.pid, deDentro.pid],
        titulos: titulos(),
        janelas: procaudio.gameWindows(),
        cheias: procaudio.fullscreenApps(),
        modulos: procaudio.processModules(jogo.pid ?? 0),
        ninguem: [procaudio.processModules(0), procaudio.processModules(4_000_000_000)],
        semDono: ['window:1:0', 'window:', 'screen:0:0', ''].map(procaudio.pidForWindowId),
      };
      jogo.kill();
      deDentro.kill();
      return resposta;
    });
    const [jogo, deDentro] = visto.pids;
    const tela = visto.janelas[0]?.monitor;
    expect(visto.titulos).toEqual(expect.arrayContaining(['Jogo – ação', 'Artista - Canção', 'Guardada']));
    // `Z:` is where Wine maps the root of the host's file system, and the temporary folder is
    // there.
    expect(visto.janelas[0]).toEqual({
      pid: jogo,
      exe: expect.stringMatching(/^Z:\\.*\\janelas\.exe$/),
      title: 'Jogo – ação',
      cls: 'UnrealWindow',
      fullscreen: false,
      foreground: true,
      minimized: false,
      rect: { left: 50, top: 60, right: 450, bottom: 360 },
      monitor: { left: 0, top: 0, right: 1280, bottom: 1024 },
    });
    // The order counts here: the foreground window comes first and the minimized one last. A
    // maximized window does not count as fullscreen.
    expect(visto.janelas.map(({ title, pid, fullscreen, minimized }) => [title, pid, fullscreen, minimized])).toEqual([
      ['Jogo – ação', jogo, false, false],
      ['Jogo em tela cheia', jogo, true, false],
      ['Maximizada', jogo, false, false],
      ['Da loja', deDentro, false, false],
      ['Por cima de tudo', jogo, true, false],
      ['Guardada', jogo, false, true],
    ]);
    // Two windows above are marked fullscreen, but `Por cima de tudo` must stay out of this list.
    expect(visto.cheias).toEqual([{ pid: jogo, title: 'Jogo em tela cheia', monitor: tela }]);
    expect(visto.modulos).toEqual(expect.arrayContaining(['janelas.exe', 'kernel32.dll']));
    expect([visto.ninguem, visto.semDono]).toEqual([
      [[], []],
      [0, 0, 0, 0],
    ]);
  });

  test('o som que o sistema recusa é um erro que diz por quê', async () => {
    const recusas = await windows.rodar(async (requerer) => {
      const procaudio: Procaudio = requerer('./procaudio.node');
      const pedir = (includeTree: boolean) => {
        try {
          return procaudio.start(process.pid, { includeTree, sampleRate: 48_000, channels: 2 }, () => {});
        } catch (erro) {
          // The message is returned because an `Error` turned into JSON would arrive as an empty
          // object.
          return (erro as Error).message;
        }
      };
      return [pedir(true), pedir(false)];
    });
    expect(recusas).toEqual([
      expect.stringMatching(/^O Windows não deu o som do processo \d+ \(0x80070002\)\.$/),
      'O Windows só dá o som de um processo junto com o dos que ele abriu.',
    ]);
  });

  test('o som chega inteiro, espera pouco, volta depois de cair e para com quem o pediu', async () => {
    const visto = await windows.rodar(async (requerer) => {
      const { Worker } = requerer('node:worker_threads') as typeof import('node:worker_threads');
      const { start, stop }: Procaudio = requerer('./com-som.node');
      const [TOCA, CAI] = [1, 2];
      const OPCOES = { includeTree: true, sampleRate: 48_000, channels: 2 };
      const esperar = (ms: number) => new Promise((pronto) => setTimeout(pronto, ms));
      const emUso = () => ({ sons: Number(process.env.SONS_ABERTOS), alca: Number(process.env.ALCA_LIVRE) });

      const amostras: number[] = [];
      const captura = start(TOCA, OPCOES, (bloco) => void amostras.push(...bloco));
      // 48,000 interleaved samples are 24,000 stereo frames, half a second of sound.
      while (amostras.length < 48_000) await esperar(10);
      stop(captura);
      // Counted right after `stop` and compared with the length again at the end, so a block
      // delivered late would be noticed.
      const quantas = amostras.length;
      await esperar(50);
      // Each frame holds its own number, positive on the left and negative on the right, starting
      // over at 32,768: samples 6 and 7 are 3 and -3. A lost, repeated or swapped sample breaks
      // the sequence.
      const inteiro = amostras.every((amostra, i) => amostra === (i % 2 ? -1 : 1) * ((i >> 1) % 32_768));

      const blocos: number[] = [];
      const atrasada = start(TOCA, OPCOES, (bloco) => void blocos.push(bloco.length));
      const ocupada = Date.now() + 600;
      // Blocks the thread on purpose. An `await` would let the callback run, and no sound would
      // pile up.
      while (Date.now() < ocupada);
      while (blocos.length === 0) await esperar(10);
      stop(atrasada);

      let chegou = 0;
      // Five packets of 960 samples are 4,800, so going past that total takes sound from after the
      // first drop.
      const caida = start(CAI, OPCOES, (bloco) => {
        chegou += bloco.length;
      });
      // Ele cai a cada cinco pacotes.
      while (chegou <= 5 * 960) await esperar(10);
      stop(caida);

      const antes = emUso();
      for (let i = 0; i < 1000; i++) {
        stop(start(TOCA, OPCOES, () => {}));
        // Yields now and then, so work queued for the event loop can run between rounds.
        if (i % 50 === 0) await esperar(0);
      }
      await esperar(50);
      stop(start(TOCA, OPCOES, () => {}));
      const depois = emUso();

      // Uma página que se recarrega: o que é dela termina sem ninguém pedir, no meio do som.
      for (let i = 0; i < 10; i++) {
        // The worker shares no scope with this function, so the options are written into its
        // source as JSON. It opens three captures and stops none.
        const pagina = new Worker(
          `const { start } = require('./com-som.node');
           for (const processo of [1, 1, 2]) {
             start(processo, ${JSON.stringify(OPCOES)}, () => require('node:worker_threads').parentPort.postMessage(0));
           }`,
          { eval: true },
        );
        // Waits for the first block, so that `terminate` lands while sound is flowing.
        await new Promise((pronto) => pagina.once('message', pronto));
        await pagina.terminate();
      }
      return { calou: quantas === amostras.length, inteiro, blocos, antes, depois, noFim: emUso() };
    });
    expect(visto).toMatchObject({ calou: true, inteiro: true, noFim: { sons: 0 } });
    // Dois décimos de segundo: mais que isso o som ficaria para trás da imagem.
    expect(visto.blocos[0]).toBe(2 * 9600);
    // Over 1,000 rounds, a number that grew by even one per round would exceed this limit.
    expect(visto.depois.alca - visto.antes.alca).toBeLessThan(400);
  });
});
