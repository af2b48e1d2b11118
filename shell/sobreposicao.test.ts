/*
 * Tests the overlay that sits on top of a game, from the pure rules to the whole window life. The
 * first tests feed plain data to the functions that decide whether it shows, read its settings and
 * compute its area. The rest build it through criar, with a fake window, shortcut registry, game
 * list and timers. Those tests change the fake system, let the clock advance and then look at the
 * window, the messages its page received and the log.
 */
import type { Rectangle } from 'electron';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EstadoDaSobreposicao } from '../desktop/ponte.ts';
import { lerConfig } from '../shared/regras/sobreposicao.ts';
import { Janela } from '../testes/electron.ts';
import { areaDaSobreposicao } from './sobreposicao/area.ts';
import { decidir } from './sobreposicao/regra.ts';
import { criarSobreposicao } from './sobreposicao.ts';
import type { JogoNaTela } from './tipos.ts';

const MONITOR = { left: 0, top: 0, right: 2880, bottom: 1620 };
/**
 * In physical pixels: 1200 by 900 at 30, 61. At 150 % that becomes 800 by 600 at 20, 41, with 61 /
 * 1.5 = 40.67 rounded.
 */
const JOGO: JogoNaTela = {
  pid: 7,
  exe: 'D:\\Games\\jogo.exe',
  title: 'Jogo',
  cls: '',
  nome: 'Jogo',
  fullscreen: false,
  foreground: true,
  minimized: false,
  rect: { left: 30, top: 61, right: 1230, bottom: 961 },
  monitor: MONITOR,
};
const ATRAS: JogoNaTela = { ...JOGO, pid: 8, foreground: false };

const CONFIG = lerConfig();
const EM_VOZ: EstadoDaSobreposicao = {
  emVoz: true,
  canal: 'Geral',
  pessoas: [],
  aparencia: { avatar: 'grande', nomes: 'sempre', pessoas: 'sempre' },
  config: CONFIG,
};

const NADA = { mostrar: false, jogo: null };
const SEMPRE = { ...CONFIG, quando: 'sempre' } as const;
// Each row gives a name, the changes to a common situation, and the decision expected from it.
test.each([
  ['fora da voz, nem destravada', { emVoz: false, editando: true }, NADA],
  ['desligada', { config: { ...CONFIG, ligada: false } }, NADA],
  ['com o jogo na frente', {}, { mostrar: true, jogo: JOGO }],
  ['com outro programa na frente', { apps: [ATRAS] }, NADA],
  ['com o jogo minimizado', { apps: [{ ...JOGO, minimized: true }] }, NADA],
  ['na janela principal', { principalFocada: true, config: SEMPRE }, NADA],
  ['sempre, sem jogo na frente', { apps: [ATRAS], config: SEMPRE }, { mostrar: true, jogo: null }],
  ['destravada, com o foco nela', { apps: [ATRAS], editando: true }, { mostrar: true, jogo: ATRAS }],
  [
    'destravada, com o jogo já fechado',
    { apps: [], editando: true, principalFocada: true },
    { mostrar: true, jogo: null },
  ],
])('quando aparece: %s', (_quando, mudancas, decisao) => {
  // The base has a background program listed before the game, so picking the first entry instead
  // of the one in the foreground would fail.
  const situacao = { config: CONFIG, emVoz: true, apps: [ATRAS, JOGO], principalFocada: false, editando: false };
  expect(decidir({ ...situacao, ...mudancas })).toEqual(decisao);
});

test('da página vale só o que se entende', () => {
  expect(lerConfig(null)).toEqual({ ligada: true, quando: 'jogo', atalho: 'Ctrl+Shift+F1', notificacoes: true });
  // Values of the wrong kind fall back to the defaults and are not converted: the text 'false'
  // does not turn the overlay off, nor does 0 silence the notifications.
  expect(lerConfig({ ligada: 'false', quando: 'nunca', atalho: 7, notificacoes: 0 })).toEqual(lerConfig(null));
  const escolha = { ligada: false, quando: 'sempre', atalho: 'a'.repeat(60), notificacoes: false };
  // A shortcut of 60 characters is cut to 40.
  expect(lerConfig(escolha)).toEqual({ ...escolha, atalho: 'a'.repeat(40) });
});

