import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle } from 'electron';
import type { PonteDaSobreposicao } from '../../desktop/ponte.ts';
import type { Avisar, Log, Pagina } from '../tipos.ts';

/** A lista do que se pode transmitir deixa de fora a janela com este título. */
export const TITULO = 'Sobreposição do Quorbel';

export interface DaJanela extends Pagina {
  BrowserWindow: new (opcoes: BrowserWindowConstructorOptions) => BrowserWindow;
  log: Log;
}

interface Opcoes extends DaJanela {
  /** A página está inteira e já ouve. */
  aoCarregar: () => void;
  aoFechar: () => void;
}

/** A janela por cima do jogo: vê-se, e o mouse e o teclado passam por ela. Só existe depois de mostrada uma vez. */
export function criarJanelaDoJogo({ BrowserWindow, pagina, ponte, aoCarregar, aoFechar, log }: Opcoes) {
  let janela: BrowserWindow | null = null;
  let carregada = false;

  function abrir(): BrowserWindow {
    const nova = new BrowserWindow({
      title: TITULO,
      show: false,
      frame: false,
      transparent: true,
      backgroundColor: '#00000000',
      hasShadow: false,
      resizable: false,
      movable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      skipTaskbar: true,
      focusable: false,
      alwaysOnTop: true,
      webPreferences: {
        preload: ponte,
        // As páginas do disco dividem o que guardam, e o token da pessoa é só da janela principal.
        partition: 'persist:sobreposicao',
        contextIsolation: true,
        nodeIntegration: false,
        sandbox: true,
        backgroundThrottling: false,
      },
    });
    porPorCima(nova);
    nova.setIgnoreMouseEvents(true);
    try {
      nova.setContentProtection(true);
    } catch {
      // Nem todo sistema esconde uma janela de quem grava a tela.
    }
    nova.on('closed', () => {
      janela = null;
      carregada = false;
      aoFechar();
    });
    nova.webContents.on('did-finish-load', () => {
      carregada = true;
      aoCarregar();
    });
    // Sem a página, a janela ficaria vazia até o aplicativo fechar: a próxima vez de mostrar abre outra.
    nova.webContents.on('render-process-gone', (_evento, { reason }) => {
      log('sobreposição: a página caiu:', reason);
      nova.destroy();
    });
    nova.loadFile(pagina).catch((erro) => log('sobreposição: não carregou:', erro));
    return nova;
  }

  /** Acima até dos jogos que ocupam a tela inteira sem bordas. */
  const porPorCima = (alvo: BrowserWindow): void => alvo.setAlwaysOnTop(true, 'screen-saver');

  const avisar: Avisar<PonteDaSobreposicao> = (nome, ...dado) => {
    if (carregada) janela?.webContents.send(nome, ...dado);
  };

  return {
    /** O que se diz antes de a página ouvir se perde. */
    avisar,
    carregada: (): boolean => carregada,
    visivel: (): boolean => janela?.isVisible() ?? false,

    mostrar(area: Rectangle): void {
      janela ??= abrir();
      const { x, y, width, height } = janela.getBounds();
      if (x !== area.x || y !== area.y || width !== area.width || height !== area.height) janela.setBounds(area);
      if (janela.isVisible()) return;
      janela.showInactive();
      porPorCima(janela);
    },
    esconder(): void {
      if (janela?.isVisible()) janela.hide();
    },

    /** O mouse e o teclado deixam o jogo e vêm para ela. */
    tomarFoco(): void {
      janela?.setFocusable(true);
      // No Windows, quem aceita o foco ganha também um botão na barra de tarefas.
      janela?.setSkipTaskbar(true);
      janela?.setIgnoreMouseEvents(false);
      janela?.focus();
    },
    devolverFoco(): void {
      janela?.setIgnoreMouseEvents(true);
      janela?.blur();
      janela?.setFocusable(false);
    },
    destruir: (): void => janela?.destroy(),
  };
}
