/*
 * Tests the parts of the desktop capture one at a time, without a real bridge, sound device or
 * clock. The bridge is a small object made by each test, the player is a mock that becomes ready
 * only when told to, and time moves through fake timers. That lets a test stop in the middle of a
 * wait and check what is open at that instant. Players pile up in one shared array in the order
 * they were requested, and it is emptied before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { presetDeQualidade } from '../../shared/client/transmissao/qualidade.ts';
import type { AppComSom, DesktopStream, ProgramaEmTelaCheia } from '../ponte.ts';
import { criarAnel } from './anel.ts';
import { criarAudioIsolado, criarRealinhamento } from './audio-isolado.ts';
import { pidEmTelaCheia } from './fontes.ts';
import { criarDialogoDaTela } from './index.ts';
import { appDaJanela, preferido } from './som-linux.ts';
import { iniciarVigia } from './vigia.ts';

/**
 * Vitest lifts vi.mock above the imports, so the array its factory uses has to be hoisted as well.
 */
const tocadores = vi.hoisted(() => [] as { pronto: () => void; fechar: () => void }[]);
vi.mock('./tocador.ts', () => ({
  prepararTocadorPcm: () =>
    new Promise((pronto) => {
      const tocador = { track: {}, tocar: vi.fn(), fechar: vi.fn() };
      // Keeps the resolver instead of calling it, so the test picks the moment when the player is
      // ready.
      tocadores.push({ fechar: tocador.fechar, pronto: () => pronto(tocador) });
    }),
}));
beforeEach(() => {
  // Empties the array in place, because the mock holds this same one.
  tocadores.length = 0;
  vi.useFakeTimers();
  // criarAudioIsolado registers its pagehide handler on creation; the stub records it so that a
  // test can call it later.
  vi.stubGlobal('addEventListener', vi.fn());
});
afterEach(() => vi.useRealTimers());

test('o anel espera juntar um pouco e toca em pares; do que se juntou numa pausa, só o fim', () => {
  const anel = criarAnel(48_000);
  // Plays one block of 128 samples per side and returns the first and last of each, enough to tell
  // a full block from a silent one.
  const tocar = () => {
    const lados = [new Float32Array(128), new Float32Array(128)] as const;
    anel.tocar(...lados);
    return lados.map((lado) => [lado[0], lado[127]]);
  };
  const mudo = [
    [0, 0],
    [0, 0],
  ];
  // 510 values are 255 pairs, with -32768 on the left and 32767 on the right. That is still too
  // little, so the first block is silent.
  anel.receber(Int16Array.from({ length: 510 }, (_, i) => (i % 2 ? 32_767 : -32_768)));
  expect(tocar()).toEqual(mudo);
  anel.receber(new Int16Array());
  // One more pair makes 256 and the sound starts. Dividing by 32768 turns the left side into
  // exactly -1 and the right into just under 1.
  anel.receber(new Int16Array(2));
  expect(tocar()).toEqual([
    [-1, -1],
    [32_767 / 32_768, 32_767 / 32_768],
  ]);
  // Sobraram 256 amostras, menos do que o mínimo.
  expect(tocar()).toEqual(mudo);

  // O aparelho de som para por 1 s, e por mais do que cabe no anel; o último pedaço vem partido no meio de um par.
  for (const segundos of [1, 5]) {
    const parado = criarAnel(48_000);
    // Left is 1 and right is 2 throughout, so swapped sides would show at once; mais allows a
    // chunk that ends in half a pair.
    const gravar = (pares: number, mais: number[] = []) =>
      parado.receber(Int16Array.from([...Array.from({ length: 2 * pares }, (_, i) => (i % 2 ? 2 : 1)), ...mais]));
    for (let parte = 0; parte < segundos; parte++) gravar(48_000);
    gravar(0, [1]);
    const lados = [new Float32Array(128), new Float32Array(128)] as const;
    let blocos = 0;
    // Counts blocks until the first silent one. The limit of 100 ends the loop even if the ring
    // kept everything.
    for (; blocos < 100; blocos++) {
      parado.tocar(...lados);
      if (lados[0][0] === 0) break;
      // A set with a single value per side proves that no block mixes left with right or has a gap
      // inside.
      expect(lados.map((lado) => new Set(lado))).toEqual([new Set([1 / 32_768]), new Set([2 / 32_768])]);
    }
    // Cada bloco são 2,7 ms.
    expect(blocos).toBeLessThan(10);
    // So 3 to 9 blocks remain, about 8 to 24 ms, out of one or five seconds of backlog.
    expect(blocos).toBeGreaterThan(2);
  }
});

