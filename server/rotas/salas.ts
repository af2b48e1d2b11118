/*
 * Registers the routes that list, open, create, change, leave and delete rooms. Most changes
 * follow one path: a service decides, and `responder` either maps its refusal to the route's
 * status or runs the callback that announces the change and shapes the answer. Routes on `naSala`
 * are handed a room already resolved, yet the services still receive the caller's id, since
 * belonging to a room doesn't grant every action in it.
 */
import * as bot from '../../shared/bot-musica.ts';
import type { LinhaDaSala } from '../../shared/protocolo/registros.ts';
import type { DetalheDaSala, SalaNaTrilha, VozDasSalas } from '../../shared/protocolo/rotas.ts';
import { criarFolego } from '../../shared/vez.ts';
import { criado, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** As salas de quem pergunta, e tudo o que a tela de uma delas precisa. */
export function ligarSalas(contexto: Contexto): void {
  const { salas, canais, cargos, amigos, voz, transmissoes, exclusoes, quadro, ganchos, log } = contexto;
  const { comPresenca, escreverDetalhe, euNaSala, naoLidasDa, vozesDaSalaComOlho, transmissoesEm } = contexto;
  const { alcanceDaSala, avisarMembro, avisarPapel, despedir, turnos } = contexto;
  const { daConta, naSala } = quadro;

  daConta.get('/salas', async ({ conta }) => {
    // O que se anunciar enquanto a lista é lida ainda não está nela.
    const marca = ganchos.marcaDe(salas.idsDasSalasDoUsuario(conta.id));
    const naTrilha: SalaNaTrilha[] = [];
    const folego = criarFolego(() => turnos.vez(conta.id));
    for (const sala of salas.listarDoUsuario(conta.id)) {
      // Waiting here lets other work run between rooms, which is why the mark is taken before the
      // loop. A change announced meanwhile leaves the client with an outdated mark, which it can
      // notice, and not a current mark on an old list.
      await folego();
      // Unread counts and broadcasts are worked out from the channels this person can see. `emVoz`
      // joins the participant lists of the room's channels: two people in one and three in another
      // give 5.
      const dela = canais.listarPara(sala.id, conta.id);
      naTrilha.push({
        ...sala,
        naoLidas: naoLidasDa(sala.id, conta.id, dela),
        transmissoes: transmissoesEm(sala.id, dela).length,
        emVoz: Object.values(voz.daSala(sala.id)).flat().length,
      });
    }
    return { marca, salas: naTrilha };
  });

  daConta.get('/voz/salas', ({ conta }) => {
    const comGente: VozDasSalas = {};
    for (const { id } of salas.listarDoUsuario(conta.id)) {
      const vozes = voz.daSala(id);
      // Rooms with nobody in voice are left out of the answer, and their channels and broadcasts
      // aren't looked up.
      if (Object.keys(vozes).length === 0) continue;
      // The key pairs person and channel, so a broadcast in one channel doesn't mark the same
      // person as live in another.
      const aoVivo = new Set(transmissoes.daSala(id).map(({ usuarioId, canalId }) => `${usuarioId} ${canalId}`));
      // Starting from the channels the person can see, and not from `vozes`, keeps hidden ones
      // out. Returning an empty array makes `flatMap` drop channels with no participants.
      comGente[id] = canais.listarPara(id, conta.id).flatMap(({ id: canalId, nome }) => {
        const participantes = vozes[canalId]?.map(({ usuarioId, usuario, cor, avatar, mudo, surdo }) => ({
          usuarioId,
          usuario,
          cor,
          avatar,
          mudo,
          surdo,
          aoVivo: aoVivo.has(`${usuarioId} ${canalId}`),
        }));
        return participantes ? [{ canalId, nome, participantes }] : [];
      });
    }
    return { salas: comGente };
  });

  daConta.post('/salas', ({ conta, dados }) =>
    responder(salas.criar(conta.id, { nome: dados.nome }), 400, ({ sala }) => {
      log('info', 'sala criada', { nome: sala.nome });
      ganchos.aoUsuario(conta.id, 'conta:salas', {});
      return criado({ sala });
    }),
  );

  // Gives null both when the conversation has no other person and when that person's public record
  // isn't found, so callers have one case to handle.
  function dmDe(sala: LinhaDaSala, eu: string): DetalheDaSala['dm'] {
    const outro = amigos.outroDaDm(sala.id, eu);
    const pessoa = outro && amigos.usuarioPublico(outro);
    if (!pessoa) return null;
    return {
      outro: comPresenca(pessoa),
      relacao: amigos.relacao(eu, pessoa.id),
      bloqueada: amigos.dmBloqueada(sala.id),
    };
  }

  naSala.get('/salas/:salaId', ({ conta: { id: eu }, sala, res }) => {
    // This list is reused below for voices and broadcasts, so those parts agree with the channels
    // sent in the same answer.
    const dela = canais.listarPara(sala.id, eu);
    const canalPadrao = canais.padraoDeTexto(sala.id, eu)?.id ?? null;
    // If the person has no default text channel, `canalPadrao` and `lidaAte` are null and
    // `mensagens` is empty, and no history is queried. The test compares key order, so new fields
    // have a place to respect.
    const detalhe = {
      marca: ganchos.marcaDe([sala.id]),
      dm: sala.tipo === 'dm' ? dmDe(sala, eu) : null,
      sala,
      papel: salas.papelDe(sala.id, eu) ?? 'membro',
      botMusica: salas.membros.temBotMusica(sala.id),
      podeFixar: salas.acoes.podeFixar(sala.id, eu),
      canais: dela,
      categorias: canais.listarCategorias(sala.id),
      cargos: cargos.listar(sala.id),
      eu: euNaSala(sala.id, eu),
      canalPadrao,
      lidaAte: canalPadrao ? salas.leituras.leitura(eu, canalPadrao) : null,
      mensagens: canalPadrao ? salas.leituras.historico(sala.id, eu, { canalId: canalPadrao }) : [],
      vozes: vozesDaSalaComOlho(sala.id, eu, dela),
      transmissoes: transmissoesEm(sala.id, dela),
    };
    // The member list isn't part of `detalhe`; it joins the answer through `escreverDetalhe`.
    res.type('json').send(escreverDetalhe(detalhe));
  });

  naSala.post('/salas/:salaId/silenciar', ({ conta, sala, dados }) =>
    responder(salas.silenciar(sala.id, conta.id, dados.silenciada), 400, () => {
      // Silencing is a personal setting, so only the caller's account is told, not the room.
      ganchos.aoUsuario(conta.id, 'conta:salas', {});
      return { ok: true };
    }),
  );

  naSala.patch('/salas/:salaId', ({ conta, sala, dados }) =>
    responder(salas.renomear(sala.id, conta.id, dados.nome), 403, ({ sala: nova }) => {
      ganchos.aoMembrosDaSala(sala.id, 'sala:atualizada', { sala: nova });
      return { sala: nova };
    }),
  );

  naSala.delete('/salas/:salaId', ({ conta, sala, depois }) => {
    // Depois de excluída, ninguém mais sabe quem estava nela.
    const de = alcanceDaSala(sala.id);
    return responder(salas.excluir(sala.id, conta.id), 403, () => {
      ganchos.aoExcluirSala(sala.id, de);
      // The stored messages are removed after the answer: the room is already gone for its
      // members, and a long history doesn't hold up the request.
      depois(() => exclusoes.continuar());
      return { ok: true };
    });
  });

  naSala.get('/salas/:salaId/eu', ({ conta, sala }) => euNaSala(sala.id, conta.id));
  naSala.get('/salas/:salaId/ranking', ({ sala }) => ({ ranking: salas.membros.ranking(sala.id) }));
  naSala.get('/salas/:salaId/membros', ({ sala }) => ({ membros: salas.membros.listarMembros(sala.id) }));

  naSala.delete('/salas/:salaId/membros/:alvoId', ({ conta, sala, de: { alvoId } }) =>
    responder(salas.membros.remover(sala.id, conta.id, alvoId), 403, ({ saiuSozinho }) => {
      despedir(sala.id, alvoId, conta.id);
      return { ok: true, saiuSozinho };
    }),
  );
  // Leaving is a removal in which the caller is both actor and target, so the rule that stops an
  // owner from leaving comes from `remover` as well.
  naSala.post('/salas/:salaId/sair', ({ conta, sala }) =>
    responder(salas.membros.remover(sala.id, conta.id, conta.id), 400, () => {
      despedir(sala.id, conta.id);
      return { ok: true };
    }),
  );
  naSala.post('/salas/:salaId/membros/:alvoId/papel', ({ conta, sala, de: { alvoId }, dados }) =>
    responder(salas.membros.definirPapel(sala.id, conta.id, alvoId, dados.papel), 403, () => {
      avisarPapel(sala.id, alvoId, conta.id);
      return { ok: true };
    }),
  );

  // The bot counts as a member with a fixed id: switching it on is announced like an arrival, and
  // switching it off goes through `despedir` like a departure.
  naSala.post('/salas/:salaId/bot-musica', ({ conta, sala }) =>
    responder(salas.membros.definirBotMusica(sala.id, conta.id, true), 403, ({ ativo }) => {
      avisarMembro(sala.id, bot.ID);
      return { ok: true, ativo };
    }),
  );
  naSala.delete('/salas/:salaId/bot-musica', ({ conta, sala }) =>
    responder(salas.membros.definirBotMusica(sala.id, conta.id, false), 403, ({ ativo }) => {
      despedir(sala.id, bot.ID);
      return { ok: true, ativo };
    }),
  );
}
