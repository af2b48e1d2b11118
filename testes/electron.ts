/*
 * Simulates in memory the parts of Electron that a desktop shell uses, so the shell can run in
 * tests without windows or a system. Requests from the shell are noted in one shared record,
 * sistema, which also holds the answers a test wants the system to give. Windows keep their own
 * state and emit events as it changes, and closing them feeds the application's own shutdown.
 * Pages are tied to the shell by naPagina, whose messages travel as copies. A test creates the
 * set, lets the shell register its listeners and then calls aprontar.
 */
import { EventEmitter } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

type Ouvinte = (...dados: unknown[]) => unknown;

/** O que o Electron entrega a quem ouve: um evento que se pode impedir, com os dados dentro. */
export function evento<Dados extends object>(dados = {} as Dados) {
  // The flag comes after the data, so an event starts as not prevented whatever the data says.
  const feito = {
    ...dados,
    defaultPrevented: false,
    preventDefault() {
      // Written through the variable and not through this, so it still works when a listener takes
      // the function out of the event.
      feito.defaultPrevented = true;
    },
  };
  return feito;
}

/** Uma imagem que só sabe os próprios bytes; sem eles é vazia. */
export class Imagem {
  constructor(readonly dados: string) {}
  isEmpty = () => this.dados === '';
  toDataURL = () => `data:image/png;base64,${this.dados}`;
  /**
   * The bytes are the text itself, not an encoded picture, so a test can compare them directly.
   */
  toPNG = () => Buffer.from(this.dados);
  /**
   * The width is added to the text: an image "a" resized to 16 becomes "a@16", which shows both
   * its origin and its size.
   */
  resize = ({ width }: { width: number }) => new Imagem(`${this.dados}@${width}`);
}

/** Uma página aberta: recebe avisos como a de verdade, em cópias, e lembra do que lhe disseram. */
class Conteudo extends EventEmitter {
  readonly id = 1;
  readonly recebidos: { canal: string; dado: unknown }[] = [];
  /**
   * Kept apart from the page's own events, so that a channel name cannot be mistaken for something
   * like did-finish-load.
   */
  readonly ouvintes = new EventEmitter();
  readonly copiadas: number[][] = [];
  zoom = 1;
  abrirJanela: (detalhes: { url: string }) => unknown = () => {};
  send(canal: string, dado?: unknown): void {
    // The record and the listeners get separate copies, so neither sees later changes to the
    // object. As in real messages, a value that cannot be cloned, such as a function, throws.
    this.recebidos.push({ canal, dado: structuredClone(dado) });
    this.ouvintes.emit(canal, {}, structuredClone(dado));
  }
  setWindowOpenHandler(fazer: (detalhes: { url: string }) => unknown): void {
    this.abrirJanela = fazer;
  }
  getZoomFactor = () => this.zoom;
  readonly corrigidas: string[] = [];
  replaceMisspelling = (palavra: string) => void this.corrigidas.push(palavra);
  copyImageAt = (x: number, y: number) => void this.copiadas.push([x, y]);
  gravacoes = 0;
  /**
   * Counts how many times the shell asked for the storage to be written to disk.
   */
  readonly session = { flushStorageData: () => void this.gravacoes++ };
}

