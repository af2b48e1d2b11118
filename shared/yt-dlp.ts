import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { porLinha } from './linhas.ts';
import { ehRegistro, type Registro } from './protocolo/campos.ts';

/** Os endereços do YouTube. O yt-dlp nunca busca outro a pedido de ninguém. */
export const HOSTS_YOUTUBE: ReadonlySet<string> = new Set([
  'youtube.com',
  'www.youtube.com',
  'm.youtube.com',
  'music.youtube.com',
  'youtu.be',
]);

/** Uma busca que fica com o primeiro resultado. */
export const BUSCA = 'ytsearch1:';
export const BUSCA_MAX = 200;
export const MAX_DURACAO_S = 10_800;

/** O que o yt-dlp conta de um vídeo. Qualquer campo pode faltar. */
const MOLDE_DADOS = '%(.{id,title,duration,webpage_url,uploader,channel,is_live})j';

/** Quando não diz nada além do que lhe pedem, o yt-dlp cala também por que largou um vídeo. Estas são as palavras dele. */
const NAO_PASSOU = 'does not pass filter';
const GRANDE_DEMAIS = 'File is larger than max-filesize';

/** Depois do arquivo pronto, o tempo de o yt-dlp guardar os cookies e sair. */
const SAIDA_MS = 2000;
const ERROS_MAX = 50;

export const enderecoDoVideo = (id: string): string => `https://www.youtube.com/watch?v=${encodeURIComponent(id)}`;

/** Se um aplicativo pode buscar isto a pedido do servidor. */
export function consultaPermitida(consulta: string): boolean {
  if (consulta.startsWith(BUSCA)) {
    const { length } = consulta.slice(BUSCA.length);
    return length > 0 && length <= BUSCA_MAX;
  }
  if (!URL.canParse(consulta)) return false;
  const { protocol, host } = new URL(consulta);
  return protocol === 'https:' && HOSTS_YOUTUBE.has(host);
}

/** Um programa, ou um programa e os argumentos que vêm antes de todos. */
export type Programa = string | readonly string[];

/** O que vale para qualquer pedido. */
interface Base {
  /** O programa com que o yt-dlp roda o JavaScript do YouTube. */
  motor?: string | null;
  semAvisos?: boolean;
  cookies?: string | null;
}

export const argumentosDeBase = ({ motor, semAvisos = false, cookies }: Base): string[] => [
  '--ignore-config',
  ...(semAvisos ? ['--no-warnings'] : []),
  ...['--no-progress', '--socket-timeout', '15'],
  ...(motor ? ['--js-runtimes', motor] : []),
  ...(cookies ? ['--cookies', cookies] : []),
];

interface OQueBaixar {
  /** Um link, ou `BUSCA` e o que procurar. */
  consulta: string;
  pasta: string;
  /** O nome do arquivo, sem a extensão, que é o yt-dlp que escolhe. */
  nome: string;
  soDados?: boolean;
}

const argumentosDoDownload = ({ consulta, pasta, nome, soDados = false }: OQueBaixar): string[] => [
  ...['-f', 'bestaudio/best', '--no-playlist', soDados ? '--simulate' : '--no-simulate'],
  ...['--match-filter', `!is_live & duration <? ${MAX_DURACAO_S}`, '--max-filesize', '200M'],
  ...['--print', MOLDE_DADOS, '--print', 'after_move:filepath'],
  ...['-o', `${join(pasta, nome).replaceAll('%', '%%')}.%(ext)s`, '--', consulta],
];

export interface Fim {
  /** Nada quando o mataram. */
  status: number | null;
  /** As linhas de erro: só elas dizem que algo falhou. */
  erro: string;
  /** A última coisa dita na saída de erro, para o log. */
  ultima: string;
  /** O programa nem começou. */
  naoAbriu: boolean;
}

export interface Rodada {
  fim: Promise<Fim>;
  /** Com ele vai tudo o que ele abriu: o yt-dlp de um arquivo só é dois processos, e ainda chama o motor. */
  matar(): void;
}

interface ComoRodar {
  aoLinha: (linha: string) => void;
  aoAviso?: (linha: string) => void;
  /** O que vale só para este programa, por cima do ambiente daqui. */
  ambiente?: NodeJS.ProcessEnv;
  lancar?: typeof spawn;
}

