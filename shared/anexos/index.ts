import { existsSync, renameSync, rmSync } from 'node:fs';
import { copyFile, link } from 'node:fs/promises';
import { DISCO_CHEIO, type Lugar, lerCabeca, nomeAoAcaso, Pasta, porExtenso } from '../arquivos.ts';
import type { Banco } from '../db/banco.ts';
import type { ArquivoLimpo } from '../formatos/index.ts';
import { texto } from '../protocolo/campos.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { PIXELS_MAX, pesaDemais } from '../regras/imagens.ts';
import { cortar } from '../regras/texto.ts';
import { type Categoria, categoria, GENERICO, normalizarTipo, resolverTipo, TIPOS } from './tipos.ts';

export { assinaturaConfere, categoria, GENERICO, normalizarTipo, resolverTipo } from './tipos.ts';

const DIA_MS = 24 * 60 * 60 * 1000;
export const LIMITES = { nome: 120, porSala: 2 * 1024 ** 3, validadeMs: 30 * DIA_MS } as const;
export const COTA_CHEIA =
  'Esta sala chegou ao limite de 2 GB de arquivos. Os arquivos somem sozinhos 30 dias depois do envio.';
const cotaDaPessoa = (limite: number) =>
  `Você chegou ao limite de ${porExtenso(limite)} de arquivos. Os arquivos somem sozinhos 30 dias depois do envio.`;
/** Quanto do começo de um arquivo basta para dizer o que ele é. */
const CABECA = 8192;
/** As linhas dos expirados ficam para sempre, e a limpeza roda a cada poucos segundos: ela confere uma fatia por vez. */
const FATIA_DA_LIMPEZA = 10_000;
/** Tirar milhares de arquivos do disco de uma vez pararia o servidor. */
const ARQUIVOS_POR_VEZ = 200;

interface LinhaDeAnexo {
  id: string;
  sala_id: string;
  usuario_id: string;
  nome: string;
  tipo: string;
  tamanho: number;
  arquivo: string;
  criado_em: number;
  expirado_em: number | null;
}
export type Anexo = LinhaDeAnexo & { categoria: Categoria };
type Guardado = Pick<Anexo, 'id' | 'arquivo'>;

interface OpcoesDosAnexos {
  raiz: string;
  now?: () => number;
  reservaBytes?: number;
  porPessoa?: number;
}

interface ArquivoRecebido extends ArquivoLimpo {
  salaId: string;
  usuarioId: string;
  nome: string;
  tipoBruto?: string;
}

export function limparNome(nome: unknown): string {
  const limpo = (texto(nome) ?? '')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: são justamente eles que saem
    .replace(/[\u0000-\u001f\u007f]/g, '')
    .replace(/[/\\]/g, '_')
    .trim();
  return cortar(limpo, LIMITES.nome) || 'arquivo';
}

/**
 * Os arquivos que as pessoas mandam no chat. Cada sala tem uma cota, e cada pessoa outra, em todas as salas; um arquivo sai do disco 30 dias depois do
 * envio, e o que nenhuma mensagem usou em uma hora também.
 */
export class Anexos {
  private readonly db: Banco;
  private readonly now: () => number;
  private readonly porPessoa: number;
  readonly pasta: Pasta;
  private _ultimaExpiracao = Number.NEGATIVE_INFINITY;
  private limpoAte = 0;

  constructor(
    db: Banco,
    { raiz, now = Date.now, reservaBytes, porPessoa = Number.POSITIVE_INFINITY }: OpcoesDosAnexos,
  ) {
    this.db = db;
    this.now = now;
    this.porPessoa = porPessoa;
    this.pasta = new Pasta(raiz, 'caminho de anexo fora da raiz', reservaBytes);
    this.pasta.limparTemporarios();
  }

  get raiz(): string {
    return this.pasta.raiz;
  }

  temporario(dono?: string): string {
    return this.pasta.temporario(dono);
  }

  buscar(id: unknown): Anexo | undefined {
    const linha = this.db.prepare<LinhaDeAnexo>('SELECT * FROM anexos WHERE id = ?').get(texto(id) ?? '');
    return linha && { ...linha, categoria: categoria(linha.tipo) };
  }

