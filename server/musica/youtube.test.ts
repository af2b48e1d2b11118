/*
 * Runs searches and downloads against a fake yt-dlp that is started as a real process, so that
 * arguments, files and surviving processes can be checked. Words in the request decide how the
 * fake behaves, from a slow download to a given refusal. The usual path is `buscar` for the
 * tracks, `preparar` for the file and `descartar` to let it go. `abrir` gives each test its own
 * temporary folder and an `Espaco`, which limits processes and disk; tests steer it by replacing
 * `demoradas`, which names the tracks that may give way.
 */
import { spawn } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { DISCO_CHEIO } from '../../shared/arquivos.ts';
import { Espaco } from './espaco.ts';
import type { Faixa } from './faixas.ts';
import { lugarTemporario } from './temporario.ts';
import { criarYoutube } from './youtube.ts';

const YTDLP = join(import.meta.dirname, '..', '..', 'testes', 'yt-dlp.mjs');

interface Como {
  /**
   * A list holds the program followed by its first arguments, which is how one test puts a shell
   * in front of the fake.
   */
  binario?: string | readonly string[];
  cookies?: string;
  espaco?: Espaco;
}

/** O YouTube sobre o yt-dlp de mentira, numa pasta temporária só do teste. */
function abrir({ binario = YTDLP, cookies, espaco = new Espaco() }: Como = {}) {
  const temporaria = mkdtempSync(join(tmpdir(), 'quorbel-youtube-'));
  // Has to be the same path the code under test builds for itself, an account's place and then the
  // process id, or `guardados` would look in the wrong folder.
  const pasta = join(lugarTemporario('quorbel-musica', temporaria), String(process.pid));
  const linhas: string[] = [];
  const processos: (number | undefined)[] = [];
  const pedidos: string[][] = [];
  const youtube = criarYoutube({
    binario,
    cookies,
    temporaria,
    espaco,
    log: (nivel, msg, extra) => linhas.push(`${nivel} ${msg} ${JSON.stringify(extra ?? {})}`),
    lancar: ((programa: string, argumentos: string[], opcoes: object) => {
      // The process is started for real; its pid and arguments are kept in order of launch for the
      // test to look at.
      const processo = spawn(programa, argumentos, opcoes);
      processos.push(processo.pid);
      pedidos.push(argumentos);
      return processo;
    }) as typeof spawn,
  });
  onTestFinished(() => {
    // Closing comes first, to cancel downloads that could still write in the folder being removed.
    espaco.fechar();
    rmSync(temporaria, { recursive: true });
  });
  return {
    youtube,
    espaco,
    temporaria,
    linhas,
    pedidos,
    guardados: () => readdirSync(pasta),
    /** Quantos dos processos que se abriram ainda têm alguém no grupo deles. */
    vivos: () =>
      processos.filter((pid) => {
        // Signal 0 does nothing to a process and only asks whether it exists, and a negative pid
        // asks about the whole group. `kill` throws when nobody is left, and that counts as not
        // alive. A process that never opened has no pid and isn't counted either.
        try {
          return pid && process.kill(-pid, 0);
        } catch {
          return false;
        }
      }).length,
  };
}

test('a música se conhece antes de o som chegar, e some do disco com a faixa', async () => {
  const { youtube, guardados, linhas } = abrir();
  const { faixas } = await youtube.buscar('<canção\n600hz 1s>');
  const [faixa] = faixas as [Faixa];
  // The angle brackets are gone from the title and the line break has become a space.
  expect(faixa).toMatchObject({ titulo: 'canção 600hz 1s', autor: 'Canal de Teste', duracao: 1 });
  expect(guardados()).toEqual([]);
  const arquivo = await youtube.preparar(faixa);
  // A WAV file begins with these four letters.
  expect(readFileSync(arquivo).subarray(0, 4).toString()).toBe('RIFF');
  youtube.descartar(faixa);
  expect([guardados(), faixa.download]).toEqual([[], null]);

  // Pela vez dela, a mesma faixa volta pelo endereço.
  expect(existsSync(await youtube.preparar(faixa))).toBe(true);
  youtube.descartar(faixa);
  expect(linhas).toEqual([]);
});

