/*
 * Registers the HTTP routes for room sounds and for the entry sound of a donor's profile. Uploads
 * follow one path: check permission, read the body, check again with the rate limit, store, then
 * answer. A room change is also announced to its members after it is stored. Downloads resolve the
 * stored name to a path on disk and answer 404 when there is none, and they differ in who may
 * fetch and how long the browser keeps the file.
 */
import type { Conta } from '../../shared/contas/index.ts';
import type { LinhaDaSala } from '../../shared/protocolo/registros.ts';
import { tem } from '../../shared/regras/permissoes.ts';
import { LIMITES, Sons } from '../../shared/sons.ts';
import { textoDoCabecalho } from '../arquivos/cabecalhos.ts';
import { entregar } from '../arquivos/entregar.ts';
import { criado, Resposta, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';
import { semConta } from './quadro.ts';

/** Os sons de uma sala, que quem a cuida põe e tira, e o som com que um doador entra na voz. */
export function ligarSons(contexto: Contexto): void {
  const { contas, salas, cargos, sons, quadro, limites, recebimento, ganchos, log, publico } = contexto;
  const { daConta, naSala } = quadro;
  const semSom = () => recusar(404, 'Som não encontrado.');
  // Gives a refusal or null, so it works as a guard in the writing routes, as a boolean in the
  // listing and as the left side of ?? after an upload.
  const naoCuida = (sala: LinhaDaSala, { id }: Conta) =>
    tem(cargos.permissoesDe(sala.id, id), 'administrador')
      ? null
      : recusar(403, 'Só o dono ou um admin da sala pode mexer nos sons.');
  // Sends the whole current list rather than the difference, so it must be called after the change
  // is stored.
  const anunciar = (salaId: string) => ganchos.aoMudarSala(salaId, 'sala:sons', { sons: sons.listar(salaId) });

  naSala.get('/salas/:salaId/sons', ({ conta, sala }) => ({
    sons: sons.listar(sala.id),
    podeGerenciar: naoCuida(sala, conta) === null,
    limites: LIMITES,
  }));

  naSala.post('/salas/:salaId/sons', async ({ conta, sala, req, res }) => {
    // Checked before the body is read, so someone without permission is turned away without the
    // server receiving the file.
    const recusa = naoCuida(sala, conta);
    if (recusa) return recusa;
    const conteudo = await recebimento.lerCorpo(conta.id, req, res, LIMITES.tamanho);
    if (conteudo instanceof Resposta) return conteudo;
    // Enquanto o som chegava, a pessoa pode ter deixado de cuidar da sala.
    const agora = naoCuida(sala, conta) ?? limites.som(conta.id);
    // Because ?? stops at the first refusal, the rate limit is consulted only for someone who
    // still has permission.
    if (agora) return agora;
    const guardado = sons.guardar({
      salaId: sala.id,
      usuarioId: conta.id,
      nome: textoDoCabecalho(req, 'x-nome-som'),
      emoji: textoDoCabecalho(req, 'x-emoji-som'),
      nomeArquivo: textoDoCabecalho(req, 'x-nome'),
      tipoBruto: req.get('content-type'),
      conteudo,
    });
    // The callback runs only when the sound was stored; a refused one becomes a 400 with no log
    // line and no announcement.
    return responder(guardado, 400, ({ som }) => {
      log('info', 'som adicionado', { sala: sala.id, bytes: conteudo.length });
      anunciar(sala.id);
      return criado({ som });
    });
  });

  naSala.delete('/salas/:salaId/sons/:somId', ({ conta, sala, de }) => {
    const recusa = naoCuida(sala, conta);
    if (recusa) return recusa;
    // Both ids are passed, so a sound from another room counts as not found even for an admin of
    // the room in the path.
    if (!sons.remover(sala.id, de.somId)) return semSom();
    anunciar(sala.id);
    return { ok: true };
  });

  daConta.get('/sons/:id', ({ conta, de, res }) => {
    const som = sons.buscar(de.id);
    // The path carries no room, so membership is checked through the sound's own. An outsider gets
    // the same 404 as for a sound that does not exist.
    if (!som || !salas.ehMembro(som.sala_id, conta.id)) return semSom();
    const caminho = sons.noDisco(som.arquivo);
    if (!caminho) return semSom();
    // These routes add and remove sounds but do not replace one under the same id, which is what
    // makes long caching fit here.
    return entregar(res, { raiz: sons.raiz, caminho, tipo: som.tipo, paraSempre: true });
  });

  daConta.post('/perfil/som-entrada', async ({ conta: { id }, req, res }) => {
    const soDoador = (conta: Conta | null | undefined) =>
      conta?.doadorEm
        ? null
        : recusar(403, 'O som de entrada é exclusivo para doadores. Apoie o Quorbel para liberar.');
    const recusa = soDoador(contas.buscarUsuario(id));
    if (recusa) return recusa;
    const conteudo = await recebimento.lerCorpo(id, req, res, LIMITES.tamanho);
    if (conteudo instanceof Resposta) return conteudo;
    // Enquanto ele chegava, outra troca pode ter terminado, ou a conta acabado.
    const conta = contas.buscarUsuario(id);
    if (!conta) return semConta();
    const agora = soDoador(conta) ?? limites.som(id);
    if (agora) return agora;
    // The previous sound comes from the account as re-read after the upload. Taken from before the
    // wait, it could name a file that a parallel upload had already replaced.
    const guardado = sons.guardarEntrada({
      nomeArquivo: textoDoCabecalho(req, 'x-nome'),
      tipoBruto: req.get('content-type'),
      conteudo,
      anterior: conta.somEntrada,
    });
    return responder(guardado, 400, ({ arquivo }) => {
      log('info', 'som de entrada atualizado', { usuario: conta.usuario });
      return { usuario: publico(contas.perfil.definirSomEntrada(id, arquivo) ?? conta) };
    });
  });
  // Donor status is not required here, so someone who lost it can still remove the sound they left
  // stored.
  daConta.delete('/perfil/som-entrada', ({ conta }) => {
    sons.removerEntrada(conta.somEntrada);
    return { usuario: publico(contas.perfil.definirSomEntrada(conta.id, null) ?? conta) };
  });

  daConta.get('/sons-entrada/:userId', ({ de, dados, res }) => {
    const pessoa = contas.buscarUsuario(de.userId);
    // The donor mark is checked on each download, so losing it hides the sound at once although
    // its name stays in the account.
    const arquivo = (pessoa?.doadorEm && pessoa.somEntrada) || '';
    const caminho = sons.noDisco(arquivo);
    if (!caminho) return semSom();
    const tipo = Sons.tipoDoArquivo(arquivo);
    // O caminho dele é também a versão: pedido por ela, o navegador o guarda por um ano.
    return entregar(res, { raiz: sons.raiz, caminho, tipo, paraSempre: dados.v === arquivo, conferir: true });
  });
}
