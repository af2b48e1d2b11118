/*
 * Keeps the list of rooms that can be joined without an invite: an owner puts a room in or takes
 * it out, a visitor searches the list, and a person joins from it. Everything lives in the salas
 * and membros tables, so a change shows in the next query. Room rows and membership facts come
 * from the Salas service, while the listing and the writes go straight to the database. Joining
 * looks the room up again instead of relying on an earlier listing, because the owner may have
 * closed it since.
 */
import type { SalaAberta } from '../protocolo/comunidade.ts';
import type { LinhaDaSala, ZeroOuUm } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { dobrar } from '../regras/texto.ts';
import { LIMITES as LIMITES_DAS_SALAS, soComConviteNovo } from '../salas/base.ts';
import type { Salas } from '../salas/index.ts';
import { limpar } from '../salas/texto.ts';
import { type ComunidadeBase, EM_NOME_DE, LIMITES, suspensa } from './base.ts';
import { Parte } from './parte.ts';

const BUSCA_MAX = 60;

/** As salas abertas: as que aceitam quem quiser entrar, sem convite. */
export class Vitrine extends Parte {
  private readonly salas: Salas;

  constructor(comunidade: ComunidadeBase, salas: Salas) {
    super(comunidade);
    this.salas = salas;
  }

  /** Tirar uma sala da vitrine não tira ninguém dela: só fecha a porta de novo. */
  definirVitrine(
    salaId: string,
    usuarioId: string,
    { publica, descricao }: { publica?: boolean; descricao?: string },
  ): Resultado<{ sala: LinhaDaSala }> {
    const sala = this.salas.buscar(salaId);
    if (!sala || sala.tipo === 'dm') return falha('Sala não encontrada.');
    if (sala.dono_id !== usuarioId) return falha('Só o dono decide se a sala aparece nas Salas abertas.');
    // The ban matters only when publica is true, so a banned owner can still take a room out of
    // the list.
    if (publica && this.comunidade.banimento(usuarioId)) return suspensa();
    // An undefined field keeps what the row already has, so a caller may send just one of the two.
    // A description that is empty after cleaning is stored as null.
    const nova = {
      ...sala,
      publica: publica === undefined ? sala.publica : ((publica ? 1 : 0) as ZeroOuUm),
      descricao: descricao === undefined ? sala.descricao : limpar(descricao, LIMITES.descricaoSala) || null,
    };
    this.db
      .prepare('UPDATE salas SET publica = ?, descricao = ? WHERE id = ?')
      .run(nova.publica, nova.descricao, salaId);
    return { ok: true, sala: nova };
  }

  /** As mais cheias primeiro. A procura não liga para maiúsculas nem acentos, e não tem curingas. */
  salasAbertas(usuarioId: string, { q }: { q?: string } = {}): SalaAberta[] {
    // The search text passes through the same dobrar that the SQL applies to name and description.
    // Both sides must be folded alike, or "São" and "sao" would stop matching.
    const procura = dobrar(limpar(q, BUSCA_MAX));
    // The order of the bound values matters: the SELECT has two placeholders, both for the search,
    // so usuarioId comes first to fill the one inside EM_NOME_DE. SQLite answers EXISTS with 0 or
    // 1, which the final map turns into a boolean.
    return this.db
      .prepare<Omit<SalaAberta, 'souMembro'> & { souMembro: ZeroOuUm }>(
        `${EM_NOME_DE}
         SELECT s.id, s.nome, s.cor, s.icone, s.descricao, s.criado_em,
           (SELECT count(*) FROM membros WHERE sala_id = s.id) AS membros,
           EXISTS (SELECT 1 FROM membros WHERE sala_id = s.id AND usuario_id = (SELECT id FROM eu)) AS souMembro
         FROM salas s
         WHERE s.publica = 1 AND s.tipo = 'sala' AND s.dono_id NOT IN sumidas
           AND (instr(dobrar(s.nome), ?) OR instr(dobrar(ifnull(s.descricao, '')), ?))
         ORDER BY membros DESC, s.criado_em DESC LIMIT ${LIMITES.salasNaVitrine}`,
      )
      .all(usuarioId, procura, procura)
      .map((sala) => ({ ...sala, souMembro: sala.souMembro === 1 }));
  }

  /**
   * Gives null alike for a room that does not exist, one that is not public and a direct
   * conversation, so the caller needs a single test.
   */
  salaAberta(salaId: string): LinhaDaSala | null {
    const sala = this.salas.buscar(salaId);
    return sala?.publica === 1 && sala.tipo === 'sala' ? sala : null;
  }

  /**
   * Membership is tested before expulsion and the limits. Someone already inside gets jaEra true
   * even when the room is full, and no second row is inserted.
   */
  entrar(salaId: string, usuarioId: string): Resultado<{ jaEra: boolean; sala: LinhaDaSala }> {
    const sala = this.salaAberta(salaId);
    if (!sala) return falha('Essa sala não está mais aberta ao público.');
    if (this.salas.ehMembro(salaId, usuarioId)) return { ok: true, jaEra: true, sala };
    // The test is against undefined, so a stored value of 0 would still count as an expulsion.
    if (this.salas.expulsaEm(salaId, usuarioId) !== undefined) return soComConviteNovo();
    if (this.quantos('membros WHERE sala_id = ?', salaId) >= LIMITES_DAS_SALAS.membrosPorSala) {
      return falha('Essa sala está cheia.');
    }
    // The join on salas leaves direct conversations out of the count, so they do not use up a
    // person's room limit.
    const participa = this.quantos(
      "membros m JOIN salas s ON s.id = m.sala_id WHERE m.usuario_id = ? AND s.tipo = 'sala'",
      usuarioId,
    );
    if (participa >= LIMITES_DAS_SALAS.salasPorUsuario) return falha('Você já participa de salas demais.');
    // Nothing is awaited between the counts and this insert, so no other request in the same
    // process can take the last place in between.
    this.db
      .prepare("INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, 'membro', ?)")
      .run(salaId, usuarioId, this.now());
    return { ok: true, jaEra: false, sala };
  }
}
