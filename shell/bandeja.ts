/*
 * Builds the tray icon and hands back functions that share one variable, the icon itself.
 * `criarBandeja` has to run first: until then an unread count or a balloon has no icon to go to
 * and is dropped by `?.`. Electron's classes, the platform and the window actions arrive as
 * options, and the Electron import is types only.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Menu, NativeImage, nativeImage, Tray } from 'electron';
import { APP_NAME } from './janela.ts';

interface Opcoes {
  Tray: new (icone: NativeImage) => Pick<Tray, 'setToolTip' | 'setContextMenu' | 'displayBalloon' | 'on'>;
  Menu: Pick<typeof Menu, 'buildFromTemplate'>;
  nativeImage: Pick<typeof nativeImage, 'createFromPath'>;
  icone: string;
  plataforma: NodeJS.Platform;
  /** Existe desde que a pessoa foi avisada de que o aplicativo continua. */
  marca: () => string;
  mostrarJanela: () => void;
  sairDeVez: () => void;
}

/**
 * Zero gives the bare name, 1 gives "Quorbel — 1 não lida" and 3 gives "Quorbel — 3 não lidas".
 */
function textoDaBandeja(naoLidas: number): string {
  if (naoLidas === 0) return APP_NAME;
  return `${APP_NAME} — ${naoLidas} ${naoLidas === 1 ? 'não lida' : 'não lidas'}`;
}

export type Bandeja = ReturnType<typeof criarBandejaDoApp>;

export function criarBandejaDoApp(opcoes: Opcoes) {
  const { Tray, Menu, nativeImage, icone, plataforma, marca, mostrarJanela, sairDeVez } = opcoes;
  /** Sem ninguém que o guarde, o ícone some da bandeja. */
  let bandeja: InstanceType<Opcoes['Tray']> | null = null;

  return {
    criarBandeja(): void {
      // A second call would put another icon in the tray, with its own menu and handlers.
      if (bandeja) return;
      const imagem = nativeImage.createFromPath(icone);
      // A file that can't be loaded yields an empty image, not an exception; it goes in without
      // resizing.
      bandeja = new Tray(imagem.isEmpty() ? imagem : imagem.resize({ width: 16, height: 16, quality: 'best' }));
      bandeja.setToolTip(APP_NAME);
      bandeja.setContextMenu(
        Menu.buildFromTemplate([
          { label: 'Abrir o Quorbel', click: mostrarJanela },
          { type: 'separator' },
          { label: 'Sair do Quorbel', click: sairDeVez },
        ]),
      );
      bandeja.on('click', mostrarJanela);
      bandeja.on('double-click', mostrarJanela);
    },

    mostrarNaoLidas(naoLidas: number): void {
      bandeja?.setToolTip(textoDaBandeja(naoLidas));
    },

    /** Na primeira vez em que a janela some, a pessoa fica sabendo para onde foi. */
    avisarBandejaUmaVez(): void {
      if (existsSync(marca())) return;
      try {
        mkdirSync(dirname(marca()), { recursive: true });
        writeFileSync(marca(), String(Date.now()));
      } catch {
        // O aviso volta noutro dia.
      }
      // The mark is written before this check, so on other systems later calls end at the first
      // line. Balloons exist only on Windows.
      if (plataforma !== 'win32') return;
      bandeja?.displayBalloon({
        iconType: 'info',
        title: 'O Quorbel continua aberto',
        content:
          'Ele fica nos ícones ocultos da barra de tarefas e segue recebendo mensagens e chamadas. ' +
          'Para fechar de vez, clique com o botão direito no ícone e escolha "Sair".',
      });
    },
  };
}
