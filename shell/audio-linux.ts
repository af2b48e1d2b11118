import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { AppComSom } from '../desktop/ponte.ts';
import { pilhaDe } from '../shared/log.ts';
import { appsDoPwDump } from './audio-linux/apps.ts';
import { gravar } from './audio-linux/gravador.ts';
import type { AudioLinux, Log } from './tipos.ts';

/** Em milissegundos: o som de quem troca de fase ou de tela volta a ser ouvido dentro deste prazo. */
const VIGIA_MS = 3000;
const PRAZO_MS = 4000;
const PRAZO_DA_SONDA_MS = 2000;
const SAIDA_MAX = 32 * 1024 * 1024;

const executar = promisify(execFile);

async function rodar(programa: string, argumentos: string[], timeout = PRAZO_MS): Promise<string> {
  const { stdout } = await executar(programa, argumentos, { timeout, killSignal: 'SIGKILL', maxBuffer: SAIDA_MAX });
  return stdout;
}

interface Opcoes {
  log: Log;
  plataforma?: NodeJS.Platform;
}

/** O som de um programa só, pelas ferramentas do PipeWire. */
export function criarAudioLinux({ log, plataforma = process.platform }: Opcoes): AudioLinux {
  let sonda: ReturnType<typeof sondar> | undefined;

  /** Como o gravador daqui se usa; `null` quando falta alguma das ferramentas. */
  async function sondar(): Promise<{ cru: boolean } | null> {
    if (plataforma !== 'linux') return null;
    try {
      await rodar('pw-dump', ['--version'], PRAZO_DA_SONDA_MS);
      await rodar('pw-record', ['--version'], PRAZO_DA_SONDA_MS);
      // Um gravador antigo escreve só as amostras e recusa a opção; um novo precisa dela.
      return { cru: (await rodar('pw-record', ['--help'], PRAZO_DA_SONDA_MS)).includes('--raw') };
    } catch (erro) {
      log('som do Linux: não achei as ferramentas do PipeWire:', erro);
      return null;
    }
  }

  function ferramentas(): ReturnType<typeof sondar> {
    sonda ??= sondar();
    return sonda;
  }

  async function listar(proprios: readonly number[] = []): Promise<AppComSom[]> {
    if (!(await ferramentas())) return [];
    try {
      return appsDoPwDump(await rodar('pw-dump', []), proprios);
    } catch {
      return [];
    }
  }

  return {
    disponivel: async () => (await ferramentas()) !== null,
    listar,

    iniciar(app, aoDados, proprios) {
      let gravando: { serial: number; parar: () => void } | null = null;
      let procurando = false;
      let parada = false;

      function comecar(serial: number, cru: boolean): void {
        gravando?.parar();
        const esta = {
          serial,
          parar: gravar({
            serial,
            cru,
            aoDados: (dados) => gravando === esta && aoDados(dados),
            aoFalhar: (erro) => log('som do Linux: o gravador não começou:', erro),
            aoAcabar() {
              if (gravando === esta) gravando = null;
            },
          }),
        };
        gravando = esta;
      }

      async function procurar(): Promise<void> {
        const apps = await listar(proprios());
        const cru = (await ferramentas())?.cru ?? false;
        if (parada) return;
        const achado = apps.find(({ chave }) => chave === app.chave) ?? apps.find(({ nome }) => nome === app.nome);
        const novo = achado?.serials.at(-1);
        if (novo === undefined || (gravando && achado?.serials.includes(gravando.serial))) return;
        comecar(novo, cru);
      }

      /** Uma lista que demorou diria de um som que já acabou: nenhuma começa antes do fim da outra. */
      function vigiar(): void {
        if (procurando) return;
        procurando = true;
        procurar()
          .catch((erro) => log('som do Linux:', pilhaDe(erro)))
          .finally(() => {
            procurando = false;
          });
      }

      vigiar();
      const vigia = setInterval(vigiar, VIGIA_MS);
      return () => {
        parada = true;
        clearInterval(vigia);
        gravando?.parar();
        gravando = null;
      };
    },
  };
}
