/*
 * Tests the Linux sound capture at three depths: the parsing of `pw-dump` text alone, the whole
 * capture against small shell scripts, and the whole capture against a real PipeWire. In the
 * middle group, tests and scripts talk through files in a folder made for each test. `grafo` is
 * what the listing prints, `ajuda` is the recorder's help text, `espere` holds a listing back, and
 * `listas` and `gravadores` gain a line per run. The last group plays two tones of different pitch
 * and measures which of them reached the capture.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { appsDoPwDump } from './audio-linux/apps.ts';
import { criarAudioLinux } from './audio-linux.ts';

/** O que acontece logo, também numa máquina ocupada. */
const LOGO = { timeout: 10_000 };
/**
 * Runs on the real clock even in the scripted group, because only the interval functions are faked
 * there.
 */
const esperar = (ms: number) => new Promise((pronto) => setTimeout(pronto, ms));

let pasta: string;
beforeEach(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-som-'));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  rmSync(pasta, { recursive: true, force: true });
});

const som = (id: number, props: Record<string, unknown>) => ({
  id,
  info: { props: { 'media.class': 'Stream/Output/Audio', ...props } },
});

/**
 * The indented JSON leaves the closing bracket alone at the start of a line, and the parser needs
 * that to split lists written one after the other.
 */
const lista = (...objetos: unknown[]) => `${JSON.stringify(objetos, null, 2)}\n`;

test('os sons que tocam se juntam por programa, sem os deste aplicativo', () => {
  const apps = appsDoPwDump(
    lista(
      { id: 1 },
      { id: 2, info: { props: { 'media.class': 'Audio/Sink', 'application.name': 'Placa' } } },
      som(3, { 'application.process.id': 10, 'application.name': 'Jogo', 'object.serial': 103 }),
      som(4, { 'application.process.binary': 'tocador' }),
      som(5, { 'application.process.id': 10, 'application.name': 'Outro nome', 'object.serial': 105 }),
      som(6, { 'application.process.id': 20, 'application.name': 'Chamada' }),
      som(7, { 'application.process.id': 30, 'application.name': 'QUORBEL Canary' }),
      som(8, { 'application.name': 1234, 'application.process.id': 'x' }),
      som(9, {}),
    ),
    [20],
  );
  // Sounds 3 and 5 share pid 10, so they become one entry that keeps the first name and both
  // serials. Sounds 4, 8 and 9 have no usable pid (`'x'` becomes 0), so the name is their key and
  // the object id takes the place of the missing serial. Sound 6 goes because pid 20 was passed as
  // our own, and 7 because of its name, in whatever case.
  expect(apps).toEqual([
    { chave: 'pid:10', nome: 'Jogo', pid: 10, serials: [103, 105] },
    { chave: 'nome:tocador', nome: 'tocador', pid: 0, serials: [4] },
    { chave: 'nome:1234', nome: '1234', pid: 0, serials: [8] },
    { chave: 'nome:App', nome: 'App', pid: 0, serials: [9] },
  ]);
});

test('o que muda enquanto a lista se escreve vem em outras listas, logo depois', () => {
  const jogo = som(3, { 'application.name': 'Jogo' });
  const radio = som(4, { 'application.name': 'Rádio' });
  // Objects are kept by id and the last one read wins, so the `info: null` of the third list
  // erases the game announced in the second.
  const apps = appsDoPwDump(lista({ id: 9, info: null }) + lista(jogo, radio) + lista({ id: 3, info: null }));
  expect(apps.map(({ nome }) => nome)).toEqual(['Rádio']);
});

