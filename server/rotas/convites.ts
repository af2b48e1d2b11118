import { numero } from '../../shared/protocolo/campos.ts';
import type { AmigoConvidavel, PreviaDoConvite } from '../../shared/protocolo/rotas.ts';
import { criado, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** Chegar a uma sala: pelo link, ou pelo convite de um amigo. */
export function ligarConvites(contexto: Contexto): void {
  const { salas, amigos, quadro, limites, ganchos, log, comPresenca, avisarMembro, baseDosLinks, entregarMidia } =
    contexto;
  const { aberta, daConta, naSala } = quadro;

  naSala.get('/salas/:salaId/convites', ({ conta, sala }) => ({
    convites: salas.convites.listarConvites(sala.id, conta.id),
  }));

  naSala.post('/salas/:salaId/convites', ({ conta, sala, dados }) => {
    const prazo = numero(dados.expiraEmMs) ?? 0;
    // Nulo é "para sempre"; o que não é um prazo deixa o padrão valer.
    const expiraEmMs = dados.expiraEmMs === null ? null : prazo > 0 ? prazo : undefined;
    // O que não é um número vale zero usos: para o banco, seria um convite sem limite.
    const usosMax = dados.usosMax === null || dados.usosMax === undefined ? null : numero(dados.usosMax) || 0;
    return responder(salas.convites.criarConvite(sala.id, conta.id, { expiraEmMs, usosMax }), 400, ({ convite }) =>
      criado({ convite }),
    );
  });

  naSala.get('/salas/:salaId/convidaveis', ({ conta, sala }) => {
    if (sala.tipo === 'dm') return recusar(404, 'Sala não encontrada.');
    const membros = new Set(salas.idsDosMembros(sala.id));
    const convidaveis = amigos
      .listar(conta.id)
      .amigos.map((amigo): AmigoConvidavel => ({ ...comPresenca(amigo), naSala: membros.has(amigo.id) }));
    return { amigos: convidaveis };
  });

  naSala.post('/salas/:salaId/convidar', ({ conta, sala, dados: { usuarioId = '' }, req }) => {
    if (sala.tipo === 'dm') return recusar(400, 'Conversa direta não tem convite.');
    const cheio = limites.conviteAmigo(conta.id);
    if (cheio) return cheio;
    if (amigos.relacao(conta.id, usuarioId) !== 'amigos') {
      return recusar(400, 'Só dá para convidar quem é seu amigo.');
    }
    if (salas.ehMembro(sala.id, usuarioId)) return recusar(400, 'Essa pessoa já está na sala.');
    const soDele = salas.convites.criarConvite(sala.id, conta.id, { usosMax: 1 });
    // Quem já tem convites demais ainda tem um link que serve a todos, menos a quem foi tirado da sala depois dele.
    const serve = !soDele.ok && salas.expulsaEm(sala.id, usuarioId) === undefined;
    const convite = serve ? salas.convites.criarConvite(sala.id, conta.id) : soDele;
    if (!convite.ok) return recusar(400, convite.erro);
    const dm = amigos.abrirDm(conta.id, usuarioId);
    if (!dm.ok) return recusar(400, dm.erro);
    if (amigos.dmBloqueada(dm.salaId)) return recusar(400, 'Não é possível falar com essa pessoa.');

    const link = `${baseDosLinks(req) ?? ''}/convite/${convite.convite.codigo}`;
    const recado = `Te convidei para a sala "${sala.nome}"! ${link}`;
    return responder(salas.mensagens.enviarMensagem(dm.salaId, conta.id, recado), 400, ({ mensagem }) => {
      amigos.reabrirDm(dm.salaId);
      ganchos.aoNovaMensagem(dm.salaId, mensagem);
      log('info', 'convite a amigo', { sala: sala.id, usuario: conta.usuario });
      return criado({ ok: true });
    });
  });

  daConta.delete('/convites/:codigo', ({ conta, de: { codigo } }) =>
    responder(salas.convites.revogarConvite(codigo, conta.id), 403, () => ({ ok: true })),
  );

  /** Quem só tem o link vê a sala por fora, e mais nada. */
  aberta.get('/convites/:codigo', ({ de: { codigo } }) => {
    // Um link de outro site também pode terminar como um convite.
    if (!salas.convites.buscarConvite(codigo)) return recusar(404, 'Convite inválido.', { codigo: 'desconhecido' });
    return responder(salas.convites.conferirConvite(codigo), 404, ({ convite }) => {
      const { codigo: certo, sala_id: salaId, sala_nome: salaNome, sala_cor: salaCor, sala_icone: salaIcone } = convite;
      const membros = salas.idsDosMembros(salaId).length;
      const previa: PreviaDoConvite = { codigo: certo, salaNome, salaCor, salaIcone, membros };
      return { convite: previa };
    });
  });

  aberta.get('/convites/:codigo/icone', ({ de: { codigo }, dados, res }) => {
    const conferido = salas.convites.conferirConvite(codigo);
    if (!conferido.ok) return recusar(404, conferido.erro);
    return entregarMidia(res, conferido.convite.sala_icone, dados.v);
  });

  daConta.post('/convites/:codigo/aceitar', ({ conta, de: { codigo } }) =>
    responder(salas.convites.aceitarConvite(codigo, conta.id), 400, ({ sala, jaEra }) => {
      if (!jaEra) {
        ganchos.aoUsuario(conta.id, 'conta:salas', {});
        avisarMembro(sala.id, conta.id);
      }
      return { sala, jaEra };
    }),
  );
}