test('pedaços partidos no meio de uma amostra se juntam na ordem', () => {
  const blocos: number[][] = [];
  const receber = criarRealinhamento((bloco) => blocos.push([...bloco]));
  const bytes = new Uint8Array(Int16Array.of(1, -2, 3, 400, 5).buffer);
  // A fatia do meio começa num byte ímpar da memória dela.
  for (const [de, ate] of [
    [0, 3],
    [3, 8],
    [8, 9],
    [9, 10],
  ]) {
    // subarray shares the memory, so the second piece begins at byte 3, where an Int16Array cannot
    // be laid directly.
    receber(bytes.subarray(de, ate));
  }
  // 3 bytes give one sample and leave 1 over; 1 + 5 give three; the next single byte gives none
  // and makes no call; 1 + 1 complete the last.
  expect(blocos).toEqual([[1], [-2, 3, 400], [5]]);
});

test('com jogos em dois monitores, o da tela escolhida é o mais perto da origem dela', async () => {
  const jogo = (pid: number, left: number, top = 0): ProgramaEmTelaCheia => ({
    pid,
    title: `jogo ${pid}`,
    monitor: { left, top, right: left + 1, bottom: top + 1 },
  });
  const size = { width: 1, height: 1 };
  const pidDe = async (tela: string, telaCheia: ProgramaEmTelaCheia[]) => {
    const { pid } = await pidEmTelaCheia(
      {
        procAudio: { fullscreenApps: () => telaCheia } as DesktopStream['procAudio'],
        // Displays are measured in scaled units and programs in pixels: 1537 × 1.25 = 1921.25,
        // rounded to 1921, which is where game 20 begins.
        listDisplays: async () => [
          { id: 1, bounds: { x: 0, y: 0, ...size }, size, scaleFactor: 1.25 },
          { id: 2, bounds: { x: 1537, y: 0, ...size }, size, scaleFactor: 1.25 },
        ],
      },
      tela,
    );
    return pid;
  };
  const dois = [jogo(10, 0), jogo(20, 1921)];
  expect(await pidDe('screen:1:0', dois)).toBe(10);
  expect(await pidDe('screen:2:0', dois)).toBe(20);
  // An unknown monitor falls back to the first program. In the next line a lone program is
  // accepted whichever screen was chosen, and an empty list gives pid 0.
  expect(await pidDe('screen:9:0', dois)).toBe(10);
  expect(await pidDe('screen:1:0', [jogo(20, 1921)])).toBe(20);
  expect(await pidDe('screen:1:0', [])).toBe(0);
});

test('no Linux vem escolhido o som de antes, senão o que parece ser o jogo, e o da janela que se marca', () => {
  const [navegador, jogo, lista] = ['Chromium', 'Vale das Estrelas', 'mpv'].map((nome): AppComSom => {
    return { chave: nome, nome, pid: 0, serials: [] };
  }) as [AppComSom, AppComSom, AppComSom];
  expect(preferido([navegador, jogo, lista], 'mpv')).toBe(lista);
  // The remembered app is gone, so the game wins although the browser comes first.
  expect(preferido([navegador, jogo], 'mpv')).toBe(jogo);
  expect(preferido([navegador, lista], null)).toBe(navegador);
  expect(preferido([], 'mpv')).toBeNull();
  // "go" sits at the head of the list and is also found inside "Google" and "jogo": a piece of a
  // word must not count as a match.
  const apps = [{ ...lista, nome: 'go' }, jogo, navegador];
  expect(appDaJanela(apps, 'Quorbel: Google — CHROMIUM')).toBe(navegador);
  expect(appDaJanela(apps, 'vale')).toBe(jogo);
  for (const janela of ['', 'jogo']) expect(appDaJanela(apps, janela)).toBeUndefined();
});

