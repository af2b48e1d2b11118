import { Acervo, type LinhaDeAcervo } from './acervo.ts';
import {
  DISCO_CHEIO,
  extensaoDe,
  JPEG,
  nomeAoAcaso,
  nomeLimpo,
  Pasta,
  semParametros,
  type TipoDeArquivo,
  temAssinatura,
  WEBP,
} from './arquivos.ts';
import type { Banco } from './db/banco.ts';
import { limparConteudo } from './formatos/index.ts';
import type { Figurinha } from './protocolo/registros.ts';
import { falha, type Resultado } from './protocolo/resultado.ts';
import { PIXELS_MAX, pixelsDemais } from './regras/imagens.ts';

export const LIMITES = { tamanho: 2 * 1024 ** 2, nome: 30, porSala: 60 } as const;
/** Mais exigente que as outras imagens: a assinatura inteira de cada formato. */
export const TIPOS: ReadonlyMap<string, TipoDeArquivo> = new Map([
  ['image/png', { extensao: 'png', assinaturas: [[[0, '\x89PNG\r\n\x1a\n']]] }],
  ['image/jpeg', JPEG],
  ['image/webp', WEBP],
  ['image/gif', { extensao: 'gif', assinaturas: [[[0, 'GIF87a']], [[0, 'GIF89a']]] }],
]);
const POR_EXTENSAO = new Map([
  ...[...TIPOS].map(([tipo, { extensao }]) => [extensao, tipo] as const),
  ['jpeg', 'image/jpeg'] as const,
]);

interface PedidoDeFigurinha {
  salaId: string;
  usuarioId: string;
  nome: unknown;
  nomeArquivo: string;
  tipoBruto: unknown;
  conteudo: unknown;
}

const limparNome = (nome: unknown): string => nomeLimpo(nome, LIMITES.nome);

/** Um tipo declarado que se aceita vale mais que o nome do arquivo, mesmo que os bytes o desmintam depois. */
export function detectarTipo(tipoBruto: unknown, nomeArquivo: string): string | undefined {
  const declarado = semParametros(tipoBruto);
  return TIPOS.has(declarado) ? declarado : POR_EXTENSAO.get(extensaoDe(nomeArquivo));
}

/** As figurinhas de uma sala. Uma mensagem guarda só o id: o arquivo é um, por mais que se mande. */
export class Figurinhas {
  private readonly db: Banco;
  private readonly now: () => number;
  private readonly pasta: Pasta;
  private readonly acervo: Acervo<LinhaDeAcervo>;

  constructor(
    db: Banco,
    { raiz, now = Date.now, reservaBytes }: { raiz: string; now?: () => number; reservaBytes?: number },
  ) {
    this.db = db;
    this.now = now;
    this.pasta = new Pasta(raiz, 'caminho de figurinha fora da raiz', reservaBytes);
    this.acervo = new Acervo(db, 'figurinhas', this.pasta);
  }

  static publico({ id, nome, tipo }: LinhaDeAcervo): Figurinha {
    return { id, nome, tipo, animada: tipo === 'image/gif' || tipo === 'image/webp' };
  }

  listar(salaId: string): Figurinha[] {
    return this.db
      .prepare<LinhaDeAcervo>('SELECT * FROM figurinhas WHERE sala_id = ? ORDER BY criado_em DESC, id')
      .all(salaId)
      .map(Figurinhas.publico);
  }

  buscar(id: unknown): LinhaDeAcervo | undefined {
    return this.acervo.buscar(id);
  }

  guardar(pedido: PedidoDeFigurinha): Resultado<{ figurinha: Figurinha }> {
    const { salaId, usuarioId, nomeArquivo, tipoBruto, conteudo } = pedido;
    const nome = limparNome(pedido.nome) || limparNome(nomeArquivo.replace(/\.[^.]+$/, ''));
    if (!nome) return falha('Dê um nome à figurinha.');
    if (!Buffer.isBuffer(conteudo) || conteudo.length === 0) return falha('Arquivo vazio.');
    if (conteudo.length > LIMITES.tamanho) return falha('Imagem grande demais (máximo 2 MB).');
    const tipo = detectarTipo(tipoBruto, nomeArquivo);
    const conhecido = TIPOS.get(tipo ?? '');
    if (!tipo || !conhecido) return falha('Formato não aceito. Envie PNG, JPG, WebP ou GIF.');
    if (!temAssinatura(conhecido, conteudo)) {
      return falha('O conteúdo do arquivo não corresponde a uma imagem válida.');
    }
    if (limparConteudo(conteudo) > PIXELS_MAX.aVista) return falha(pixelsDemais(PIXELS_MAX.aVista));
    if (!this.pasta.cabe(conteudo.length)) return falha(DISCO_CHEIO);
    const { total, repetido } = this.acervo.lugar(salaId, nome);
    if (total >= LIMITES.porSala) {
      return falha(`A sala já tem ${LIMITES.porSala} figurinhas. Apague uma para adicionar outra.`);
    }
    if (repetido) return falha('Já existe uma figurinha com esse nome nesta sala.');

    const id = nomeAoAcaso(16);
    const linha: LinhaDeAcervo = {
      id,
      sala_id: salaId,
      nome,
      tipo,
      tamanho: conteudo.length,
      arquivo: `${salaId}/${id}.${conhecido.extensao}`,
      criado_por: usuarioId,
      criado_em: this.now(),
    };
    this.acervo.guardar(linha, conteudo);
    return { ok: true, figurinha: Figurinhas.publico(linha) };
  }

  remover(salaId: string, figurinhaId: string): boolean {
    return this.acervo.remover(salaId, figurinhaId);
  }

  get raiz(): string {
    return this.pasta.raiz;
  }

  caminho({ arquivo }: Pick<LinhaDeAcervo, 'arquivo'>): string {
    return this.pasta.caminho(arquivo);
  }

  apagarDaSala(salaId: string): Promise<void> {
    return this.pasta.removerPasta(salaId);
  }
}
