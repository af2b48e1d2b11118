/*
 * Answers chat:encaminhar by posting a message's text, and a copy of its file, in up to five
 * places, each optionally followed by a comment. The request is checked and charged as a whole
 * first; the places are then served one at a time, so that one failure does not stop the others.
 * Rights are checked both before and after the file copy, the slow step during which they may be
 * lost. The reply is a success if at least one place received the message, and carries the errors
 * of the rest.
 */
import { mensagemDe } from '../../shared/log.ts';
import { id, type Lido, ler } from '../../shared/protocolo/campos.ts';
import type { Mensagem } from '../../shared/protocolo/registros.ts';
import { falha, type Resultado } from '../../shared/protocolo/resultado.ts';
import { contaDaConexao } from './abertura.ts';
import type { Conexao } from './conexoes.ts';
import type { Base } from './contexto.ts';
import type { EntregaDeMensagens } from './mensagens.ts';

const DESTINOS_MAX = 5;

/** Um canal, uma conversa, ou um amigo com quem ainda não há conversa. */
const destino = { salaId: id, canalId: id, usuarioId: id };
type Destino = Lido<typeof destino>;

/** Levar uma mensagem a outros lugares: vão o texto e uma cópia do arquivo. */
export function ligarEncaminhamento(base: Base, { mensagens }: { mensagens: EntregaDeMensagens }): void {
  const { salas, canais, amigos, anexos, limites, ouvir, log } = base;

  // Returns null when sending is allowed. The account is looked up again through contaDaConexao,
  // so someone banned after connecting is refused here even with the socket still open.
  function recusaDe(salaId: string, conexao: Conexao): string | null {
    const conta = contaDaConexao(conexao, base);
    if (!conta || !salas.ehMembro(salaId, conta.id)) return 'Destino não encontrado.';
    return amigos.dmBloqueada(salaId) ? 'Vocês não podem conversar agora.' : null;
  }

  // A given salaId wins; the conversation with usuarioId is opened only without one, and that
  // opening may itself be refused.
  function salaDe(
    { salaId, usuarioId }: { salaId?: string; usuarioId?: string },
    eu: string,
  ): Resultado<{ salaId: string }> {
    if (!salaId && usuarioId) return amigos.abrirDm(eu, usuarioId);
    return { ok: true, salaId: salaId ?? '' };
  }

  /** O canal onde a mensagem vai parar, ou a pessoa com quem ainda não há conversa. */
  function lugarDe({ salaId, canalId, usuarioId = '' }: Destino, eu: string): string {
    // Uses conversaDe and not abrirDm, so comparing destinations opens nothing. A friend's
    // usuarioId and the salaId of the conversation with them both lead to its default text
    // channel, and so count as one place.
    const sala = salaId ?? amigos.conversaDe(eu, usuarioId);
    return canalId ?? (sala && canais.padraoDeTexto(sala)?.id) ?? usuarioId;
  }

  ouvir('chat:encaminhar', async (conexao, pedido) => {
    const eu = conexao.data.conta.id;
    const original =
      salas.ehMembro(pedido.salaId, eu) && salas.mensagens.mensagemDaSala(pedido.salaId, pedido.mensagemId);
    if (!original || !canais.podeAcessar(original.canal_id, eu)) return falha('Mensagem não encontrada.');
    // The cut comes before duplicates are joined: of seven destinations the last two are dropped
    // without an error, even if the first five repeat.
    const pedidos = pedido.destinos.slice(0, DESTINOS_MAX).map((cada) => ler(destino, cada));
    // O mesmo lugar, escrito de dois jeitos, recebe uma vez.
    const destinos = [...new Map(pedidos.map((cada) => [lugarDe(cada, eu), cada])).values()];
    if (destinos.length === 0) return falha('Escolha para onde encaminhar.');
    const comentario = pedido.comentario?.trim();
    const mensagensPorLugar = comentario ? 2 : 1;
    // Asked once for everything: three places with a comment need 6, and a refusal sends nothing.
    if (!limites.temFicha('chat', conexao, destinos.length * mensagensPorLugar)) {
      return falha('Devagar com as mensagens.');
    }

    const guardado = original.anexo_id ? anexos.buscar(original.anexo_id) : undefined;
    // An expired file does not stop the text from going alone; only a message with nothing else is
    // refused.
    const arquivo = guardado?.expirado_em === null ? guardado : undefined;
    if (!original.texto && !arquivo) return falha('O arquivo dessa mensagem já expirou.');

    const levar = async (paraOnde: Destino): Promise<Resultado<{ mensagem: Mensagem }>> => {
      const achada = salaDe(paraOnde, eu);
      if (!achada.ok) return achada;
      const { salaId } = achada;
      const recusa = recusaDe(salaId, conexao);
      if (recusa) return falha(recusa);

      const copia = arquivo && (await anexos.copiarPara(arquivo, salaId, eu));
      // If the copy fails but there is text, the text goes on without an attachment.
      if (copia && !copia.ok && !original.texto) return copia;
      // Copiar um arquivo grande demora, e a pessoa pode ter sido removida, bloqueada ou posta para fora enquanto isso.
      const recusaDepois = copia && recusaDe(salaId, conexao);
      if (recusaDepois) return falha(recusaDepois);
      const anexoId = copia?.ok ? copia.anexo.id : null;
      return salas.mensagens.enviarMensagem(salaId, eu, original.texto, anexoId, paraOnde.canalId, null, {
        encaminhada: true,
      });
    };

    const erros: string[] = [];
    let enviadas = 0;
    for (const paraOnde of destinos) {
      // Um destino que falha não leva os outros junto.
      const levada = await levar(paraOnde).catch((erro) => {
        log('error', 'falha ao encaminhar', { err: mensagemDe(erro) });
        return falha('Não consegui encaminhar.');
      });
      if (!levada.ok) {
        erros.push(levada.erro);
        continue;
      }
      enviadas++;
      // The comment follows the message to the channel where it really landed, which the request
      // may not have named.
      const { sala_id: salaId, canal_id: canalId } = levada.mensagem;
      mensagens.aoNovaMensagem(salaId, levada.mensagem);
      if (!comentario) continue;
      const comentada = salas.mensagens.enviarMensagem(salaId, eu, comentario, null, canalId);
      if (comentada.ok) mensagens.aoNovaMensagem(salaId, comentada.mensagem);
    }
    // enviadas counts places, not messages, so comments do not add to it. When every place fails,
    // the first error becomes the answer.
    return enviadas > 0 ? { ok: true, enviadas, erros } : falha(erros[0] ?? 'Não consegui encaminhar.');
  });
}
