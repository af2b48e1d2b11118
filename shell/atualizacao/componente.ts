import { existsSync } from 'node:fs';
import type { App } from 'electron';
import type { AppUpdater, UpdateCheckResult, UpdateDownloadedEvent } from 'electron-updater';
import type { AppUpdaterEvents } from 'electron-updater/out/AppUpdater';
import { pilhaDe } from '../../shared/log.ts';
import type { Log } from '../tipos.ts';
import { guardarAppImage } from './reserva.ts';

export interface OpcoesDoComponente {
  app: Pick<App, 'once' | 'releaseSingleInstanceLock' | 'requestSingleInstanceLock'>;
  /** O endereço do servidor, sem barra no fim; as versões moram em `updates/` dele. */
  site: string;
  /** No Linux, o arquivo do aplicativo traz a versão no nome. */
  aoMudarDeArquivo: (appImage: string) => void;
  carregar?: () => Promise<AppUpdater>;
  log: Log;
}

const doPacote = async (): Promise<AppUpdater> => (await import('electron-updater')).autoUpdater;

/** A soma de cada versão vem no índice delas, que por isso não pode ser trocado no caminho. */
function exigirSeguro(site: string): void {
  const { protocol, hostname } = new URL(site);
  if (protocol !== 'https:' && !['localhost', '127.0.0.1', '[::1]'].includes(hostname)) {
    throw new Error('As versões novas só vêm por https.');
  }
}

/** O `electron-updater`, que baixa, confere e instala, ajustado ao que este aplicativo espera dele. */
export function criarComponente({ app, site, aoMudarDeArquivo, carregar = doPacote, log }: OpcoesDoComponente) {
  let preparo: Promise<boolean> | null = null;
  let updater: AppUpdater | null = null;
  let baixada: UpdateDownloadedEvent | null = null;

  function ajustar(novo: AppUpdater): void {
    novo.autoDownload = true;
    novo.autoInstallOnAppQuit = true;
    novo.allowDowngrade = false;
    novo.disableWebInstaller = true;
    novo.logger = {
      info: (texto) => log('updater:', texto),
      warn: (texto) => log('updater WARN:', texto),
      error: (texto) => log('updater ERR:', texto),
    };
    // O servidor entrega um pedaço de arquivo por pedido. Querendo vários de uma vez, cada versão viria inteira.
    novo.setFeedURL({ provider: 'generic', url: `${site}/updates`, useMultipleRangeRequest: false });
    novo.on('error', (erro) => log('updater erro:', pilhaDe(erro)));
    novo.on('checking-for-update', () => log('updater: verificando…'));
    novo.on('update-not-available', () => log('updater: já está na última versão'));
    novo.on('update-available', ({ version }) => log('updater: versão', version, 'disponível'));
    novo.on('appimage-filename-updated', aoMudarDeArquivo);
    novo.on('update-downloaded', (versao) => {
      baixada = versao;
    });
    updater = novo;
  }

  /** A versão que se pode instalar. Começar a baixar outra, mais nova, apaga antes a que já estava aqui. */
  const pronta = (): string | null => (baixada && existsSync(baixada.downloadedFile) ? baixada.version : null);

  /**
   * Ao sair ele instala sozinho, e no Linux, sem ter o quê, apagaria o aplicativo. Uma página que caiu também termina em
   * `quit`, mas sem `will-quit`: o aplicativo já está voltando, e o instalador o mataria.
   */
  function vigiarSaida(): void {
    let devolver: (() => void) | null = null;
    app.once('will-quit', () => {
      try {
        if (pronta()) devolver = guardar();
      } catch (erro) {
        log('updater: não consegui instalar ao sair:', pilhaDe(erro));
      }
      // Ele instala em `quit`, e ouve desde que baixou: este aviso chega depois.
      app.once('quit', () => devolver?.());
    });
    app.once('quit', () => {
      if (updater) updater.autoInstallOnAppQuit = devolver !== null;
    });
  }

  const guardar = () => guardarAppImage(process.env.APPIMAGE, baixada?.downloadedFile ?? '');

  return {
    /** `false` quando ele falta: o aplicativo vive sem. */
    preparar(): Promise<boolean> {
      preparo ??= carregar()
        .then((novo) => {
          ajustar(novo);
          vigiarSaida();
          return true;
        })
        .catch((erro) => {
          log('updater: componente de atualização ausente:', pilhaDe(erro));
          return false;
        });
      return preparo;
    },

    /** Nada quando este aplicativo não veio de um instalador, e não há o que trocar. */
    async procurar(): Promise<UpdateCheckResult | null> {
      exigirSeguro(site);
      const achado = await updater?.checkForUpdates();
      // A falha de um download chega pelo aviso de erro.
      achado?.downloadPromise?.catch(() => {});
      return achado ?? null;
    },

    pronta,

    /** Devolve o que para de ouvir. */
    ouvir<Nome extends keyof AppUpdaterEvents>(nome: Nome, fazer: AppUpdaterEvents[Nome]): () => void {
      updater?.on(nome, fazer);
      return () => updater?.off(nome, fazer);
    },

    /** Fecha o aplicativo, instala o que foi baixado e o abre de novo. `false`: nada disso aconteceu. */
    instalar(): boolean {
      if (!updater || !pronta()) return false;
      let falha: unknown = null;
      const anotar = (erro: unknown) => {
        falha = erro;
      };
      // Ele não responde se conseguiu, mas avisa do erro antes de voltar.
      updater.once('error', anotar);
      // No Linux a versão nova se abre antes de esta sair, e desistiria ao achar outra aberta.
      app.releaseSingleInstanceLock();
      try {
        const devolver = guardar();
        updater.quitAndInstall(true, true);
        devolver();
      } catch (erro) {
        falha = erro;
      }
      updater.off('error', anotar);
      if (!falha) return true;
      app.requestSingleInstanceLock();
      log('updater: não consegui instalar:', pilhaDe(falha));
      return false;
    },
  };
}

export type Componente = ReturnType<typeof criarComponente>;
