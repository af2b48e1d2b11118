/*
 * Puts six browser pages in one call, each behind its own network line, and checks that sound and
 * image come back after every disturbance. A script inside each page measures twice a second which
 * tones it hears and how many videos advance, and leaves the result in a global. The checks poll
 * that global until all six pages match what is expected or the time runs out. Talking time,
 * dropped lines and a change of server alternate, and one failed check sets the exit code without
 * stopping the run.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as esperar } from 'node:timers/promises';
import type { Page } from '@playwright/test';
import { abrirLinha } from '../testes/linha.ts';
import { subirServidor } from '../testes/servidor.ts';
import { assistirA, compartilharTela, porTelaDeProva } from '../testes/tela.ts';
import { abrirTurma, entrarNaVoz, type Nome, TONS } from '../testes/voz.ts';
import { SEM_MARCA } from './medir/dupla.ts';
import { abrirNavegadorDeChamadas } from './navegador.ts';

/**
 * Seis pessoas numa chamada, uma com a tela no ar e outra com a câmera, enquanto linhas caem e o servidor muda de
 * versão. Ninguém aperta nada, e todas têm de voltar a se ouvir e a ver tudo: `npx tsx ferramentas/conviver.ts
 * [minutos]`.
 */
const minutos = Number(process.argv[2] ?? 10);
/**
 * The position in this list ties a name to its page throughout, so both must keep the same order.
 */
const NOMES = Object.keys(TONS) as Nome[];
const QUEDA_MS = 10_000;
/** Depois disto, quem fala já perguntou se ainda a ouvem. */
const VOLTA_MAX_MS = 15_000;

const pasta = mkdtempSync(join(tmpdir(), 'quorbel-convivio-'));
/**
 * Both servers receive this same environment, so the second opens the database the first one
 * wrote.
 */
const ambiente = { CADASTRO_BURST: '100', DB_PATH: join(pasta, 'q.db') };
let servidor = await subirServidor(ambiente);
const navegador = await abrirNavegadorDeChamadas();
const comeco = Date.now();
const contar = (texto: string) => console.log(`${((Date.now() - comeco) / 1000).toFixed(1).padStart(6)} ${texto}`);

/**
 * One line for each person, so that a connection can drop while the others stay up.
 */
const linhas = Object.fromEntries(
  await Promise.all(NOMES.map(async (nome) => [nome, await abrirLinha(servidor.porta)])),
) as Record<Nome, Awaited<ReturnType<typeof abrirLinha>>>;

/** A página diz o que muda nela: quem se ouve e que imagens andam. */
async function vigiar(page: Page, nome: Nome): Promise<void> {
  // Lets code inside the page print through this process, with the same clock as everything else.
  await page.exposeFunction('contarMudanca', (texto: string) => contar(`${nome}: ${texto}`));
  page.on('console', (linha) => contar(`${nome}, no console: ${linha.text()}`));
  await page.addInitScript(SEM_MARCA);
  // This function runs inside the page and can't reach the variables out here, which is why the
  // tones travel as an argument.
  await page.addInitScript((tons) => {
    const ouvidos = new WeakMap<MediaStream, AnalyserNode>();
    const niveis = new Float32Array(2048);
    const quadros = new WeakMap<HTMLVideoElement, number>();
    let contexto: AudioContext | undefined;
    // The interval below changes this object in place, because it is the one the checks read from
    // window.
    const agora = { ouve: '', ve: 0 };
    Object.assign(window, { agora });

    function escutar(fluxo: MediaStream): AnalyserNode {
      contexto ??= new AudioContext({ sampleRate: 48_000 });
      // Each stream keeps its analyser, so it is connected to a source only the first time it is
      // seen.
      const ouvido = ouvidos.get(fluxo) ?? new AnalyserNode(contexto, { fftSize: 4096, smoothingTimeConstant: 0 });
      if (!ouvidos.has(fluxo)) contexto.createMediaStreamSource(fluxo).connect(ouvido);
      ouvidos.set(fluxo, ouvido);
      return ouvido;
    }
    function quemSoa(): string {
      const soam = new Set<string>();
      for (const { srcObject: fluxo, muted } of document.querySelectorAll('audio')) {
        if (!(fluxo instanceof MediaStream) || muted) continue;
        escutar(fluxo).getFloatFrequencyData(niveis);
        for (const [nome, hz] of Object.entries(tons)) {
          // Turns a frequency into its place in the spectrum, where each step is 48,000 / 4096,
          // about 11.7 Hz. A 440 Hz tone would give 37.5, rounded to 38, and places 37 to 39 are
          // examined, so a tone between two steps still counts.
          const perto = Math.round((hz * 4096) / 48_000);
          if (Math.max(...niveis.subarray(perto - 1, perto + 2)) > -50) soam.add(nome);
        }
      }
      return [...soam].sort().join(' ');
    }
    function imagensQueAndam(): number {
      return [...document.querySelectorAll<HTMLVideoElement>('.mural-item video')].filter((video) => {
        const { totalVideoFrames: vistos } = video.getVideoPlaybackQuality();
        // Compares with the count of the previous round: a video that is present but frozen adds
        // nothing.
        const antes = quadros.get(video) ?? 0;
        quadros.set(video, vistos);
        return vistos > antes;
      }).length;
    }
    setInterval(() => {
      const novo = { ouve: quemSoa(), ve: imagensQueAndam() };
      if (novo.ouve !== agora.ouve || novo.ve !== agora.ve) {
        Reflect.get(window, 'contarMudanca')(`ouve ${novo.ouve || 'ninguém'}; imagens que andam: ${novo.ve}`);
      }
      Object.assign(agora, novo);
    }, 500);
  }, TONS);
}

