/*
 * Shows a small window about the update under way and passes notices on to its page. `abrir`
 * creates it hidden and reveals it once the page can be drawn, and `avisar` sends to whichever
 * window is current. While `janela` is null, before opening or after closing, `avisar` and
 * `fechar` do nothing.
 */
import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron';
import type { PonteDaAtualizacao } from '../../desktop/ponte.ts';
import type { Avisar, Log, Pagina } from '../tipos.ts';

export interface OpcoesDaJanela extends Pagina {
  BrowserWindow: new (opcoes: BrowserWindowConstructorOptions) => BrowserWindow;
  icone: string;
  log: Log;
}

/** A janela pequena que conta, na abertura, que uma versão nova está chegando. */
export function criarJanelaAtualizando({ BrowserWindow, pagina, ponte, icone, log }: OpcoesDaJanela) {
  let janela: BrowserWindow | null = null;
  // Remembers an `instalar` that came before the page was ready, so `abrir` can repeat the notice.
  let instalando = false;

  const avisar: Avisar<PonteDaAtualizacao> = (nome, ...dado) => janela?.webContents.send(nome, ...dado);

  return {
    abrir(versao: string): void {
      const nova = new BrowserWindow({
        width: 420,
        height: 210,
        title: 'Atualizando o Quorbel',
        icon: icone,
        backgroundColor: '#0b0c12',
        show: false,
        frame: false,
        resizable: false,
        center: true,
        alwaysOnTop: true,
        webPreferences: { preload: ponte, contextIsolation: true, nodeIntegration: false, sandbox: true },
      });
      janela = nova;
      nova.once('ready-to-show', () => {
        nova.show();
        avisar('aoVersao', versao);
        // O que já estava baixado fica pronto antes da página.
        if (instalando) avisar('aoInstalar');
      });
      // Drops the reference, because using a destroyed window's `webContents` would throw.
      nova.once('closed', () => {
        janela = null;
      });
      // A page that fails to load is only logged, and the caller of `abrir` isn't told.
      nova.loadFile(pagina).catch((erro) => log('updater: a página não carregou:', erro));
    },
    avisar,
    instalar(): void {
      instalando = true;
      avisar('aoInstalar');
    },
    // `destroy` closes at once, without letting the page hold the window open.
    fechar: (): void => janela?.destroy(),
  };
}

export type JanelaAtualizando = ReturnType<typeof criarJanelaAtualizando>;
