/*
 * Checks images and stores them under random names in one folder per use. An image arrives either
 * as a buffer in memory, through guardar, or as a temporary file already on disk, through adotar;
 * both pass through conferir, which compares the declared type with the bytes and applies the
 * folder's limit. recusaDoComeco runs the same check on the start of a file, so a bad upload can
 * be turned away early. Refusals come back as results, and a stored image is known by its relative
 * path, such as perfil/name.png.
 */
import { mkdirSync, renameSync, rmSync } from 'node:fs';
import {
  DISCO_CHEIO,
  extensaoDe,
  GIF,
  JPEG,
  lerCabeca,
  MENOR_ARQUIVO,
  nomeAoAcaso,
  Pasta,
  PNG,
  semParametros,
  type TipoDeArquivo,
  temAssinatura,
  WEBP,
} from './arquivos.ts';
import { type ArquivoLimpo, limparConteudo, type Medidas } from './formatos/index.ts';
import { falha, type Resultado } from './protocolo/resultado.ts';
import { type Limite, PIXELS_MAX, pesaDemais } from './regras/imagens.ts';

const MIB = 1024 ** 2;
/**
 * Byte limits for images held in memory. Files taken over by adotar are not measured against them,
 * only against the limit on image dimensions.
 */
export const LIMITES = { tamanho: 2 * MIB, arteLoja: 32 * MIB } as const;
/**
 * Read in both directions: by type when an image comes in, and by extension in tipoDe.
 */
export const TIPOS: ReadonlyMap<string, TipoDeArquivo> = new Map([
  ['image/png', PNG],
  ['image/jpeg', JPEG],
  ['image/webp', WEBP],
  ['image/gif', GIF],
]);
/** Numa foto de celular, o tamanho da imagem vem depois de tudo o que ele anotou. */
const COMECO = 512 * 1024;

/** Cada pasta, e o que podem pesar as imagens dela. */
const PASTAS = {
  perfil: PIXELS_MAX.sempreAVista,
  sala: PIXELS_MAX.sempreAVista,
  capa: PIXELS_MAX.aVista,
  post: PIXELS_MAX.aVista,
  loja: PIXELS_MAX.sempreAVista,
} as const;
type PastaDeMidia = keyof typeof PASTAS;
export type ImagemGuardada = Resultado<{ caminho: string; tipo: string }>;

export function normalizarTipoImagem(tipoBruto: unknown): string | undefined {
  const tipo = semParametros(tipoBruto);
  return TIPOS.has(tipo) ? tipo : undefined;
}

interface Chegada {
  cabeca: Buffer;
  tipoBruto: unknown;
  medidas: Medidas;
  limite: Limite;
  /** Só se tem o começo do arquivo, e o tamanho da imagem pode vir depois. */
  soComeco?: boolean;
}

/** O tipo que os bytes provam, ou por que a imagem não serve. */
function conferir(chegada: Chegada): Resultado<{ tipo: string; extensao: string }> {
  const { cabeca, tipoBruto, medidas, limite, soComeco = false } = chegada;
  const tipo = normalizarTipoImagem(tipoBruto);
  const conhecido = TIPOS.get(tipo ?? '');
  if (!tipo || !conhecido) return falha('Envie uma imagem PNG, JPEG, WebP ou GIF.');
  // The signature must match the declared type, so a JPEG sent as image/png is refused. Zero
  // pixels means no size was found, which is tolerated only while just the start of the file is at
  // hand.
  if (!temAssinatura(conhecido, cabeca) || (medidas.pixels === 0 && !soComeco)) {
    return falha('O conteúdo do arquivo não corresponde a uma imagem.');
  }
  const pesada = pesaDemais(medidas, limite);
  return pesada ? falha(pesada) : { ok: true, tipo, extensao: conhecido.extensao };
}

/**
 * As imagens de pessoas, salas e postagens. Cada arquivo tem um nome novo e nunca muda de conteúdo; quem o usa
 * guarda o caminho e decide quem pode trocá-lo.
 */
export class Midia {
  readonly pasta: Pasta;

  constructor({ raiz, reservaBytes }: { raiz: string; reservaBytes?: number }) {
    if (!raiz) throw new Error('raiz é obrigatória');
    this.pasta = new Pasta(raiz, 'caminho de mídia fora da raiz', reservaBytes);
    // The keys of PASTAS double as folder names, so a new key gets its folder here. Existing
    // folders are left as they are.
    for (const nome of Object.keys(PASTAS)) mkdirSync(this.pasta.caminho(nome), { recursive: true });
    this.pasta.limparTemporarios();
  }

  get raiz(): string {
    return this.pasta.raiz;
  }

  temporario(dono?: string): string {
    return this.pasta.temporario(dono);
  }

