/*
 * Handles avatars, profile covers and room icons: upload, removal and delivery. An upload reads
 * the body, fetches the account or room again where its state may have changed meanwhile, stores
 * the file, and only then points the record to it and tells the others. Avatar and cover share one
 * function and differ in the storage calls, the log text and the rule on who may change them.
 */
import type { Conta, Contas } from '../../shared/contas/index.ts';
import { LIMITES, type Midia } from '../../shared/midia.ts';
import { Resposta, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';
import { semConta } from './quadro.ts';

/** As imagens que valem por uma pessoa ou por uma sala. */
export function ligarImagens(contexto: Contexto): void {
  const { contas, salas, midia, quadro, limites, recebimento, ganchos, log, publico, entregarMidia } = contexto;
  const { daConta, naSala } = quadro;

  /** A foto e a capa se trocam do mesmo jeito, e todos os que convivem com a pessoa veem na hora. */
  function ligarImagemDaConta(
    imagem: 'avatar' | 'capa',
    guardar: Midia['guardarAvatar'],
    definir: Contas['perfil']['definirAvatar'],
    { trocada, podeTrocar }: { trocada: string; podeTrocar: (conta: Conta) => Resposta | null },
  ): void {
    const mostrar = (conta: Conta, caminho: string | null) => {
      // If definir returns no account, the one already in hand is shown instead.
      const nova = definir(conta.id, caminho) ?? conta;
      ganchos.aoMudarPerfil(conta.id);
      return { usuario: publico(nova) };
    };

    // Takes just the id from the request's account, so the older copy cannot be used by mistake
    // after the wait.
    daConta.post(`/perfil/${imagem}`, async ({ conta: { id }, req, res }) => {
      const conteudo = await recebimento.lerCorpo(id, req, res, LIMITES.tamanho);
      if (conteudo instanceof Resposta) return conteudo;
      // Enquanto ele chegava, outra troca pode ter terminado, ou a conta acabado.
      const conta = contas.buscarUsuario(id);
      if (!conta) return semConta();
      // The right to change comes first: when podeTrocar refuses, the limiter is not called at
      // all.
      const recusa = podeTrocar(conta) ?? limites.midia(id);
      if (recusa) return recusa;
      // The current image goes along with the new one, which is why the account had to be read
      // again: a stale path would name an image already replaced.
      return responder(guardar(conteudo, req.get('content-type'), conta[imagem]), 400, ({ caminho }) => {
        log('info', trocada, { usuario: conta.usuario });
        return mostrar(conta, caminho);
      });
    });
    daConta.delete(`/perfil/${imagem}`, ({ conta }) => {
      midia.remover(conta[imagem]);
      return mostrar(conta, null);
    });
  }

  ligarImagemDaConta(
    'avatar',
    (...dados) => midia.guardarAvatar(...dados),
    (...dados) => contas.perfil.definirAvatar(...dados),
    { trocada: 'avatar atualizado', podeTrocar: () => null },
  );
  ligarImagemDaConta(
    'capa',
    (...dados) => midia.guardarCapa(...dados),
    (...dados) => contas.perfil.definirCapa(...dados),
    {
      trocada: 'capa atualizada',
      podeTrocar: ({ doadorEm }) =>
        doadorEm ? null : recusar(403, 'A capa do perfil é exclusiva para doadores. Apoie o Quorbel para liberar.'),
    },
  );

  daConta.get('/avatares/:userId', ({ de, dados, res }) =>
    entregarMidia(res, contas.buscarUsuario(de.userId)?.avatar, dados.v),
  );
  daConta.get('/capas/:userId', ({ de, dados, res }) => {
    const pessoa = contas.buscarUsuario(de.userId);
    // Being a donor is checked on reading too: a cover stored earlier is not delivered while
    // doadorEm is empty.
    return entregarMidia(res, pessoa?.doadorEm ? pessoa.capa : null, dados.v);
  });

  naSala.post('/salas/:salaId/icone', async ({ conta, sala, req, res }) => {
    const imagem = await recebimento.lerCorpo(conta.id, req, res, LIMITES.tamanho);
    if (imagem instanceof Resposta) return imagem;
    const cheio = limites.midia(conta.id);
    if (cheio) return cheio;
    // A imagem de agora só sai do disco depois de a nova ser aceita: quem não pode trocá-la não a apaga.
    return responder(midia.guardarIconeSala(imagem, req.get('content-type')), 400, ({ caminho }) => {
      // Read from salas again, because the room in hand dates from before the upload and its icon
      // may have changed since.
      const anterior = salas.buscar(sala.id)?.icone;
      const troca = salas.definirIcone(sala.id, conta.id, caminho);
      // Exactly one of the two files is left over: the old icon if the change was accepted, the
      // new file if it was refused.
      midia.remover(troca.ok ? anterior : caminho);
      return responder(troca, 403, ({ sala: nova }) => {
        ganchos.aoMembrosDaSala(sala.id, 'sala:atualizada', { sala: nova });
        return { sala: nova };
      });
    });
  });
  naSala.delete('/salas/:salaId/icone', ({ conta, sala }) =>
    responder(salas.definirIcone(sala.id, conta.id, null), 403, ({ sala: nova }) => {
      // Inside the success callback, so a person who may not change the icon does not cause its
      // file to be removed.
      midia.remover(sala.icone);
      ganchos.aoMembrosDaSala(sala.id, 'sala:atualizada', { sala: nova });
      return { sala: nova };
    }),
  );
  naSala.get('/salas/:salaId/icone', ({ sala, dados, res }) => entregarMidia(res, sala.icone, dados.t));
}
