/*
 * Gathers the answers to everything the main page can ask of the shell into one table and hands it
 * to `atender` along with `ipcMain`. The keys are the channel names that `DA_PRINCIPAL` lists, so
 * both tables change together. Most entries just forward to a part received in `opcoes`; the ones
 * written out here guard their input or combine several parts. The page's token goes into the
 * `estado` object that the caller supplies.
 */
import type * as Electron from 'electron';
import type { Atalhos } from '../atalhos.ts';
import type { Bandeja } from '../bandeja.ts';
import type { InicioAutomatico } from '../inicio.ts';
import type { JanelaPrincipal } from '../janela.ts';
import type { Links } from '../links.ts';
import type { Saida } from '../saida.ts';
import type { Log, Sobreposicao, Updater } from '../tipos.ts';
import { type Atendentes, atender } from './atender.ts';
import type { criarAtividades } from './atividades.ts';
import type { criarCapturas } from './capturas.ts';
import { criarFontes } from './fontes.ts';
import { criarAreaDeTransferencia, criarEscolhaDeImagem } from './imagens.ts';
import type { criarMusica } from './musica.ts';
import { criarNotificacoes } from './notificacoes.ts';

interface Opcoes {
  electron: Pick<
    typeof Electron,
    | 'app'
    | 'clipboard'
    | 'ClipboardItem'
    | 'desktopCapturer'
    | 'dialog'
    | 'ipcMain'
    | 'nativeImage'
    | 'Notification'
    | 'powerMonitor'
    | 'screen'
    | 'shell'
  >;
  plataforma: NodeJS.Platform;
  icone: string;
  estado: { token: string | null };
  janela: JanelaPrincipal;
  bandeja: Bandeja;
  links: Links;
  saida: Saida;
  atalhos: Atalhos;
  inicio: InicioAutomatico;
  sobreposicao: Sobreposicao;
  atividades: ReturnType<typeof criarAtividades>;
  capturas: ReturnType<typeof criarCapturas>;
  updater: Updater;
  musica: ReturnType<typeof criarMusica>;
  log: Log;
}

/** Quem atende cada membro da ponte principal. */
export function atenderPagina(opcoes: Opcoes): void {
  const { electron, plataforma, icone, estado, janela, bandeja, links, saida, atalhos, inicio, log } = opcoes;
  const { sobreposicao, atividades, capturas, musica, updater } = opcoes;
  const { app, dialog, nativeImage, screen, shell } = electron;
  // Looked up at each use, since there may be no live window at that moment; the result is then
  // undefined.
  const pagina = () => janela.viva()?.webContents;

  const imagens = criarAreaDeTransferencia({
    clipboard: electron.clipboard,
    ClipboardItem: electron.ClipboardItem,
    nativeImage,
    pagina,
    log,
  });
  const notificar = criarNotificacoes({
    Notification: electron.Notification,
    nativeImage,
    icone,
    // The window is shown before the page is told which conversation to open; `alvo` is null when
    // the notification carried none.
    aoClicar(alvo) {
      janela.mostrarJanela();
      janela.avisar('notificacoes.aoClicar', alvo);
    },
  });

  const atendentes: Atendentes = {
    getAppVersion: () => app.getVersion(),
    ociosoSegundos: () => electron.powerMonitor.getSystemIdleTime(),
    listSources: criarFontes({ desktopCapturer: electron.desktopCapturer, plataforma, log }),
    // Copies four fields, so whatever else the system says about a monitor, such as its rotation,
    // stays out of the answer.
    listDisplays: () =>
      screen.getAllDisplays().map(({ id, bounds, size, scaleFactor }) => ({ id, bounds, size, scaleFactor })),
    checkForUpdates: () => updater.verificarManualmente(),
    async abrirExterno(url) {
      const endereco = URL.canParse(url) ? new URL(url) : null;
      if (!endereco || !['http:', 'https:'].includes(endereco.protocol)) return false;
      await shell.openExternal(endereco.href);
      return true;
    },
    escolherImagem: criarEscolhaDeImagem({ dialog, janela: janela.viva }),
    // The page is saved before the installer is called, and the installer's result becomes the
    // answer.
    instalarAtualizacao() {
      janela.gravarPagina();
      return updater.instalarAgora();
    },
    usarToken(token) {
      estado.token = token;
    },

    'link.pendente': links.tomarPendente,
    'janela.minimizar': () => janela.viva()?.minimize(),
    'janela.maximizar'() {
      // Read once, so the test and the action apply to the same window. A maximized window is
      // restored, any other is maximized.
      const alvo = janela.viva();
      if (alvo?.isMaximized()) alvo.unmaximize();
      else alvo?.maximize();
    },
    'janela.fechar': () => janela.viva()?.close(),
    'janela.mostrar': janela.mostrarJanela,
    'janela.maximizada': () => janela.viva()?.isMaximized() ?? false,
    'saida.sair': saida.sairAgora,
    'saida.ficar': saida.ficar,

    'notificacoes.mostrar'(pedido) {
      // An empty request, or a system without notifications, ends here: the overlay is not told
      // and the taskbar does not flash.
      if (!pedido || !notificar(pedido)) return;
      sobreposicao.notificar(pedido);
      const alvo = janela.viva();
      // Flashing is for a window nobody is looking at; an unread count of zero turns it off again.
      if (alvo && !alvo.isFocused()) alvo.flashFrame(true);
    },
    'notificacoes.naoLidas'(total) {
      // Text is converted, and NaN or a negative becomes 0: `'3'` gives 3, -2 gives 0. A bad count
      // therefore clears the badge and the flashing.
      const naoLidas = Math.max(0, Number(total) || 0);
      bandeja.mostrarNaoLidas(naoLidas);
      if (naoLidas === 0) janela.viva()?.flashFrame(false);
    },
    'notificacoes.naFrente': janela.janelaNaFrente,

    'atalhos.aplicar': (mapa) => atalhos.aplicar(mapa ?? {}),
    'atalhos.pausar': (pausado) => atalhos.pausar(Boolean(pausado)),
    'areaDeTransferencia.imagem': imagens.imagem,
    'areaDeTransferencia.copiarImagem': imagens.copiarImagem,
    'areaDeTransferencia.copiarImagemNaTela': imagens.copiarImagemNaTela,

    'musica.baixar': musica.baixar,
    'musica.cancelar': async (pedido) => musica.cancelar(pedido),
    'sobreposicao.estado': (estado) => sobreposicao.definirEstado(estado),
    'spotify.atual': atividades.verMusica,
    'jogo.atual': atividades.verJogo,
    'inicio.obter': inicio.obter,
    'inicio.definir': (escolha) => inicio.definir(escolha ?? {}),
    'audioLinux.disponivel': capturas.disponivel,
    'audioLinux.listar': capturas.listar,
    'audioLinux.iniciar': capturas.iniciar,
    'audioLinux.parar': async (captura) => capturas.parar(captura),
  };
  // `pagina` goes along as a function, so the current page can be looked up whenever a request
  // arrives.
  atender({ ipcMain: electron.ipcMain, pagina, atendentes, log });
}