describe('com ferramentas de mentira', () => {
  const JOGO = { chave: 'pid:10', nome: 'Jogo', pid: 10 };
  /** Um quadro e meio, partido no meio do primeiro. */
  const GRAVADOR = `
    case "$1" in --version) exit;; --help) cat ajuda; exit;; esac
    echo "$$ $@" >> gravadores
    printf abc; sleep 0.05; printf def
    exec sleep 60`;
  // The version probe exits before it is counted. The line in `listas` is written before the wait,
  // so a test can tell that a listing has begun while `espere` still holds it.
  const LISTA = `
    [ "$1" = --version ] && exit
    echo >> listas
    while [ -e espere ]; do sleep 0.01; done
    cat grafo`;

  let linhas: string[];
  let ouvido: string;
  const log = (...partes: unknown[]) => void linhas.push(partes.join(' '));
  const ouvir = (dados: Uint8Array) => {
    ouvido += Buffer.from(dados);
  };
  const escrever = (nome: string, texto: string) => writeFileSync(join(pasta, nome), texto);
  // A missing file reads as no lines. The slice drops what follows the last newline: normally an
  // empty string, or a line still being written.
  const ler = (nome: string) =>
    existsSync(join(pasta, nome)) ? readFileSync(join(pasta, nome), 'utf8').split('\n').slice(0, -1) : [];
  // Each script sets its own PATH because the one it inherits holds only the test folder, where
  // `cat` and `sleep` would not be found.
  const porPrograma = (nome: string, corpo: string) =>
    writeFileSync(join(pasta, nome), `#!/bin/sh\nPATH=/usr/bin:/bin\ncd "${pasta}"\n${corpo}\n`, { mode: 0o755 });
  const tocar = (serial: number, pid = 10) =>
    escrever(
      'grafo',
      JSON.stringify([som(1, { 'application.process.id': pid, 'application.name': 'Jogo', 'object.serial': serial })]),
    );
  const vivos = () =>
    ler('gravadores').filter((linha) => {
      try {
        // Signal 0 delivers nothing and only asks whether the process exists; it throws when it is
        // gone. The pid opens each line, and `exec sleep` keeps that same pid.
        return process.kill(Number.parseInt(linha, 10), 0);
      } catch {
        return false;
      }
    }).length;
  /** A vigia olha de novo, e acaba de olhar. */
  async function olhar(): Promise<void> {
    const { length } = ler('listas');
    await expect
      .poll(() => {
        // A tick is ignored while a search is still running, so the clock moves three seconds at
        // every attempt until a new listing shows up.
        vi.advanceTimersByTime(3000);
        return ler('listas').length;
      }, LOGO)
      .toBeGreaterThan(length);
    // The script notes its run before it prints, so the capture still needs a moment of real time
    // to read the list and act on it.
    await esperar(100);
  }

  beforeEach(() => {
    linhas = [];
    ouvido = '';
    // Only intervals are faked: the watch ticks when a test says so, while process timeouts and
    // `esperar` go on in real time.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    vi.stubEnv('PATH', pasta);
    porPrograma('pw-dump', LISTA);
    porPrograma('pw-record', GRAVADOR);
    escrever('ajuda', '  -R, --remote   Remote daemon name\n  -a, --raw      RAW mode\n');
    tocar(5);
  });

  test('a captura segue o programa de um som para outro, sempre em quadros inteiros', async () => {
    const parar = criarAudioLinux({ log }).iniciar(JOGO, ouvir, () => []);
    // The recorder writes `abc` and then `def`. Six bytes hold one frame of four, so `abcd` is
    // delivered and `ef` waits for a rest that never comes.
    await expect.poll(() => ouvido, LOGO).toBe('abcd');
    // A list that can't be parsed counts as an empty one, and finding no sound leaves the current
    // recorder alone.
    escrever('grafo', 'isto não é uma lista');
    await olhar();
    tocar(5);
    await olhar();
    expect([ler('gravadores').length, vivos()]).toEqual([1, 1]);

    // A new serial closes the old recorder and opens another. Its leftover `ef` must go with it,
    // or the next bytes heard would be `efab`.
    tocar(9);
    await olhar();
    await expect.poll(() => ouvido, LOGO).toBe('abcdabcd');
    // Aberto de novo, o programa é outro processo com o mesmo nome.
    tocar(12, 11);
    await olhar();
    await expect.poll(() => ouvido, LOGO).toBe('abcdabcdabcd');
    expect(ler('gravadores').map((linha) => linha.replace(/^\d+ /, ''))).toEqual(
      [5, 9, 12].map(
        (serial) =>
          `--target ${serial} --rate 48000 --channels 2 --format s16 -P ` +
          '{ node.dont-fallback = true node.dont-reconnect = true node.name = quorbel-transmissao } --raw -',
      ),
    );
    await expect.poll(vivos, LOGO).toBe(1);
    parar();
    await expect.poll(vivos, LOGO).toBe(0);
    // No interval outlives the stop, and the unreadable list was not logged either.
    expect([vi.getTimerCount(), linhas]).toEqual([0, []]);
  });

  test('um gravador antigo, que escreve só as amostras sem que se peça, não recebe a opção', async () => {
    escrever('ajuda', '  -R, --remote   Remote daemon name\n');
    const parar = criarAudioLinux({ log }).iniciar(JOGO, ouvir, () => []);
    await expect.poll(() => ouvido, LOGO).toBe('abcd');
    parar();
    expect(ler('gravadores')).toEqual([expect.stringMatching(/transmissao } -$/)]);
  });

  test('parada enquanto procura, a captura não começa a gravar', async () => {
    escrever('espere', '');
    const audio = criarAudioLinux({ log });
    const parar = audio.iniciar(JOGO, ouvir, () => []);
    await expect.poll(() => ler('listas').length, LOGO).toBe(1);
    parar();
    // Both listings are released here. Waiting for the second, and then a little longer, gives the
    // stopped search time to reach its check of `parada`.
    rmSync(join(pasta, 'espere'));
    expect(await audio.listar()).toHaveLength(1);
    await esperar(100);
    expect(ler('gravadores')).toEqual([]);
  });

  test('um gravador que sumiu não derruba nada, e volta a gravar quando volta', async () => {
    const audio = criarAudioLinux({ log });
    expect(await audio.disponivel()).toBe(true);
    // The probe's answer is remembered, so the capture still believes in the recorder and only
    // finds it missing when it starts it.
    rmSync(join(pasta, 'pw-record'));
    const parar = audio.iniciar(JOGO, ouvir, () => []);
    await expect
      .poll(() => linhas, LOGO)
      .toEqual(['som do Linux: o gravador não começou: Error: spawn pw-record ENOENT']);
    porPrograma('pw-record', GRAVADOR);
    // The failed recorder also closes, which clears `gravando`; otherwise serial 5 would look as
    // if it were being recorded and nothing would be tried again.
    await olhar();
    await expect.poll(() => ouvido, LOGO).toBe('abcd');
    parar();
  });

  test('sem as ferramentas, ou fora do Linux, não há o que listar', async () => {
    const noWindows = criarAudioLinux({ log, plataforma: 'win32' });
    expect([await noWindows.disponivel(), await noWindows.listar(), linhas]).toEqual([false, [], []]);
    rmSync(join(pasta, 'pw-record'));
    const semGravador = criarAudioLinux({ log });
    expect([await semGravador.disponivel(), await semGravador.listar()]).toEqual([false, []]);
    // Two questions leave one line in the log because they share a single probe. The Windows case
    // logs nothing, as it answers before running a program.
    expect(linhas).toEqual(['som do Linux: não achei as ferramentas do PipeWire: Error: spawn pw-record ENOENT']);
  });
});

