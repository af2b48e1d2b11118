import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from 'electron';
import { APP_NAME } from './janela.ts';
import { PROTOCOLO } from './links.ts';
import { tentar } from './tentar.ts';
import type { Log } from './tipos.ts';

/** O mesmo nome que o aplicativo instalado diz ter (`desktopName`): é por ele que o sistema acha a entrada. */
const ENTRADA = 'com.brandwick.quorbel.desktop';

interface Opcoes {
  app: Pick<App, 'getPath' | 'isPackaged'>;
  ambiente: Readonly<Record<string, string | undefined>>;
  icone: string;
  log: Log;
}

/**
 * Um AppImage não se instala. Sem esta entrada ninguém abre os links dele, e os Linux de hoje lhe negam os atalhos
 * globais e a captura da tela.
 */
export function apresentarAoLinux({ app, ambiente, icone, log }: Opcoes, appImage = ambiente.APPIMAGE): void {
  if (!app.isPackaged || !appImage) return;
  const dados = app.getPath('userData');
  // O arquivo muda de nome a cada versão, e nem todo sistema lê um caminho com espaços.
  const abrir = join(dados, 'abrir');
  const desenho = join(dados, 'icone.png');
  const pasta = join(ambiente.XDG_DATA_HOME || join(app.getPath('home'), '.local', 'share'), 'applications');
  const entrada = `[Desktop Entry]
Type=Application
Name=${APP_NAME}
Exec=${abrir} %u
Icon=${desenho}
NoDisplay=true
MimeType=x-scheme-handler/${PROTOCOLO};
`;
  try {
    mkdirSync(dados, { recursive: true });
    rmSync(abrir, { force: true });
    symlinkSync(appImage, abrir);
    if (tentar(() => readFileSync(join(pasta, ENTRADA), 'utf8'), '') === entrada) return;
    writeFileSync(desenho, readFileSync(icone));
    mkdirSync(pasta, { recursive: true });
    writeFileSync(join(pasta, ENTRADA), entrada);
    // O Electron também o pede, mas por um caminho que alguns ambientes não têm.
    spawnSync('xdg-mime', ['default', ENTRADA, `x-scheme-handler/${PROTOCOLO}`], { stdio: 'ignore', timeout: 5000 });
  } catch (erro) {
    log('não consegui apresentar o aplicativo ao sistema:', erro);
  }
}
