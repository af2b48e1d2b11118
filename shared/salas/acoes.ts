/*
 * Changes messages that were already sent: editing, deleting, reacting, voting and pinning. The
 * methods check membership, find the message within the given room and apply their own rule before
 * they write to the database. A refusal comes back as a value carrying the text for the user, not
 * as an exception. Editing, voting and pinning read the message again after the write, so the
 * caller gets the stored state, while deleting and reacting return only its ids.
 */
import { transacao } from '../db/banco.ts';
import type { GrupoDeReacao, Mensagem } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { LIMITES, type SalasBase } from './base.ts';
import { lerOpcoes } from './enquetes.ts';
import type { Mensagens } from './mensagens.ts';
import { Parte } from './parte.ts';
import type { LinhaDeMensagem } from './projecao.ts';
import { emojiValido, limpar } from './texto.ts';

type MensagemCurta = Pick<Mensagem, 'id' | 'canal_id' | 'sala_id'>;

const curta = ({ id, canal_id, sala_id }: LinhaDeMensagem): MensagemCurta => ({ id, canal_id, sala_id });

/** O que se faz com uma mensagem depois de enviada. */
export class Acoes extends Parte {
  private readonly mensagens: Mensagens;

  constructor(salas: SalasBase, mensagens: Mensagens) {
    super(salas);
    this.mensagens = mensagens;
  }

  /** A mensagem, para quem participa da sala dela; ou a recusa. */
  private alcancar(salaId: string, usuarioId: string, mensagemId: number): Resultado<{ alvo: LinhaDeMensagem }> {
    // Membership comes first, so an outsider gets the same refusal whether or not the message
    // exists.
    if (!this.salas.ehMembro(salaId, usuarioId)) return falha('Você não participa dessa sala.');
    const alvo = this.mensagens.mensagemDaSala(salaId, mensagemId);
    return alvo ? { ok: true, alvo } : falha('Mensagem não encontrada.');
  }

  editarMensagem(
    salaId: string,
    usuarioId: string,
    mensagemId: number,
    texto: unknown,
  ): Resultado<{ mudou: boolean; mensagem: Mensagem }> {
    const alcance = this.alcancar(salaId, usuarioId, mensagemId);
    if (!alcance.ok) return alcance;
    const { alvo } = alcance;
    // Authorship is the whole rule here: unlike deletion, no room permission lets someone else
    // edit.
    if (alvo.usuario_id !== usuarioId) return falha('Só dá para editar as suas mensagens.');
    if (this.db.prepare('SELECT 1 FROM enquetes WHERE mensagem_id = ?').get(alvo.id)) {
      return falha('Enquete não pode ser editada. Apague e crie outra.');
    }
    const limpo = limpar(texto, LIMITES.mensagem);
    // Empty text is accepted when the message has an attachment, which is then all it shows.
    if (!limpo && !alvo.anexo_id) return falha('A mensagem não pode ficar vazia. Para tirar, apague.');
    const mudou = limpo !== alvo.texto;
    // Saving the same text again costs no quota and leaves `editado_em` alone; the call still
    // succeeds, with `mudou` false. The comparison uses the cleaned text, so a difference that
    // `limpar` removes does not count as an edit.
    if (mudou) {
      const semCota = this.salas.cota.recusa(usuarioId, limpo);
      if (semCota) return falha(semCota);
      this.db.prepare('UPDATE mensagens SET texto = ?, editado_em = ? WHERE id = ?').run(limpo, this.now(), alvo.id);
    }
    return { ok: true, mudou, mensagem: this.mensagens.mensagemCerta(alvo.id) };
  }

  apagarMensagem(salaId: string, usuarioId: string, mensagemId: number): Resultado<{ mensagem: MensagemCurta }> {
    const alcance = this.alcancar(salaId, usuarioId, mensagemId);
    if (!alcance.ok) return alcance;
    const { alvo } = alcance;
    // Kept as a function so that the permission is looked up only when the author is someone else.
    // In a direct conversation it is false for both people, so each can delete only their own
    // messages.
    const modera = () => !this.salas.ehDm(salaId) && this.salas.cargos.pode(salaId, usuarioId, 'gerenciar_mensagens');
    if (alvo.usuario_id !== usuarioId && !modera()) return falha('Só dá para apagar as suas mensagens.');
    this.db.prepare('DELETE FROM mensagens WHERE id = ?').run(alvo.id);
    // The row is gone by now; the ids come from the copy read before the delete, so that the
    // caller can still tell which message and channel changed.
    return { ok: true, mensagem: curta(alvo) };
  }

  /** Reagir de novo com o mesmo emoji desfaz. */
  reagir(
    salaId: string,
    usuarioId: string,
    mensagemId: number,
    emoji: unknown,
  ): Resultado<{ ligou: boolean; mensagem: MensagemCurta; reacoes: GrupoDeReacao[] }> {
    const alcance = this.alcancar(salaId, usuarioId, mensagemId);
    if (!alcance.ok) return alcance;
    if (!emojiValido(emoji)) return falha('Reação inválida.');
    const { id } = alcance.alvo;
    // Deleting first makes this a toggle without a separate read: one changed row means the
    // reaction existed and is now off, zero means it has to be added.
    const { changes: tirou } = this.db
      .prepare('DELETE FROM reacoes WHERE mensagem_id = ? AND usuario_id = ? AND emoji = ?')
      .run(id, usuarioId, emoji);
    if (!tirou) {
      const emojis = this.db
        .prepare<{ emoji: string }>('SELECT DISTINCT emoji FROM reacoes WHERE mensagem_id = ?')
        .all(id)
        .map((linha) => linha.emoji);
      // The limit counts distinct emojis, not people. On a full message, joining an emoji already
      // there still works; only a new one is refused. Nothing needs undoing at that point, since
      // the delete above removed no row.
      if (!emojis.includes(emoji) && emojis.length >= LIMITES.reacoesPorMensagem) {
        return falha('Essa mensagem já tem reações demais.');
      }
      this.db
        .prepare('INSERT INTO reacoes (mensagem_id, usuario_id, emoji, criado_em) VALUES (?, ?, ?, ?)')
        .run(id, usuarioId, emoji, this.now());
    }
    // After the last reaction is removed there may be no group for this id, hence the empty list.
    const reacoes = this.mensagens._reacoesDe([id]).get(id) ?? [];
    return { ok: true, ligou: !tirou, mensagem: curta(alcance.alvo), reacoes };
  }