/** Todas ouvem as outras cinco, e veem a câmera de Bia e a tela de Ana, que não vê a própria. */
async function todasJuntas(paginas: readonly Page[]): Promise<boolean> {
  const inteiras = await Promise.all(
    paginas.map(async (page, i) => {
      const { ouve, ve } = await page.evaluate<{ ouve: string; ve: number }>('agora');
      // The page reports names in alphabetical order, so the keys of TONS have to be in that order
      // too for the two texts to be equal.
      return ouve === NOMES.filter((nome) => nome !== NOMES[i]).join(' ') && ve === (NOMES[i] === 'Ana' ? 1 : 2);
    }),
  );
  return inteiras.every(Boolean);
}
async function conferir(paginas: readonly Page[], oQue: string): Promise<void> {
  const desde = Date.now();
  while (!(await todasJuntas(paginas))) {
    // Looked at only after a failed check, so a group that is already whole passes at once. Giving
    // up returns instead of throwing, and the later stages still run.
    if (Date.now() - desde > VOLTA_MAX_MS) {
      contar(`✗ ${oQue}: nem todas voltaram em ${VOLTA_MAX_MS / 1000} s`);
      process.exitCode = 1;
      return;
    }
    await esperar(100);
  }
  contar(`✓ ${oQue}: todas se ouvem e se veem depois de ${((Date.now() - desde) / 1000).toFixed(1)} s`);
}

try {
  const paginas: readonly Page[] = await abrirTurma(navegador, servidor.url, NOMES, {
    em: Object.fromEntries(NOMES.map((nome) => [nome, `http://127.0.0.1:${linhas[nome].porta}`])),
    antesDeAbrir: async (todas) => {
      // The watcher must be in place before the pages load, since its scripts are injected at page
      // start.
      await Promise.all(todas.map((page, i) => vigiar(page, NOMES[i] as Nome)));
      await porTelaDeProva(todas[0] as Page);
    },
  });
  // Relies on Ana and Bia being the first two names.
  const [ana, bia, ...outras] = paginas as [Page, Page, ...Page[]];
  await entrarNaVoz(...paginas);
  await compartilharTela(ana);
  await bia
    .getByRole('region', { name: 'Chamada' })
    .getByRole('button', { name: /^Ligar câmera/ })
    .click();
  for (const page of [bia, ...outras]) await assistirA(page, 'Ana');
  await conferir(paginas, 'no começo');

  // Cuts the given lines together, keeps them down for ten seconds and raises them before the
  // waiting time starts to count.
  const cair = async (...quem: Nome[]) => {
    contar(`cai a linha de ${quem.join(' e ')}`);
    for (const nome of quem) linhas[nome].derrubar();
    await esperar(QUEDA_MS);
    for (const nome of quem) linhas[nome].levantar();
    await conferir(paginas, `a linha de ${quem.join(' e ')} volta`);
  };
  // Called five times below, so each takes a fifth of the total: with 10 minutes, 2 minutes each.
  const conversar = () => esperar((minutos * 60_000) / 5);
  await conversar();
  await cair('Caio', 'Duda');
  await conversar();
  await cair('Ana');
  await conversar();
  contar('o servidor muda de versão');
  const antigo = servidor;
  // The order matters: the new server is up and the lines point to it before the old one is told
  // to stop, so whoever reconnects finds the new one.
  servidor = await subirServidor(ambiente);
  for (const linha of Object.values(linhas)) linha.apontar(servidor.porta);
  antigo.processo.kill('SIGTERM');
  await antigo.fim;
  await conferir(paginas, 'a versão nova responde');
  await conversar();
  await cair('Bia', 'Edu');
  await conversar();
  await conferir(paginas, 'no fim');
  console.log(`${antigo.log()}\n${servidor.log()}`);
  await antigo.parar();
} finally {
  // Pages leave first and the folder goes last, once the current server, which has its database
  // there, has stopped.
  await navegador.close();
  await servidor.parar();
  await Promise.all(Object.values(linhas).map((linha) => linha.fechar()));
  rmSync(pasta, { recursive: true, force: true });
}
