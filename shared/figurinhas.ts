/*
 * Keeps the stickers of a room on top of `Acervo`, which receives the table, limits, accepted
 * types and refusal texts through the constructor. `guardar` settles the name and hands the upload
 * to the inherited `guardarNaSala`; the `conferir` override adds metadata removal and a weight
 * check to the inherited checks. Rows leave through `publico`, which narrows them to the public
 * shape.
 */
import { Acervo, type ArquivoRecebido, type LinhaDeAcervo, type OpcoesDoAcervo } from './acervo.ts';
import { extensaoDe, JPEG, nomeLimpo, semParametros, type TipoDeArquivo, WEBP } from './arquivos.ts';
import type { Banco } from './db/banco.ts';
import { limparConteudo } from './formatos/index.ts';
import type { Figurinha } from './protocolo/registros.ts';
import { falha, type Resultado } from './protocolo/resultado.ts';
import { PIXELS_MAX, pesaDemais } from './regras/imagens.ts';

/**
 * `tamanho` is in bytes, 2,097,152. The refusal for large files spells out 2 MB by hand, so the
 * two must change together.
 */
export const LIMITES = { tamanho: 2 * 1024 ** 2, nome: 30, porSala: 60 } as const;
const SEM_IMAGEM = 'O conteúdo do arquivo não corresponde a uma imagem válida.';
/** Mais exigente que as outras imagens: a assinatura inteira de cada formato. */
export const TIPOS: ReadonlyMap<string, TipoDeArquivo> = new Map([
  ['image/png', { extensao: 'png', assinaturas: [[[0, '\x89PNG\r\n\x1a\n']]] }],
  ['image/jpeg', JPEG],
  ['image/webp', WEBP],
  ['image/gif', { extensao: 'gif', assinaturas: [[[0, 'GIF87a']], [[0, 'GIF89a']]] }],
]);
/**
 * Inverts `TIPOS`, which has one extension per type, and adds `jpeg` as a second spelling of the
 * JPEG one.
 */
const POR_EXTENSAO = new Map([
  ...[...TIPOS].map(([tipo, { extensao }]) => [extensao, tipo] as const),
  ['jpeg', 'image/jpeg'] as const,
]);

interface PedidoDeFigurinha extends ArquivoRecebido {
  salaId: string;
  usuarioId: string;
  nome: unknown;
}

const limparNome = (nome: unknown): string => nomeLimpo(nome, LIMITES.nome);

/** Um tipo declarado que se aceita vale mais que o nome do arquivo, mesmo que os bytes o desmintam depois. */
export function detectarTipo(tipoBruto: unknown, nomeArquivo: string): string | undefined {
  const declarado = semParametros(tipoBruto);
  return TIPOS.has(declarado) ? declarado : POR_EXTENSAO.get(extensaoDe(nomeArquivo));
}

/** As figurinhas de uma sala. Uma mensagem guarda só o id: o arquivo é um, por mais que se mande. */
export class Figurinhas extends Acervo<LinhaDeAcervo> {
  constructor(db: Banco, opcoes: OpcoesDoAcervo) {
    super(db, opcoes, {
      tabela: 'figurinhas',
      limites: LIMITES,
      tipos: TIPOS,
      detectarTipo,
      foraDaRaiz: 'caminho de figurinha fora da raiz',
      recusas: {
        grande: 'Imagem grande demais (máximo 2 MB).',
        formato: 'Formato não aceito. Envie PNG, JPG, WebP ou GIF.',
        conteudo: SEM_IMAGEM,
        lotada: `A sala já tem ${LIMITES.porSala} figurinhas. Apague uma para adicionar outra.`,
        repetido: 'Já existe uma figurinha com esse nome nesta sala.',
      },
    });
  }

  /**
   * `animada` is judged by type alone, so a still WebP or a one-frame GIF is also marked as
   * animated. It does not use `this`, which is why `listar` can pass it straight to `map`.
   */
  static publico({ id, nome, tipo }: LinhaDeAcervo): Figurinha {
    return { id, nome, tipo, animada: tipo === 'image/gif' || tipo === 'image/webp' };
  }

  listar(salaId: string): Figurinha[] {
    return this.db
      .prepare<LinhaDeAcervo>('SELECT * FROM figurinhas WHERE sala_id = ? ORDER BY criado_em DESC, id')
      .all(salaId)
      .map(Figurinhas.publico);
  }

  protected override conferir(arquivo: ArquivoRecebido) {
    const conferida = super.conferir(arquivo);
    if (!conferida.ok) return conferida;
    // Cleaning overwrites the annotations inside this same buffer, so the `conferida` returned
    // below already carries the cleaned bytes.
    const medidas = limparConteudo(conferida.conteudo);
    // Zero pixels means no dimensions could be read, which is refused as not being an image, even
    // if the signature matched.
    const recusa = medidas.pixels === 0 ? SEM_IMAGEM : pesaDemais(medidas, PIXELS_MAX.sempreAVista);
    return recusa ? falha(recusa) : conferida;
  }

  guardar(pedido: PedidoDeFigurinha): Resultado<{ figurinha: Figurinha }> {
    const { salaId, usuarioId, nomeArquivo } = pedido;
    // An empty cleaned name falls back to the file name without its last extension:
    // `gato.feliz.png` gives `gato.feliz`, while `.png` gives nothing and is refused below.
    const nome = limparNome(pedido.nome) || limparNome(nomeArquivo.replace(/\.[^.]+$/, ''));
    if (!nome) return falha('Dê um nome à figurinha.');
    const guardada = this.guardarNaSala(pedido, { salaId, usuarioId, nome }, {});
    return guardada.ok ? { ok: true, figurinha: Figurinhas.publico(guardada.linha) } : guardada;
  }

  caminho({ arquivo }: Pick<LinhaDeAcervo, 'arquivo'>): string {
    return this.pasta.caminho(arquivo);
  }
}
