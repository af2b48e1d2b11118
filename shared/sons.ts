import { existsSync } from 'node:fs';
import { Acervo, type ArquivoRecebido, type LinhaDeAcervo, type OpcoesDoAcervo } from './acervo.ts';
import { extensaoDe, nomeAoAcaso, nomeLimpo, semParametros, type TipoDeArquivo } from './arquivos.ts';
import type { Banco } from './db/banco.ts';
import { trazImagem } from './formatos/som.ts';
import { texto } from './protocolo/campos.ts';
import type { Som } from './protocolo/registros.ts';
import { falha, type Resultado } from './protocolo/resultado.ts';

export const LIMITES = { tamanho: 1024 ** 2, nome: 32, porSala: 30 } as const;
export const EMOJI_PADRAO = '🔊';
const EMOJI_MAX = 24;
const PASTA_DE_ENTRADA = 'entrada';
const SEM_SOM = 'O conteúdo do arquivo não corresponde a um áudio válido.';

/** Um MP3 sem etiqueta começa por onze bits ligados, e o resto do segundo byte diz a versão dele. */
const QUADROS_DE_MP3 = Array.from({ length: 32 }, (_, i) => `\xff${String.fromCharCode(0xe0 + i)}`);
const comeca = (extensao: string, ...trechos: string[]): TipoDeArquivo => ({
  extensao,
  assinaturas: trechos.map((trecho) => [[0, trecho]]),
});
export const TIPOS: ReadonlyMap<string, TipoDeArquivo> = new Map([
  ['audio/mpeg', comeca('mp3', 'ID3', ...QUADROS_DE_MP3)],
  ['audio/ogg', comeca('ogg', 'OggS')],
  [
    'audio/wav',
    {
      extensao: 'wav',
      assinaturas: [
        [
          [0, 'RIFF'],
          [8, 'WAVE'],
        ],
      ],
    },
  ],
  ['audio/webm', comeca('weba', '\x1a\x45\xdf\xa3')],
]);
/** Um som gravado no navegador vem como vídeo. */
const APELIDOS = new Map([
  ['audio/mp3', 'audio/mpeg'],
  ['audio/x-wav', 'audio/wav'],
  ['audio/wave', 'audio/wav'],
  ['audio/vnd.wave', 'audio/wav'],
  ['video/webm', 'audio/webm'],
  ['application/ogg', 'audio/ogg'],
]);
const POR_EXTENSAO = new Map([
  ['mp3', 'audio/mpeg'],
  ['ogg', 'audio/ogg'],
  ['oga', 'audio/ogg'],
  ['opus', 'audio/ogg'],
  ['wav', 'audio/wav'],
  ['weba', 'audio/webm'],
  ['webm', 'audio/webm'],
]);

interface LinhaDeSom extends LinhaDeAcervo {
  emoji: string | null;
}

interface PedidoDeSom extends ArquivoRecebido {
  salaId: string;
  usuarioId: string;
  nome: unknown;
  emoji: unknown;
}

/** Um tipo declarado que se aceita vale mais que o nome do arquivo, mesmo que os bytes o desmintam depois. */
export function detectarTipo(tipoBruto: unknown, nomeArquivo: string): string | undefined {
  const declarado = semParametros(tipoBruto);
  const oficial = APELIDOS.get(declarado) ?? declarado;
  return TIPOS.has(oficial) ? oficial : POR_EXTENSAO.get(extensaoDe(nomeArquivo));
}

/** O que não é emoji vira o de sempre: por ele nenhum envio se perde. */
export function limparEmoji(emoji: unknown): string {
  const limpo = (texto(emoji) ?? '').trim();
  const soEmoji =
    /^(?:[\p{Extended_Pictographic}\p{Emoji_Modifier}\p{Regional_Indicator}#*0-9]|\u200d|\ufe0f|\u20e3)+$/u.test(limpo);
  const temDesenho = /[\p{Extended_Pictographic}\p{Regional_Indicator}]/u.test(limpo);
  return limpo.length <= EMOJI_MAX && soEmoji && temDesenho ? limpo : EMOJI_PADRAO;
}

/** Os sons de cada sala, e o que toca quando um doador entra na voz. Cada aparelho baixa o som e toca o seu. */
export class Sons extends Acervo<LinhaDeSom> {
  constructor(db: Banco, opcoes: OpcoesDoAcervo) {
    super(db, opcoes, {
      tabela: 'sons',
      limites: LIMITES,
      tipos: TIPOS,
      detectarTipo,
      foraDaRaiz: 'caminho de som fora da raiz',
      recusas: {
        grande: 'Som grande demais (máximo 1 MB). Use um trecho curto.',
        formato: 'Formato não aceito. Envie MP3, OGG, WAV ou WEBM.',
        conteudo: SEM_SOM,
        lotada: `A sala já tem ${LIMITES.porSala} sons. Apague um para adicionar outro.`,
        repetido: 'Já existe um som com esse nome nesta sala.',
      },
    });
  }

  static publico({ id, nome, emoji, tipo, criado_em: criadoEm }: LinhaDeSom): Som {
    return { id, nome, emoji: emoji || EMOJI_PADRAO, tipo, criadoEm };
  }

  /** O tipo de um som de entrada, que não tem linha no banco. */
  static tipoDoArquivo(arquivo: string): string {
    return POR_EXTENSAO.get(arquivo.split('.').at(-1) ?? '') ?? 'application/octet-stream';
  }

  listar(salaId: string): Som[] {
    return this.db
      .prepare<LinhaDeSom>('SELECT * FROM sons WHERE sala_id = ? ORDER BY criado_em, id')
      .all(salaId)
      .map(Sons.publico);
  }

  /** O som toca em todos os que estão no canal, sem ninguém o abrir. */
  protected override conferir(arquivo: ArquivoRecebido) {
    const conferido = super.conferir(arquivo);
    return conferido.ok && trazImagem(conferido.conteudo) ? falha(SEM_SOM) : conferido;
  }

  guardar(pedido: PedidoDeSom): Resultado<{ som: Som }> {
    const { salaId, usuarioId } = pedido;
    const nome = nomeLimpo(pedido.nome, LIMITES.nome);
    if (!nome) return falha('Dê um nome ao som.');
    const guardado = this.guardarNaSala(pedido, { salaId, usuarioId, nome }, { emoji: limparEmoji(pedido.emoji) });
    return guardado.ok ? { ok: true, som: Sons.publico(guardado.linha) } : guardado;
  }

  /** Onde o arquivo está; nada quando ele já se foi. */
  noDisco(arquivo: string): string | null {
    try {
      const caminho = this.pasta.caminho(arquivo);
      return existsSync(caminho) ? caminho : null;
    } catch {
      return null;
    }
  }

  /** O som de agora só sai do disco depois de o novo estar lá. */
  guardarEntrada({
    anterior,
    ...arquivo
  }: ArquivoRecebido & { anterior: string | null }): Resultado<{ arquivo: string }> {
    const conferido = this.conferir(arquivo);
    if (!conferido.ok) return conferido;
    const novo = `${PASTA_DE_ENTRADA}/${nomeAoAcaso(16)}.${conferido.extensao}`;
    this.pasta.gravar(novo, conferido.conteudo);
    this.removerEntrada(anterior);
    return { ok: true, arquivo: novo };
  }

  removerEntrada(arquivo: string | null | undefined): void {
    if (arquivo) this.pasta.remover(arquivo);
  }
}
