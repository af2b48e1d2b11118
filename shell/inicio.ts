import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from 'electron';
import type { EstadoDoInicio } from '../desktop/ponte.ts';
import type { Log } from './tipos.ts';

export const ARG_OCULTO = '--oculto';

const SO_LA = 'Só dá para fazer isso no Windows e no macOS.';
const SO_INSTALADO = 'Só funciona no app instalado (aqui está rodando em desenvolvimento).';
const RECUSADO = 'Não consegui mudar essa opção no sistema.';

interface Opcoes {
  app: Pick<App, 'isPackaged' | 'getPath' | 'getLoginItemSettings' | 'setLoginItemSettings'>;
  log: Log;
  plataforma?: NodeJS.Platform;
  executavel?: string;
}

export type InicioAutomatico = ReturnType<typeof criarInicioAutomatico>;

/** Abrir com o computador. Quem guarda a escolha é o sistema: o que a pessoa mudar por lá vale aqui. */
export function criarInicioAutomatico(opcoes: Opcoes) {
  const { app, log, plataforma = process.platform, executavel = process.execPath } = opcoes;
  const mac = plataforma === 'darwin';
  /** O macOS abre o aplicativo sem argumentos: que a janela deve aparecer fica anotado aqui. */
  const aVista = () => join(app.getPath('userData'), 'inicio-a-vista');

  function porQueNao(): string {
    if (plataforma !== 'win32' && !mac) return SO_LA;
    return app.isPackaged ? '' : SO_INSTALADO;
  }

  const entrada = (oculto: boolean) => ({ path: executavel, args: oculto ? [ARG_OCULTO] : [] });

  function ler(oculto: boolean): boolean {
    try {
      const { openAtLogin, executableWillLaunchAtLogin } = app.getLoginItemSettings(entrada(oculto));
      if (mac) return openAtLogin && existsSync(aVista()) !== oculto;
      // Desligada no Gerenciador de Tarefas, a entrada continua lá e não abre nada.
      return openAtLogin && executableWillLaunchAtLogin !== false;
    } catch (erro) {
      log(`início automático: falha ao ler (${oculto ? 'oculto' : 'normal'}):`, erro);
      return false;
    }
  }

  function gravar(oculto: boolean, openAtLogin: boolean): void {
    app.setLoginItemSettings({ openAtLogin, ...entrada(oculto) });
    if (!mac) return;
    if (openAtLogin && !oculto) writeFileSync(aVista(), '');
    else rmSync(aVista(), { force: true });
  }

  function obter(): EstadoDoInicio {
    const motivo = porQueNao();
    if (motivo) return { suportado: false, motivo, ligado: false, minimizado: true };
    const [oculto, normal] = [ler(true), ler(false)];
    return { suportado: true, motivo: '', ligado: oculto || normal, minimizado: oculto || !normal };
  }

  return {
    ARG_OCULTO,
    obter,

    definir({ ligado = false, minimizado = true }: { ligado?: boolean; minimizado?: boolean } = {}): EstadoDoInicio {
      if (porQueNao()) return obter();
      try {
        // As duas saem antes: de qualquer estado, fica no máximo uma.
        gravar(true, false);
        gravar(false, false);
        if (ligado) gravar(minimizado, true);
        log('início automático:', ligado ? (minimizado ? 'ligado (minimizado)' : 'ligado') : 'desligado');
        return obter();
      } catch (erro) {
        log('início automático: falha ao gravar:', erro);
        return { ...obter(), motivo: RECUSADO };
      }
    },

    /** Se foi o sistema que abriu o aplicativo, e a pessoa não quer ver a janela. */
    abriuEscondido(argv: readonly string[]): boolean {
      if (argv.includes(ARG_OCULTO)) return true;
      try {
        return app.getLoginItemSettings().wasOpenedAtLogin && obter().minimizado;
      } catch {
        return false;
      }
    },
  };
}
