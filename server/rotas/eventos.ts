/*
 * Connects the seasonal event to its two audiences: account routes read it and mark prizes as
 * seen, while founder routes list, save and delete events. Successful saves and deletions are
 * logged, then broadcast, then answered with the fresh list.
 */
import { responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** O evento da temporada, para quem participa dele e para quem o planeja. */
export function ligarEventos({ eventos, quadro, ganchos, log, publico }: Contexto): void {
  const { daConta, doFundador } = quadro;

  // The spread comes first, so the account's public form wins if the event data also has a usuario
  // key.
  daConta.get('/eventos/atual', ({ conta }) => ({ ...eventos.paraUsuario(conta.id), usuario: publico(conta) }));
  daConta.post('/eventos/premios/vistos', ({ conta }) => {
    eventos.marcarPremiosVistos(conta.id);
    return { ok: true };
  });

  doFundador.get('/admin/eventos', () => ({ eventos: eventos.lista() }));
  doFundador.post('/admin/eventos', ({ dados }) =>
    responder(eventos.salvar(dados), 400, ({ evento }) => {
      log('info', 'evento salvo', { evento: evento.id, ativo: evento.ativo });
      // The signal has an empty payload, so it tells clients that something changed but not what.
      ganchos.aoTodos('evento:mudou', {});
      return { ok: true, evento, eventos: eventos.lista() };
    }),
  );
  doFundador.delete('/admin/eventos/:id', ({ de }) =>
    responder(eventos.remover(de.id), 400, () => {
      log('info', 'evento apagado', { evento: de.id });
      ganchos.aoTodos('evento:mudou', {});
      return { ok: true, eventos: eventos.lista() };
    }),
  );
}
