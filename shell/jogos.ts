import { win32 } from 'node:path';
import type { JanelaDeJogo, Procaudio } from '../native/procaudio/index.ts';
import { cortar } from '../shared/regras/texto.ts';
import {
  CLASSES_DE_JOGO,
  DLLS_DE_JOGO,
  JOGOS_CONHECIDOS,
  NOMES_BONITOS,
  NUNCA,
  PASTAS_DE_JOGO,
  PASTAS_DE_LAUNCHER,
} from './jogos/listas.ts';
import { tentar } from './tentar.ts';
import type { DetectorDeJogos } from './tipos.ts';

type Janela = Pick<JanelaDeJogo, 'exe' | 'title' | 'cls'>;

const NOME_MAX = 48;
/** Em milissegundos. O que não é jogo pode carregar um, ou mudar de título. */
const RECHECAR_NAO_JOGO = 30_000;
/** O fim do nome dos jogos feitos com a Unreal Engine. */
const DA_UNREAL = /-(?:win64|wingdk|wingame)-shipping$/i;

/** O arquivo do programa. Os caminhos são os do Windows, qualquer que seja o sistema daqui. */
const arquivoDe = (exe: string): string => win32.basename(exe).replace(/\.exe$/i, '');
export const nomeDoExe = (exe: string): string => arquivoDe(exe).toLowerCase();

/** `null` quando só o que o processo carregou pode dizer. */
export function decidirPeloExe({ exe, title, cls }: Janela): boolean | null {
  const caminho = exe.toLowerCase().replaceAll('/', '\\');
  const nome = nomeDoExe(caminho);
  const estaEm = (pastas: readonly string[]) => pastas.some((pasta) => caminho.includes(pasta));
  const deMotor = CLASSES_DE_JOGO.has(cls.toLowerCase());
  if (!nome) return deMotor;
  if (NUNCA.has(nome) || caminho.startsWith('c:\\windows\\') || estaEm(PASTAS_DE_LAUNCHER)) return false;

  const ehMinecraft = /^javaw?$/.test(nome) && /^\s*minecraft/i.test(title);
  const ehJogo = DA_UNREAL.test(nome) || JOGOS_CONHECIDOS.has(nome) || ehMinecraft || estaEm(PASTAS_DE_JOGO) || deMotor;
  return ehJogo || null;
}

export const temDllDeJogo = (modulos: readonly string[]): boolean =>
  modulos.some((modulo) => DLLS_DE_JOGO.test(modulo.toLowerCase()));

/** Perguntar o que um processo carregou custa caro: só quando o resto não decide. */
export const ehJogo = (janela: Janela, modulos: () => readonly string[]): boolean =>
  decidirPeloExe(janela) ?? temDllDeJogo(modulos());

/** O título sem o que os jogos penduram nele: marcas, a fase de agora, a placa de vídeo. */
const limparTitulo = (titulo: string): string =>
  titulo
    .replace(/\s*(?:\((?:tm|r)\)|[™®])/gi, '')
    .replace(/\s[-–—|:]\s.*$/s, '')
    .replace(/\s*\((?:64|32)-?bit\)\s*/i, '')
    .replace(/\s*\((?:dx|directx|vulkan)\s*\d*\)\s*$/i, '')
    .trim();

export function nomeDoJogo({ exe, title, cls }: Janela): string {
  const bonito = NOMES_BONITOS.get(nomeDoExe(exe));
  if (bonito) return bonito;
  if (cls.toLowerCase() === 'riotwindowclass' && /league of legends/i.test(title)) return 'League of Legends';
  return cortar(limparTitulo(title) || arquivoDe(exe).replace(DA_UNREAL, ''), NOME_MAX);
}

interface Opcoes {
  nativo: Partial<Pick<Procaudio, 'gameWindows' | 'processModules'>> | null;
  agora?: () => number;
}

/** Quais das janelas abertas são jogos. */
export function criarDetectorDeJogos({ nativo, agora = Date.now }: Opcoes): DetectorDeJogos {
  /** Do processo, e não da janela. O sistema usa outra vez o número de um que acabou: por isso vai com o programa. */
  const vereditos = new Map<string, { jogo: boolean; em: number }>();

  function classificar(chave: string, janela: JanelaDeJogo): boolean {
    const antes = vereditos.get(chave);
    if (antes && (antes.jogo || agora() - antes.em < RECHECAR_NAO_JOGO)) return antes.jogo;
    const jogo = ehJogo(janela, () => tentar(() => nativo?.processModules?.(janela.pid), []));
    vereditos.set(chave, { jogo, em: agora() });
    return jogo;
  }

  return {
    disponivel: Boolean(nativo?.gameWindows),
    listar() {
      const janelas = tentar<JanelaDeJogo[] | null>(() => nativo?.gameWindows?.(), null);
      if (!janelas) return [];
      const vistos = new Set<string>();
      const jogos = janelas.filter((janela) => {
        if (!janela.pid) return false;
        const chave = `${janela.pid}|${janela.exe}`;
        vistos.add(chave);
        return classificar(chave, janela);
      });
      for (const chave of vereditos.keys()) if (!vistos.has(chave)) vereditos.delete(chave);
      return jogos
        .map((janela) => ({ ...janela, nome: nomeDoJogo(janela) }))
        .toSorted((a, b) => Number(b.foreground) - Number(a.foreground));
    },
  };
}