  /**
   * Every refusal happens before anything is written, and leaves the previous image in place.
   */
  guardar(
    pasta: PastaDeMidia,
    conteudo: unknown,
    tipoBruto: unknown,
    anterior?: string | null,
    limite: number = LIMITES.tamanho,
  ): ImagemGuardada {
    if (!Buffer.isBuffer(conteudo) || conteudo.length === 0) return falha('Imagem vazia.');
    if (conteudo.length > limite) return falha(`Imagem grande demais (máximo ${limite / MIB} MB).`);
    const conferido = conferir({
      cabeca: conteudo,
      tipoBruto,
      medidas: limparConteudo(conteudo),
      limite: PASTAS[pasta],
    });
    if (!conferido.ok) return conferido;
    if (!this.pasta.cabe(conteudo.length)) return falha(DISCO_CHEIO);
    // The extension comes from the checked type, not from anything the sender named.
    const caminho = `${pasta}/${nomeAoAcaso(12)}.${conferido.extensao}`;
    this.pasta.gravar(caminho, conteudo);
    // The old image goes only after the new one is written; if writing throws, the old path still
    // works.
    if (anterior) this.remover(anterior);
    return { ok: true, caminho, tipo: conferido.tipo };
  }

  /** Por que um arquivo que ainda chega não vai servir; nada se o começo dele é o de uma imagem. */
  recusaDoComeco(temporario: string, tipoBruto: unknown, limite: Limite): string | null {
    // A null here is not final acceptance: the size may still be unknown, and adotar checks again
    // with the measurements of the whole file.
    const cabeca = lerCabeca(temporario, COMECO);
    const conferido = conferir({ cabeca, tipoBruto, medidas: limparConteudo(cabeca), limite, soComeco: true });
    return conferido.ok ? null : conferido.erro;
  }

  /** Fica com um arquivo que já está no disco, de qualquer tamanho. */
  adotar(pasta: PastaDeMidia, limpo: ArquivoLimpo, tipoBruto: unknown, limite: Limite = PASTAS[pasta]): ImagemGuardada {
    const { temporario } = limpo;
    try {
      let cabeca: Buffer;
      try {
        // A few bytes are enough for the signature, because the measurements already come with
        // limpo.
        cabeca = lerCabeca(temporario, MENOR_ARQUIVO);
      } catch {
        return falha('Não consegui receber a imagem.');
      }
      if (cabeca.length === 0) return falha('Imagem vazia.');
      const conferido = conferir({ cabeca, tipoBruto, medidas: limpo, limite });
      if (!conferido.ok) return conferido;
      const caminho = `${pasta}/${nomeAoAcaso(12)}.${conferido.extensao}`;
      try {
        // Renaming moves the file without loading it into memory, whatever its size. It requires
        // the temporary file and the folder to be on the same file system.
        renameSync(temporario, this.pasta.caminho(caminho));
      } catch {
        return falha('Não consegui guardar a imagem.');
      }
      return { ok: true, caminho, tipo: conferido.tipo };
    } finally {
      // Runs on every way out. After a successful rename the temporary path no longer exists, and
      // force keeps that from being an error.
      rmSync(temporario, { force: true });
    }
  }

  guardarAvatar(conteudo: unknown, tipoBruto: unknown, anterior?: string | null): ImagemGuardada {
    return this.guardar('perfil', conteudo, tipoBruto, anterior);
  }

  guardarCapa(conteudo: unknown, tipoBruto: unknown, anterior?: string | null): ImagemGuardada {
    return this.guardar('capa', conteudo, tipoBruto, anterior);
  }

  guardarIconeSala(conteudo: unknown, tipoBruto: unknown, anterior?: string | null): ImagemGuardada {
    return this.guardar('sala', conteudo, tipoBruto, anterior);
  }

  guardarArteLoja(conteudo: unknown, tipoBruto: unknown, anterior?: string | null): ImagemGuardada {
    return this.guardar('loja', conteudo, tipoBruto, anterior, LIMITES.arteLoja);
  }

  /**
   * Leaving limite undefined makes adotar fall back to the limit of the post folder.
   */
  guardarFotoDePost(limpo: ArquivoLimpo, tipoBruto: unknown, limite?: Limite): ImagemGuardada {
    return this.adotar('post', limpo, tipoBruto, limite);
  }

  adotarArteLoja(limpo: ArquivoLimpo, tipoBruto: unknown): ImagemGuardada {
    return this.adotar('loja', limpo, tipoBruto);
  }

  /**
   * Judges by the extension alone, without opening the file; an extension outside TIPOS gives the
   * generic binary type.
   */
  tipoDe(caminho: string): string {
    const extensao = extensaoDe(caminho);
    return [...TIPOS].find(([, tipo]) => tipo.extensao === extensao)?.[0] ?? 'application/octet-stream';
  }

  caminhoAbsoluto(caminho: string | null | undefined): string {
    return this.pasta.caminho(caminho ?? '');
  }

  /**
   * Does nothing for a missing path, so callers can pass an empty column directly.
   */
  remover(caminho: string | null | undefined): void {
    if (caminho) this.pasta.remover(caminho);
  }
}
