import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { BlocoPcm, OpcoesDeSom, ProgramaEmTelaCheia, Retangulo } from '../../desktop/ponte.ts';

/** Uma janela do sistema, da de cima para a de baixo. */
export interface JanelaDeJogo {
  pid: number;
  /** O caminho inteiro do programa; vazio quando o sistema não o mostra. */
  exe: string;
  title: string;
  cls: string;
  fullscreen: boolean;
  foreground: boolean;
  minimized: boolean;
  rect: Retangulo;
  monitor: Retangulo;
}

/** O que só o Windows conta, pelo módulo compilado. */
export interface Procaudio {
  /** Captura o som de um processo até `stop` ou o fim da página. Cada bloco é de quem o recebe. */
  start(pid: number, opcoes: OpcoesDeSom, onData: (bloco: BlocoPcm) => void): number;
  /** Depois dele nenhum bloco chega. */
  stop(captura: number): void;
  /** De quem é a janela de uma fonte `window:…`; 0 quando não se sabe. */
  pidForWindowId(fonte: string): number;
  fullscreenApps(): ProgramaEmTelaCheia[];
  gameWindows(): JanelaDeJogo[];
  /** Os nomes dos arquivos que o processo carregou, como `steam_api64.dll`. */
  processModules(pid: number): string[];
  /** Os títulos de todas as janelas de um programa, como `spotify.exe`, também das escondidas. */
  windowTitlesOf(exe: string): string[];
}

/**
 * O módulo que está em `pasta` (`native/procaudio`, ao lado do aplicativo); lança quando ele falta, o que fora do
 * Windows é o normal. Um mais antigo pode não ter tudo.
 */
export function carregarProcaudio(pasta: string): Partial<Procaudio> {
  const carregar = createRequire(join(pasta, 'index.js'));
  let erro: unknown = new Error('O módulo procaudio não foi encontrado.');
  for (const feito of ['Release', 'Debug']) {
    const arquivo = join(pasta, 'build', feito, 'procaudio.node');
    if (!existsSync(arquivo)) continue;
    try {
      return carregar(arquivo);
    } catch (motivo) {
      erro = motivo;
    }
  }
  throw erro;
}
