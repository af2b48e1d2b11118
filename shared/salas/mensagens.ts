/*
 * Checks and stores a new message in a room's text channel, and moves the author's reading mark
 * with it. enviarMensagem first asks ondeEscrever for the channel, then goes through the poll, the
 * attachment, the sticker, the reply and the quota, and writes only when none of them refused. A
 * refusal comes back as a failed Resultado with the words for the person, not as an exception. The
 * finished message is read back through the projection inherited from Projecao, so it has the same
 * fields as one loaded later.
 */
import { transacao } from '../db/banco.ts';
import { ANEXO_SUMIU, type LinhaDeCanal, type Mensagem } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { LIMITES } from './base.ts';
import { type EnqueteValida, type PedidoDeEnquete, validarEnquete } from './enquetes.ts';
import { Projecao } from './projecao.ts';
import { limpar } from './texto.ts';

const HORA_MS = 3_600_000;

export interface PedidoDeMensagem {
  encaminhada?: boolean;
  enquete?: PedidoDeEnquete | null;
  figurinhaId?: string | null;
}

/** Escrever uma mensagem, sobre o registro em que todas saem. */
export class Mensagens extends Projecao {
  /** O canal em que a pessoa vai escrever, ou por que não pode. Sem dizer qual, é o primeiro da sala. */
  ondeEscrever(
    salaId: string,
    usuarioId: string,
    canalId: string | null | undefined,
  ): Resultado<{ canal: LinhaDeCanal }> {
    if (!this.salas.ehMembro(salaId, usuarioId)) return falha('Você não participa dessa sala.');
    const canal = canalId ? this.salas.canais.buscar(canalId) : this.salas.canais.padraoDeTexto(salaId);
    if (!canal) return falha('Canal não encontrado.');
    // The channel is looked up by its id alone and membership was checked only for salaId, so an
    // id from another room has to be stopped here.
    if (canal.sala_id !== salaId) return falha('Canal de outra sala.');
    if (canal.tipo !== 'texto') return falha('Esse canal não é de texto.');
    const acesso = this.salas.canais.acesso(canal, usuarioId);
    // Someone who can't see the channel gets the same answer as for an id that isn't found.
    if (!acesso.acessar) return falha('Canal não encontrado.');
    if (!acesso.escrever) return falha('Só alguns cargos podem enviar mensagens neste canal.');
    return { ok: true, canal };
  }

  enviarMensagem(
    salaId: string,
    usuarioId: string,
    texto: unknown,
    anexoId?: string | null,
    canalId?: string | null,
    respostaId?: number | null,
    { encaminhada = false, enquete = null, figurinhaId = null }: PedidoDeMensagem = {},
  ): Resultado<{ mensagem: Mensagem }> {
    const onde = this.ondeEscrever(salaId, usuarioId, canalId);
    if (!onde.ok) return onde;
    const { canal } = onde;

    let valida: EnqueteValida | null = null;
    if (enquete) {
      if (anexoId) return falha('Enquete não leva anexo.');
      const validada = validarEnquete(enquete);
      if (!validada.ok) return validada;
      valida = validada;
    }
    // With a poll, its validated question becomes the message text and the texto argument is
    // ignored.
    const escrito = valida?.pergunta ?? limpar(texto, LIMITES.mensagem);
    const recusa =
      this.recusaDoAnexo(salaId, usuarioId, anexoId) ??
      this.recusaDaFigurinha(salaId, figurinhaId, Boolean(anexoId || enquete));
    if (recusa) return falha(recusa);
    if (!escrito && !anexoId && !figurinhaId) return falha('Mensagem vazia.');
    if (respostaId !== undefined && respostaId !== null) {
      const original = this.mensagemDaSala(salaId, respostaId);
      // When the original is missing or in another room the lookup gives undefined, which also
      // differs from canal.id, so this one comparison covers those cases and a reply across
      // channels.
      if (original?.canal_id !== canal.id) return falha('A mensagem que você respondeu não existe mais.');
    }
    // Poll options count towards the quota along with the text; without a poll the spread adds
    // nothing.
    const semCota = this.salas.cota.recusa(usuarioId, escrito, ...(valida?.opcoes ?? []));
    if (semCota) return falha(semCota);

    const agora = this.now();
    const id = transacao(this.db, () => {
      const { lastInsertRowid } = this.db
        .prepare(
          `INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em, anexo_id, resposta_id,
             encaminhada, figurinha_id) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(
          salaId,
          canal.id,
          usuarioId,
          escrito,
          agora,
          anexoId || null,
          respostaId ?? null,
          encaminhada ? 1 : 0,
          figurinhaId || null,
        );
      const nova = Number(lastInsertRowid);
      // The poll hangs from the id just inserted, so the message goes first. It closes relative to
      // the same instant stored as criado_em: 24 hours give agora + 86,400,000.
      if (valida) {
        this.db
          .prepare('INSERT INTO enquetes (mensagem_id, opcoes, multipla, termina_em) VALUES (?, ?, ?, ?)')
          .run(nova, JSON.stringify(valida.opcoes), valida.multipla ? 1 : 0, agora + valida.horas * HORA_MS);
      }
      // Quem escreve leu tudo até ali.
      this.gravarLeitura(usuarioId, canal.id, nova);
      return nova;
    });
    return { ok: true, mensagem: this.mensagemCerta(id) };
  }

  private recusaDoAnexo(salaId: string, usuarioId: string, anexoId: string | null | undefined): string | null {
    if (!anexoId) return null;
    const anexo = this.db
      .prepare<{ sala_id: string; usuario_id: string }>('SELECT sala_id, usuario_id FROM anexos WHERE id = ?')
      .get(anexoId);
    if (!anexo) return ANEXO_SUMIU;
    if (anexo.sala_id !== salaId) return 'Anexo de outra sala.';
    return anexo.usuario_id === usuarioId ? null : 'Esse anexo não é seu.';
  }

  private recusaDaFigurinha(salaId: string, figurinhaId: string | null, acompanhada: boolean): string | null {
    if (!figurinhaId) return null;
    if (acompanhada) return 'Figurinha vai sozinha.';
    const dela = this.db.prepare('SELECT 1 FROM figurinhas WHERE id = ? AND sala_id = ?').get(figurinhaId, salaId);
    return dela ? null : 'Figurinha não encontrada.';
  }

  /** Move a marca de leitura, só para a frente: dois aparelhos fora de ordem terminam no maior. */
  gravarLeitura(usuarioId: string, canalId: string, mensagemId: number): void {
    // The bare mensagem_id is the stored mark and excluded holds the incoming one: with 40 stored,
    // a late 35 leaves 40.
    this.db
      .prepare(
        `INSERT INTO leituras (usuario_id, canal_id, mensagem_id) VALUES (?, ?, ?)
         ON CONFLICT (usuario_id, canal_id) DO UPDATE SET mensagem_id = max(mensagem_id, excluded.mensagem_id)`,
      )
      .run(usuarioId, canalId, mensagemId);
  }
}
