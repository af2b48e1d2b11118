/*
 * Turns rows of the message table into the complete Mensagem records that clients receive. One
 * large SELECT brings the author, attachment, sticker and replied message along with each row;
 * projetar runs it with the caller's condition and hands the rows to _completar. That step fetches
 * reactions and polls for the whole list, matches them by message id and derives the remaining
 * fields. mensagemDaSala stays outside this path: it returns a bare row, for operations that only
 * need to find a message inside its room.
 */
import * as bot from '../bot-musica.ts';
import { marcas } from '../db/banco.ts';
import * as fundador from '../fundador.ts';
import { doadorVisivel, type LinhaPublica, steamVisivel } from '../pessoa.ts';
import {
  type Enquete,
  type GrupoDeReacao,
  type Mensagem,
  type ResumoDaResposta,
  TRECHO_RESPOSTA,
  type ZeroOuUm,
} from '../protocolo/registros.ts';
import { agruparReacoes, type LinhaDeReacao } from '../reacoes.ts';
import { cortar } from '../regras/texto.ts';
import { lerOpcoes } from './enquetes.ts';
import { corDoCargo } from './membros.ts';
import { Parte } from './parte.ts';

/**
 * These fields of Mensagem aren't taken as they come from the query: _completar works them out
 * from other columns or from separate queries.
 */
type CampoCalculado =
  | 'encaminhada'
  | 'doador'
  | 'steamTag'
  | 'parceiro'
  | 'figurinha'
  | 'resposta'
  | 'reacoes'
  | 'enquete'
  | 'fundador'
  | 'bot';

type LinhaProjetada = Omit<Mensagem, CampoCalculado> &
  Pick<LinhaPublica, 'doador_tag' | 'doador_nivel' | 'steam_id' | 'steam_tag' | 'parceiro_em'> & {
    encaminhada: ZeroOuUm;
    figurinha_id: string | null;
    figurinha_nome: string | null;
    figurinha_tipo: string | null;
    /**
     * Null when the join found no replied message. The other r_ columns are typed as if that row
     * were there, so test r_id before trusting them.
     */
    r_id: number | null;
    r_usuario_id: string;
    r_usuario: string;
    r_cor: string;
    r_avatar: string | null;
    r_texto: string | null;
    r_anexo: ZeroOuUm;
  };

/**
 * The author is an inner join, so a message without its account row drops out of the result; the
 * other joins are LEFT so that a missing attachment, sticker, reply or membership doesn't hide the
 * message. An empty nickname counts as none and falls back to the account name. Conditions added
 * by callers refer to the message as m.
 */
const PROJECAO = `
  SELECT m.id, m.sala_id, m.canal_id, m.texto, m.criado_em, m.editado_em, m.resposta_id, m.fixada_em, m.encaminhada,
    m.usuario_id, ifnull(nullif(eu.apelido, ''), u.usuario) AS usuario, u.cor, u.avatar, u.fundo,
    u.doador_tag, u.doador_nivel, u.steam_id, u.steam_tag, u.parceiro_em,
    ${corDoCargo('m.sala_id', 'm.usuario_id')} AS cor_cargo,
    m.anexo_id, a.nome AS anexo_nome, a.tipo AS anexo_tipo, a.tamanho AS anexo_tamanho, a.expirado_em AS anexo_expirado,
    m.figurinha_id, f.nome AS figurinha_nome, f.tipo AS figurinha_tipo,
    r.id AS r_id, r.usuario_id AS r_usuario_id, ifnull(nullif(ra.apelido, ''), ru.usuario) AS r_usuario,
    ru.cor AS r_cor, ru.avatar AS r_avatar, r.texto AS r_texto, r.anexo_id IS NOT NULL AS r_anexo
  FROM mensagens m
  JOIN usuarios u ON u.id = m.usuario_id
  LEFT JOIN membros eu ON eu.sala_id = m.sala_id AND eu.usuario_id = m.usuario_id
  LEFT JOIN anexos a ON a.id = m.anexo_id
  LEFT JOIN figurinhas f ON f.id = m.figurinha_id
  LEFT JOIN mensagens r ON r.id = m.resposta_id
  LEFT JOIN usuarios ru ON ru.id = r.usuario_id
  LEFT JOIN membros ra ON ra.sala_id = r.sala_id AND ra.usuario_id = r.usuario_id`;

/** A mensagem como as outras operações a encontram: só dentro da sala dela. */
export type LinhaDeMensagem = Pick<Mensagem, 'id' | 'sala_id' | 'canal_id' | 'usuario_id' | 'texto' | 'anexo_id'>;

/**
 * The test is on the joined row and not on resposta_id, so a reply whose original can't be found
 * gives null here while the message still carries its resposta_id.
 */
function resumoDaResposta(linha: LinhaProjetada): ResumoDaResposta | null {
  if (linha.r_id === null) return null;
  return {
    id: linha.r_id,
    usuario_id: linha.r_usuario_id,
    usuario: linha.r_usuario,
    cor: linha.r_cor,
    avatar: linha.r_avatar,
    texto: cortar(linha.r_texto ?? '', TRECHO_RESPOSTA),
    anexo: linha.r_anexo === 1,
  };
}

function figurinhaDe({ figurinha_id: id, figurinha_nome: nome, figurinha_tipo: tipo }: LinhaProjetada) {
  return id ? { id, nome, tipo } : null;
}

/** O único registro em que uma mensagem sai do servidor, para que todas, em todo lugar, tenham os mesmos campos. */
export class Projecao extends Parte {
  buscarMensagem(id: number): Mensagem | null {
    return this.projetar('WHERE m.id = ?', id)[0] ?? null;
  }

