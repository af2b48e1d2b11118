/*
 * Runs the desktop shell's main module inside a Vitest process, with a fake Electron and fake
 * collaborators in place of the real ones. Opening a shell builds the fakes, lets the test adjust
 * them, saves the process state, changes it, registers the mocks and only then imports the main
 * module, because that import is what runs the application. Undo steps collect in a list shared by
 * the whole module, and closing drains it, so every test that opens a shell has to close it
 * afterwards.
 */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { DesktopStream } from '../desktop/ponte.ts';
import type { AudioLinux, JogoNaTela } from '../shell/tipos.ts';
import { criarElectron, type Janela } from './electron.ts';

/** As partes do aplicativo que a abertura põe nos lugares delas, sem nada do que elas fazem. */
function criarColaboradores() {
  const partes = {
    jogos: [] as Pick<JogoNaTela, 'nome'>[],
    musica: null as { artista: string; titulo: string } | null,
    /** `null` é um aplicativo sem o módulo do Windows. */
    disponivel: true,
    sobreposicao: {
      definirEstado: vi.fn(),
      alternarEdicao: vi.fn(),
      sairDaEdicao: vi.fn(),
      notificar: vi.fn(),
      visivel: () => false,
      destruir: vi.fn(),
    },
    updater: {
      verificarNoInicio: vi.fn(async () => 'em-dia'),
      iniciarVerificacaoPeriodica: vi.fn((_aoPronta: (versao: string) => void) => {}),
      instalarAgora: vi.fn(() => true),
      verificarManualmente: vi.fn(async () => {}),
    },
    audioLinux: {
      disponivel: async () => true,
      listar: async (proprios: number[] = []) => [{ chave: 'pid:9', nome: 'Jogo', pid: 9, serials: proprios }],
      iniciar: vi.fn<AudioLinux['iniciar']>(() => () => {}),
    },
    baixador: { baixar: vi.fn(), cancelar: vi.fn(), encerrar: vi.fn() },
  };
  // The detectors read partes when they are called, so a test can assign partes.musica while the
  // application runs and the next atual() returns it.
  const criadores = {
    criarDetectorDeJogos: () => ({ disponivel: partes.disponivel, listar: () => partes.jogos }),
    criarDetectorDeSpotify: () => ({ disponivel: partes.disponivel, atual: () => partes.musica }),
    criarSobreposicao: () => partes.sobreposicao,
    criarUpdater: () => partes.updater,
    criarAudioLinux: () => partes.audioLinux,
    criarBaixadorDeMusica: vi.fn(() => partes.baixador),
  };
  // The spread copies the values as they are now. Reassigning jogos, musica or disponivel only has
  // an effect through partes; the nested fakes are the same objects either way.
  return { ...partes, partes, criadores };
}

interface Opcoes {
  argv?: string[];
  ambiente?: Record<string, string>;
  plataforma?: NodeJS.Platform;
  instalado?: boolean;
  unica?: boolean;
  /**
   * Runs before the application is imported, so files written to pasta or changes made to partes
   * are already there at startup.
   */
  antes?: (casca: { pasta: string } & ReturnType<typeof criarColaboradores>) => void;
}

const desfazer: (() => void)[] = [];

/** O aplicativo toma para si o processo em que roda: `fecharCascas` o devolve, e apaga a pasta de dados. */
export function guardarProcesso(pasta: string): void {
  const { argv } = process;
  const plataforma = Object.getOwnPropertyDescriptor(process, 'platform') as PropertyDescriptor;
  // listeners() returns a copy, which lets the undo step remove just the handlers added later and
  // keep the test runner's own.
  const ouvintes = process.listeners('uncaughtException');
  const saida = vi.spyOn(process.stdout, 'write').mockReturnValue(true);
  desfazer.push(() => {
    process.argv = argv;
    Object.defineProperty(process, 'platform', plataforma);
    process.stdout.removeAllListeners('error');
    for (const ouvinte of process.listeners('uncaughtException')) {
      if (!ouvintes.includes(ouvinte)) process.off('uncaughtException', ouvinte);
    }
    saida.mockRestore();
    rmSync(pasta, { recursive: true, force: true });
  });
}

/** Roda `shell/main.ts` neste processo, com um Electron de mentira. */
export async function abrirCasca(opcoes: Opcoes = {}) {
  const { argv = [], ambiente = {}, plataforma = 'win32', antes, ...doElectron } = opcoes;
  const electron = criarElectron(doElectron);
  const colaboradores = criarColaboradores();
  antes?.({ pasta: electron.pasta, ...colaboradores });

  // Must come before the assignments below, since it records the process as it stands at this
  // moment.
  guardarProcesso(electron.pasta);
  process.argv = ['quorbel.exe', ...argv];
  Object.defineProperty(process, 'platform', { value: plataforma, configurable: true, enumerable: true });
  for (const [nome, valor] of Object.entries(ambiente)) vi.stubEnv(nome, valor);

  // Without the reset, a second import would return the cached module and run nothing. doMock is
  // not hoisted and affects later imports only, so both mocks precede the import.
  vi.resetModules();
  vi.doMock('electron', () => ({ default: electron.modulo }));
  vi.doMock('../shell/colaboradores.ts', () => colaboradores.criadores);
  await import('../shell/main.ts');

  return {
    ...electron,
    ...colaboradores,
    janela: (): Janela => {
      const [janela] = electron.janelas;
      if (!janela) throw new Error('o aplicativo não abriu a janela');
      return janela;
    },
    registro: () => readFileSync(join(electron.pasta, 'quorbel.log'), 'utf8'),
    /** A ponte como a página da janela a recebe, com a página já carregada. */
    async ponte(): Promise<DesktopStream> {
      // The preload script must see Electron as a page does, so the mock is swapped before
      // importing it. Because of "this", call ponte as a method of the returned object.
      const pagina = electron.naPagina(this.janela());
      vi.doMock('electron', () => pagina);
      await import('../shell/pontes/principal.ts');
      this.janela().carregou();
      return pagina.mundo.desktopStream as DesktopStream;
    },
  };
}

/** Depois de cada teste: o processo volta a ser o de antes. */
export function fecharCascas(): void {
  // Reverse order matters when one test opens two shells: the second saved a process the first had
  // already changed, so the first one's state must be restored last.
  for (const fazer of desfazer.splice(0).toReversed()) fazer();
  vi.unstubAllEnvs();
  vi.doUnmock('electron');
  vi.doUnmock('../shell/colaboradores.ts');
}