  caminho({ arquivo }: Pick<Anexo, 'arquivo'>): string {
    return this.pasta.caminho(arquivo);
  }

  private uso(de: 'sala_id' | 'usuario_id', id: string): number {
    const uso = this.db
      .prepare<{ total: number }>(
        `SELECT ifnull(sum(tamanho), 0) AS total FROM anexos WHERE ${de} = ? AND expirado_em IS NULL`,
      )
      .get(id);
    return uso?.total ?? 0;
  }

  usoDaSala(salaId: string): number {
    return this.uso('sala_id', salaId);
  }

  /** O maior arquivo que a pessoa ainda pode pôr na sala. Enquanto um chega, os outros que ela manda também contam. */
  lugar(salaId: string, usuarioId: string, temporario?: string): Lugar {
    const naSala = LIMITES.porSala - this.usoDaSala(salaId);
    const chegando = temporario === undefined ? 0 : this.pasta.chegandoDe(usuarioId, temporario);
    const dela = this.porPessoa - this.uso('usuario_id', usuarioId) - chegando;
    const [livre, cheio] = dela < naSala ? [dela, cotaDaPessoa(this.porPessoa)] : [naSala, COTA_CHEIA];
    return { livre: Math.max(livre, 0), cheio };
  }

  /** Cria a linha do anexo, que já ocupa lugar na cota; quem chama põe o arquivo no lugar. */
  private registrar(dados: {
    salaId: string;
    usuarioId: string;
    nome: string;
    tipo: string;
    tamanho: number;
  }): Resultado<{ anexo: Anexo }> {
    const { salaId, usuarioId, nome, tipo, tamanho } = dados;
    const { livre, cheio } = this.lugar(salaId, usuarioId);
    if (tamanho > livre) return falha(cheio);
    const id = nomeAoAcaso(16);
    const arquivo = `${salaId}/${id}.${TIPOS.get(tipo)?.extensao ?? 'bin'}`;
    const criadoEm = this.now();
    this.db
      .prepare(
        `INSERT INTO anexos (id, sala_id, usuario_id, nome, tipo, tamanho, arquivo, criado_em)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(id, salaId, usuarioId, limparNome(nome), tipo, tamanho, arquivo, criadoEm);
    const anexo = this.buscar(id);
    if (!anexo) throw new Error('o anexo sumiu no meio do envio');
    return { ok: true, anexo };
  }

  private esquecer({ id, arquivo }: Guardado): void {
    this.pasta.remover(arquivo);
    this.db.prepare('DELETE FROM anexos WHERE id = ?').run(id);
  }

  /** Fica com um envio que já está inteiro no disco. Recusado, o temporário vai embora. */
  guardarArquivo(recebido: ArquivoRecebido): Resultado<{ anexo: Anexo }> {
    const { salaId, usuarioId, nome, tipoBruto, temporario, bytes: tamanho } = recebido;
    let anexo: Anexo | undefined;
    try {
      let cabeca: Buffer;
      try {
        cabeca = lerCabeca(temporario, CABECA);
      } catch {
        return falha('Não consegui receber o arquivo.');
      }
      if (tamanho === 0) return falha('Arquivo vazio.');
      const provado = resolverTipo(normalizarTipo(tipoBruto), nome, cabeca);
      // Uma imagem que pesaria demais em quem só passa pela conversa se baixa, como um arquivo qualquer. Outra, de que
      // nem se sabe o tamanho, também.
      const semTamanho = provado.startsWith('image/') && recebido.pixels === 0;
      const tipo = semTamanho || pesaDemais(recebido, PIXELS_MAX.aberta) ? GENERICO : provado;
      const registro = this.registrar({ salaId, usuarioId, nome, tipo, tamanho });
      if (!registro.ok) return registro;
      anexo = registro.anexo;
      renameSync(temporario, this.pasta.lugarPara(anexo.arquivo));
      return registro;
    } catch (erro) {
      if (anexo) this.esquecer(anexo);
      throw erro;
    } finally {
      rmSync(temporario, { force: true });
    }
  }

  /** No disco os dois são um arquivo só, que some com o último nome dele; onde isso não se faz, é copiado, se couber. */
  private async repetir(caminho: string, { arquivo, tamanho }: Anexo): Promise<boolean> {
    const destino = this.pasta.lugarPara(arquivo);
    try {
      await link(caminho, destino);
    } catch {
      if (!this.pasta.cabe(tamanho)) return false;
      await copyFile(caminho, destino);
    }
    return true;
  }

  /**
   * O mesmo arquivo em outra sala, de quem encaminha, com cota e prazo próprios. A linha entra antes: ela guarda o lugar
   * até o arquivo estar lá.
   */
  async copiarPara(origem: Anexo | undefined, salaId: string, usuarioId: string): Promise<Resultado<{ anexo: Anexo }>> {
    if (!origem || origem.expirado_em !== null) return falha('O arquivo dessa mensagem já expirou.');
    let recusa = falha('O arquivo dessa mensagem não está mais no servidor.');
    let caminho: string;
    try {
      caminho = this.caminho(origem);
    } catch {
      return recusa;
    }
    if (!existsSync(caminho)) return recusa;
    const { nome, tamanho, tipo } = origem;
    const registro = this.registrar({ salaId, usuarioId, nome, tipo, tamanho });
    if (!registro.ok) return registro;
    const { anexo } = registro;
    try {
      if (!(await this.repetir(caminho, anexo))) recusa = falha(DISCO_CHEIO);
      // A sala de destino pode ter sido excluída enquanto isso.
      else if (this.buscar(anexo.id)) return registro;
    } catch (erro) {
      this.esquecer(anexo);
      // Só o original que expirou no meio é uma recusa; um disco cheio é outra coisa.
      if (existsSync(caminho)) throw erro;
    }
    this.esquecer(anexo);
    return recusa;
  }

  /** Tira do disco o que passou do prazo; a linha fica, para a mensagem dizer que o arquivo expirou. */
  expirarVencidos({ validadeMs = LIMITES.validadeMs, intervaloMs = 600_000 } = {}): number {
    const agora = this.now();
    if (Math.abs(agora - this._ultimaExpiracao) < intervaloMs) return 0;
    const vencidos = this.db
      .prepare<Guardado>('SELECT id, arquivo FROM anexos WHERE expirado_em IS NULL AND criado_em < ? LIMIT ?')
      .all(agora - validadeMs, ARQUIVOS_POR_VEZ);
    // Havendo mais, a próxima chamada continua sem esperar o intervalo.
    if (vencidos.length < ARQUIVOS_POR_VEZ) this._ultimaExpiracao = agora;
    for (const { id, arquivo } of vencidos) {
      this.pasta.remover(arquivo);
      this.db.prepare('UPDATE anexos SET expirado_em = ? WHERE id = ?').run(agora, id);
    }
    return vencidos.length;
  }

  limparOrfaos(idadeMs = 3_600_000): number {
    const de = this.limpoAte;
    const ate = de + FATIA_DA_LIMPEZA;
    const orfaos = this.db
      .prepare<Guardado>(
        `SELECT id, arquivo FROM anexos a WHERE rowid > ? AND rowid <= ? AND criado_em < ?
         AND NOT EXISTS (SELECT 1 FROM mensagens WHERE anexo_id = a.id) LIMIT ?`,
      )
      .all(de, ate, this.now() - idadeMs, ARQUIVOS_POR_VEZ);
    if (orfaos.length < ARQUIVOS_POR_VEZ) {
      const faltam = this.db.prepare('SELECT 1 FROM anexos WHERE rowid > ? LIMIT 1').get(ate);
      this.limpoAte = faltam ? ate : 0;
    }
    for (const orfao of orfaos) this.esquecer(orfao);
    return orfaos.length;
  }

  /** Alguns dos arquivos que a pessoa enviou, em qualquer sala; responde quantos saíram. */
  apagarDe(usuarioId: string): number {
    const enviados = this.db
      .prepare<Guardado>('SELECT id, arquivo FROM anexos WHERE usuario_id = ? LIMIT ?')
      .all(usuarioId, ARQUIVOS_POR_VEZ);
    for (const enviado of enviados) this.esquecer(enviado);
    return enviados.length;
  }

  apagarDaSala(salaId: string): Promise<void> {
    return this.pasta.removerPasta(salaId);
  }
}