  /**
   * For callers that have just written or checked the message: here its absence is a broken
   * assumption, so it throws instead of returning a refusal.
   */
  mensagemCerta(id: number): Mensagem {
    const mensagem = this.buscarMensagem(id);
    if (!mensagem) throw new Error('a mensagem sumiu no meio da operação');
    return mensagem;
  }

  /** Um id que vem de um cliente só vale dentro da sala que ele diz. */
  mensagemDaSala(salaId: string, mensagemId: number): LinhaDeMensagem | undefined {
    return this.db
      .prepare<LinhaDeMensagem>(
        'SELECT id, sala_id, canal_id, usuario_id, texto, anexo_id FROM mensagens WHERE id = ? AND sala_id = ?',
      )
      .get(mensagemId, salaId);
  }

  /**
   * The condition is pasted into the SQL as it is, so it must be text written in the code, with
   * outside values passed through the ? marks. Order and limit also belong to it: without an ORDER
   * BY, no order is promised.
   */
  projetar(condicao: string, ...valores: (string | number)[]): Mensagem[] {
    return this._completar(this.db.prepare<LinhaProjetada>(`${PROJECAO} ${condicao}`).all(...valores));
  }

  /** Reações e enquetes vêm em consultas para a lista toda, nunca uma por mensagem. */
  _completar(linhas: readonly LinhaProjetada[]): Mensagem[] {
    const ids = linhas.map(({ id }) => id);
    const reacoes = this._reacoesDe(ids);
    const enquetes = this._enquetesDe(ids);
    // The fields are copied one by one instead of spreading the row, which keeps helper columns
    // such as steam_id, doador_tag and doador_nivel out of the record. The list keeps the order of
    // the rows.
    return linhas.map((linha) => ({
      id: linha.id,
      sala_id: linha.sala_id,
      canal_id: linha.canal_id,
      texto: linha.texto,
      criado_em: linha.criado_em,
      editado_em: linha.editado_em,
      resposta_id: linha.resposta_id,
      fixada_em: linha.fixada_em,
      encaminhada: linha.encaminhada === 1,
      usuario_id: linha.usuario_id,
      usuario: linha.usuario,
      cor: linha.cor,
      avatar: linha.avatar,
      fundo: linha.fundo,
      doador: doadorVisivel(linha),
      steamTag: steamVisivel(linha) ? 1 : 0,
      parceiro: Boolean(linha.parceiro_em),
      cor_cargo: linha.cor_cargo,
      anexo_id: linha.anexo_id,
      anexo_nome: linha.anexo_nome,
      anexo_tipo: linha.anexo_tipo,
      anexo_tamanho: linha.anexo_tamanho,
      anexo_expirado: linha.anexo_expirado,
      figurinha: figurinhaDe(linha),
      resposta: resumoDaResposta(linha),
      reacoes: reacoes.get(linha.id) ?? [],
      enquete: enquetes.get(linha.id) ?? null,
      fundador: fundador.eh(linha.usuario_id),
      bot: bot.eh(linha.usuario_id),
    }));
  }

  /** As reações de várias mensagens, os emojis e as pessoas na ordem dos cliques. */
  _reacoesDe(ids: readonly number[]): Map<number, GrupoDeReacao[]> {
    if (ids.length === 0) return new Map();
    // The rowid settles reactions made in the same millisecond. The names here are account names,
    // not the room nicknames that PROJECAO prefers.
    return agruparReacoes(
      this.db
        .prepare<LinhaDeReacao>(
          `SELECT r.mensagem_id AS item, r.emoji, u.id, u.usuario FROM reacoes r JOIN usuarios u ON u.id = r.usuario_id
           WHERE r.mensagem_id IN (${marcas(ids)}) ORDER BY r.criado_em, r.rowid`,
        )
        .all(...ids),
    );
  }

  /** As enquetes de várias mensagens, com quem votou em quê. */
  _enquetesDe(ids: readonly number[]): Map<number, Enquete> {
    const enquetes = new Map<number, Enquete>();
    if (ids.length === 0) return enquetes;
    const linhas = this.db
      .prepare<{ mensagem_id: number; opcoes: string; multipla: ZeroOuUm; termina_em: number }>(
        `SELECT mensagem_id, opcoes, multipla, termina_em FROM enquetes WHERE mensagem_id IN (${marcas(ids)})`,
      )
      .all(...ids);
    if (linhas.length === 0) return enquetes;
    for (const { mensagem_id: id, opcoes, multipla, termina_em: terminaEm } of linhas) {
      // Each option starts with an empty vote list, in its stored position, because votes refer to
      // options by index.
      enquetes.set(id, {
        opcoes: lerOpcoes(opcoes).map((texto) => ({ texto, votos: [] })),
        multipla: multipla === 1,
        terminaEm,
      });
    }
    const votos = this.db
      .prepare<{ mensagem_id: number; usuario_id: string; opcao: number }>(
        `SELECT mensagem_id, usuario_id, opcao FROM enquete_votos
         WHERE mensagem_id IN (${marcas(linhas)}) ORDER BY criado_em, rowid`,
      )
      .all(...linhas.map((linha) => linha.mensagem_id));
    // A vote with opcao 1 goes to the second option. The optional chaining drops a vote whose
    // index has no option, instead of failing the whole list.
    for (const voto of votos) enquetes.get(voto.mensagem_id)?.opcoes[voto.opcao]?.votos.push(voto.usuario_id);
    return enquetes;
  }
}
