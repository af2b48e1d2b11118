import type { App, Dialog, RenderProcessGoneDetails } from 'electron';
import { ARG_OCULTO } from './inicio.ts';
import { APP_NAME } from './janela.ts';
import { ehLink } from './links.ts';
import { SEM_ACELERACAO } from './motor.ts';
import type { Log } from './tipos.ts';

interface Opcoes {
  app: Pick<App, 'relaunch' | 'exit'>;
  dialog: Pick<Dialog, 'showErrorBox'>;
  argv: readonly string[];
  ambiente: Readonly<Record<string, string | undefined>>;
  estado: { saindo: boolean };
  /** A janela estava à vista da pessoa. */
  aVista: () => boolean;
  /** Esta saída não avisa ninguém: o que tem de acabar acaba aqui. */
  antesDeSair: () => void;
  logFile: () => string;
  log: Log;
}

/** Com que argumentos o aplicativo volta: o link já foi usado, e quem via a janela volta a vê-la. */
export const argumentosDaVolta = (argv: readonly string[], aVista: boolean): string[] => [
  ...argv.slice(1).filter((argumento) => !ehLink(argumento) && !(aVista && argumento === ARG_OCULTO)),
  SEM_ACELERACAO,
];

/** O processo da página caiu. Quase sempre é a placa de vídeo: o aplicativo volta uma vez sem ela. */
export function criarQueda(opcoes: Opcoes) {
  const { app, dialog, argv, ambiente, estado, aVista, antesDeSair, logFile, log } = opcoes;
  let jaVoltou = argv.includes(SEM_ACELERACAO);

  return (detalhes: RenderProcessGoneDetails): void => {
    log('o processo da página terminou:', JSON.stringify(detalhes));
    if (estado.saindo || detalhes.reason === 'clean-exit' || detalhes.reason === 'killed') return;
    if (jaVoltou) {
      const texto = `A janela do app fechou inesperadamente (falha do renderer).\nLog: ${logFile()}`;
      dialog.showErrorBox(APP_NAME, texto);
      return;
    }
    jaVoltou = true;
    log('relançando com --no-hw (aceleração de GPU desligada)');
    const args = argumentosDaVolta(argv, aVista());
    // O programa de dentro de um AppImage some com ele: quem volta é o arquivo que a pessoa abriu.
    const { APPIMAGE } = ambiente;
    app.relaunch(APPIMAGE ? { execPath: APPIMAGE, args: ['--appimage-extract-and-run', ...args] } : { args });
    antesDeSair();
    app.exit(0);
  };
}
