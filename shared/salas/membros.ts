import * as bot from '../bot-musica.ts';
import type { Membro, Papel } from '../client/protocolo/registros.ts';
import * as fundador from '../fundador.ts';
import { doadorVisivel, type LinhaPublica, steamVisivel } from '../pessoa.ts';
import { SalasComVida } from './salas.ts';

/** A cor do cargo mais alto da pessoa na sala, entre os que têm cor. */
export const corDoCargo = (sala: string, usuario: string): string =>
  `(SELECT c.cor FROM membros_cargos mc JOIN cargos c ON c.id = mc.cargo_id
    WHERE mc.sala_id = ${sala} AND mc.usuario_id = ${usuario} AND c.cor IS NOT NULL
    ORDER BY c.posicao DESC LIMIT 1)`;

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

export type PosicaoNoRanking = Pick<
  Membro,
  'id' | 'usuario' | 'codigo' | 'cor' | 'avatar' | 'fundo' | 'xp' | 'vozSegundos' | 'doador' | 'fundador' | 'bot'
>;

const MEMBROS = `
  FROM membros m JOIN usuarios u ON u.id = m.usuario_id WHERE m.sala_id = ?`;
const PESSOA = `u.id, u.usuario, u.codigo, u.cor, u.avatar, u.capa, u.fundo, u.xp, u.voz_segundos AS vozSegundos, u.bio,
  u.doador_em, u.doador_tag, u.doador_nivel, u.steam_id, u.steam_tag, u.parceiro_em`;

/** As pessoas de uma sala, como a lista e o ranking as mostram. */
export class SalasComMembros extends SalasComVida {
  /**
   * Os cargos de cada membro, do mais alto ao mais baixo, e a cor que `corDoCargo` daria. As pessoas de um cargo vêm
   * juntas em JSON: o driver cobra por linha, e uma sala cheia tem milhares destes pares.
   */
  private cargosDosMembros(salaId: string): Map<string, CargosDoMembro> {
    const membros = new Map<string, CargosDoMembro>();
    const cargos = this.db
      .prepare<{ id: string; cor: string | null; pessoas: string }>(
        `SELECT id, cor, (SELECT json_group_array(usuario_id) FROM membros_cargos WHERE cargo_id = cargos.id) AS pessoas
         FROM cargos WHERE sala_id = ? ORDER BY posicao DESC`,
      )
      .all(salaId);
    for (const { id, cor, pessoas } of cargos) {
      for (const pessoa of JSON.parse(pessoas)) {
        const dela = membros.get(pessoa) ?? { ids: [], cor: null };
        dela.ids.push(id);
        dela.cor ??= cor;
        membros.set(pessoa, dela);
      }
    }
    return membros;
  }

  /** O dono, depois os admins, depois os outros; em cada grupo pelo nome da conta, não pelo apelido. */
  listarMembros(salaId: string): Membro[] {
    const cargos = this.cargosDosMembros(salaId);
    return this.db
      .prepare<LinhaDeMembro>(
        `SELECT ${PESSOA}, m.apelido, m.papel, m.entrou_em
         ${MEMBROS}
         ORDER BY CASE m.papel WHEN 'dono' THEN 0 WHEN 'admin' THEN 1 ELSE 2 END, u.usuario COLLATE NOCASE, m.rowid`,
      )
      .all(salaId)
      .map((linha) => ({
        id: linha.id,
        usuario: linha.apelido || linha.usuario,
        nome_conta: linha.usuario,
        apelido: linha.apelido,
        codigo: linha.codigo,
        cor: linha.cor,
        avatar: linha.avatar,
        capa: linha.doador_em ? linha.capa : null,
        fundo: linha.fundo,
        xp: linha.xp ?? 0,
        vozSegundos: linha.vozSegundos,
        bio: linha.bio,
        doador: doadorVisivel(linha),
        papel: linha.papel,
        entrou_em: linha.entrou_em,
        cor_cargo: cargos.get(linha.id)?.cor ?? null,
        steam: Boolean(linha.steam_id),
        steamTag: steamVisivel(linha),
        parceiro: Boolean(linha.parceiro_em),
        cargos: cargos.get(linha.id)?.ids ?? [],
        fundador: fundador.eh(linha.id),
        bot: bot.eh(linha.id),
      }));
  }

  ranking(salaId: string): PosicaoNoRanking[] {
    return this.db
      .prepare<LinhaDeMembro>(
        `SELECT ${PESSOA} ${MEMBROS}
         ORDER BY u.xp DESC, u.voz_segundos DESC, u.usuario COLLATE NOCASE, m.rowid`,
      )
      .all(salaId)
      .map((linha) => ({
        id: linha.id,
        usuario: linha.usuario,
        codigo: linha.codigo,
        cor: linha.cor,
        avatar: linha.avatar,
        fundo: linha.fundo,
        xp: linha.xp ?? 0,
        vozSegundos: linha.vozSegundos,
        doador: doadorVisivel(linha),
        fundador: fundador.eh(linha.id),
        bot: bot.eh(linha.id),
      }));
  }
}
