/*
 * Takes reports on community posts from any account and lets the founder view the queue, decide
 * and lift bans. Each report or decision is stored by `moderacao` first; only on success are files
 * removed, people notified and the log written.
 */
import { MOTIVOS } from '../../shared/comunidade/index.ts';
import * as fundador from '../../shared/fundador.ts';
import { linhaExigida } from '../../shared/protocolo/campos.ts';
import { criado, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** Denunciar, para todos; decidir, só para quem modera. */
export function ligarModeracao({ comunidade, midia, quadro, limites, ganchos, log, entregarMidia }: Contexto): void {
  const { moderacao } = comunidade;
  const { daConta, doFundador } = quadro;

  daConta.get('/comunidade/motivos', () => ({ motivos: MOTIVOS }));
  daConta.post('/comunidade/posts/:id/denunciar', ({ conta, de, dados }) => {
    const cheio = limites.denuncia(conta.id);
    if (cheio) return cheio;
    const post = linhaExigida(de.id);
    return responder(moderacao.denunciar(post, conta.id, dados), 400, ({ ocultada }) => {
      log('info', 'denúncia na comunidade', { post, motivo: dados.motivo, ocultada });
      // With no founder account the report is still stored, but nobody is notified. The event
      // carries just the pending count.
      const quemModera = fundador.id();
      if (quemModera) {
        ganchos.aoUsuario(quemModera, 'comunidade:denuncia', { pendentes: moderacao.denunciasPendentes() });
      }
      return criado({ ok: true });
    });
  });

  // A null list from `moderacao` becomes an empty one, so the page always receives arrays.
  doFundador.get('/comunidade/moderacao', ({ conta }) => ({
    fila: moderacao.filaDeModeracao(conta.id) ?? [],
    banidos: moderacao.banidos(conta.id) ?? [],
  }));
  doFundador.get('/comunidade/moderacao/posts/:id/foto', ({ de, res }) =>
    entregarMidia(res, moderacao.fotoParaModerar(linhaExigida(de.id)), undefined),
  );

  doFundador.post('/comunidade/moderacao/posts/:id', ({ conta, de, dados: { acao, motivo } }) => {
    const post = linhaExigida(de.id);
    return responder(moderacao.moderar(post, conta.id, acao, motivo), 400, ({ imagens, autorId, banimento }) => {
      // The images go only after the decision was accepted; a refused one leaves the post intact.
      for (const imagem of imagens) midia.remover(imagem);
      // Only a ban of the whole account ends it. The event is sent before `aoEncerrarConta`, while
      // the person's pages may still be connected to hear why.
      if (banimento === 'conta') {
        ganchos.aoUsuario(autorId, 'conta:excluida', { banida: true });
        ganchos.aoEncerrarConta(autorId);
      }
      log('info', 'moderação da comunidade', { post, acao, autor: autorId });
      return { ok: true, pendentes: moderacao.denunciasPendentes() };
    });
  });
  doFundador.post('/comunidade/moderacao/usuarios/:id/desbanir', ({ conta, de }) =>
    responder(moderacao.desbanir(de.id, conta.id), 404, () => {
      log('info', 'banimento desfeito', { usuario: de.id });
      return { ok: true };
    }),
  );
}
