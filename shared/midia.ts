import { mkdirSync, renameSync, rmSync } from 'node:fs';
import {
  DISCO_CHEIO,
  extensaoDe,
  GIF,
  JPEG,
  lerCabeca,
  nomeAoAcaso,
  Pasta,
  PNG,
  semParametros,
  type TipoDeArquivo,
  temAssinatura,
  WEBP,
} from './arquivos.ts';
import { falha, type Resultado } from './protocolo/resultado.ts';

const MIB = 1024 ** 2;
export const LIMITES = { tamanho: 2 * MIB, arteLoja: 32 * MIB } as const;
export const TIPOS: ReadonlyMap<string, TipoDeArquivo> = new Map([
  ['image/png', PNG],
  ['image/jpeg', JPEG],
  ['image/webp', WEBP],
  ['image/gif', GIF],
]);
const CABECA = 4096;

const PASTAS = ['perfil', 'sala', 'capa', 'post', 'loja'] as const;
type PastaDeMidia = (typeof PASTAS)[number];
export type ImagemGuardada = Resultado<{ caminho: string; tipo: string }>;

export function normalizarTipoImagem(tipoBruto: unknown): string | undefined {
  const tipo = semParametros(tipoBruto);
  return TIPOS.has(tipo) ? tipo : undefined;
}

/** O tipo que os bytes provam, ou por que a imagem não serve. */
function conferir(tipoBruto: unknown, cabeca: Buffer): Resultado<{ tipo: string; extensao: string }> {
  const tipo = normalizarTipoImagem(tipoBruto);
  const conhecido = TIPOS.get(tipo ?? '');
  if (!tipo || !conhecido) return falha('Envie uma imagem PNG, JPEG, WebP ou GIF.');
  if (!temAssinatura(conhecido, cabeca)) return falha('O conteúdo do arquivo não corresponde a uma imagem.');
  return { ok: true, tipo, extensao: conhecido.extensao };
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
    for (const nome of PASTAS) mkdirSync(this.pasta.caminho(nome), { recursive: true });
    this.pasta.limparTemporarios();
  }

  get raiz(): string {
    return this.pasta.raiz;
  }

  temporario(): string {
    return this.pasta.temporario();
  }

  guardar(
    pasta: PastaDeMidia,
    conteudo: unknown,
    tipoBruto: unknown,
    anterior?: string | null,
    limite: number = LIMITES.tamanho,
  ): ImagemGuardada {
    if (!Buffer.isBuffer(conteudo) || conteudo.length === 0) return falha('Imagem vazia.');
    if (conteudo.length > limite) return falha(`Imagem grande demais (máximo ${limite / MIB} MB).`);
    const conferido = conferir(tipoBruto, conteudo);
    if (!conferido.ok) return conferido;
    if (!this.pasta.cabe(conteudo.length)) return falha(DISCO_CHEIO);
    const caminho = `${pasta}/${nomeAoAcaso(12)}.${conferido.extensao}`;
    this.pasta.gravar(caminho, conteudo);
    if (anterior) this.remover(anterior);
    return { ok: true, caminho, tipo: conferido.tipo };
  }

  /** Por que um arquivo que ainda chega não vai servir; nada se o começo dele é o de uma imagem. */
  recusaDoComeco(temporario: string, tipoBruto: unknown): string | null {
    const conferido = conferir(tipoBruto, lerCabeca(temporario, CABECA));
    return conferido.ok ? null : conferido.erro;
  }

  /** Fica com um arquivo que já está no disco, de qualquer tamanho. */
  adotar(pasta: PastaDeMidia, temporario: string, tipoBruto: unknown): ImagemGuardada {
    try {
      let cabeca: Buffer;
      try {
        cabeca = lerCabeca(temporario, CABECA);
      } catch {
        return falha('Não consegui receber a imagem.');
      }
      if (cabeca.length === 0) return falha('Imagem vazia.');
      const conferido = conferir(tipoBruto, cabeca);
      if (!conferido.ok) return conferido;
      const caminho = `${pasta}/${nomeAoAcaso(12)}.${conferido.extensao}`;
      try {
        renameSync(temporario, this.pasta.caminho(caminho));
      } catch {
        return falha('Não consegui guardar a imagem.');
      }
      return { ok: true, caminho, tipo: conferido.tipo };
    } finally {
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

  guardarFotoDePost(temporario: string, tipoBruto: unknown): ImagemGuardada {
    return this.adotar('post', temporario, tipoBruto);
  }

  adotarArteLoja(temporario: string, tipoBruto: unknown): ImagemGuardada {
    return this.adotar('loja', temporario, tipoBruto);
  }

  tipoDe(caminho: string): string {
    const extensao = extensaoDe(caminho);
    return [...TIPOS].find(([, tipo]) => tipo.extensao === extensao)?.[0] ?? 'application/octet-stream';
  }

  caminhoAbsoluto(caminho: string | null | undefined): string {
    return this.pasta.caminho(caminho ?? '');
  }

  remover(caminho: string | null | undefined): void {
    if (caminho) this.pasta.remover(caminho);
  }
}