// Na integração contínua ele tem de rodar: lá a falta de um programa é um erro.
const PEDE = 'pede pipewire, pipewire-pulse, wireplumber, dbus-daemon e ffmpeg';
const temPipeWire = ['pw-record', 'pipewire-pulse', 'wireplumber', 'dbus-run-session', 'ffmpeg'].every(
  (programa) => spawnSync('which', [programa]).status === 0,
);
describe.skipIf(!temPipeWire && !process.env.CI)(`num PipeWire (${PEDE})`, { timeout: 60_000 }, () => {
  const processos: ChildProcess[] = [];
  const JOGO = 440;
  const OUTRO = 1500;

  /** Um tom para sempre, de um programa com esse nome. */
  function tocar(nome: string, hz: number): ChildProcess {
    const tom = ['-f', 'lavfi', '-i', `sine=frequency=${hz}`, '-f', 'pulse', '-name', nome, 'default'];
    const processo = spawn('ffmpeg', ['-loglevel', 'error', ...tom], { stdio: ['ignore', 'ignore', 'inherit'] });
    processos.push(processo);
    return processo;
  }

  /** A força de um tom em cada segundo inteiro do som, de 0 a 1. */
  function forca(pedacos: Uint8Array[], hz: number): number[] {
    // The copy gets a buffer of its own that starts at zero; a `Buffer` may be a slice of a larger
    // shared one.
    const som = new Int16Array(new Uint8Array(Buffer.concat(pedacos)).buffer);
    // One second is 96,000 samples, 48,000 for each ear. An unfinished last second is left out.
    return Array.from({ length: Math.floor(som.length / 96_000) }, (_, segundo) => {
      let [seno, cosseno] = [0, 0];
      for (let i = 0; i < 48_000; i++) {
        // Only the left ear is read. Comparing with both sine and cosine makes the result
        // independent of where in its wave the tone begins.
        const amostra = (som[2 * (48_000 * segundo + i)] ?? 0) / 32_768;
        seno += amostra * Math.sin((2 * Math.PI * hz * i) / 48_000);
        cosseno += amostra * Math.cos((2 * Math.PI * hz * i) / 48_000);
      }
      // A full-scale sine adds up to 24,000 over 48,000 samples, which gives 1. Both tones fit a
      // whole number of waves in a second, so neither leaks into the other's measure.
      return Math.hypot(seno, cosseno) / 24_000;
    });
  }

  beforeEach(async () => {
    expect(temPipeWire, PEDE).toBe(true);
    vi.stubEnv('XDG_RUNTIME_DIR', pasta);
    // O microfone ouve tudo o que toca: um gravador que passasse a ele seria ouvido.
    const subir = `
      pipewire & until [ -S "$XDG_RUNTIME_DIR/pipewire-0" ]; do sleep 0.05; done
      wireplumber & pipewire-pulse &
      exec pw-loopback --capture-props='{ media.class = Audio/Sink }' --playback-props='{ media.class = Audio/Source }'`;
    const opcoes = { stdio: 'ignore', detached: true } as const;
    // The services go in first, and `afterEach` relies on that place. Being detached, they lead a
    // process group that the negative pid can end as a whole.
    processos.push(spawn('dbus-run-session', ['--', 'sh', '-c', subir], opcoes));
    await expect.poll(() => spawnSync('pw-dump').stdout.includes('Audio/Source'), LOGO).toBe(true);
  });
  afterEach(() => {
    const [servicos, ...programas] = processos.splice(0);
    for (const programa of programas) programa.kill('SIGKILL');
    if (servicos?.pid) process.kill(-servicos.pid);
  });

  test('ouve-se um programa e nunca o outro, e quando ele para e volta o som volta com ele', async () => {
    const audio = criarAudioLinux({ log: () => {} });
    const outro = tocar('Outro', OUTRO);
    const jogo = tocar('Jogo', JOGO);
    await expect.poll(async () => (await audio.listar()).length, LOGO).toBe(2);
    const [app] = await audio.listar([outro.pid ?? 0]);
    expect(app).toMatchObject({ chave: `pid:${jogo.pid}`, nome: 'Jogo' });
    if (!app) return;

    let pedacos: Uint8Array[] = [];
    // 48,000 frames of 4 bytes make 192,000 bytes a second.
    const segundos = () => pedacos.reduce((soma, { length }) => soma + length, 0) / 192_000;
    const parar = audio.iniciar(
      app,
      (dados) => pedacos.push(dados),
      () => [],
    );
    await expect.poll(segundos, LOGO).toBeGreaterThan(2);
    jogo.kill('SIGKILL');
    await expect.poll(async () => (await audio.listar()).length, LOGO).toBe(1);
    // Sound already on its way may still arrive, so the silence is only measured after this pause.
    await esperar(500);
    const antes = pedacos;
    // The callback pushes to whatever array the variable holds, so `antes` keeps the first stretch
    // and later sound lands in the new one.
    pedacos = [];
    await esperar(500);
    expect(pedacos).toEqual([]);

    tocar('Jogo', JOGO);
    await expect.poll(async () => (await audio.listar()).length, LOGO).toBe(2);
    // The watch looks every 3 seconds, so this limit covers a full wait and the start of the
    // recorder. The new process has another pid and is found by name.
    await expect.poll(segundos, { timeout: 6000 }).toBeGreaterThan(0);
    await expect.poll(segundos, LOGO).toBeGreaterThan(2);
    parar();

    for (const trecho of [antes, pedacos]) {
      // The weakest second must hold the game and the strongest must lack the other tone. The
      // waits for more than two seconds ensure there are whole seconds to measure.
      expect(Math.min(...forca(trecho, JOGO))).toBeGreaterThan(0.01);
      expect(Math.max(...forca(trecho, OUTRO))).toBeLessThan(0.001);
    }
  });
});
