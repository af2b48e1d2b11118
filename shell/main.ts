import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import * as doElectron from 'electron';
import { carregarProcaudio, type Procaudio } from '../native/procaudio/index.ts';
import { pilhaDe } from '../shared/log.ts';
import { criarAtalhosGlobais } from './atalhos.ts';
import { criarBandejaDoApp } from './bandeja.ts';
import {
  criarAudioLinux,
  criarBaixadorDeMusica,
  criarDetectorDeJogos,
  criarDetectorDeSpotify,
  criarSobreposicao,
  criarUpdater,
} from './colaboradores.ts';
import { criarInicioAutomatico } from './inicio.ts';
import { criarJanelaPrincipal } from './janela.ts';
import { criarLinks, linkDeArgv } from './links.ts';
import { apresentarAoLinux } from './linux.ts';
import { ajustarMotor } from './motor.ts';
import { criarAtividades } from './pedidos/atividades.ts';
import { criarCapturas } from './pedidos/capturas.ts';
import { responderCaptura } from './pedidos/fontes.ts';
import { atenderPagina } from './pedidos/index.ts';
import { criarMusica } from './pedidos/musica.ts';
import { RELATO_DO_SOM } from './pontes/canais.ts';
import { criarQueda } from './queda.ts';
import { criarRegistro } from './registro.ts';
import { criarSaida } from './saida.ts';
import { startEmbeddedServer } from './servidor-embutido.ts';
import { abrirSiteAsPaginas } from './site.ts';

/** O mesmo no código-fonte (`shell/`) e no aplicativo construído (`dist/`). */
const RAIZ = join(import.meta.dirname, '..');
const naMesa = (nome: string): string => join(RAIZ, 'dist', 'desktop', nome);
/** A primeira é a que a janela abre. */
const PAGINAS = [naMesa('app.html'), naMesa('entrar.html')] as const;
const ICONE = join(RAIZ, 'public', 'favicon.png');
/** A construção escreve aqui o endereço do site para que o aplicativo foi feito. */
const SITE = (process.env.QUORBEL_SITE || 'http://localhost:3000').replace(/\/+$/, '');
const ATIVIDADES_MS = 5000;

/** Direto do código-fonte, o módulo inteiro vem em `default`, e os nomes dele nem sempre. */
const electron = (doElectron as { default?: typeof doElectron }).default ?? doElectron;
const { app, BrowserWindow, dialog, globalShortcut, ipcMain } = electron;
const { argv, env: ambiente, platform: plataforma } = process;

// Outro já está aberto e recebe estes argumentos. `quit` não para este programa: daqui ele não passa.
if (app.requestSingleInstanceLock()) carregar();
else app.quit();

