import { randomBytes } from 'node:crypto';
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  rmSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { texto } from './protocolo/campos.ts';
import { cortar } from './regras/texto.ts';

const PASTA_TMP = '.tmp';
const TEMPORARIO_PARADO_MS = 600_000;
/** O começo do nome dos temporários deste processo: na mesma pasta recebe, por um tempo, outra versão do servidor. */
const DESTE_PROCESSO = randomBytes(4).toString('hex');

export const DISCO_CHEIO = 'O servidor está sem espaço para guardar arquivos agora. Tente mais tarde.';

/** Quanto ainda cabe, e o que dizer do que passa disso. */
export interface Lugar {
  livre: number;
  cheio: string;
}

const MIB = 1024 ** 2;
/** Um limite como as pessoas o leem. */
export const porExtenso = (bytes: number): string =>
  bytes % (1024 * MIB) === 0 ? `${bytes / 1024 / MIB} GB` : `${bytes / MIB} MB`;

/** O nome de um arquivo guardado: nada que uma pessoa escreva chega ao disco. */
export const nomeAoAcaso = (bytes: number): string => randomBytes(bytes).toString('base64url');

/** O nome que a pessoa deu, numa linha só. */
export function nomeLimpo(nome: unknown, limite: number): string {
  const limpo = (texto(nome) ?? '')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: são justamente eles que saem
    .replace(/[\u0000-\u001f\u007f]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  return cortar(limpo, limite);
}

/** Quantos bytes ainda cabem no disco desta pasta. */
export function livreEm(pasta: string): number {
  const { bavail, bsize } = statfsSync(pasta);
  return bavail * bsize;
}

/** Uma pasta de arquivos ao lado do banco. O banco guarda os caminhos a partir dela, sempre com "/". */
export class Pasta {
  readonly raiz: string;
  /** O que dizer de um caminho que sai da pasta. */
  private readonly fora: string;
  private readonly reservaBytes: number;

  constructor(raiz: string, fora: string, reservaBytes = 0) {
    this.raiz = resolve(raiz);
    this.fora = fora;
    this.reservaBytes = reservaBytes;
    mkdirSync(this.raiz, { recursive: true });
  }

  /** O caminho no disco. Um que saísse da pasta, ou fosse ela mesma, não existe. */
  caminho(relativo: string): string {
    const caminho = resolve(this.raiz, relativo);
    if (!caminho.startsWith(this.raiz + sep)) throw new Error(this.fora);
    return caminho;
  }

  /** O caminho no disco de um arquivo novo, com a pasta dele pronta. */
  lugarPara(relativo: string): string {
    const caminho = this.caminho(relativo);
    mkdirSync(dirname(caminho), { recursive: true });
    return caminho;
  }

  /** O que não coube inteiro no disco não fica lá pela metade. */
  gravar(relativo: string, conteudo: Buffer): void {
    try {
      writeFileSync(this.lugarPara(relativo), conteudo);
    } catch (erro) {
      this.remover(relativo);
      throw erro;
    }
  }

  /** Um arquivo que já se foi está removido. */
  remover(relativo: string): void {
    try {
      rmSync(this.caminho(relativo), { force: true });
    } catch {
      // Fora da pasta, ou preso por outro processo: não há o que fazer agora.
    }
  }

  async removerPasta(nome: string): Promise<void> {
    try {
      await rm(this.caminho(nome), { recursive: true, force: true });
    } catch {
      // O mesmo que em `remover`.
    }
  }

  /** O banco mora no mesmo disco: a reserva é dele, para que um disco cheio recuse arquivos e nunca uma mensagem curta. */
  cabe(bytes: number): boolean {
    return livreEm(this.raiz) - bytes > this.reservaBytes;
  }

  /** Um caminho novo no mesmo disco, para que adotar o arquivo pronto seja só trocar o nome dele, que diz quem o manda. */
  temporario(dono = ''): string {
    return join(this.raiz, PASTA_TMP, DESTE_PROCESSO + randomBytes(8).toString('hex') + (dono && `.${dono}`));
  }

  /** Quanto já chegou dos outros arquivos que a pessoa manda agora: no disco, vale tanto quanto o que já está guardado. */
  chegandoDe(dono: string, alem: string): number {
    return this.temporarios()
      .filter((caminho) => caminho.endsWith(`.${dono}`) && caminho !== alem)
      .reduce((total, caminho) => total + (statSync(caminho, { throwIfNoEntry: false })?.size ?? 0), 0);
  }

  /** O que uma queda deixou pela metade. Só sai o que parou: a versão anterior ainda pode estar recebendo ao lado. */
  limparTemporarios(): void {
    mkdirSync(join(this.raiz, PASTA_TMP), { recursive: true });
    const limite = Date.now() - TEMPORARIO_PARADO_MS;
    this.removerTemporarios((caminho) => (statSync(caminho, { throwIfNoEntry: false })?.mtimeMs ?? limite) < limite);
  }

  /** Para quem sai sem esperar pelos envios que recebia: ninguém mais pode continuá-los. */
  largarTemporarios(): void {
    this.removerTemporarios((caminho) => basename(caminho).startsWith(DESTE_PROCESSO));
  }

  private temporarios(): string[] {
    const pasta = join(this.raiz, PASTA_TMP);
    // Alguém pode ter levado a pasta de dados embora com o servidor no ar.
    return existsSync(pasta) ? readdirSync(pasta).map((nome) => join(pasta, nome)) : [];
  }

  private removerTemporarios(sai: (caminho: string) => boolean): void {
    for (const caminho of this.temporarios()) if (sai(caminho)) this.remover(caminho);
  }
}

/** Os primeiros bytes de um arquivo, sem o ler inteiro. */
export function lerCabeca(caminho: string, tamanho: number): Buffer {
  const arquivo = openSync(caminho, 'r');
  try {
    const cabeca = Buffer.alloc(tamanho);
    return cabeca.subarray(0, readSync(arquivo, cabeca, 0, tamanho, 0));
  } finally {
    closeSync(arquivo);
  }
}

/** Trechos que um arquivo tem de mostrar, cada um com a posição dele. */
export type Assinatura = readonly (readonly [posicao: number, trecho: string])[];

export interface TipoDeArquivo {
  extensao: string;
  /** Basta uma delas. */
  assinaturas: readonly Assinatura[];
}

/** Quantos bytes bastam para saber o que um arquivo é. */
export const MENOR_ARQUIVO = 12;

/** Se os primeiros bytes são mesmo do tipo que se diz. */
export const temAssinatura = (tipo: TipoDeArquivo | undefined, cabeca: Buffer): boolean =>
  tipo !== undefined &&
  cabeca.length >= MENOR_ARQUIVO &&
  tipo.assinaturas.some((assinatura) =>
    assinatura.every(([posicao, trecho]) => cabeca.toString('latin1', posicao, posicao + trecho.length) === trecho),
  );

const tipoDeImagem = (extensao: string, ...assinaturas: Assinatura[]): TipoDeArquivo => ({ extensao, assinaturas });
export const JPEG = tipoDeImagem('jpg', [[0, '\xff\xd8\xff']]);
export const WEBP = tipoDeImagem('webp', [
  [0, 'RIFF'],
  [8, 'WEBP'],
]);
export const PNG = tipoDeImagem('png', [[0, '\x89PNG']]);
export const GIF = tipoDeImagem('gif', [[0, 'GIF8']]);

/** O tipo declarado, sem os parâmetros que vêm depois dele. */
export const semParametros = (tipoBruto: unknown): string =>
  (typeof tipoBruto === 'string' ? tipoBruto : '').split(';', 1)[0]?.trim().toLowerCase() ?? '';

export const extensaoDe = (nome: string): string => nome.split('.').at(-1)?.toLowerCase() ?? '';