export function rodar(
  programa: Programa,
  argumentos: readonly string[],
  { aoLinha, aoAviso, ambiente, lancar = spawn }: ComoRodar,
): Rodada {
  const [binario = '', ...fixos] = typeof programa === 'string' ? [programa] : programa;
  const erros: string[] = [];
  let ultima = '';
  const acabou = (status: number | null, naoAbriu = false): Fim => ({
    status,
    erro: erros.join('\n'),
    ultima,
    naoAbriu,
  });
  const windows = process.platform === 'win32';
  try {
    const processo = lancar(binario, [...fixos, ...argumentos], {
      stdio: ['ignore', 'pipe', 'pipe'],
      env: { ...process.env, PYTHONIOENCODING: 'utf-8', ...ambiente },
      windowsHide: true,
      // Um grupo só dele, para acabar de uma vez.
      detached: !windows,
    });
    processo.unref();
    porLinha(processo.stdout, aoLinha);
    porLinha(processo.stderr, (linha) => {
      ultima = linha;
      if (linha.startsWith('ERROR:') && erros.length < ERROS_MAX) erros.push(linha);
      aoAviso?.(linha);
    });
    let vivo = true;
    const fim = new Promise<Fim>((pronto) => {
      processo.on('error', ({ message }) => {
        ultima = message;
        pronto(acabou(null, true));
      });
      // Na saída do processo ainda pode faltar ler o que ele disse por último.
      processo.on('close', (status) => {
        vivo = false;
        pronto(acabou(status));
      });
    });
    const matar = () => {
      const { pid } = processo;
      if (!vivo || !pid) return;
      try {
        if (windows) lancar('taskkill', ['/pid', String(pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true });
        else process.kill(-pid, 'SIGKILL');
      } catch {
        // Acabou neste instante.
      }
    };
    return { fim, matar };
  } catch (erro) {
    ultima = String(erro);
    return { fim: Promise.resolve(acabou(null, true)), matar() {} };
  }
}

interface ComoBaixar extends Omit<ComoRodar, 'aoLinha'> {
  /** Vêm antes do arquivo, assim que se sabe qual é o vídeo. */
  aoDados: (dados: Registro) => void;
  aoArquivo: (caminho: string) => void;
}

/** O que o yt-dlp escreve quando conta de um vídeo ou de uma lista; nada para qualquer outra linha. */
export function lerDados(linha: string): Registro | null {
  if (!linha.startsWith('{')) return null;
  try {
    const lido: unknown = JSON.parse(linha);
    return ehRegistro(lido) ? lido : null;
  } catch {
    return null;
  }
}

/**
 * Um vídeo: os dados, e o arquivo. Um link que traz vários, como o de um canal, fica só com o primeiro. O fim de um
 * download sem arquivo diz em `erro` por quê, também quando o yt-dlp não diz.
 */
export function baixar(
  programa: Programa,
  base: readonly string[],
  oQue: OQueBaixar,
  { aoDados, aoArquivo, ...como }: ComoBaixar,
): Rodada {
  let videos = 0;
  let pronto = false;
  function aoLinha(linha: string): void {
    const dados = lerDados(linha);
    if (dados) {
      videos++;
      if (videos === 1) aoDados(dados);
      else rodada.matar();
    } else if (videos === 1 && !pronto && existsSync(linha)) {
      pronto = true;
      aoArquivo(linha);
      setTimeout(rodada.matar, SAIDA_MS).unref();
    }
  }
  const rodada = rodar(programa, [...base, ...argumentosDoDownload(oQue)], { ...como, aoLinha });

  function porQue({ status, erro }: Fim): string {
    if (pronto || erro) return pronto ? '' : erro;
    if (videos > 1 || (videos === 1 && status === 0)) return GRANDE_DEMAIS;
    return status === 0 && !oQue.consulta.startsWith(BUSCA) ? NAO_PASSOU : '';
  }
  return { ...rodada, fim: rodada.fim.then((fim) => ({ ...fim, erro: porQue(fim) })) };
}

/** Se este yt-dlp aceita que se escolha o motor; nada quando ele nem abre. Um velho recusa todo pedido que o traga. */
export async function aceitaMotor(programa: Programa, lancar?: typeof spawn): Promise<boolean | null> {
  let aceita = false;
  const aoLinha = (linha: string) => {
    aceita ||= linha.includes('--js-runtimes');
  };
  const { naoAbriu } = await rodar(programa, ['--help'], { aoLinha, lancar }).fim;
  return naoAbriu ? null : aceita;
}
