/*
 * Runs one long evening of a music bot against a real server process, with four people in a voice
 * call, and judges the result by the sound each page receives as well as by the text on screen.
 * Each song carries a known pair of tones, so musicaNoAr can tell from the spectrum which one is
 * playing, and ouvem polls it until the pages agree. The steps form a single story in which queue,
 * channel and message count carry over from one to the next, so their order matters. Two servers
 * run in turn on the same folder, and the processes and files left there are checked around each
 * shutdown.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, type Page } from '@playwright/test';
import { lugarTemporario } from '../server/musica/temporario.ts';
import { escrever, pedirComo, test } from './pessoas.ts';
import { temPrograma } from './programas.ts';
import { portaLivre } from './proxy.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { abrirTurma, entrarNaVoz } from './voz.ts';

test.describe.configure({ timeout: 240_000 });
test.skip(!temPrograma('ffmpeg'), 'precisa do ffmpeg');

const YTDLP = join(import.meta.dirname, 'yt-dlp.mjs');

/** Os tons das músicas do teste, longe dos das vozes. Cada uma tem outro na direita, uma quinta acima. */
const MUSICAS = [700, 1600, 2200];

/** A música que se ouve na página, se for uma só e em estéreo. */
function musicaNoAr(page: Page): Promise<number | null> {
  // This function runs inside the browser and cannot see the constants of this module, so the
  // tones go in as an argument.
  return page.evaluate(async (musicas) => {
    const audio = new AudioContext({ sampleRate: 48_000 });
    // The analysers tap the stream before the element's own volume applies, so elements that are
    // muted, at zero volume or without a stream have to be dropped here.
    const sons = [...document.querySelectorAll('audio')].filter((som) => !som.muted && som.volume > 0 && som.srcObject);
    const pares = sons.map((som) => {
      const divisor = new ChannelSplitterNode(audio, { numberOfOutputs: 2 });
      audio.createMediaStreamSource(som.srcObject as MediaStream).connect(divisor);
      return [0, 1].map((lado) => {
        const analisador = new AnalyserNode(audio, { fftSize: 8192, smoothingTimeConstant: 0 });
        divisor.connect(analisador, lado);
        return analisador;
      });
    });
    // The window of 8192 samples takes about 171 ms to fill at 48 kHz; reading sooner would mix in
    // the silence from before the connection.
    await new Promise((pronto) => setTimeout(pronto, 250));
    // An analyser yields half as many bins as its fftSize, hence 4096.
    const niveis = new Float32Array(4096);
    const temTom = (analisador: AnalyserNode | undefined, hz: number): boolean => {
      analisador?.getFloatFrequencyData(niveis);
      // Each bin is about 5.86 Hz wide, so 1600 Hz falls in bin 273. A missing bin counts as -200
      // dB, which is silence.
      return (niveis[Math.round((hz * 8192) / 48_000)] ?? -200) > -55;
    };
    // A song counts only when each side has its own tone and lacks the other's: for 1600, the left
    // has 1600 without 2400 and the right has 2400 without 1600. A mono mix or swapped sides fail.
    const achadas = musicas.filter((hz) =>
      pares.some(
        ([esquerda, direita]) =>
          temTom(esquerda, hz) && temTom(direita, hz * 1.5) && !temTom(esquerda, hz * 1.5) && !temTom(direita, hz),
      ),
    );
    // Polling calls this again and again, and each call opens a new audio context, so it must be
    // closed before returning.
    await audio.close();
    // Null stands for silence, but also for two songs at once or a song that is not in proper
    // stereo.
    return achadas.length === 1 ? (achadas[0] ?? null) : null;
  }, MUSICAS);
}

/**
 * Pages are checked one after another, each with up to 20 seconds of its own.
 */
const ouvem = async (hz: number | null, ...paginas: Page[]) => {
  for (const page of paginas) await expect.poll(() => musicaNoAr(page), { timeout: 20_000, intervals: [50] }).toBe(hz);
};

const canal = (page: Page, nome: string) =>
  page.getByRole('navigation', { name: 'Canais' }).getByRole('button', { name: `${nome}, canal de voz` });