/** Uma janela que se comporta como a do sistema, sem desenhar nada. */
export class Janela extends EventEmitter {
  readonly webContents = new Conteudo();
  readonly cargas: string[] = [];
  visivel: boolean;
  minimizada = false;
  maximizada = false;
  focada = false;
  destruida = false;
  piscando = false;
  constructor(readonly opcoes: { show?: boolean; webPreferences?: { preload?: string } } & Record<string, unknown>) {
    super();
    // Leaving show out means visible, as in Electron; only an explicit false starts the window
    // hidden, and then without focus.
    this.visivel = opcoes.show !== false;
    this.focada = this.visivel;
  }
  async loadFile(arquivo: string): Promise<void> {
    this.cargas.push(arquivo);
    // Loading merely starts here. The end of it is announced when the test calls carregou, so the
    // time between the two can be tested.
    this.navegar(pathToFileURL(arquivo).href);
  }
  /** O documento principal começa a carregar. */
  navegar(url: string): void {
    this.webContents.emit('did-start-navigation', evento({ url, isMainFrame: true, isSameDocument: false }));
  }
  /** O documento principal acabou de carregar. */
  carregou(): void {
    this.webContents.emit('did-finish-load');
  }
  setMenuBarVisibility(): void {}
  isDestroyed = () => this.destruida;
  isVisible = () => this.visivel;
  isMinimized = () => this.minimizada;
  isMaximized = () => this.maximizada;
  isFocused = () => this.focada;
  flashFrame(sim: boolean): void {
    this.piscando = sim;
  }
  private mudar(estado: Partial<Pick<Janela, 'visivel' | 'minimizada' | 'maximizada' | 'focada'>>, nome: string): void {
    // The state changes before the event goes out, so a listener that asks isVisible or isFocused
    // gets the new answer. The event is emitted even if nothing changed.
    Object.assign(this, estado);
    this.emit(nome);
  }
  /**
   * Showing does not give focus, but hiding and minimising take it away.
   */
  show = () => this.mudar({ visivel: true }, 'show');
  hide = () => this.mudar({ visivel: false, focada: false }, 'hide');
  focus = () => this.mudar({ focada: true }, 'focus');
  blur = () => this.mudar({ focada: false }, 'blur');
  minimize = () => this.mudar({ minimizada: true, focada: false }, 'minimize');
  restore = () => this.mudar({ minimizada: false }, 'restore');
  maximize = () => this.mudar({ maximizada: true }, 'maximize');
  unmaximize = () => this.mudar({ maximizada: false }, 'unmaximize');
  close(): void {
    const pedido = evento();
    // Listeners run synchronously, so by the next line each has had its chance to prevent the
    // closing.
    this.emit('close', pedido);
    if (!pedido.defaultPrevented) this.destroy();
  }
  destroy(): void {
    // Closing twice must not announce it twice. The flag is set before the event because the
    // listener in BrowserWindow counts the destroyed windows.
    if (this.destruida) return;
    this.destruida = true;
    this.emit('closed');
  }
}

