/*
 * Checks how open windows become a list of games. The first tests take the pure steps one at a
 * time: the verdict from the program, the match on loaded modules and the name shown to others.
 * The long test then runs the whole detector with a fake native module and a hand-moved clock, in
 * an order that matters, since each stage relies on verdicts remembered from the one before.
 */
import { expect, test } from 'vitest';
import type { JanelaDeJogo } from '../native/procaudio/index.ts';
import { criarDetectorDeJogos, decidirPeloExe, nomeDoJogo, temDllDeJogo } from './jogos.ts';

const AREA = { left: 0, top: 0, right: 800, bottom: 600 };

/**
 * Left unchanged, this window is undecided: neither its path nor its class settles anything, so
 * each case shows the effect of its own changes.
 */
const janela = (mudancas: Partial<JanelaDeJogo>): JanelaDeJogo => ({
  pid: 1,
  exe: 'D:\\Coisas\\coisa.exe',
  title: 'Coisa',
  cls: 'Window',
  fullscreen: false,
  foreground: false,
  minimized: false,
  rect: AREA,
  monitor: AREA,
  ...mudancas,
});

// Refusals come before acceptances: `blender` sits in a store's folder and is still refused, and a
// Unity window under `c:/Windows/` is too, once its slashes are turned.
test.each([
  ['um navegador em tela cheia', { exe: 'C:\\Program Files\\Google\\Chrome.EXE', fullscreen: true }, false],
  ['um editor dentro da pasta de uma loja', { exe: 'D:\\steamapps\\common\\Blender\\blender.exe' }, false],
  ['um programa do Windows', { exe: 'c:/Windows/System32/coisa.exe', cls: 'UnityWndClass' }, false],
  ['o lançador na pasta dos jogos', { exe: 'D:\\Epic Games\\Launcher\\Portal\\coisa.exe' }, false],
  ['um jogo da loja', { exe: 'D:/SteamLibrary/steamapps/common/Portal 2/portal2.exe' }, true],
  ['qualquer pasta de jogos', { exe: 'E:\\Games\\coisa.exe' }, true],
  ['um jogo da Unreal em qualquer lugar', { exe: 'E:\\x\\Coisa-Win64-Shipping.exe' }, true],
  ['um jogo que mora fora das lojas', { exe: 'E:\\x\\osu!.exe' }, true],
  ['o Minecraft', { exe: 'E:\\x\\javaw.exe', title: ' Minecraft* 1.21' }, true],
  ['outro programa em Java', { exe: 'E:\\x\\javaw.exe', title: 'Coisa do Minecraft' }, null],
  ['a janela de um motor de jogos', { cls: 'UnityWndClass' }, true],
  ['um caminho escondido, com a janela de um motor', { exe: '', cls: 'UnrealWindow' }, true],
  ['um caminho escondido', { exe: '' }, false],
  ['um programa que ninguém conhece', { exe: 'E:\\x\\constructor.exe' }, null],
] as const)('pelo programa, %s', (_quem, mudancas, veredito) => {
  // `toBe` keeps `null` apart from `false`: `null` sends the detector on to the loaded modules,
  // `false` ends the matter.
  expect(decidirPeloExe(janela(mudancas))).toBe(veredito);
});

test('só conta o que nenhum outro programa carrega', () => {
  const deJogos = [
    'Steam_API64.dll',
    'PhysX3_x64.dll',
    'bink2w64.dll',
    'fmod_event64.dll',
    'd3dx9_43.dll',
    'lwjgl.dll',
  ];
  // Near misses. The pattern is anchored at both ends, so a prefix or a `.bak` suffix fails, and
  // `d3dx9_` needs digits after it.
  const deTodos = [
    'd3d11.dll',
    'xinput1_4.dll',
    'd3dx9_.dll',
    'steam_api64.dll.bak',
    'minhasteam_api.dll',
    'fmodx.dll',
  ];
  expect(deJogos.filter((modulo) => !temDllDeJogo([modulo]))).toEqual([]);
  expect(deTodos.filter((modulo) => temDllDeJogo([modulo]))).toEqual([]);
});

