import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { livreEm } from '../../shared/arquivos.ts';
import { CANCELADO, descartar, type Faixa, prometer } from './faixas.ts';

const MAX_RODADAS = 8;
/** Umas quinze horas de música. A pasta temporária muitas vezes é memória. */
const MAX_BYTES = 1024 ** 3;
/** Quanto outros programas podem escrever entre uma pergunta ao disco e a seguinte. */
const FOLGA = 8 * 1024 ** 2;

/** Quem ocupa um lugar, ou espera por ele. */
interface Ocupante {
  cancelar(): void;
}

interface Opcoes {
  maxRodadas?: number;
  maxBytes?: number;
  /** Onde mora o banco, e o que fica livre no disco para ele. */
  doBanco?: { pasta: string; reservaBytes: number };
}

function vive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (erro) {
    // De outro dono, mas vivo.
    return (erro as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** De um servidor que caiu de repente ficam os sons, e também os yt-dlp que os baixavam para ninguém. */
function limparSobras(pasta: string): void {
  spawnSync('pkill', ['-KILL', '-f', `${pasta}/`], { stdio: 'ignore' });
  try {
    rmSync(pasta, { recursive: true, force: true });
  } catch {
    // De outro dono: ocupa lugar, e não impede nada.
  }
}

const tamanhoDe = (caminho: string): number => statSync(caminho, { throwIfNoEntry: false })?.size ?? 0;

/**
 * O que as músicas de todas as salas dividem: quantos yt-dlp correm ao mesmo tempo, e quanto cabe no disco. Quando
 * falta, cedem as faixas que ainda demoram a tocar: a vez delas as baixa de novo.
 */
export class Espaco {
  private readonly maxRodadas: number;
  private readonly maxBytes: number;
  private readonly doBanco: Opcoes['doBanco'];
  private readonly pastas: string[] = [];
  private readonly ocupados = new Set<Ocupante>();
  private readonly fila = new Map<Ocupante, ReturnType<typeof prometer<void>>>();
  private fechado = false;
  /** As faixas que não tocam nem são as próximas, da que mais demora à que menos. Quem cuida das filas as diz. */
  demoradas: () => Iterable<Faixa> = () => [];

  constructor({ maxRodadas = MAX_RODADAS, maxBytes = MAX_BYTES, doBanco }: Opcoes = {}) {
    this.maxRodadas = maxRodadas;
    this.maxBytes = maxBytes;
    this.doBanco = doBanco;
  }

  /**
   * Uma pasta só deste processo, que passa a contar. Uma versão nova sobe enquanto a antiga ainda toca: só as pastas
   * de quem já acabou somem.
   */
  abrirPasta(raiz: string): string {
    mkdirSync(raiz, { recursive: true });
    for (const nome of readdirSync(raiz)) {
      const pid = /^\d+$/.test(nome) ? Number(nome) : 0;
      if (pid && (pid === process.pid || !vive(pid))) limparSobras(join(raiz, nome));
    }
    const pasta = join(raiz, String(process.pid));
    mkdirSync(pasta, { recursive: true });
    this.pastas.push(pasta);
    return pasta;
  }

  get cheio(): boolean {
    return this.ocupados.size >= this.maxRodadas;
  }

  /** Espera a vez de um download, ou do que mais rodar o yt-dlp. */
  entrar(quem: Ocupante): Promise<void> {
    if (this.fechado) return Promise.reject(new Error(CANCELADO));
    if (!this.cheio) {
      this.ocupados.add(quem);
      return Promise.resolve();
    }
    // Na fila antes de alguém ceder: é a ela que o lugar passa.
    const vez = prometer<void>();
    this.fila.set(quem, vez);
    for (const faixa of this.demoradas()) {
      if (!faixa.download || !this.ocupados.has(faixa.download)) continue;
      descartar(faixa);
      break;
    }
    return vez.promessa;
  }

  /** Acabou, ou desistiu de esperar. */
  sair(quem: Ocupante): void {
    this.fila.get(quem)?.falhar(CANCELADO);
    this.fila.delete(quem);
    if (!this.ocupados.delete(quem)) return;
    const [proximo] = this.fila;
    if (!proximo) return;
    const [outro, vez] = proximo;
    this.fila.delete(outro);
    this.ocupados.add(outro);
    vez.cumprir();
  }

  /** Se cabem mais estes bytes, nem que alguém ceda. */
  cabe(bytes = 0): boolean {
    const falta = () => this.guardados() + bytes > this.maxBytes || this.tiraDoBanco(bytes);
    for (const faixa of falta() ? this.demoradas() : []) {
      if (!faixa.download) continue;
      descartar(faixa);
      if (!falta()) return true;
    }
    return !falta();
  }

  /** Nenhum download continua, nenhum começa mais, e nada do que este processo guardou fica. */
  fechar(): void {
    this.fechado = true;
    for (const quem of [...this.fila.keys(), ...this.ocupados]) quem.cancelar();
    for (const pasta of this.pastas) rmSync(pasta, { recursive: true, force: true });
  }

  /**
   * Se o banco ficaria sem o lugar que é dele. Dois lugares com o mesmo espaço livre estão no mesmo disco, seja qual for
   * o nome que o sistema lhes dá; num disco só seu, a música pode ocupar tudo.
   */
  private tiraDoBanco(bytes: number): boolean {
    const pasta = this.pastas.find((pasta) => existsSync(pasta));
    if (!this.doBanco || !pasta) return false;
    const livre = livreEm(pasta);
    return livre - bytes <= this.doBanco.reservaBytes && Math.abs(livre - livreEm(this.doBanco.pasta)) < FOLGA;
  }

  private guardados(): number {
    // O sistema pode ter limpado a pasta temporária.
    const arquivos = this.pastas
      .filter((pasta) => existsSync(pasta))
      .flatMap((pasta) => readdirSync(pasta).map((nome) => join(pasta, nome)));
    return arquivos.reduce((soma, caminho) => soma + tamanhoDe(caminho), 0);
  }
}