/** O Electron inteiro de que a casca precisa, em memória: o que ela pede ao sistema fica anotado aqui. */
export function criarElectron({ versao = '1.66.1', instalado = true, unica = true } = {}) {
  // A new folder for each call keeps one test's saved data away from another's.
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-casca-'));
  const janelas: Janela[] = [];
  // Some fields are notes of what was asked, such as abertos and caixas. Others are answers a test
  // sets beforehand, such as ocioso, monitores, escolhido and semAvisos; they are read at the
  // moment of the call.
  const sistema = {
    abertos: [] as string[],
    caixas: [] as string[][],
    recados: [] as { type: string; message: string; detail?: string }[],
    chaves: [] as string[][],
    protocolos: [] as unknown[][],
    saidas: [] as string[],
    relance: null as { args?: string[]; execPath?: string } | null,
    dicas: [] as string[],
    baloes: [] as { title: string; content: string }[],
    atalhos: new Map<string, () => void>(),
    avisos: [] as (EventEmitter & { opcoes: { title: string; body: string; icon: unknown; silent: boolean } })[],
    semAvisos: false,
    copiado: null as Record<string, unknown> | null,
    escolhido: [] as string[],
    fontes: async (_pedido: { types: string[] }): Promise<unknown[]> => [],
    ocioso: 0,
    monitores: [] as unknown[],
    areaUtil: { width: 1920, height: 1032 },
    aberturaNoLogin: { openAtLogin: false } as Record<string, unknown>,
    menu: [] as { label?: string; type?: string; enabled?: boolean; click?: () => void }[],
    /** O que cada clique com o botão direito abriu. */
    menusAbertos: [] as unknown[],
    corretor: [] as string[],
    bandeja: null as EventEmitter | null,
    capturaDaTela: null as Ouvinte | null,
    /** O que a casca faz a cada pedido que vai sair pela rede. */
    antesDePedir: null as Ouvinte | null,
  };

  const app = Object.assign(new EventEmitter(), {
    isPackaged: instalado,
    pronto: false,
    saindo: false,
    // With unica false the shell finds itself the second copy running.
    requestSingleInstanceLock: () => unica,
    // Goes into the same list as the exits, so a test can check that the turn was given up before
    // leaving.
    releaseSingleInstanceLock: () => void sistema.saidas.push('vez'),
    isReady: () => app.pronto,
    // Waits for the next ready event, so it has to be called before aprontar emits it.
    whenReady: () => new Promise<void>((pronto) => app.once('ready', pronto)),
    getPath: () => pasta,
    getVersion: () => versao,
    getAppMetrics: () => [{ pid: process.pid }, { pid: 77 }],
    commandLine: { appendSwitch: (...chave: string[]) => void sistema.chaves.push(chave) },
    disableHardwareAcceleration: () => void sistema.chaves.push(['sem aceleração']),
    setAppUserModelId: () => {},
    // push returns the new length, which is above zero, so registration reports success.
    setAsDefaultProtocolClient: (...dados: unknown[]) => sistema.protocolos.push(dados) > 0,
    getLoginItemSettings: () => sistema.aberturaNoLogin,
    setLoginItemSettings: () => {},
    relaunch(opcoes: { args?: string[] }) {
      sistema.relance = opcoes;
    },
    exit: (status: number) => void sistema.saidas.push(`exit ${status}`),
    /** Como o de verdade: avisa, fecha as janelas e, se nenhuma se opôs, termina. */
    quit() {
      app.emit('before-quit', evento());
      // Set before the windows close; otherwise the last one would emit window-all-closed in the
      // middle of quitting.
      app.saindo = true;
      for (const janela of janelas) janela.close();
      // A window that prevented its closing is still alive, and the exit stops here without
      // will-quit or a note in saidas.
      if (janelas.some(({ destruida }) => !destruida)) return;
      app.emit('will-quit', evento());
      sistema.saidas.push('quit');
      app.emit('quit', evento(), 0);
    },
  });

  class BrowserWindow extends Janela {
    constructor(opcoes: ConstructorParameters<typeof Janela>[0]) {
      super(opcoes);
      janelas.push(this);
      this.on('closed', () => {
        // Counts on the window being marked as destroyed already. During quit it stays silent,
        // since the exit is under way.
        if (!app.saindo && janelas.every(({ destruida }) => destruida)) app.emit('window-all-closed');
      });
    }
  }
  class Tray extends EventEmitter {
    constructor(readonly icone: Imagem) {
      super();
      sistema.bandeja = this;
    }
    setToolTip = (dica: string) => void sistema.dicas.push(dica);
    setContextMenu(): void {}
    displayBalloon = (balao: { title: string; content: string }) => void sistema.baloes.push(balao);
  }
  class Notification extends EventEmitter {
    static isSupported = () => !sistema.semAvisos;
    constructor(readonly opcoes: { title: string; body: string; icon: unknown; silent: boolean }) {
      super();
    }
    /**
     * A notification is noted when shown, not when created. The object itself is kept, so a test
     * can emit a click on it.
     */
    show = () => void sistema.avisos.push(this);
  }
  class ClipboardItem {
    constructor(readonly tipos: Record<string, Blob>) {}
    get types() {
      return Object.keys(this.tipos);
    }
    getType = async (tipo: string) => this.tipos[tipo];
  }

  const atendentes = new Map<string, Ouvinte>();
  const ipcMain = Object.assign(new EventEmitter(), {
    handle: (canal: string, fazer: Ouvinte) => void atendentes.set(canal, fazer),
  });

  const modulo = {
    app,
    BrowserWindow,
    ClipboardItem,
    clipboard: {
      // An empty clipboard gives an empty list, not an item without types.
      read: async () => (sistema.copiado ? [new ClipboardItem(sistema.copiado as Record<string, Blob>)] : []),
      async write([item]: ClipboardItem[]) {
        sistema.copiado = item?.tipos ?? null;
      },
    },
    desktopCapturer: { getSources: (pedido: { types: string[] }) => sistema.fontes(pedido) },
    dialog: {
      showErrorBox: (...caixa: string[]) => void sistema.caixas.push(caixa),
      // The options are the last argument whether or not a window comes before them.
      showMessageBox: async (...dados: unknown[]) => void sistema.recados.push(dados.at(-1) as never),
      // With no file chosen by the test, the dialog counts as cancelled.
      showOpenDialog: async () => ({ canceled: sistema.escolhido.length === 0, filePaths: sistema.escolhido }),
    },
    globalShortcut: {
      // set returns the map, so this is true for whatever shortcut is asked, and a repeated one
      // replaces the function.
      register: (acelerador: string, fazer: () => void) => Boolean(sistema.atalhos.set(acelerador, fazer)),
      unregister: (acelerador: string) => void sistema.atalhos.delete(acelerador),
      unregisterAll: () => sistema.atalhos.clear(),
    },
    ipcMain,
    Menu: {
      buildFromTemplate(itens: typeof sistema.menu) {
        // The template is kept as received, so a test can find an item by its label and call its
        // click.
        sistema.menu = itens;
        return { popup: () => void sistema.menusAbertos.push(itens) };
      },
    },
    Notification,
    nativeImage: {
      createFromPath: (caminho: string) => new Imagem(caminho),
      createFromDataURL: (url: string) => new Imagem(url.split(',')[1] ?? ''),
      // The counterpart of toPNG: since image bytes are plain text here, only text starting with
      // "PNG" counts as an image, and other bytes give an empty one.
      createFromBuffer: (dados: Buffer) => new Imagem(dados.toString('latin1').startsWith('PNG') ? `${dados}` : ''),
    },
    powerMonitor: { getSystemIdleTime: () => sistema.ocioso },
    screen: {
      getAllDisplays: () => sistema.monitores,
      getPrimaryDisplay: () => ({ workAreaSize: sistema.areaUtil }),
    },
    session: {
      defaultSession: {
        setSpellCheckerLanguages: (idiomas: string[]) => void sistema.corretor.push(...idiomas),
        setDisplayMediaRequestHandler(fazer: Ouvinte) {
          sistema.capturaDaTela = fazer;
        },
        webRequest: {
          onBeforeSendHeaders(_filtro: unknown, fazer: Ouvinte) {
            sistema.antesDePedir = fazer;
          },
          onHeadersReceived() {},
        },
      },
    },
    shell: { openExternal: async (url: string) => void sistema.abertos.push(url) },
    Tray,
  };

  /** O Electron de dentro de uma página, ligado à casca pelas mesmas mensagens. */
  function naPagina({ webContents }: Janela) {
    const mundo: Record<string, unknown> = {};
    // Handlers see the window's own webContents as the sender, so a shell that compares senders
    // recognises it.
    const de = { sender: webContents };
    return {
      mundo,
      contextBridge: {
        exposeInMainWorld: (nome: string, objeto: unknown) => void Object.assign(mundo, { [nome]: objeto }),
      },
      ipcRenderer: {
        invoke: async (canal: string, ...dados: unknown[]) =>
          structuredClone(await atendentes.get(canal)?.(de, ...structuredClone(dados))),
        send: (canal: string, ...dados: unknown[]) => void ipcMain.emit(canal, de, ...structuredClone(dados)),
        // Listens on the emitter that Conteudo.send uses, which is how messages from the shell
        // reach the page.
        on: (canal: string, ouvir: Ouvinte) => void webContents.ouvintes.on(canal, ouvir),
      },
    };
  }

  return {
    modulo,
    sistema,
    app,
    pasta,
    janelas,
    naPagina,
    /** O Electron acabou de subir. */
    async aprontar(): Promise<void> {
      app.pronto = true;
      app.emit('ready');
      // Lets the promises released by ready run their pending steps before the test goes on.
      await new Promise((pronto) => setImmediate(pronto));
    },
  };
}

export type ElectronDeMentira = ReturnType<typeof criarElectron>;