/** Os programas que mexem nos sons desta pasta. */
function programasEm(pasta: string): string[] {
  // pgrep matches the whole command line, so a program is found when the folder appears in its
  // arguments. A line such as "4321 ffmpeg" gives "ffmpeg"; the empty last line gives nothing.
  const { stdout } = spawnSync('pgrep', ['-lf', pasta], { encoding: 'utf8' });
  return stdout.split('\n').flatMap((linha) => linha.split(' ')[1] ?? []);
}

/** Tudo o que o cartão do bot vai dizendo na página: a busca pode passar num instante. */
const anotarCartao = (page: Page) =>
  page.evaluate(`window.ditos = [];
    const corpo = document.querySelector('.bot-carregando-corpo');
    new MutationObserver(() => ditos.push(corpo.lastElementChild.textContent)).observe(corpo, { childList: true, subtree: true })`);

const abertos: ServidorDeTeste[] = [];
let pasta = '';
test.beforeAll(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-noite-'));
});
test.afterAll(async () => {
  // The servers keep their database and temporary files in this folder, so they stop before it is
  // removed.
  await Promise.all(abertos.map((servidor) => servidor.parar()));
  rmSync(pasta, { recursive: true });
});

/** O que o servidor estranhou. */
const queixasDe = ({ log }: ServidorDeTeste): string[] => log().match(/(?<=\[(warn|error)\] )[^{\n]+(?= \{|\n)/g) ?? [];

test('uma noite com o bot de música: todos ouvem, cada um mexe, e nada fica para trás', { tag: '@tempo-real' }, async ({
  browser,
}) => {
  const TMPDIR = join(pasta, 'tmp');
  mkdirSync(TMPDIR);
  // Both servers get this same environment. The fixed port lets pages that are already open
  // reconnect to the second one, and the shared DB_PATH keeps the room and its messages.
  const ambiente = {
    CADASTRO_BURST: '100',
    DB_PATH: join(pasta, 'q.db'),
    PORT: String(await portaLivre()),
    STUN_URLS: ',',
    CONTATO_EMAIL: 'quem@cuida.test',
    PUSH_CONTATO: 'mailto:quem@cuida.test',
    MUSICA_YTDLP: YTDLP,
    TMPDIR,
  };
  const subir = async () => {
    const servidor = await subirServidor(ambiente);
    abertos.push(servidor);
    return servidor;
  };
  const velho = await subir();
  const [ana, bia, caio, duda] = await abrirTurma(browser, velho.url, ['Ana', 'Bia', 'Caio', 'Duda']);
  const salaId = new URL(ana.url()).searchParams.get('sala');
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'Biblioteca', tipo: 'voz' });

  await ana.getByRole('button', { name: 'Opções da sala' }).click();
  await ana.getByRole('menuitem', { name: 'Adicionar Bot de Música' }).click();
  await expect(ana.getByText(/^Bot de Música adicionado!/)).toBeVisible();
  await entrarNaVoz(ana, bia, caio);

  // The observer has to be in place before the command is sent, or the short search text could be
  // missed.
  await anotarCartao(bia);
  await ana.getByLabel('Mensagem', { exact: true }).fill('/pl');
  await ana.keyboard.press('Tab');
  await ana.keyboard.type('canção 1600hz 90s lento');
  await ana.keyboard.press('Enter');
  await ouvem(1600, ana, bia, caio);
  // By now the song is already heard, so the list can be read at once: exactly these two texts, in
  // this order, with 90 seconds shown as 1:30.
  expect(await bia.evaluate('ditos')).toEqual([
    '🔎 Procurando "canção 1600hz 90s lento"…',
    '⏳ Carregando: canção 1600hz 90s lento (1:30)',
  ]);
  await expect(bia.locator('.bot-carregando')).toBeHidden();
  await expect(bia.locator('.voz-pessoa', { hasText: 'Bot de Música' }).getByLabel('Bot de Música')).toBeVisible();

  // Quem chega depois ouve do ponto em que a música está.
  await entrarNaVoz(duda);
  await ouvem(1600, duda);
  await escrever(duda, '/play chuva 2200hz 90s');
  await expect(ana.getByText('➕ Na fila (#1): chuva 2200hz 90s (1:30) — pedido por Duda')).toBeVisible();
  await escrever(caio, '/play estragado');
  await expect(ana.getByText(/Na fila \(#2\)/)).toBeVisible();
  await escrever(bia, '/skip');
  await ouvem(2200, ana, bia, caio, duda);
  await escrever(bia, '/volume 100');
  await expect(ana.getByText('🔊 Bia mudou o volume para 100%')).toBeVisible();
  // 999 is above the limit of 150, so the command is refused and the text stays in the field to be
  // corrected.
  await escrever(bia, '/volume 999');
  await expect(bia.getByRole('alert')).toHaveText('Use um volume de 1 a 150.');
  await expect(bia.getByLabel('Mensagem', { exact: true })).toHaveValue('/volume 999');

  // This skip reaches "estragado", the last in the queue. It cannot play, so one command produces
  // both the warning and the end of the queue.
  await escrever(ana, '/skip');
  await expect(ana.getByText('⚠️ Não consegui tocar essa música. Pulando "estragado".')).toBeVisible();
  await expect(ana.getByText('✅ A fila acabou. Peça mais com /play!')).toBeVisible();
  await ouvem(null, ana);
  // Nenhum som fica no disco depois da música dele.
  expect(readdirSync(join(lugarTemporario('quorbel-musica', TMPDIR), String(velho.processo.pid)))).toEqual([]);

  // Alguém leva o bot para outro canal, e quem quer ouvir vai atrás.
  await escrever(ana, '/play sol 700hz 120s');
  await ouvem(700, ana, duda);
  // The whole drag is retried until the channel is marked as a target. Releasing the button first
  // clears what a failed attempt left held, and the drop itself happens only after the loop.
  await expect(async () => {
    await ana.mouse.up();
    await ana.locator('.voz-pessoa', { hasText: 'Bot de Música' }).hover();
    await ana.mouse.down();
    await canal(ana, 'Biblioteca').hover();
    await canal(ana, 'Biblioteca').hover({ position: { x: 40, y: 10 } });
    await expect(canal(ana, 'Biblioteca')).toHaveClass(/solta-aqui/, { timeout: 1000 });
  }).toPass();
  await ana.mouse.up();
  // Duda is still in the first channel, so the music stops for her until she follows the bot.
  await ouvem(null, duda);
  await canal(duda, 'Biblioteca').click();
  await ouvem(700, duda);

  // Uma versão nova: o bot sai de vez, e volta quando o chamam.
  const dito = await ana.locator('.msg-texto').count();
  // Seeing ffmpeg here gives meaning to the empty list after the shutdown: the search does find it
  // while it runs.
  expect(programasEm(TMPDIR)).toEqual(['ffmpeg']);
  velho.processo.kill('SIGTERM');
  expect(await velho.fim).toBe(0);
  expect(programasEm(TMPDIR)).toEqual([]);
  // The recursive listing shows that just the two base folders remain, with nothing inside. Both
  // sides are sorted so that the order of reading does not matter.
  expect(readdirSync(TMPDIR, { recursive: true }).toSorted()).toEqual(
    ['quorbel-musica', 'quorbel-musica-apps'].map((nome) => basename(lugarTemporario(nome))).toSorted(),
  );
  const novo = await subir();
  await expect(duda.locator('#voz-sinal')).not.toHaveClass(/reconectando/, { timeout: 30_000 });
  // Reconnecting alone does not bring the music back; it takes the next /play.
  await ouvem(null, duda);
  await escrever(duda, '/play de novo 1600hz 60s');
  await ouvem(1600, duda);
  await expect(ana.locator('.msg-texto')).toHaveCount(dito + 1);
  expect([queixasDe(velho), queixasDe(novo)]).toEqual([['ffmpeg terminou com erro'], []]);

  // Nem quando o servidor cai sem poder fechar nada.
  expect(programasEm(TMPDIR)).toEqual(['ffmpeg']);
  // SIGKILL leaves the server no chance to clean up, so ffmpeg has to end without its help. That
  // may take a moment, hence the poll.
  novo.processo.kill('SIGKILL');
  await expect.poll(() => programasEm(TMPDIR)).toEqual([]);
});
