/*
 * Builds the bot from the server configuration, or returns null when it is turned off or when a
 * step of the assembly throws. The WebRTC library, the disk space guard, the YouTube access and
 * the factories for players and connections are joined here and handed to Musica. The result still
 * needs its ligar call before it can speak to the pages.
 */
import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import type { Configuracao } from '../../shared/config.ts';
import { type Log, mensagemDe } from '../../shared/log.ts';
import type { Salas } from '../../shared/salas/index.ts';
import type { Voz } from '../../shared/voz.ts';
import { ConexoesDoBot } from './conexoes.ts';
import { Espaco } from './espaco.ts';
import { iceDoBot } from './ice.ts';
import { Musica } from './index.ts';
import { lugarTemporario } from './temporario.ts';
import { Tocador } from './tocador.ts';
import { carregarWebrtc } from './webrtc.ts';
import { criarYoutube } from './youtube.ts';

interface Opcoes {
  config: Configuracao;
  voz: Voz;
  salas: Salas;
  log: Log;
}

/**
 * Only a failure to start is noticed; the exit code is not looked at. The 'error' listener also
 * keeps a missing binary from becoming an uncaught exception, and unref lets the process end
 * without waiting for the child.
 */
function avisarSemFfmpeg(ffmpeg: string, log: Log): void {
  const faltou = () => log('warn', 'ffmpeg não abriu: sem ele o bot de música não toca', { ffmpeg });
  spawn(ffmpeg, ['-version'], { stdio: 'ignore', windowsHide: true }).on('error', faltou).unref();
}

/** O bot de música deste servidor; nada quando ele está desligado, ou quando falta à máquina o que ele precisa. */
export function montarMusica({ config, voz, salas, log }: Opcoes): Musica | null {
  const { ativa, ytdlp, cookies, ffmpeg, maxSalas } = config.musica;
  if (!ativa) return null;
  try {
    // Loaded first, so a machine without it falls into the catch before anything else is created.
    const ligar = carregarWebrtc();
    const espaco = new Espaco({ doBanco: { pasta: dirname(config.dbPath), reservaBytes: config.reservaBytes } });
    const musica = new Musica({
      voz,
      salas,
      espaco,
      youtube: criarYoutube({ binario: ytdlp, cookies, espaco, log }),
      pastaRemoto: lugarTemporario('quorbel-musica-apps'),
      maxSessoes: maxSalas,
      criarTocador: () => new Tocador({ binario: ffmpeg, log }),
      // configIce is a function so that iceDoBot can run anew for a connection and draw another
      // random TURN name.
      criarConexoes: (enviarSinal) => new ConexoesDoBot({ ligar, enviarSinal, configIce: () => iceDoBot(config), log }),
      log,
    });
    avisarSemFfmpeg(ffmpeg, log);
    return musica;
  } catch (erro) {
    log('warn', 'bot de música desligado', { err: mensagemDe(erro) });
    return null;
  }
}