  votar(salaId: string, usuarioId: string, mensagemId: number, opcao: unknown): Resultado<{ mensagem: Mensagem }> {
    const alcance = this.alcancar(salaId, usuarioId, mensagemId);
    if (!alcance.ok) return alcance;
    const { id } = alcance.alvo;
    const enquete = this.db
      .prepare<{ opcoes: string; multipla: number; termina_em: number }>(
        'SELECT opcoes, multipla, termina_em FROM enquetes WHERE mensagem_id = ?',
      )
      .get(id);
    if (!enquete) return falha('Essa mensagem não é uma enquete.');
    // The end is exclusive: a vote arriving in the very millisecond of `termina_em` is already
    // late.
    if (enquete.termina_em <= this.now()) return falha('Essa enquete já terminou.');
    // Vazio, nulo e lista virariam 0 em `Number`, e seriam um voto na primeira resposta.
    const escolhida = typeof opcao === 'number' || (typeof opcao === 'string' && opcao.trim()) ? Number(opcao) : -1;
    // Options are indexes from 0, so a poll with three accepts 0 to 2. The -1 given to unusable
    // input fails here, as do '1.5' and text that turns into NaN.
    if (!Number.isInteger(escolhida) || escolhida < 0 || escolhida >= lerOpcoes(enquete.opcoes).length) {
      return falha('Opção inválida.');
    }
    // Replacing a vote takes a delete and an insert. They go in one transaction so that a failed
    // insert does not cost the person the earlier vote.
    transacao(this.db, () => {
      const { changes: tirou } = this.db
        .prepare('DELETE FROM enquete_votos WHERE mensagem_id = ? AND usuario_id = ? AND opcao = ?')
        .run(id, usuarioId, escolhida);
      // Choosing the same option again withdraws the vote. This leaves only the callback; the
      // updated message is still returned below.
      if (tirou) return;
      // With a single choice, any other vote by this person goes first. Moving from option 0 to 2:
      // the first delete matches nothing, this one removes 0, and the insert stores 2.
      if (!enquete.multipla) {
        this.db.prepare('DELETE FROM enquete_votos WHERE mensagem_id = ? AND usuario_id = ?').run(id, usuarioId);
      }
      this.db
        .prepare('INSERT INTO enquete_votos (mensagem_id, usuario_id, opcao, criado_em) VALUES (?, ?, ?, ?)')
        .run(id, usuarioId, escolhida, this.now());
    });
    return { ok: true, mensagem: this.mensagens.mensagemCerta(id) };
  }

  /** Numa conversa direta, as duas pessoas; numa sala, quem cuida das mensagens. */
  podeFixar(salaId: string, usuarioId: string): boolean {
    if (this.salas.ehDm(salaId)) return this.salas.ehMembro(salaId, usuarioId);
    return this.salas.cargos.pode(salaId, usuarioId, 'gerenciar_mensagens');
  }

  fixar(salaId: string, usuarioId: string, mensagemId: number, sim: boolean): Resultado<{ mensagem: Mensagem }> {
    if (!this.salas.ehMembro(salaId, usuarioId)) return falha('Você não participa dessa sala.');
    // Checked before the message is looked up, unlike in the other methods, so a member without
    // permission gets this refusal even for an id that does not exist.
    if (!this.podeFixar(salaId, usuarioId)) return falha('Só o dono da sala (ou quem tem permissão) fixa mensagens.');
    const alvo = this.mensagens.mensagemDaSala(salaId, mensagemId);
    if (!alvo) return falha('Mensagem não encontrada.');
    if (sim) {
      // The limit applies to the message's own channel, not to the room as a whole.
      const fixadas = this.db
        .prepare<{ n: number }>('SELECT count(*) AS n FROM mensagens WHERE canal_id = ? AND fixada_em IS NOT NULL')
        .get(alvo.canal_id);
      if ((fixadas?.n ?? 0) >= LIMITES.fixadasPorCanal) {
        return falha(`Esse canal já tem ${LIMITES.fixadasPorCanal} mensagens fixadas. Desafixe alguma antes.`);
      }
      // Pinning again keeps the first `fixada_em`, thanks to `ifnull`, but records the latest
      // person in `fixada_por`.
      this.db
        .prepare('UPDATE mensagens SET fixada_em = ifnull(fixada_em, ?), fixada_por = ? WHERE id = ?')
        .run(this.now(), usuarioId, alvo.id);
    } else {
      // Clears both columns together; on a message that is not pinned it changes nothing and still
      // succeeds.
      this.db.prepare('UPDATE mensagens SET fixada_em = NULL, fixada_por = NULL WHERE id = ?').run(alvo.id);
    }
    return { ok: true, mensagem: this.mensagens.mensagemCerta(alvo.id) };
  }
}
