/*
 * Reads and changes who belongs to a room. The member list and the ranking start from the same
 * SELECT over `membros` and `usuarios`, each with its own order, and pass the rows through
 * `pessoaPublica`; the list also joins in memory the cargos gathered beforehand. The methods that
 * write check the requester's rights first and report a refusal as a failed `Resultado`, so the
 * tables change only after the last check. The music bot is kept as an ordinary member row, which
 * is why adding or removing it is a plain insert or delete.
 */
import * as bot from '../bot-musica.ts';
import { transacao } from '../db/banco.ts';
import { colunasPublicas, type LinhaPublica, pessoaPublica } from '../pessoa.ts';
import type { Membro, Papel } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { PosicaoNoRanking } from '../protocolo/rotas.ts';
import { naoEncontrada } from './base.ts';
import { Parte } from './parte.ts';

/** A cor do cargo mais alto da pessoa na sala, entre os que têm cor. */
export const corDoCargo = (sala: string, usuario: string): string =>
  `(SELECT c.cor FROM membros_cargos mc JOIN cargos c ON c.id = mc.cargo_id
    WHERE mc.sala_id = ${sala} AND mc.usuario_id = ${usuario} AND c.cor IS NOT NULL
    ORDER BY c.posicao DESC LIMIT 1)`;

/**
 * One row of `MEMBROS`: the account columns that `pessoaPublica` turns into a person, plus the
 * fields read straight from the row.
 */
type LinhaDeMembro = LinhaPublica & {
  apelido: string | null;
  papel: Papel;
  entrou_em: number;
  vozSegundos: number;
};

interface CargosDoMembro {
  ids: string[];
  cor: string | null;
}

/**
 * Stops at the WHERE so that each caller can append its ORDER BY; its one parameter is the room
 * id.
 */
const MEMBROS = `
  SELECT ${colunasPublicas('u')}, u.voz_segundos AS vozSegundos, m.apelido, m.papel, m.entrou_em
  FROM membros m JOIN usuarios u ON u.id = m.usuario_id WHERE m.sala_id = ?`;

/** As pessoas de uma sala: como a lista e o ranking as mostram, que papel cada uma tem, e quem sai. */
export class Membros extends Parte {
  /**
   * Os cargos de cada membro, do mais alto ao mais baixo, e a cor que `corDoCargo` daria. As pessoas de um cargo vêm
   * juntas em JSON: o driver cobra por linha, e uma sala cheia tem milhares destes pares.
   */
  private cargosDosMembros(salaId: string): Map<string, CargosDoMembro> {
    // Holds only people with at least one cargo, so a reader must supply its own defaults for a
    // missing key.
    const membros = new Map<string, CargosDoMembro>();
    const cargos = this.db
      .prepare<{ id: string; cor: string | null; pessoas: string }>(
        `SELECT id, cor, (SELECT json_group_array(usuario_id) FROM membros_cargos WHERE cargo_id = cargos.id) AS pessoas
         FROM cargos WHERE sala_id = ? ORDER BY posicao DESC`,
      )
      .all(salaId);
    for (const { id, cor, pessoas } of cargos) {
      // A cargo nobody holds yields `[]` and adds no entry. Since cargos arrive from highest to
      // lowest, pushing keeps each person's ids in that order.
      for (const pessoa of JSON.parse(pessoas)) {
        const dela = membros.get(pessoa) ?? { ids: [], cor: null };
        dela.ids.push(id);
        // Keeps the first colour that is not null: cargos with colours null, #222222 and #111111,
        // from the top down, give #222222.
        dela.cor ??= cor;
        membros.set(pessoa, dela);
      }
    }
    return membros;
  }

  /** O dono, depois os admins, depois os outros; em cada grupo pelo nome da conta, não pelo apelido. */
  listarMembros(salaId: string): Membro[] {
    // Loaded once before the member query, so no member costs an extra query for cargos.
    const cargos = this.cargosDosMembros(salaId);
    return this.db
      .prepare<LinhaDeMembro>(
        `${MEMBROS}
         ORDER BY CASE m.papel WHEN 'dono' THEN 0 WHEN 'admin' THEN 1 ELSE 2 END, u.usuario COLLATE NOCASE, m.rowid`,
      )
      .all(salaId)
      .map((linha) => {
        const pessoa = pessoaPublica(linha);
        const dela = cargos.get(pessoa.id);
        // `||` makes an empty nickname fall back to the account name too, while `nome_conta`
        // carries the account name regardless.
        return {
          id: pessoa.id,
          usuario: linha.apelido || pessoa.usuario,
          nome_conta: pessoa.usuario,
          apelido: linha.apelido,
          codigo: pessoa.codigo,
          cor: pessoa.cor,
          avatar: pessoa.avatar,
          capa: pessoa.capa,
          fundo: pessoa.fundo,
          xp: pessoa.xp,
          vozSegundos: linha.vozSegundos,
          bio: pessoa.bio,
          doador: pessoa.doador,
          papel: linha.papel,
          entrou_em: linha.entrou_em,
          cor_cargo: dela?.cor ?? null,
          steam: pessoa.steam,
          steamTag: pessoa.steamTag,
          parceiro: pessoa.parceiro,
          cargos: dela?.ids ?? [],
          fundador: pessoa.fundador,
          bot: bot.eh(pessoa.id),
        };
      });
  }

