import { relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import type {
  App,
  BrowserWindow,
  BrowserWindowConstructorOptions,
  Menu,
  RenderProcessGoneDetails,
  Screen,
  Shell,
} from 'electron';
import type { DesktopStream } from '../desktop/ponte.ts';
import { ligarMenuDeTexto } from './menu-de-texto.ts';
import type { Avisar, Log, Pagina } from './tipos.ts';

export const APP_NAME = 'Quorbel';

interface Opcoes extends Pagina {
  app: Pick<App, 'isReady'>;
  BrowserWindow: new (opcoes: BrowserWindowConstructorOptions) => BrowserWindow;
  Menu: Pick<typeof Menu, 'buildFromTemplate'>;
  screen: Pick<Screen, 'getPrimaryDisplay'>;
  shell: Pick<Shell, 'openExternal'>;
  /** As páginas do aplicativo: a janela não vai a nenhum outro lugar. */
  paginas: readonly string[];
  icone: string;
  estado: { saindo: boolean };
  /** A página está inteira e já ouve. */
  aoCarregar: () => void;
  /** A página que havia acabou: outra começou a carregar, o processo dela terminou ou a janela fechou. */
  aoAcabarPagina: () => void;
  aoCair: (detalhes: RenderProcessGoneDetails) => void;
  /** A pessoa fechou a janela, e ela foi para a bandeja. */
  aoEsconder: () => void;
  log: Log;
}

const ehDaWeb = (url: string): boolean => /^https?:\/\//i.test(url);

/** Se um endereço é uma dessas páginas do disco, qualquer que seja a pergunta no fim dele. */
export function ehPaginaDoApp(url: string, paginas: readonly string[]): boolean {
  try {
    const caminho = fileURLToPath(url);
    return paginas.some((pagina) => relative(pagina, caminho) === '');
  } catch {
    return false;
  }
}

export type JanelaPrincipal = ReturnType<typeof criarJanelaPrincipal>;

export function criarJanelaPrincipal(opcoes: Opcoes) {
  const { app, BrowserWindow, screen, shell, pagina, ponte, paginas, icone, estado, log } = opcoes;
  let janela: BrowserWindow | null = null;
  /** O do documento principal: o sinal geral da janela também acende por cargas menores, e ninguém o apagaria. */
  let situacao: 'carregando' | 'pronta' | 'caida' = 'carregando';
  /** Qual das páginas que a janela já mostrou é a de agora. */
  let vez = 0;

  const viva = (): BrowserWindow | null => (janela && !janela.isDestroyed() ? janela : null);

  const avisar: Avisar<DesktopStream> = (nome, ...dado) => {
    if (situacao !== 'caida') viva()?.webContents.send(nome, ...dado);
  };

  /** O que a página guardou iria ao disco só segundos depois, e uma saída rápida o perderia. */
  const gravarPagina = () => viva()?.webContents.session.flushStorageData();

  function abrirFora(url: string): void {
    if (ehDaWeb(url)) shell.openExternal(url).catch((erro) => log('não consegui abrir no navegador:', url, erro));
  }

  function acabarPagina(nova: typeof situacao): void {
    situacao = nova;
    vez += 1;
    opcoes.aoAcabarPagina();
  }

  function carregar(alvo: BrowserWindow): void {
    log('carregando a página', pagina);
    alvo.loadFile(pagina).catch((erro) => log('a página não carregou:', erro));
  }

  function janelaNaFrente(): boolean {
    const alvo = viva();
    return alvo ? alvo.isVisible() && !alvo.isMinimized() && alvo.isFocused() : false;
  }

  function createWindow({ escondida = false } = {}): void {
    // Num notebook comum, o fim dela ficaria embaixo da barra de tarefas.
    const { width, height } = screen.getPrimaryDisplay().workAreaSize;
    const nova = new BrowserWindow({
      width: Math.min(1180, width),
      height: Math.min(860, height),
      minWidth: Math.min(900, width),
      minHeight: Math.min(640, height),
      backgroundColor: '#0f1117',
      title: APP_NAME,
      icon: icone,
      show: !escondida,
      frame: false,
      autoHideMenuBar: true,
      webPreferences: {
        preload: ponte,
        contextIsolation: true,
        nodeIntegration: false,
        // A ponte carrega o módulo do Windows.
        sandbox: false,
        // Atrás de um jogo ou na bandeja, quem fala na sobreposição sai dos relógios desta página.
        backgroundThrottling: false,
      },
    });
    janela = nova;
    nova.setMenuBarVisibility(false);
    vigiarPagina(nova);
    ligarMenuDeTexto(nova.webContents, opcoes.Menu);
    vigiarJanela(nova);
    carregar(nova);
  }

  function vigiarPagina({ webContents }: BrowserWindow): void {
    webContents.on('did-start-navigation', ({ isMainFrame, isSameDocument, url }) => {
      // Uma ida a outro lugar também começa aqui, e logo abaixo é impedida: a página fica.
      if (isMainFrame && !isSameDocument && ehPaginaDoApp(url, paginas)) acabarPagina('carregando');
    });
    webContents.on('did-finish-load', () => {
      situacao = 'pronta';
      opcoes.aoCarregar();
      avisar('notificacoes.aoMudarFoco', janelaNaFrente());
    });
    webContents.on('did-fail-load', (_evento, codigo, descricao, url) => {
      log('falha ao carregar:', codigo, descricao, url);
    });
    webContents.on('render-process-gone', (_evento, detalhes) => {
      acabarPagina('caida');
      opcoes.aoCair(detalhes);
    });
    webContents.on('console-message', ({ level, message, sourceId, lineNumber }) => {
      const nivel = { warning: 'aviso', error: 'ERRO', info: null, debug: null }[level];
      if (nivel) log(`renderer ${nivel}:`, message, `(${sourceId || '?'}:${lineNumber})`);
    });
    webContents.setWindowOpenHandler(({ url }) => {
      abrirFora(url);
      return { action: 'deny' };
    });
    webContents.on('will-navigate', (evento) => {
      if (ehPaginaDoApp(evento.url, paginas)) return;
      evento.preventDefault();
      abrirFora(evento.url);
    });
    // A página segura a própria saída enquanto a pessoa transmite; quem decide sair já perguntou a ela.
    webContents.on('will-prevent-unload', (evento) => evento.preventDefault());
  }

  function vigiarJanela(nova: BrowserWindow): void {
    nova.on('maximize', () => avisar('janela.aoMudarEstado', true));
    nova.on('unmaximize', () => avisar('janela.aoMudarEstado', false));
    const aoMudarFoco = () => avisar('notificacoes.aoMudarFoco', janelaNaFrente());
    nova.on('focus', () => {
      nova.flashFrame(false);
      aoMudarFoco();
    });
    nova.on('blur', aoMudarFoco);
    nova.on('show', aoMudarFoco);
    nova.on('hide', aoMudarFoco);
    nova.on('minimize', aoMudarFoco);
    nova.on('restore', aoMudarFoco);

    nova.on('close', (evento) => {
      if (estado.saindo) return;
      evento.preventDefault();
      nova.hide();
      opcoes.aoEsconder();
    });
    // No Windows, a sessão que termina pode não avisar o aplicativo de outro jeito.
    nova.on('session-end', () => {
      estado.saindo = true;
      gravarPagina();
    });
    // Uma lista do que se pode transmitir conhece a janela pelo nome.
    nova.on('page-title-updated', (evento) => evento.preventDefault());
    nova.on('closed', () => {
      janela = null;
      acabarPagina('carregando');
    });
  }

  function mostrarJanela(): void {
    const alvo = viva();
    if (!alvo) {
      if (app.isReady()) createWindow();
      return;
    }
    if (situacao === 'caida') carregar(alvo);
    if (alvo.isMinimized()) alvo.restore();
    alvo.show();
    alvo.focus();
  }

  return {
    viva,
    avisar,
    createWindow,
    mostrarJanela,
    janelaNaFrente,
    gravarPagina,
    /** Há uma página inteira, que ouve o que lhe disserem. */
    pronta: () => viva() !== null && situacao === 'pronta',
    /** Se a página de agora ainda está lá, para quem responde a ela depois. */
    estaPagina(): () => boolean {
      const esta = vez;
      return () => esta === vez;
    },
    alternarJanela(): void {
      if (janelaNaFrente()) viva()?.hide();
      else mostrarJanela();
    },
  };
}