test('o jogo que volta a ocupar a tela se procura por um minuto, uma vez de cada vez', async () => {
  const telaCheia: ProgramaEmTelaCheia[] = [];
  const ponte = { procAudio: { fullscreenApps: () => telaCheia } as DesktopStream['procAudio'] };
  let responder = (_: boolean) => {};
  // The promise stays open until responder is called, which imitates a swap that takes long.
  const trocar = vi.fn(() => new Promise<boolean>((pronto) => (responder = pronto)));
  iniciarVigia(ponte, 'screen:1:0', trocar);
  await vi.advanceTimersByTimeAsync(5000);
  expect(trocar).not.toHaveBeenCalled();
  telaCheia.push({ pid: 7, title: '', monitor: { left: 0, top: 0, right: 1, bottom: 1 } });
  await vi.advanceTimersByTimeAsync(10_000);
  // Ten seconds with the game in view bring a single call, because the first has not answered yet.
  expect(trocar).toHaveBeenCalledTimes(1);
  // A refusal leads to another try within 2.5 s; the true that follows ends the search, so the
  // count stays at 2.
  responder(false);
  await vi.advanceTimersByTimeAsync(2500);
  responder(true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(trocar).toHaveBeenCalledTimes(2);

  telaCheia.length = 0;
  iniciarVigia(ponte, 'screen:1:0', trocar);
  // Past the minute the watch has given up: a game that appears now is ignored and no timer is
  // left behind.
  await vi.advanceTimersByTimeAsync(62_500);
  telaCheia.push({ pid: 8, title: '', monitor: { left: 0, top: 0, right: 1, bottom: 1 } });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(trocar).toHaveBeenCalledTimes(2);
  expect(vi.getTimerCount()).toBe(0);
});

test('um som de cada vez, e quem desiste na espera não deixa nada aberto', async () => {
  const abertas = new Set<number>();
  const procAudio = {
    // Set.add returns the set, which is truthy, so start hands back the pid itself as the handle
    // that stop later removes.
    start: (pid: number) => abertas.add(pid) && pid,
    stop: (pid: number) => abertas.delete(pid),
  } as unknown as DesktopStream['procAudio'];
  const { iniciarAudioIsolado, pararAudioIsolado } = criarAudioIsolado({ procAudio });

  const primeiro = iniciarAudioIsolado(1);
  tocadores[0]?.pronto();
  expect(await primeiro).not.toBeNull();
  // Starting the second releases the first right away, before the new player is ready.
  const segundo = iniciarAudioIsolado(2);
  expect([...abertas]).toEqual([]);
  expect(tocadores[0]?.fechar).toHaveBeenCalledOnce();
  // Giving up during the wait changes the turn, so once the player is ready the capture is closed
  // again and the result is null.
  pararAudioIsolado();
  tocadores[1]?.pronto();
  expect(await segundo).toBeNull();
  expect([...abertas]).toEqual([]);
  expect(tocadores[1]?.fechar).toHaveBeenCalledOnce();

  // O processo da página pode continuar com a seguinte.
  const terceiro = iniciarAudioIsolado(3);
  tocadores[2]?.pronto();
  await terceiro;
  expect([...abertas]).toEqual([3]);
  // Reads the name and the handler from the stub's first recorded call; the default keeps the
  // destructuring from failing when there was none.
  const [[nome, aoSair] = []] = vi.mocked(addEventListener).mock.calls;
  (aoSair as () => void)();
  expect([nome, ...abertas]).toEqual(['pagehide']);
});

test('fora do aplicativo não há o que escolher, e isso se diz', () => {
  const [aviso, aoFechar] = [vi.fn(), vi.fn()];
  const opcoes = { aviso, aoFechar, entrarNaVoz: async () => true, aoEscolher() {} };
  // Without listSources the function returns before building the dialog, so the test needs no
  // page.
  criarDialogoDaTela({}).abrirDialogoDaTela(presetDeQualidade(720, 30), opcoes);
  expect(aviso).toHaveBeenCalledWith('Abra pelo app do Quorbel para transmitir.', true);
  expect(aoFechar).toHaveBeenCalledOnce();
});