  /**
   * Ties in xp go to whoever has more voice seconds, then to the account name ignoring case, then
   * to rowid, so the order is fully determined. Nicknames play no part here.
   */
  ranking(salaId: string): PosicaoNoRanking[] {
    return this.db
      .prepare<LinhaDeMembro>(`${MEMBROS} ORDER BY u.xp DESC, u.voz_segundos DESC, u.usuario COLLATE NOCASE, m.rowid`)
      .all(salaId)
      .map((linha) => {
        const { id, usuario, codigo, cor, avatar, fundo, xp, doador, fundador } = pessoaPublica(linha);
        const { vozSegundos } = linha;
        return { id, usuario, codigo, cor, avatar, fundo, xp, vozSegundos, doador, fundador, bot: bot.eh(id) };
      });
  }

  temBotMusica(salaId: string): boolean {
    return this.salas.ehMembro(salaId, bot.ID);
  }

  definirBotMusica(salaId: string, quemPede: string, sim: boolean): Resultado<{ ativo: boolean }> {
    const sala = this.salas.buscar(salaId);
    // Someone outside the room gets the same answer as for a room that does not exist.
    if (!sala || !this.salas.ehMembro(salaId, quemPede)) return naoEncontrada();
    if (sala.tipo === 'dm') return falha('O Bot de Música não entra em conversas diretas.');
    if (!this.salas.administra(salaId, quemPede)) {
      return falha('Só o dono ou um admin da sala pode mexer no Bot de Música.');
    }
    if (sim) {
      // A row that collides with an existing one is ignored, so the bot's first `entrou_em`
      // survives a repeated activation.
      this.db
        .prepare("INSERT OR IGNORE INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, 'membro', ?)")
        .run(salaId, bot.ID, this.now());
    } else {
      this.db.prepare('DELETE FROM membros WHERE sala_id = ? AND usuario_id = ?').run(salaId, bot.ID);
    }
    return { ok: true, ativo: sim };
  }

  /** Sair ou ser removido; as mensagens da pessoa ficam. Quem foi removido não volta por um convite que já existia. */
  remover(salaId: string, quemPede: string, alvoId: string): Resultado<{ saiuSozinho: boolean }> {
    const sala = this.salas.buscar(salaId);
    if (!sala) return naoEncontrada();
    if (sala.tipo === 'dm') return falha('Não dá para sair de uma conversa direta.');
    const alvo = this.salas.papelDe(salaId, alvoId);
    if (!alvo) return falha('Essa pessoa não está na sala.');
    const saiuSozinho = quemPede === alvoId;
    if (saiuSozinho && alvo === 'dono') return falha('O dono não pode sair: exclua a sala ou transfira a posse.');
    if (!saiuSozinho) {
      if (alvo === 'dono') return falha('Não dá para remover o dono.');
      const quem = this.salas.papelDe(salaId, quemPede);
      const { cargos } = this.salas;
      // The cargo route needs both the permission and a rank above the target; an owner or admin
      // passes the next check without it.
      const porCargo = cargos.pode(salaId, quemPede, 'expulsar') && cargos.acimaDe(salaId, quemPede, alvoId);
      if (quem !== 'dono' && quem !== 'admin' && !porCargo) {
        return falha('Você não tem permissão para remover essa pessoa.');
      }
      // An admin, or someone entitled by a cargo, gets past the check above and is stopped here
      // when the target is an admin.
      if (alvo === 'admin' && quem !== 'dono') return falha('Só o dono pode remover um admin.');
    }
    // The removal, the deletion of invites the person created and the expulsion record succeed or
    // fail together. Someone leaving alone stops after the first delete: their invites stay and no
    // expulsion is written.
    transacao(this.db, () => {
      this.db.prepare('DELETE FROM membros WHERE sala_id = ? AND usuario_id = ?').run(salaId, alvoId);
      if (saiuSozinho) return;
      this.db.prepare('DELETE FROM convites WHERE sala_id = ? AND criado_por = ?').run(salaId, alvoId);
      this.db
        .prepare('INSERT OR REPLACE INTO expulsoes (sala_id, usuario_id, criado_em) VALUES (?, ?, ?)')
        .run(salaId, alvoId, this.now());
    });
    return { ok: true, saiuSozinho };
  }

  definirPapel(salaId: string, quemPede: string, alvoId: string, papel: unknown): Resultado {
    // `papel` comes in as unknown, and the search returns a typed value or undefined. 'dono' is
    // not in the list, so ownership cannot be handed over here.
    const pedido = (['admin', 'membro'] satisfies Papel[]).find((valido) => valido === papel);
    if (!pedido) return falha('Papel inválido.');
    if (this.salas.papelDe(salaId, quemPede) !== 'dono') return falha('Só o dono pode mudar papéis.');
    if (!this.salas.ehMembro(salaId, alvoId)) return falha('Essa pessoa não está na sala.');
    // The requester is known to be the owner by now; without this check they could demote
    // themselves and leave the room with no owner.
    if (quemPede === alvoId) return falha('O dono não muda o próprio papel.');
    this.db.prepare('UPDATE membros SET papel = ? WHERE sala_id = ? AND usuario_id = ?').run(pedido, salaId, alvoId);
    return { ok: true };
  }
}
