/*
 * Turns friendship and direct-conversation requests into calls to the amigos service and tells the
 * affected screens about the result. The changing routes hand the service's result to responder,
 * which either refuses with the status given by the route or runs the callback, so notices go out
 * after an accepted change and never after a refusal. The two listings join what the service
 * returns with presence, and the conversations also with unread counts.
 */
import type { ConversaDireta } from '../../shared/protocolo/rotas.ts';
import { criado, Resposta, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** Amizades, bloqueios e conversas diretas. */
export function ligarAmigos({ amigos, salas, quadro, ganchos, comPresenca }: Contexto): void {
  const { daConta } = quadro;
  // The event carries no data, just word that something changed; the lists themselves come from
  // GET /amigos.
  const avisar = (...quem: string[]) => ganchos.aoUsuario(quem, 'amigos:atualizar', {});

  daConta.get('/amigos', ({ conta }) => {
    const listas = amigos.listar(conta.id);
    // Presence is consulted once and the same view serves every friend in the list.
    const ver = ganchos.verAgora();
    return { ...listas, amigos: listas.amigos.map((amigo) => comPresenca(amigo, ver)) };
  });

  daConta.post('/amigos/pedidos', ({ conta, dados: { usuarioId, alvo } }) => {
    // When both fields come, usuarioId wins and alvo is ignored.
    const pedido = usuarioId ? amigos.pedirPorId(conta.id, usuarioId) : amigos.pedir(conta.id, alvo);
    return responder(pedido, 400, ({ estado, usuario }) => {
      avisar(conta.id, usuario.id);
      return criado({ estado, usuario });
    });
  });
  daConta.post('/amigos/:id/aceitar', ({ conta, de }) =>
    responder(amigos.aceitar(conta.id, de.id), 404, ({ estado, usuario }) => {
      avisar(conta.id, usuario.id);
      return { estado, usuario };
    }),
  );
  daConta.delete('/amigos/:id', ({ conta, de }) =>
    responder(amigos.remover(conta.id, de.id), 404, ({ usuario }) => {
      avisar(conta.id, usuario.id);
      return { ok: true };
    }),
  );
  daConta.post('/amigos/:id/bloquear', ({ conta, de }) =>
    responder(amigos.bloquear(conta.id, de.id), 400, ({ usuario }) => {
      avisar(conta.id, usuario.id);
      // Two people may never have opened a conversation, in which case there are no rights to
      // update.
      const conversa = amigos.conversaDe(conta.id, usuario.id);
      if (conversa) ganchos.aoMudarDireitos(conversa);
      return { ok: true };
    }),
  );
  // Só quem desbloqueia sabe que havia um bloqueio.
  daConta.delete('/amigos/:id/bloqueio', ({ conta, de }) =>
    responder(amigos.desbloquear(conta.id, de.id), 404, () => {
      avisar(conta.id);
      return { ok: true };
    }),
  );

  daConta.get('/dms', ({ conta }) => {
    const conversas = amigos.listarDms(conta.id);
    const ver = ganchos.verAgora();
    // A single call covers all the conversations, so its cost does not grow with a call per line.
    // Those absent from the result count as 0 below.
    const naoLidas = salas.leituras.naoLidasNasConversas(
      conta.id,
      conversas.map(({ salaId }) => salaId),
    );
    const dms = conversas.map(
      (dm): ConversaDireta => ({
        ...dm,
        outro: comPresenca(dm.outro, ver),
        naoLidas: naoLidas[dm.salaId] ?? 0,
      }),
    );
    return { dms };
  });
  daConta.post('/dms', ({ conta, dados }) =>
    responder(amigos.abrirDm(conta.id, dados.usuarioId ?? ''), 400, ({ nova, apareceu, salaId, outro }) => {
      // Appearing in the list and being new are separate facts: the first decides the notice, the
      // second the status.
      if (apareceu) ganchos.aoUsuario(conta.id, 'conta:salas', {});
      return new Resposta(nova ? 201 : 200, { dm: { salaId, outro: comPresenca(outro) } });
    }),
  );
  daConta.delete('/dms/:salaId', ({ conta, de }) =>
    responder(amigos.fecharDm(de.salaId, conta.id), 404, () => {
      ganchos.aoUsuario(conta.id, 'conta:salas', {});
      return { ok: true };
    }),
  );
}
