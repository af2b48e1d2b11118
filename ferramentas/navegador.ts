import { type Browser, chromium } from '@playwright/test';

const abrir = (args: string[] = []): Promise<Browser> =>
  chromium.launch({ executablePath: process.env.QUORBEL_CHROMIUM ?? '/usr/bin/chromium', args });

/** O Chromium do sistema, para as ferramentas que vivem numa página. */
export const abrirNavegador = (): Promise<Browser> => abrir();

/** O mesmo, com microfones e câmeras de mentira, já permitidos, e todas as pessoas da chamada nesta máquina. */
export const abrirNavegadorDeChamadas = (): Promise<Browser> =>
  abrir([
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--autoplay-policy=no-user-gesture-required',
    '--allow-loopback-in-peer-connection',
  ]);