test('cada falha se conta com o texto dela, e não deixa nada no disco', async () => {
  const { youtube, guardados, vivos, linhas } = abrir();
  const link = (palavras: string) => `https://youtu.be/?v=${palavras}`;
  const robo = 'O YouTube bloqueou o servidor por um tempo. Tente de novo daqui a pouco.';
  const generica = 'Não consegui buscar essa música agora.';
  const grande = 'Esse vídeo é grande demais.';
  const naBusca: [string, string][] = [
    ['nada', 'Não achei nada com esse nome.'],
    [link('aovivo'), 'Não toco transmissões ao vivo nem vídeos com mais de 3 horas.'],
    ['idade', 'Esse vídeo tem restrição de idade e não posso tocar.'],
    ['robo', robo],
    ['privado', 'Esse vídeo é privado.'],
    ['sumiu', 'Esse vídeo não está disponível.'],
    ['direitos', 'Esse vídeo foi bloqueado por direitos autorais.'],
    ['velho', generica],
    ['https://youtube.com/playlist?list=vazia', 'Essa playlist está vazia (ou é privada).'],
    ['https://fora.test/', 'Por enquanto só toco links do YouTube — ou digite o nome da música.'],
  ];
  // These are found without trouble by `buscar` and fail only in `preparar`, unlike the ones
  // above.
  const noArquivo: [string, string][] = [
    ['cortado', generica],
    ['grande', grande],
    [link('canal-grande'), grande],
  ];
  // Gives the text of the error, or "chegou" when there was none, so that an unexpected success
  // shows up in the comparison.
  const textoDe = (promessa: Promise<unknown>) =>
    promessa.then(
      () => 'chegou',
      ({ message }: Error) => message,
    );
  // They all run at once, yet `Promise.all` keeps the order of the lists, so the results can be
  // compared with them directly.
  const contados = await Promise.all([
    ...naBusca.map(async ([pedido]) => [pedido, await textoDe(youtube.buscar(pedido))]),
    ...noArquivo.map(async ([pedido]) => {
      const { faixas } = await youtube.buscar(pedido);
      return [pedido, await textoDe(youtube.preparar(faixas[0] as Faixa))];
    }),
  ]);
  expect(contados).toEqual([...naBusca, ...noArquivo]);
  // O que o yt-dlp só não quis trazer não é defeito dele.
  expect(linhas.join()).not.toContain('yt-dlp falhou {"status":0');
  expect(guardados()).toEqual([]);
  await expect.poll(vivos).toBe(0);

  const sem = abrir({ binario: '/nada/yt-dlp' });
  expect(await textoDe(sem.youtube.buscar('x'))).toBe('O buscador de músicas não está instalado no servidor.');
  expect(sem.linhas).toEqual(['warn yt-dlp não abriu: sem ele o bot de música não acha nada {}']);
});

test('um link que traz vários vídeos fica só com o primeiro, e uma playlist com os que existem', async () => {
  const { youtube, vivos } = abrir();
  const canal = await youtube.buscar('https://www.youtube.com/?v=canal-1s');
  expect(existsSync(await youtube.preparar(canal.faixas[0] as Faixa))).toBe(true);
  await expect.poll(vivos).toBe(0);

  const { faixas, playlist } = await youtube.buscar('https://www.youtube.com/playlist?list=x');
  // `download` is null in each track: a playlist is only listed, and no sound has been asked for.
  expect([playlist, faixas.map(({ titulo, download }) => [titulo, download])]).toEqual([
    'Lista de Teste',
    [300, 600, 900].map((hz) => [`lista ${hz}hz 3s`, null]),
  ]);
});

