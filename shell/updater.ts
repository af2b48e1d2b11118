/*
 * Runs the desktop app's updates at launch, while it stays open and when the person asks. The
 * paths share one update component, and the ones that search stop early unless the app is packaged
 * and `preparar()` succeeds. At launch the work goes to `atualizarNaAbertura`; later, a downloaded
 * version is announced through the caller's callback, and `instalarAgora` hands installation
 * straight to the component.
 */
import { join } from 'node:path';
import type { App, BrowserWindow, Dialog, MessageBoxOptions } from 'electron';
import { mensagemDe, pilhaDe } from '../shared/log.ts';
import { atualizarNaAbertura } from './atualizacao/abertura.ts';
import { criarComponente, type OpcoesDoComponente } from './atualizacao/componente.ts';
import { criarJanelaAtualizando, type OpcoesDaJanela } from './atualizacao/janela.ts';
import type { Updater } from './tipos.ts';

/**
 * Half an hour: 1,800,000 ms / 60,000 = 30 minutes.
 */
const INTERVALO_MS = 1_800_000;

interface Opcoes extends OpcoesDaJanela, OpcoesDoComponente {
  app: OpcoesDoComponente['app'] & Pick<App, 'isPackaged' | 'getVersion' | 'getPath'>;
  dialog: Pick<Dialog, 'showMessageBox'>;
  janelaPrincipal: () => BrowserWindow | null;
}

/** Mantém o aplicativo em dia. Na abertura a versão nova entra sozinha; depois, quando a pessoa o fecha ou pede. */
export function criarUpdater(opcoes: Opcoes): Updater {
  const { app, dialog, janelaPrincipal, log } = opcoes;
  const componente = criarComponente(opcoes);
  const janela = criarJanelaAtualizando(opcoes);

  async function dizer(type: MessageBoxOptions['type'], message: string, detail?: string): Promise<void> {
    const alvo = janelaPrincipal();
    const recado: MessageBoxOptions = { type, title: 'Atualização', message, detail };
    // Without a main window the box opens with no parent, so the message still appears.
    await (alvo ? dialog.showMessageBox(alvo, recado) : dialog.showMessageBox(recado));
  }
  const naoInstalado = () => dizer('info', 'O auto-update só funciona no app instalado (Windows ou Linux).');

  return {
    async verificarNoInicio() {
      if (!app.isPackaged) {
        log('updater: app em dev — auto-update desligado');
        return 'pulado';
      }
      if (!(await componente.preparar())) return 'pulado';
      const tentada = join(app.getPath('userData'), 'versao-tentada');
      return atualizarNaAbertura({ componente, janela, janelaPrincipal, tentada, log });
    },

    async iniciarVerificacaoPeriodica(aoPronta) {
      if (!app.isPackaged || !(await componente.preparar())) return;
      // Last version announced; empty until the first one.
      let anunciada = '';
      function anunciar(versao: string): void {
        // A mesma versão volta a ficar pronta a cada procura.
        if (versao === anunciada) return;
        anunciada = versao;
        log('updater: versão', versao, 'pronta para o próximo reinício');
        aoPronta(versao);
      }
      componente.ouvir('update-downloaded', ({ version }) => anunciar(version));
      // Read after the listener is in place: a download that finished earlier sends it no event.
      // If both report the same version, `anunciar` drops the second.
      const daAbertura = componente.pronta();
      if (daAbertura) anunciar(daAbertura);
      const procurar = () =>
        componente.procurar().catch((erro) => log('updater: verificação periódica falhou:', pilhaDe(erro)));
      // The first search comes one full interval from now. `unref` keeps the timer from holding
      // the process open.
      setInterval(procurar, INTERVALO_MS).unref();
    },

    instalarAgora: componente.instalar,

    async verificarManualmente() {
      if (!app.isPackaged) return naoInstalado();
      if (!(await componente.preparar())) return;
      try {
        const achado = await componente.procurar();
        // An empty result gets the same answer as an app that isn't installed.
        if (!achado) await naoInstalado();
        else if (achado.isUpdateAvailable) {
          const { version } = achado.updateInfo;
          await dizer('info', `Baixando a versão ${version}…`, 'Ela é aplicada quando você reiniciar o app.');
        } else await dizer('info', 'Você já está na versão mais recente.', `Versão ${app.getVersion()}`);
      } catch (erro) {
        // Here someone is waiting for an answer, so the failure is shown as well as logged.
        log('updater: verificação manual falhou:', pilhaDe(erro));
        await dizer('warning', 'Não consegui verificar atualizações agora.', mensagemDe(erro));
      }
    },
  };
}