function carregar(): void {
  const { log, logFile } = criarRegistro({ app, senao: import.meta.dirname });
  const dados = (nome: string): string => join(app.getPath('userData'), nome);
  const estado = { saindo: false, token: null as string | null };
  const apresentar = (appImage?: string) => apresentarAoLinux({ app, ambiente, icone: ICONE, log }, appImage);
  apresentar();

  const janela = criarJanelaPrincipal({
    app,
    BrowserWindow,
    Menu: electron.Menu,
    screen: electron.screen,
    shell: electron.shell,
    pagina: PAGINAS[0],
    ponte: naMesa('principal.cjs'),
    paginas: PAGINAS,
    icone: ICONE,
    estado,
    aoCarregar() {
      links.entregarLinkPendente();
      contarVersao();
    },
    aoAcabarPagina() {
      estado.token = null;
      capturas.pararTodas();
      atalhos.retomar();
      // A chamada era da página: por cima do jogo ficaria gente que já não se ouve.
      sobreposicao.definirEstado(null);
    },
    aoCair: (detalhes) => aoCair(detalhes),
    aoEsconder: () => bandeja.avisarBandejaUmaVez(),
    log,
  });
  const { mostrarJanela, avisar } = janela;
  const saida = criarSaida({ app, janela, estado });
  const bandeja = criarBandejaDoApp({
    Tray: electron.Tray,
    Menu: electron.Menu,
    nativeImage: electron.nativeImage,
    icone: ICONE,
    plataforma,
    marca: () => dados('bandeja-avisada'),
    mostrarJanela,
    sairDeVez: saida.sairDeVez,
  });

  const links = criarLinks({
    app,
    argv,
    ambiente,
    arquivo: () => dados('link-guardado.json'),
    mostrarJanela,
    entregar(alvo) {
      if (janela.pronta()) avisar('link.aoReceber', alvo);
      return janela.pronta();
    },
    log,
  });
  app.on('second-instance', (_evento, outros) => {
    mostrarJanela();
    const link = linkDeArgv(outros);
    if (link) links.tratarLinkExterno(link);
  });
  app.on('open-url', (evento, url) => {
    evento.preventDefault();
    links.tratarLinkExterno(url);
  });
  app.on('before-quit', () => {
    estado.saindo = true;
    janela.gravarPagina();
    // Ela se abre sozinha por cima do jogo: uma janela nova durante a saída a deixaria pela metade.
    sobreposicao.destruir();
  });

  const atalhos = criarAtalhosGlobais({
    globalShortcut,
    aoAcionar(acao) {
      if (acao === 'janela') janela.alternarJanela();
      else avisar('atalhos.aoAcionar', { acao });
    },
    log,
  });
  const inicio = criarInicioAutomatico({ app, log });

  let nativo: Partial<Procaudio> | null = null;
  try {
    nativo = carregarProcaudio(join(RAIZ, 'native', 'procaudio'));
  } catch (erro) {
    log('sobreposição: sem o módulo nativo, só o modo "sempre" funciona:', erro);
  }
  const jogos = criarDetectorDeJogos({ nativo });
  const spotify = criarDetectorDeSpotify({ nativo });
  const sobreposicao = criarSobreposicao({
    BrowserWindow,
    screen: electron.screen,
    globalShortcut,
    jogos: jogos.listar,
    janelaPrincipal: janela.viva,
    pagina: naMesa('sobreposicao.html'),
    ponte: naMesa('sobreposicao.cjs'),
    log,
  });
  const updater = criarUpdater({
    app,
    BrowserWindow,
    dialog,
    janelaPrincipal: janela.viva,
    pagina: naMesa('atualizando.html'),
    ponte: naMesa('atualizacao.cjs'),
    icone: ICONE,
    site: SITE,
    aoMudarDeArquivo: apresentar,
    log,
  });
  let versaoPronta = '';
  /** Também a uma página que ainda carregava, ou que a pessoa recarregou: é nela que está o botão de reiniciar. */
  function contarVersao(): void {
    if (versaoPronta && janela.pronta()) avisar('aoAtualizacaoPronta', { versao: versaoPronta });
  }
  const atividades = criarAtividades({ jogos, spotify, avisar });
  const capturas = criarCapturas({
    audioLinux: criarAudioLinux({ log }),
    processos: () => app.getAppMetrics().map(({ pid }) => pid),
    avisar,
  });
  const musica = criarMusica({
    criar: () => criarBaixadorDeMusica({ pasta: app.getPath('userData'), binario: ambiente.QUORBEL_YTDLP, log }),
    janela,
  });
  function encerrarProcessos(): void {
    capturas.pararTodas();
    musica.encerrar();
  }
  const aoCair = criarQueda({
    app,
    dialog,
    argv,
    ambiente,
    estado,
    aVista: () => janela.viva()?.isVisible() ?? false,
    antesDeSair() {
      janela.gravarPagina();
      links.guardarPendente();
      encerrarProcessos();
    },
    logFile,
    log,
  });

  ajustarMotor({ app, argv, plataforma });
  process.on('uncaughtException', (erro) => {
    const pilha = pilhaDe(erro);
    log(pilha);
    dialog.showErrorBox('Quorbel — erro', pilha);
  });

  atenderPagina({
    electron,
    plataforma,
    icone: ICONE,
    estado,
    janela,
    bandeja,
    links,
    saida,
    atalhos,
    inicio,
    sobreposicao,
    atividades,
    capturas,
    musica,
    updater,
    log,
  });
  ipcMain.on('concluir', () => sobreposicao.sairDaEdicao());
  ipcMain.on(RELATO_DO_SOM, (_evento, relato) => log(JSON.stringify(relato)));

  // O mesmo nome que o instalador dá ao aplicativo: sem ele o Windows não mostra as notificações.
  if (plataforma === 'win32') app.setAppUserModelId('com.brandwick.quorbel');

  app
    .whenReady()
    .then(abrir)
    .catch((erro) => log(pilhaDe(erro)));
  app.on('will-quit', () => {
    encerrarProcessos();
    try {
      globalShortcut.unregisterAll();
    } catch (erro) {
      log('atalhos: falha ao soltar na saída:', erro);
    }
  });
  // Sem quem ouça, o Electron sairia com a última janela, e a da atualização é a única no começo.
  app.on('window-all-closed', () => {
    if (estado.saindo && plataforma !== 'darwin') app.quit();
  });

  /** A abertura, depois que o Electron está pronto. O que falha aqui se registra, e o resto segue. */
  async function abrir(): Promise<void> {
    log('app pronto — versão', app.getVersion());
    if (plataforma === 'linux') log('sessão linux:', JSON.stringify(sessaoLinux()));
    if (jogos.disponivel) repetir(atividades.verJogo);
    if (spotify.disponivel) repetir(atividades.verMusica);
    links.registrarProtocolo();
    links.lerAbertura();
    startEmbeddedServer({
      ambiente,
      carregar: () => import(pathToFileURL(join(RAIZ, 'dist', 'server.js')).href),
      banco: app.isPackaged ? dados(join('servidor', 'quorbel.db')) : undefined,
      log,
    });

    const sessao = electron.session.defaultSession;
    abrirSiteAsPaginas({
      session: sessao,
      site: SITE,
      paginas: PAGINAS,
      pagina: () => janela.viva()?.webContents,
      token: () => estado.token,
    });
    await tentar('o corretor não ficou em português:', () => sessao.setSpellCheckerLanguages(['pt-BR']));
    await tentar('não consegui responder às capturas da página:', () =>
      sessao.setDisplayMediaRequestHandler(responderCaptura(electron.desktopCapturer), { useSystemPicker: false }),
    );

    if (
      (await tentar('updater: verificação de abertura falhou:', () => updater.verificarNoInicio())) === 'atualizando'
    ) {
      links.guardarPendente();
      return;
    }
    const escondida = inicio.abriuEscondido(argv);
    if (escondida) log('abertura pelo início do Windows: indo direto para a bandeja');
    // Quem clicou de novo no ícone durante a atualização já tem a sua.
    if (!janela.viva()) janela.createWindow({ escondida });
    await tentar('bandeja não iniciou:', bandeja.criarBandeja);
    await tentar('updater: verificação periódica não iniciou:', () =>
      updater.iniciarVerificacaoPeriodica((versao) => {
        versaoPronta = versao;
        contarVersao();
      }),
    );
    app.on('activate', mostrarJanela);
  }

  async function tentar<Valor>(falhou: string, fazer: () => Valor | Promise<Valor>): Promise<Valor | undefined> {
    try {
      return await fazer();
    } catch (erro) {
      log(falhou, pilhaDe(erro));
      return undefined;
    }
  }

  /** Uma exceção num relógio abriria uma caixa de erro atrás da outra. */
  function repetir(fazer: () => unknown): void {
    setInterval(() => tentar('atividades:', fazer), ATIVIDADES_MS);
  }
}

function sessaoLinux(): Record<string, string | boolean | null> {
  const ou = (nome: string): string | null => ambiente[nome] ?? null;
  return {
    tipo: ou('XDG_SESSION_TYPE'),
    wayland: ou('WAYLAND_DISPLAY'),
    x11: ou('DISPLAY'),
    desktop: ou('XDG_CURRENT_DESKTOP'),
    gamescope: Boolean(ambiente.GAMESCOPE_WAYLAND_DISPLAY),
  };
}