test('os cookies vão numa cópia só do dono, e são largados quando atrapalham ou vencem', async () => {
  const original = join(mkdtempSync(join(tmpdir(), 'quorbel-cookies-')), 'cookies.txt');
  // Readable by everyone on purpose: the 0o600 expected of the copy can then only come from the
  // code that makes it.
  writeFileSync(original, 'segredo', { mode: 0o644 });
  const { youtube, temporaria, pedidos, linhas } = abrir({ cookies: original });
  const copia = lugarTemporario('quorbel-musica-cookies', temporaria);
  expect([statSync(copia).mode & 0o777, readFileSync(copia, 'utf8')]).toEqual([0o600, 'segredo']);
  // Empties the list while reading it, so each call tells only of the launches since the previous
  // one.
  const comCookies = () => pedidos.splice(0).map((pedido) => pedido.includes(copia));
  const ouvir = async (texto: string) => youtube.preparar((await youtube.buscar(texto)).faixas[0] as Faixa);

  await ouvir('cookies 1s');
  // Only the second of the three launches carries the copy. Dropping it in the third is not for
  // good, as the next song starts with it again.
  expect(comCookies()).toEqual([false, true, false]);
  await ouvir('vencidos 1s');
  await ouvir('outra 1s');
  // One launch for each song: the first still takes the cookies, the warning about their expiry
  // follows, and the second goes without them.
  expect(comCookies()).toEqual([true, false]);
  expect(linhas.filter((linha) => linha.startsWith('warn'))).toEqual([
    expect.stringContaining('cookies do YouTube vencidos'),
  ]);

  // Quem já não os configura não os deixa para trás.
  const sem = abrir();
  const deixados = lugarTemporario('quorbel-musica-cookies', sem.temporaria);
  // Put there by hand, as if left from an earlier run. Creating the module again without `cookies`
  // has to be enough to remove it.
  writeFileSync(deixados, 'segredo');
  criarYoutube({ binario: YTDLP, temporaria: sem.temporaria, espaco: new Espaco(), log: () => {} });
  expect(existsSync(deixados)).toBe(false);
  rmSync(join(original, '..'), { recursive: true });
});

test('os cookies só servem a um vídeo: as listas e as páginas da conta deles não são de ninguém mais', async () => {
  const cookies = join(mkdtempSync(join(tmpdir(), 'quorbel-cookies-')), 'cookies.txt');
  writeFileSync(cookies, 'segredo');
  onTestFinished(() => rmSync(join(cookies, '..'), { recursive: true }));
  const { youtube, pedidos } = abrir({ cookies });
  const site = 'https://www.youtube.com';
  const video = `${site}/watch?v=abcdefgh-1s`;
  // A search by name and the address of a single video may take the cookies. The pages at the end
  // reach yt-dlp exactly as written, but without them.
  const casos: [pedido: string, buscado: string, comCookies: boolean][] = [
    ['canção 1s', 'ytsearch1:canção 1s', true],
    [video, video, true],
    // O endereço é refeito: nada do que veio com ele escolhe outra coisa.
    [`${video}&list=WL&v=outro`, video, true],
    ['https://youtu.be/abcdefgh-1s?list=LL', video, true],
    ...['/playlist?list=LL', '/feed/history', '/watch?list=WL', '/watch?v=x&list=WL', '/@alguem'].map(
      (pagina): [string, string, boolean] => [site + pagina, site + pagina, false],
    ),
  ];
  // Gets the earliest launches out of the way, so that after each `splice` below `pedidos[0]`
  // belongs to the row being checked.
  await youtube.buscar('a primeira');
  for (const [pedido, buscado, comCookies] of casos) {
    pedidos.splice(0);
    for (const faixa of (await youtube.buscar(pedido)).faixas) youtube.descartar(faixa);
    // The address is the last argument of the command, and `--cookies` appears in it only when
    // they go along.
    expect([pedidos[0]?.at(-1), pedidos[0]?.includes('--cookies')], pedido).toEqual([buscado, comCookies]);
  }
});

