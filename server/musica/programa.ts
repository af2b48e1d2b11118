import type { spawn } from 'node:child_process';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type Log, mensagemDe } from '../../shared/log.ts';
import { aceitaMotor, argumentosDeBase, type Programa } from '../../shared/yt-dlp.ts';
import { lugarTemporario } from './temporario.ts';

/** O Node do servidor é velho demais para o yt-dlp. */
const MOTOR = 'deno';

interface Opcoes {
  binario: Programa;
  /** Um arquivo de cookies no formato do Netscape, ou nada. */
  cookies: string;
  temporaria: string;
  log: Log;
  lancar?: typeof spawn;
}

/**
 * Os cookies do YouTube, numa cópia que só o dono lê: o yt-dlp reescreve o arquivo que recebe, e o de quem cuida do
 * servidor fica como está.
 */
function copiarCookies({ cookies, temporaria, log }: Opcoes): string | null {
  const copia = lugarTemporario('quorbel-musica-cookies', temporaria);
  try {
    // Uma de antes continuaria com as permissões dela, ou com cookies que já não são para usar.
    rmSync(copia, { force: true });
    if (!cookies) return null;
    writeFileSync(copia, readFileSync(cookies), { mode: 0o600, flag: 'wx' });
    log('info', 'bot de música usando cookies do YouTube');
    return copia;
  } catch (erro) {
    log('warn', 'cookies do YouTube não encontrados', { caminho: cookies, err: mensagemDe(erro) });
    return null;
  }
}

async function escolherMotor({ binario, log, lancar }: Opcoes): Promise<string | null> {
  const aceita = await aceitaMotor(binario, lancar);
  if (aceita) return MOTOR;
  if (aceita === null) log('warn', 'yt-dlp não abriu: sem ele o bot de música não acha nada');
  else log('warn', 'yt-dlp velho demais: o bot de música precisa do 2025.11.12 ou de um mais novo');
  return null;
}

/** O yt-dlp como este servidor o chama. */
export function conhecerYtdlp(opcoes: Opcoes) {
  const { binario, log, lancar } = opcoes;
  let copia = copiarCookies(opcoes);
  const motor = escolherMotor(opcoes);
  return {
    binario,
    lancar,
    temCookies: () => copia !== null,
    argumentos: async (comCookies: boolean) =>
      argumentosDeBase({ motor: await motor, cookies: comCookies ? copia : null }),
    aoAviso(linha: string): void {
      if (!copia || !/cookies are no longer valid/i.test(linha)) return;
      copia = null;
      log('warn', 'cookies do YouTube vencidos: o bot segue sem eles. O README diz como exportar outros');
    },
  };
}

export type Ytdlp = ReturnType<typeof conhecerYtdlp>;