const area = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const DA_TELA = { bounds: area(0, 0, 1920, 1080) };
const DO_MOUSE = { bounds: area(1920, 0, 1280, 720) };
const PRIMARIA = { bounds: area(0, 0, 1, 1) };
/** Um Windows a 150 %, com a pessoa no segundo monitor. */
const screen = {
  screenToDipRect: (_janela: unknown, { x, y, width, height }: Rectangle) =>
    area(x / 1.5, y / 1.5, width / 1.5, height / 1.5),
  // Only a width of 1920 finds the game's display. The monitor is 2880 physical pixels wide, and
  // 2880 / 1.5 = 1920, so a lookup made without converting first would get the primary one.
  getDisplayMatching: ({ width }: Rectangle) => (width === 1920 ? DA_TELA : PRIMARIA),
  getCursorScreenPoint: () => ({ x: 2000, y: 5 }),
  // Answers with the second monitor only for the cursor's x of 2000, which shows that the point
  // really came from the mouse.
  getDisplayNearestPoint: ({ x }: { x: number }) => (x === 2000 ? DO_MOUSE : PRIMARIA),
  getPrimaryDisplay: () => PRIMARIA,
} as never;

test.each([
  ['a janela do jogo', JOGO, area(20, 41, 800, 600)],
  ['o monitor de quem ocupa a tela inteira', { ...JOGO, fullscreen: true }, DA_TELA.bounds],
  ['o monitor de uma janela sem tamanho', { ...JOGO, rect: { ...JOGO.rect, right: 30 } }, DA_TELA.bounds],
  ['o monitor de uma janela minimizada', { ...JOGO, minimized: true }, DA_TELA.bounds],
  ['sem jogo, o monitor do mouse', null, DO_MOUSE.bounds],
])('fica por cima de %s', (_que, jogo, esperada) => {
  expect(areaDaSobreposicao(screen, jogo)).toEqual(esperada);
});

test('sem a conversão de medidas elas valem como são; com as telas em mudança, fica na primeira', () => {
  // Without screenToDipRect the edges are used unscaled: 1230 - 30 = 1200 wide and 961 - 61 = 900
  // high.
  expect(areaDaSobreposicao({ ...(screen as object), screenToDipRect: undefined } as never, JOGO)).toEqual(
    area(30, 61, 1200, 900),
  );
  const mudando = {
    getPrimaryDisplay: () => PRIMARIA,
    getCursorScreenPoint() {
      throw new Error('sem monitor');
    },
  };
  // The cursor lookup throws, and the area falls back to the primary display without passing the
  // error on.
  expect(areaDaSobreposicao(mudando as never, null)).toEqual(PRIMARIA.bounds);
});

/** A janela como o Windows a trata. */
class JanelaDeCima extends Janela {
  area = area(0, 0, 800, 600);
  mudancas = 0;
  toca = true;
  aceitaFoco = this.opcoes.focusable;
  naBarra = !this.opcoes.skipTaskbar;
  nivel = '';
  getBounds = () => this.area;
  setBounds(nova: Rectangle): void {
    this.area = nova;
    // Counts the moves, so that a test can tell a window left in place from one set again to the
    // same area.
    this.mudancas += 1;
  }
  showInactive = () => {
    this.visivel = true;
  };
  setAlwaysOnTop = (_sim: boolean, nivel: string) => {
    this.nivel = nivel;
  };
  setIgnoreMouseEvents = (sim: boolean) => {
    this.toca = !sim;
  };
  setContentProtection(): void {
    throw new Error('este sistema não esconde janelas');
  }
  setSkipTaskbar = (sim: boolean) => {
    this.naBarra = !sim;
  };
  /**
   * Changing this also drops the focus and puts the window on or off the taskbar. Whoever unlocks
   * the overlay must therefore hide it from the taskbar and focus it after this call, not before.
   */
  setFocusable = (sim: boolean) => {
    this.aceitaFoco = sim;
    this.naBarra = sim;
    this.focada = false;
  };
  /** O que a página ouviu desde a última pergunta. */
  ouvir = () => this.webContents.recebidos.splice(0).map(({ canal, dado }) => [canal, dado]);
}

