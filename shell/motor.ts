import type { App } from 'electron';

export const SEM_ACELERACAO = '--no-hw';

const CAPTURA_NO_LINUX = 'WebRTCPipeWireCapturer';
/** O motor já chamou o mesmo recurso dos dois jeitos, e ignora o nome que não conhece. */
const CAPTURA_DE_TELA_POR_WGC = ['AllowWgcScreenCapturer', 'WebRtcAllowWgcScreenCapturer'];

interface Opcoes {
  app: Pick<App, 'commandLine' | 'disableHardwareAcceleration'>;
  argv: readonly string[];
  plataforma: NodeJS.Platform;
}

/** As chaves do motor das páginas, que só valem antes de ele subir. */
export function ajustarMotor({ app, argv, plataforma }: Opcoes): void {
  const linux = plataforma === 'linux' ? [CAPTURA_NO_LINUX] : [];
  // Uma tela inteira se captura pelo caminho que não pisca nem desenha moldura; uma janela só, pelo outro.
  app.commandLine.appendSwitch('disable-features', CAPTURA_DE_TELA_POR_WGC.join());

  if (argv.includes(SEM_ACELERACAO)) {
    app.disableHardwareAcceleration();
    if (linux.length > 0) app.commandLine.appendSwitch('enable-features', linux.join());
    return;
  }
  app.commandLine.appendSwitch('ignore-gpu-blocklist');
  app.commandLine.appendSwitch('enable-gpu-rasterization');
  app.commandLine.appendSwitch('enable-zero-copy');
  // De uma vez só: uma segunda lista tomaria o lugar da primeira.
  app.commandLine.appendSwitch(
    'enable-features',
    ['MediaFoundationD3D11VideoCapture', 'UseMultiPlaneFormatForHardwareVideo', ...linux].join(),
  );
}
