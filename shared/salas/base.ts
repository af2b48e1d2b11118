import { Canais } from '../canais/index.ts';
import { Cargos } from '../cargos/index.ts';
import { CotaDeTexto } from '../cota-de-texto.ts';
import type { Banco } from '../db/banco.ts';
import { lembrar } from '../db/lembrar.ts';
import type { LinhaDaSala, Papel } from '../protocolo/registros.ts';
import { falha } from '../protocolo/resultado.ts';

export const LIMITES = {
  nomeSala: 60,
  mensagem: 2000,
  salasPorUsuario: 50,
  membrosPorSala: 500,
  convitesPorPessoa: 100,
  historico: 50,
  reacoesPorMensagem: 20,
  fixadasPorCanal: 50,
  resultadosBusca: 50,
  termosBusca: 6,
  naoLidas: 100,
} as const;

export const PAPEIS: readonly Papel[] = ['dono', 'admin', 'membro'];

export const naoEncontrada = () => falha('Sala não encontrada.');
export const soComConviteNovo = () => falha('Você só volta a esta sala com um convite novo.');

export interface OpcoesDasSalas {
  now?: () => number;
  cota?: CotaDeTexto;
}

/** Quem participa do quê: a pergunta que todo o servidor faz antes de mostrar ou aceitar qualquer coisa. */
export class SalasBase {
  readonly db: Banco;
  readonly now: () => number;
  readonly cota: CotaDeTexto;
  /** Nascem com as salas, porque os três se perguntam coisas: uma sala sem eles deixaria ler o que eles fecham. */
  readonly cargos: Cargos;
  readonly canais: Canais;

  constructor(db: Banco, { now = Date.now, cota = new CotaDeTexto(db, { now }) }: OpcoesDasSalas = {}) {
    this.db = db;
    this.now = now;
    this.cota = cota;
    this.cargos = new Cargos(db, { salas: this, now });
    this.canais = new Canais(db, { salas: this, now });
    this.idsDosMembros = lembrar(db, (salaId) =>
      this.ids('SELECT usuario_id AS id FROM membros WHERE sala_id = ?', salaId),
    );
  }

  buscar(salaId: string): LinhaDaSala | undefined {
    return this.db
      .prepare<LinhaDaSala>(
        'SELECT id, nome, dono_id, cor, criado_em, icone, tipo, publica, descricao FROM salas WHERE id = ?',
      )
      .get(salaId);
  }

  ehDm(salaId: string): boolean {
    return this.buscar(salaId)?.tipo === 'dm';
  }

  papelDe(salaId: string | undefined, usuarioId: string | undefined): Papel | undefined {
    if (!salaId || !usuarioId) return undefined;
    return this.db
      .prepare<{ papel: Papel }>('SELECT papel FROM membros WHERE sala_id = ? AND usuario_id = ?')
      .get(salaId, usuarioId)?.papel;
  }

  ehMembro(salaId: string | undefined, usuarioId: string | undefined): boolean {
    return this.papelDe(salaId, usuarioId) !== undefined;
  }

  /** Quando a pessoa foi tirada da sala, enquanto nenhum convite a trouxe de volta. */
  expulsaEm(salaId: string, usuarioId: string): number | undefined {
    return this.db
      .prepare<{ quando: number }>('SELECT criado_em AS quando FROM expulsoes WHERE sala_id = ? AND usuario_id = ?')
      .get(salaId, usuarioId)?.quando;
  }

  /** Dono ou administrador, pelo papel antigo ou por um cargo; o dono gravado na sala não conta para isso. */
  administra(salaId: string, usuarioId: string): boolean {
    return this.cargos.pode(salaId, usuarioId, 'administrador');
  }

  /** Uma lista de ids numa linha só: o driver cobra por linha, e isto roda a cada mensagem de uma sala cheia. */
  private ids(consulta: string, ...valores: string[]): string[] {
    const linha = this.db
      .prepare<{ ids: string }>(`SELECT json_group_array(id) AS ids FROM (${consulta})`)
      .get(...valores);
    return JSON.parse(linha?.ids ?? '[]');
  }

  /** A lista é lembrada, e a mesma para todos: ninguém a muda. */
  readonly idsDosMembros: (salaId: string) => readonly string[];

  idsDasSalasDoUsuario(usuarioId: string): string[] {
    return this.ids('SELECT sala_id AS id FROM membros WHERE usuario_id = ?', usuarioId);
  }

  /** Todo mundo que divide alguma sala ou conversa com a pessoa, ela inclusive; com `entre`, só quem está nessa lista. */
  idsQueConvivemCom(usuarioId: string, entre?: readonly string[]): string[] {
    const convivem = `SELECT DISTINCT usuario_id AS id FROM membros
      WHERE sala_id IN (SELECT sala_id FROM membros WHERE usuario_id = ?)`;
    return entre
      ? this.ids(`${convivem} AND usuario_id IN (SELECT value FROM json_each(?))`, usuarioId, JSON.stringify(entre))
      : this.ids(convivem, usuarioId);
  }

  /** Sem contar todos, que podem ser milhares; quem está em duas salas com ela conta duas vezes. */
  conviveComMaisDe(quantas: number, usuarioId: string): boolean {
    const alem = this.db.prepare(
      `SELECT 1 FROM membros eu JOIN membros outro ON outro.sala_id = eu.sala_id
       WHERE eu.usuario_id = ? LIMIT 1 OFFSET ?`,
    );
    return alem.get(usuarioId, quantas) !== undefined;
  }

  silenciaramASala(salaId: string): Set<string> {
    return new Set(this.ids('SELECT usuario_id AS id FROM silenciadas WHERE sala_id = ?', salaId));
  }
}