/**
 * Builds an overlay around a fake system that the tests can change at any moment. Games, focus and
 * taken shortcuts are read from that object at each call, so a change counts from the next look.
 */
function criar() {
  const janelas: JanelaDeCima[] = [];
  const sistema = {
    jogos: [JOGO],
    listas: 0,
    naPrincipal: false,
    atalhos: new Map<string, () => void>(),
    ocupados: new Set<string>(),
    linhas: [] as string[],
  };
  const sobreposicao = criarSobreposicao({
    BrowserWindow: class extends JanelaDeCima {
      constructor(opcoes: ConstructorParameters<typeof Janela>[0]) {
        super(opcoes);
        // Each window made is kept, even after it closes, so the tests can count them and see
        // which were destroyed.
        janelas.push(this);
      }
    } as never,
    screen,
    globalShortcut: {
      register(acelerador, fazer) {
        // The registry can fail in two ways: it throws for a key it cannot convert, and returns
        // false for a shortcut that is already taken.
        if (acelerador.includes('Pause')) throw new TypeError('conversion failure');
        if (sistema.ocupados.has(acelerador)) return false;
        return Boolean(sistema.atalhos.set(acelerador, fazer));
      },
      unregister: (acelerador) => void sistema.atalhos.delete(acelerador),
    },
    jogos() {
      // Counts how often the list of games is asked for, to show when the overlay is not looking
      // at all.
      sistema.listas += 1;
      return sistema.jogos;
    },
    janelaPrincipal: () => ({ isFocused: () => sistema.naPrincipal }),
    pagina: 'sobreposicao.html',
    ponte: 'sobreposicao.cjs',
    log: (...partes) => void sistema.linhas.push(partes.join(' ')),
  });
  return {
    ...sobreposicao,
    sistema,
    janelas,
    /** A de agora. */
    janela(): JanelaDeCima {
      const janela = janelas.at(-1);
      if (!janela) throw new Error('a sobreposição não abriu a janela');
      return janela;
    },
    /** Outra coisa acontece no computador, e a sobreposição olha de novo. */
    depois(mudancas: Partial<typeof sistema> = {}): void {
      Object.assign(sistema, mudancas);
      // The changes go in first, and then the clock moves far enough for the overlay to take
      // another look.
      vi.advanceTimersByTime(1500);
    },
  };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const ATALHO = 'Ctrl+Shift+F1';
const BOAS_VINDAS = ['aoBoasVindas', { atalho: ATALHO }];

test('aparece por cima do jogo sem tomar o foco, acompanha-o, e some com ele', () => {
  const { sistema, janelas, janela, definirEstado, depois, visivel } = criar();
  definirEstado({ ...EM_VOZ, emVoz: false });
  depois();
  // Outside a voice channel no window is opened and the games are not even listed.
  expect([janelas.length, sistema.listas]).toEqual([0, 0]);

  definirEstado(EM_VOZ);
  const { opcoes } = janela();
  expect(opcoes).toMatchObject({ transparent: true, frame: false, title: 'Sobreposição do Quorbel' });
  expect(opcoes.webPreferences).toMatchObject({ sandbox: true, partition: 'persist:sobreposicao' });
  const quieta = {
    visivel: true,
    focada: false,
    toca: false,
    aceitaFoco: false,
    naBarra: false,
    nivel: 'screen-saver',
  };
  expect(janela()).toMatchObject({ ...quieta, area: area(20, 41, 800, 600), mudancas: 1 });
  janela().carregou();
  // Once loaded, the page gets the state, then the mode, and the welcome with the shortcut last.
  expect(janela().ouvir()).toEqual([
    ['aoEstado', EM_VOZ],
    ['aoModo', { editando: false, atalho: ATALHO }],
    BOAS_VINDAS,
  ]);

  const falando = { ...EM_VOZ, canal: 'Outro canal' };
  definirEstado(falando);
  // A new state reaches the page at once, but the games are not listed again: the count stays at
  // 1.
  expect([janela().ouvir(), sistema.listas]).toEqual([[['aoEstado', falando]], 1]);

  depois();
  // Nothing moved, so the window's bounds are not set a second time.
  expect(janela().mudancas).toBe(1);
  depois({ jogos: [{ ...JOGO, fullscreen: true }] });
  expect(janela().area).toEqual(DA_TELA.bounds);
  depois({ naPrincipal: true });
  // A hidden overlay gives its shortcut back to the system.
  expect([visivel(), sistema.atalhos.size]).toEqual([false, 0]);
  depois({ naPrincipal: false });
  // The same game coming back shows the window and takes the shortcut again, but does not repeat
  // the welcome.
  expect([visivel(), sistema.atalhos.size, janela().ouvir()]).toEqual([true, 1, []]);
  depois({ jogos: [{ ...JOGO, pid: 9 }] });
  // Another pid counts as another game, and the welcome is sent again.
  expect(janela().ouvir()).toEqual([BOAS_VINDAS]);

  definirEstado(null);
  const { listas } = sistema;
  depois();
  // Without a state the window is hidden but kept, and the listing of games stops.
  expect([visivel(), janelas.length, sistema.listas]).toEqual([false, 1, listas]);
});

test('destravada, o mouse é dela; travada, volta para o jogo', () => {
  const { sistema, janela, definirEstado, depois, sairDaEdicao, alternarEdicao } = criar();
  // There is no window yet, so this must have no effect. Had it been remembered, the shortcut
  // below would lock the overlay where it should unlock it.
  alternarEdicao();
  definirEstado(EM_VOZ);
  janela().carregou();
  janela().ouvir();
  sistema.atalhos.get(ATALHO)?.();
  expect(janela()).toMatchObject({ focada: true, toca: true, naBarra: false });
  // While unlocked the overlay holds the focus and the game is no longer in front, which must not
  // hide it.
  depois({ jogos: [{ ...JOGO, foreground: false }] });
  expect(janela().visivel).toBe(true);

  // The game is back in front before the lock. No clock step follows, so leaving the edit mode has
  // to work from the current list, or the overlay would hide.
  sistema.jogos = [JOGO];
  sairDaEdicao();
  expect(janela()).toMatchObject({ visivel: true, focada: false, toca: false, aceitaFoco: false });
  expect(
    janela()
      .ouvir()
      .map(([, dado]) => dado),
  ).toEqual([
    { editando: true, atalho: ATALHO },
    { editando: false, atalho: ATALHO },
  ]);

  // Quem sai da voz com ela destravada não deixa uma janela invisível segurando o mouse.
  sistema.atalhos.get(ATALHO)?.();
  definirEstado({ ...EM_VOZ, emVoz: false });
  expect(janela()).toMatchObject({ visivel: false, toca: false, aceitaFoco: false });
});

test('fechada destravada, ou com a página caída, a próxima nasce travada e inteira', () => {
  const { sistema, janelas, janela, definirEstado, depois } = criar();
  definirEstado(EM_VOZ);
  janela().carregou();
  sistema.atalhos.get(ATALHO)?.();
  janela().close();
  // Closing the window releases the shortcut right away, before the next look.
  expect(sistema.atalhos.size).toBe(0);
  depois();
  janela().carregou();
  // The new window starts locked although the old one closed unlocked. The welcome is missing
  // because the game is still the same.
  expect(janela().ouvir()).toEqual([
    ['aoEstado', EM_VOZ],
    ['aoModo', { editando: false, atalho: ATALHO }],
  ]);
  janela().webContents.emit('render-process-gone', {}, { reason: 'oom' });
  depois();
  // The first was closed, the second was destroyed after its page crashed, and the third is in
  // use.
  expect(janelas.map(({ destruida }) => destruida)).toEqual([true, true, false]);
  expect(sistema.linhas).toEqual(['sobreposição: a página caiu: oom']);
});

test('um atalho recusado se registra uma vez, e é tomado assim que dá', () => {
  const { sistema, definirEstado, depois } = criar();
  const com = (atalho: string) => definirEstado({ ...EM_VOZ, config: { ...CONFIG, atalho } });
  definirEstado(EM_VOZ);
  com('F8');
  // Changing the shortcut also releases the earlier one.
  expect([...sistema.atalhos.keys()]).toEqual(['F8']);

  sistema.ocupados.add('F9');
  // F9 is taken. Each later look tries again, yet only the first refusal goes to the log.
  com('F9');
  depois();
  depois();
  com('Ctrl+Pause');
  depois();
  expect(sistema.linhas).toEqual([
    'sobreposição: atalho recusado pelo sistema: F9',
    'sobreposição: atalho inválido: Ctrl+Pause TypeError: conversion failure',
  ]);
  com('F9');
  expect(sistema.atalhos.size).toBe(0);
  // Once F9 is free, the next look registers it without a new state from the page.
  depois({ ocupados: new Set() });
  expect([...sistema.atalhos.keys()]).toEqual(['F9']);
});

test('as mensagens aparecem nela só enquanto ela se vê, e cortadas', () => {
  const { sistema, janela, definirEstado, depois, notificar } = criar();
  const aviso = { titulo: 't'.repeat(300), corpo: 'c'.repeat(300) };
  definirEstado(EM_VOZ);
  janela().carregou();
  janela().ouvir();
  notificar(aviso);
  notificar({ titulo: '', corpo: '' });
  // Of the 300 characters sent, 120 remain in the title and 240 in the body.
  expect(janela().ouvir()).toEqual([
    ['aoNotificacao', { titulo: 't'.repeat(120), corpo: 'c'.repeat(240) }],
    ['aoNotificacao', { titulo: 'Quorbel', corpo: '' }],
  ]);
  definirEstado({ ...EM_VOZ, config: { ...CONFIG, notificacoes: false } });
  janela().ouvir();
  notificar(aviso);
  definirEstado(EM_VOZ);
  // Notifications are on again, but with no game the overlay is hidden, so the next message is
  // dropped as well.
  depois({ jogos: [] });
  janela().ouvir();
  notificar(aviso);
  expect([janela().ouvir(), sistema.linhas]).toEqual([[], []]);
});

test('o aplicativo que sai não deixa nada dela, nem que a página ainda fale', () => {
  const { sistema, janelas, definirEstado, depois, destruir } = criar();
  definirEstado(EM_VOZ);
  sistema.atalhos.get(ATALHO)?.();
  destruir();
  // A state that arrives after the end must not open another window, take the shortcut or start a
  // timer.
  definirEstado(EM_VOZ);
  depois();
  expect([janelas.map(({ destruida }) => destruida), sistema.atalhos.size, vi.getTimerCount()]).toEqual([[true], 0, 0]);
});

test('uma falha no relógio fica no registro, e a próxima olhada tenta de novo', () => {
  const { sistema, janela, definirEstado, depois } = criar();
  definirEstado(EM_VOZ);
  // The working method is kept here and put back later, so only the looks in between fail.
  const { setBounds } = janela();
  janela().setBounds = () => {
    throw new Error('janela ocupada');
  };
  depois({ jogos: [{ ...JOGO, fullscreen: true }] });
  expect(sistema.linhas).toEqual([expect.stringMatching(/^sobreposição: Error: janela ocupada/)]);
  janela().setBounds = setBounds;
  // The game has not changed since the failed move. It still has to be tried again, so an area may
  // count as applied only after setBounds succeeds.
  depois();
  expect(janela().area).toEqual(DA_TELA.bounds);
});