test('quem desiste de uma busca não ocupa mais o lugar dela, nem na fila', async () => {
  // With a single place, the first search takes it and the playlist has to queue, so one `abort`
  // covers both a running search and a waiting one.
  const { youtube, vivos } = abrir({ espaco: new Espaco({ maxRodadas: 1 }) });
  const desistencia = new AbortController();
  const buscas = ['mudo', 'https://www.youtube.com/playlist?list=x'].map((pedido) =>
    youtube.buscar(pedido, desistencia.signal).catch(({ message }: Error) => message),
  );
  await expect.poll(vivos).toBeGreaterThan(0);
  desistencia.abort();
  expect(await Promise.all(buscas)).toEqual(['cancelado', 'cancelado']);
  await expect.poll(vivos).toBe(0);
  // The only place must have been given back, or this search would never get its turn.
  expect((await youtube.buscar('x 1s')).faixas).toHaveLength(1);
});

test('um yt-dlp que emudece acaba no prazo, com tudo o que ele abriu', async () => {
  // Only these four are replaced: processes, their output and `setImmediate` go on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  // Como o yt-dlp de um arquivo só, que é dois processos.
  const { youtube, pedidos, vivos } = abrir({ binario: ['sh', '-c', '"$0" "$@" & wait', YTDLP] });
  const busca = youtube.buscar('mudo').catch(({ message }: Error) => message);
  // Waits for both launches before moving the clock. Of the two, only the silent one is still
  // alive later.
  await expect.poll(() => pedidos.length).toBe(2);
  // At 29 seconds it is still alive; the next 1000 ms reach the limit of 30, and the shell and its
  // child both have to go.
  await vi.advanceTimersByTimeAsync(29_000);
  expect(vivos()).toBe(1);
  await vi.advanceTimersByTimeAsync(1000);
  // A saída só se fecha quando o último que a tinha aberta acabou.
  expect(await busca).toBe('Não achei nada com esse nome.');
});

test('oito por vez: sem lugar, uma busca só quer saber qual é a música, e cede quem ainda demora a tocar', async () => {
  const espaco = new Espaco({ maxRodadas: 2 });
  const { youtube, vivos, guardados } = abrir({ espaco });
  const achar = async (texto: string) => (await youtube.buscar(texto)).faixas[0] as Faixa;
  const [toca, espera] = await Promise.all([achar('lento um 1s'), achar('lento dois 1s')]);
  // `espera` is now the one that may give way, while `toca` isn't in the list and keeps its place.
  espaco.demoradas = () => [espera];
  // The download may be cancelled further down, and a rejection that nobody handles would fail the
  // run.
  const som = youtube.preparar(toca).catch(() => {});

  const nova = await achar('tres 1s');
  // Ela não espera por mais ninguém: o lugar de quem cedeu é dela.
  expect(await Promise.race([som, 'a caminho'])).toBe('a caminho');
  // `espera` lost its download to make room, and `nova` has none yet because its search brought
  // only the details of the song.
  expect([toca.download, espera.download, nova.download]).toEqual([expect.anything(), null, null]);
  expect(existsSync(await youtube.preparar(nova))).toBe(true);

  // Quem espera um lugar também pode desistir.
  espaco.demoradas = () => [];
  // Three copies of the same track, each without a download, ask for more than the two places
  // while nobody gives way.
  const fila = [1, 2, 3].map((): Faixa => ({ ...nova, download: null }));
  const prontas = fila.map((faixa) => youtube.preparar(faixa).catch(({ message }: Error) => message));
  youtube.descartar(fila[2]);
  expect(await prontas[2]).toBe('cancelado');
  espaco.fechar();
  expect(await Promise.all(prontas)).toEqual(Array(3).fill('cancelado'));
  await expect(youtube.buscar('x')).rejects.toThrow('cancelado');
  await expect.poll(vivos).toBe(0);
  // Passed without calling it, since `toThrow` makes the call. Closing removes the folder itself,
  // so even listing it fails.
  expect(guardados).toThrow('ENOENT');
});

