/*
 * Gives out the push key and stores or removes a browser's subscription, answering 503 where push
 * is needed but off.
 */
import { criado, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** O navegador que quer ser avisado com todas as páginas fechadas. */
export function ligarPush({ push, quadro }: Contexto): void {
  const { daConta } = quadro;
  const semPush = () => recusar(503, 'Notificações indisponíveis.');

  daConta.get('/push/chave', () => (push.ativo ? { chave: push.chavePublica() } : semPush()));
  daConta.post('/push/inscricao', ({ conta, dados }) =>
    push.ativo ? responder(push.inscrever(conta.id, dados.inscricao), 400, () => criado({ ok: true })) : semPush(),
  );
  // Does not look at `push.ativo`, so a subscription can be removed even while push is off.
  daConta.delete('/push/inscricao', ({ conta, dados }) => {
    push.remover(conta.id, dados.endpoint);
    return { ok: true };
  });
}
