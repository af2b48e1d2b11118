import type { Contas } from '../contas/index.ts';
import type { Banco } from '../db/banco.ts';
import * as fundador from '../fundador.ts';
import { type LinhaPublica, pessoaPublica } from '../pessoa.ts';
import type { AutorDaComunidade, Banimento } from '../protocolo/comunidade.ts';
import { falha } from '../protocolo/resultado.ts';
import { TEXTOS_DA_COMUNIDADE } from '../regras/comunidade.ts';
import type { Salas } from '../salas/index.ts';

export const LIMITES = {
  ...TEXTOS_DA_COMUNIDADE,
  pagina: 12,
  esperaDaFotoMs: 3_600_000,
  comentariosPorPost: 200,
  reacoesPorItem: 20,
  previaDeComentarios: 2,
  salasNaVitrine: 60,
  avisos: 50,
  postsPorDia: 20,
  /** A foto que uma publicação leva mesmo de quem já não tem lugar para outras. */
  fotoLeve: 2 * 1024 ** 2,
  denunciasParaOcultar: 3,
} as const;

export const semPublicacao = () => falha('Publicação não encontrada.');
export const suspensa = () => falha('Sua conta está suspensa da Comunidade por violar os Termos de Uso.');

/**
 * O começo de toda consulta feita em nome de alguém, que é o primeiro `?`. `sumidas` são as contas que ninguém vê:
 * suspensas, banidas ou já excluídas; `longe` junta a elas quem bloqueou a pessoa ou foi bloqueado por ela, e
 * `escondidas`, os autores que ela não quis mais ver. `denunciadas` são as publicações que ela denunciou.
 */
export const EM_NOME_DE = `WITH
  eu(id) AS (VALUES (?)),
  sumidas(id) AS (
    SELECT id FROM usuarios WHERE banido IS NOT NULL
    UNION ALL SELECT alvo FROM exclusoes WHERE tipo = 'conta'
  ),
  longe(id) AS (
    SELECT id FROM sumidas
    UNION ALL SELECT para_id FROM amizades JOIN eu ON de_id = eu.id WHERE estado = 'bloqueado'
    UNION ALL SELECT de_id FROM amizades JOIN eu ON para_id = eu.id WHERE estado = 'bloqueado'
  ),
  escondidas(id) AS (
    SELECT id FROM longe
    UNION ALL SELECT autor_id FROM comunidade_ocultos JOIN eu ON usuario_id = eu.id
  ),
  denunciadas(id) AS (SELECT post_ref FROM post_denuncias JOIN eu ON denunciante_id = eu.id)`;

/**
 * Os comentários que existem para a pessoa, numa publicação que ela vê: de quem está longe, nem o que ele escreveu nem o
 * que lhe responderam.
 */
export const QUE_SE_LEEM = `c.usuario_id NOT IN longe
    AND (c.pai_id IS NULL OR (SELECT usuario_id FROM post_comentarios WHERE id = c.pai_id) NOT IN longe)`;

/** Quem assina o que aparece na comunidade. */
export function autorDe(linha: LinhaPublica): AutorDaComunidade {
  const { capa: _capa, bio: _bio, ...autor } = pessoaPublica(linha);
  return autor;
}

interface Opcoes {
  contas: Contas;
  salas: Salas;
  now?: () => number;
  fotosPorPessoa?: number;
}

/** O que toda a comunidade pergunta: quem modera e quem está suspenso. */
export class ComunidadeBase {
  readonly db: Banco;
  readonly now: () => number;
  readonly fotosPorPessoa: number;
  protected readonly contas: Contas;
  protected readonly salas: Salas;

  constructor(db: Banco, { contas, salas, now = Date.now, fotosPorPessoa = Number.POSITIVE_INFINITY }: Opcoes) {
    this.db = db;
    this.now = now;
    this.fotosPorPessoa = fotosPorPessoa;
    this.contas = contas;
    this.salas = salas;
  }

  get cota(): Salas['cota'] {
    return this.salas.cota;
  }

  ehModerador(usuarioId: string): boolean {
    return fundador.eh(usuarioId);
  }

  banimento(usuarioId: string): Banimento | null {
    return this.contas.banimento(usuarioId) ?? null;
  }
}