test('o que não cabe no disco tira quem demora a tocar, e depois é recusado', async () => {
  // Cada segundo de música são 192 kB.
  const espaco = new Espaco({ maxBytes: 500_000 });
  const { youtube, guardados } = abrir({ espaco });
  const achar = async (texto: string) => (await youtube.buscar(texto)).faixas[0] as Faixa;
  const [toca, espera] = await Promise.all([achar('um 1s'), achar('dois 1s')]);
  await Promise.all([toca, espera].map((faixa) => youtube.preparar(faixa)));
  // Two songs of 192 kB take 384 of the 500 kB: another 100 makes 484 and fits, another 200 makes
  // 584 and doesn't.
  expect([espaco.cabe(100_000), espaco.cabe(200_000)]).toEqual([true, false]);
  espaco.demoradas = () => [espera];
  // `cabe` does more than answer: it discards `espera` to make room. One song is left, and 192 +
  // 200 = 392 kB fits.
  expect([espaco.cabe(200_000), espera.download, guardados().length]).toEqual([true, null, 1]);

  // Sem ninguém que ceda, o que ainda chega é que não cabe.
  espaco.demoradas = () => [];
  const [grande, lenta] = await Promise.all([achar('tres 2s'), achar('lento 1s')]);
  // With the 192 kB already there, its 384 kB make 576, over the limit. It has arrived whole and
  // stays; the slow one, still on its way, is refused.
  await youtube.preparar(grande);
  await expect(youtube.preparar(lenta)).rejects.toThrow(DISCO_CHEIO);
});

test('no disco do banco, a música deixa livre o que é dele; num disco só seu, não se cala', async () => {
  // About a billion gigabytes, more than an ordinary disk can have free, so wherever the reserve
  // counts nothing fits.
  const reservaBytes = 2 ** 60;
  const aoLado = abrir({ espaco: new Espaco({ doBanco: { pasta: tmpdir(), reservaBytes } }) });
  expect(aoLado.espaco.cabe()).toBe(false);
  await expect(aoLado.youtube.buscar('x 1s')).rejects.toThrow(DISCO_CHEIO);
  // `/proc` is a different file system from the temporary folder, so the same impossible reserve
  // doesn't count here.
  const longe = abrir({ espaco: new Espaco({ doBanco: { pasta: '/proc', reservaBytes } }) });
  expect(longe.espaco.cabe()).toBe(true);
});

test('a pasta de um servidor que ainda toca fica; a de um que acabou some', async () => {
  const raiz = mkdtempSync(join(tmpdir(), 'quorbel-pastas-'));
  // One process that goes on running and one that is already over provide the real pids that the
  // folders are named after.
  const outro = spawn('sleep', ['60']);
  const morto = spawn('true');
  // Waits for the end, so that the pid belongs to no running process when the folders are
  // examined.
  await new Promise((pronto) => morto.once('close', pronto));
  for (const pid of [outro.pid, morto.pid, process.pid]) {
    mkdirSync(join(raiz, String(pid)));
    writeFileSync(join(raiz, String(pid), 'som'), 'x');
  }
  // Um yt-dlp diz no próprio comando em que pasta escreve.
  const mexerEm = ({ pid }: { pid?: number }) => spawn('tail', ['-f', join(raiz, String(pid), 'som')]);
  const [doOutro, doMorto] = [mexerEm(outro), mexerEm(morto)];
  const acabou = new Promise((pronto) => doMorto.once('close', (_, sinal) => pronto(sinal)));
  // The running process keeps its folder and file, the finished one loses both, and this process's
  // own folder stays but is emptied.
  new Espaco().abrirPasta(raiz);
  const achados = readdirSync(raiz, { recursive: true }).sort();
  expect(achados).toEqual([`${outro.pid}`, join(`${outro.pid}`, 'som'), `${process.pid}`].sort());
  // `tail -f` doesn't end by itself, so SIGKILL shows that the one in the dead server's folder was
  // stopped. The other has neither an exit code nor a signal: it is still running.
  expect([await acabou, doOutro.exitCode, doOutro.signalCode]).toEqual(['SIGKILL', null, null]);
  for (const processo of [outro, doOutro]) processo.kill();
  rmSync(raiz, { recursive: true });
});