// A separator cuts the title only with a space on both sides, so "Call of Duty: Warzone" keeps its
// colon and loses " - Direct3D 12". When nothing is left, the file name serves. The last title is
// 49 UTF-16 units against a limit of 48, and the emoji must go whole, not by half.
test.each([
  ['Counter-Strike 2', { exe: 'D:\\x\\cs2.exe', title: 'outro' }],
  ['League of Legends', { title: 'League of Legends (TM) Client', cls: 'RiotWindowClass' }],
  ['Call of Duty: Warzone', { title: 'Call of Duty®: Warzone™ - Direct3D 12' }],
  ['Half-Life', { title: 'Half-Life (TM) | Fase 2 — chefe' }],
  ['Coisa', { title: ' Coisa (64-Bit) (Vulkan 1) ' }],
  ['MeuJogo', { exe: 'D:/x/MeuJogo-Win64-Shipping.EXE', title: ' - carregando' }],
  ['constructor', { exe: 'D:\\x\\constructor.exe', title: '' }],
  ['x'.repeat(47), { title: `${'x'.repeat(47)}🎮` }],
])('o nome que os outros leem: %s', (nome, mudancas) => {
  expect(nomeDoJogo(janela(mudancas))).toBe(nome);
});

test('o da frente vem primeiro, e cada processo se examina uma vez enquanto existe', () => {
  let hora = 0;
  let abertas: JanelaDeJogo[] | Error = [];
  // Records each query for modules, which is how the test sees whether a remembered verdict was
  // used.
  const examinados: number[] = [];
  const modulos: Record<number, string[]> = { 1: ['unityplayer.dll'] };
  const nativo = {
    gameWindows() {
      if (abertas instanceof Error) throw abertas;
      return abertas;
    },
    processModules(pid: number) {
      examinados.push(pid);
      if (pid === 3) throw new Error('acesso negado');
      return modulos[pid] ?? [];
    },
  };
  const { disponivel, listar } = criarDetectorDeJogos({ nativo, agora: () => hora });
  const nomes = () => listar().map(({ nome }) => nome);

  // Process 1 has two windows but one verdict, process 3 refuses to be read, and 0 is discarded in
  // spite of its engine class.
  const todas = [
    janela({ pid: 1, title: 'De trás' }),
    janela({ pid: 1, title: 'Outra dele' }),
    janela({ pid: 2, title: 'Indecisa' }),
    janela({ pid: 3, title: 'Fechada' }),
    janela({ pid: 0, title: 'De ninguém', cls: 'UnityWndClass' }),
    janela({ pid: 4, title: 'Da frente', cls: 'UnityWndClass', foreground: true }),
  ];
  abertas = todas;
  expect([disponivel, nomes()]).toEqual([true, ['Da frente', 'De trás', 'Outra dele']]);
  // Process 4 is absent because its window class had already decided.
  expect(examinados).toEqual([1, 2, 3]);

  // Um programa pode carregar o jogo depois; o que já é jogo continua sendo.
  modulos[2] = ['steam_api.dll'];
  // One millisecond short of the 30,000 wait, so the old refusal of process 2 still holds.
  hora = 29_999;
  expect(nomes()).not.toContain('Indecisa');
  // A failed listing returns before forgotten processes are cleared, so the verdicts survive it.
  abertas = new Error('ocupado');
  expect(nomes()).toEqual([]);
  abertas = todas;
  hora = 30_000;
  expect(nomes()).toContain('Indecisa');
  // Only the two refusals are examined again; process 1 was found to be a game and keeps that
  // verdict.
  expect(examinados).toEqual([1, 2, 3, 2, 3]);

  // O número de um processo que acabou pode ser de outro.
  abertas = [];
  // An empty listing, unlike a failed one, clears the verdicts, so process 1 is judged afresh and
  // is no longer a game.
  listar();
  modulos[1] = [];
  abertas = todas;
  expect(nomes()).toEqual(['Da frente', 'Indecisa']);
});

test('sem o módulo do Windows não há jogos', () => {
  for (const nativo of [null, {}]) {
    const { disponivel, listar } = criarDetectorDeJogos({ nativo });
    expect([disponivel, listar()]).toEqual([false, []]);
  }
});
