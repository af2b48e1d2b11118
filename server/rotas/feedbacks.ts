/*
 * Takes feedback from accounts and gives the founder the routes to read, like and delete it.
 * Changes to the stored feedback end in avisarNovos, which pushes the current count to the founder
 * and hands the same number to the HTTP answer. Likes and tag removals also go through avisarTag,
 * since the tag is part of how others see that person.
 */
import * as fundador from '../../shared/fundador.ts';
import { linhaExigida } from '../../shared/protocolo/campos.ts';
import { criado, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** Qualquer pessoa manda um feedback; só quem fundou o lugar os lê. */
export function ligarFeedbacks({ feedbacks, contas, quadro, limites, ganchos, log, publico }: Contexto): void {
  const { daConta, doFundador } = quadro;

  function avisarNovos(): number {
    const novos = feedbacks.novos();
    // The founder is looked up on each call. With no founder the push is skipped, but the count is
    // still returned.
    const quemLe = fundador.id();
    if (quemLe) ganchos.aoUsuario(quemLe, 'feedback:novos', { novos });
    return novos;
  }

  /** A tag aparece ao lado do nome, para todos os que convivem com a pessoa. */
  function avisarTag(usuarioId: string): void {
    const conta = contas.buscarUsuario(usuarioId);
    if (conta) ganchos.aoUsuario(usuarioId, 'feedback:parceiro', { usuario: publico(conta) });
    // Runs even when the account was not found; only the personal message depends on it.
    ganchos.aoMudarPerfil(usuarioId);
  }

  daConta.post('/feedbacks', ({ conta, dados: { tipo, texto } }) => {
    const cheio = limites.feedback(conta.id);
    // The limit is checked before enviar, so a refused request stores nothing and notifies nobody.
    if (cheio) return cheio;
    return responder(feedbacks.enviar(conta.id, tipo, texto), 400, () => {
      log('info', 'feedback recebido', { usuario: conta.usuario, tipo });
      avisarNovos();
      return criado({ ok: true });
    });
  });

  doFundador.get('/admin/feedbacks', ({ dados }) => ({
    feedbacks: feedbacks.listar(dados.filtro),
    novos: feedbacks.novos(),
  }));
  doFundador.post('/admin/feedbacks/:id/lido', ({ de }) =>
    responder(feedbacks.marcarLido(linhaExigida(de.id)), 404, () => ({ ok: true, novos: avisarNovos() })),
  );
  doFundador.post('/admin/feedbacks/:id/gostei', ({ de }) =>
    responder(feedbacks.gostar(linhaExigida(de.id)), 404, ({ usuarioId, novo }) => {
      // Liking a feedback again can succeed with novo false; the tag notice is then skipped, while
      // the unread count is still sent.
      if (novo) avisarTag(usuarioId);
      return { ok: true, novo, novos: avisarNovos() };
    }),
  );
  doFundador.delete('/admin/feedbacks/parceiros/:userId', ({ de: { userId } }) =>
    responder(feedbacks.tirarTag(userId), 400, () => {
      avisarTag(userId);
      return { ok: true };
    }),
  );
  doFundador.delete('/admin/feedbacks/:id', ({ de }) =>
    responder(feedbacks.apagar(linhaExigida(de.id)), 404, () => ({ ok: true, novos: avisarNovos() })),
  );
}
