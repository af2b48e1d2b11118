/*
 * Registers the routes that list, create, order, change and delete a room's channels, topics and
 * categories. A handler finds the channel or category as the person may reach it, calls canais,
 * which decides on permission and makes the change, and then has the new list sent through the
 * notices in the context. What cannot be reached answers 404, and a change that canais refuses
 * answers with the status given beside the call. The notice always follows the change, since the
 * list is read again when it is sent.
 */
import { id } from '../../shared/protocolo/campos.ts';
import type { LinhaDeCanal } from '../../shared/protocolo/registros.ts';
import { criado, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** Os canais e as categorias de uma sala. Cada mudança chega a cada membro como ele a pode ver. */
export function ligarCanais(contexto: Contexto): void {
  const { salas, canais, exclusoes, quadro, ganchos, log, vozesDaSalaComOlho } = contexto;
  const { avisarCanais, avisarCanalExcluido } = contexto;
  const { daConta, naSala } = quadro;
  const semCanal = () => recusar(404, 'Canal não encontrado.');

  naSala.get('/salas/:salaId/canais', ({ conta, sala }) => {
    // The list is read once and passed on, so the voices cover exactly the channels in the same
    // answer and the lookup is not repeated by the default argument.
    const dela = canais.listarPara(sala.id, conta.id);
    return { canais: dela, vozes: vozesDaSalaComOlho(sala.id, conta.id, dela) };
  });

  naSala.post('/salas/:salaId/canais', ({ conta, sala, dados: { permissoes, ...dados } }) =>
    responder(canais.criar(sala.id, conta.id, dados), 403, ({ canal }) => {
      // Permissions were taken out of dados above because they need the id of a channel that
      // already exists. Without them fechado is undefined and the channel stays as criar made it.
      const fechado = permissoes && canais.definirPermissoes(canal.id, conta.id, permissoes);
      if (fechado && !fechado.ok) {
        // Um canal pedido só para alguns não pode ficar aberto a todos.
        canais.excluir(canal.id, conta.id);
        return recusar(403, fechado.erro);
      }
      log('info', 'canal criado', { sala: sala.id, nome: canal.nome, tipo: canal.tipo });
      // Reached only once the permissions have been accepted, so a channel that was undone above
      // is neither logged nor announced.
      avisarCanais(sala.id, conta.id);
      return criado({ canal });
    }),
  );

  naSala.post('/salas/:salaId/canais/ordem', ({ conta, sala, dados }) =>
    responder(canais.reordenar(sala.id, conta.id, dados.ordem), 403, ({ canais: todos }) => {
      avisarCanais(sala.id, conta.id);
      return { canais: todos };
    }),
  );

  daConta.post('/canais/:canalId/topicos', ({ conta, de: { canalId }, dados }) => {
    const pai = canais.doMembro(canalId, conta.id);
    // Someone outside the room gets the same 404 as for an id that does not exist, so the answer
    // does not reveal the channel.
    if (!pai) return semCanal();
    return responder(canais.criarTopico(pai.id, conta.id, dados.nome), 400, ({ canal }) => {
      log('info', 'tópico criado', { sala: pai.sala_id, canal: pai.nome });
      avisarCanais(pai.sala_id, conta.id);
      return criado({ canal });
    });
  });

  /** Um passo de cada vez, só os que vieram. Uma recusa no meio deixa valer o que já foi feito. */
  daConta.patch('/canais/:canalId', ({ conta, de: { canalId }, dados }) => {
    // Starts as the current row, so that a body with nothing to change still has a channel to
    // return and a room to notify.
    let canal: LinhaDeCanal | undefined = canais.doMembro(canalId, conta.id);
    if (!canal) return semCanal();
    const { nome, categoriaId, permissoes } = dados;
    // Each entry is either a function still to be called or a falsy value for a field that did not
    // come. Absent and empty differ for the category: undefined leaves it alone, while null takes
    // the channel out of its category.
    const passos = [
      nome !== undefined && (() => canais.renomear(canalId, conta.id, nome)),
      categoriaId !== undefined &&
        (() => canais.definirCategoria(canalId, conta.id, categoriaId ? id(categoriaId) : null)),
      permissoes && (() => canais.definirPermissoes(canalId, conta.id, permissoes)),
    ];
    for (const passo of passos) {
      const resultado = passo ? passo() : null;
      if (resultado && !resultado.ok) return recusar(403, resultado.erro);
      // Each step returns the row after its change, so the last one to run gives the answer; a
      // skipped step keeps the row from before.
      canal = resultado?.canal ?? canal;
    }
    // Only new permissions change who may see or enter, so a rename or a move between categories
    // does not need this hook. It runs before the list goes out.
    if (permissoes) ganchos.aoMudarDireitos(canal.sala_id);
    avisarCanais(canal.sala_id, conta.id);
    return { canal };
  });

  daConta.delete('/canais/:canalId', ({ conta, de: { canalId }, depois }) => {
    if (!canais.doMembro(canalId, conta.id)) return semCanal();
    return responder(canais.excluir(canalId, conta.id), 403, ({ canal }) => {
      // Must come before the notice: whoever is in the voice channel has to hear that it ended
      // before receiving a list without it.
      ganchos.aoExcluirCanal(canalId, canal.sala_id);
      avisarCanalExcluido(canal.sala_id, canalId, conta.id);
      // The answer does not wait for the remaining deletion work, which is handed to depois.
      depois(() => exclusoes.continuar());
      return { ok: true };
    });
  });

  naSala.post('/salas/:salaId/categorias', ({ conta, sala, dados }) =>
    responder(canais.criarCategoria(sala.id, conta.id, dados.nome), 403, ({ categoria }) => {
      avisarCanais(sala.id, conta.id);
      return criado({ categoria });
    }),
  );

  /** A categoria do caminho, para quem participa da sala dela. */
  function categoriaDe(categoriaId: string | undefined, usuarioId: string) {
    const categoria = canais.buscarCategoria(categoriaId);
    // With no category found, both branches give undefined, so an unknown id and a room the person
    // is not in end in the same 404.
    return salas.ehMembro(categoria?.sala_id, usuarioId) ? categoria : undefined;
  }
  const semCategoria = () => recusar(404, 'Categoria não encontrada.');

  daConta.patch('/categorias/:categoriaId', ({ conta, de, dados }) => {
    const categoria = categoriaDe(de.categoriaId, conta.id);
    if (!categoria) return semCategoria();
    // The result is renamed to nova so that categoria still means the row found above, whose
    // sala_id says which room to notify.
    return responder(canais.renomearCategoria(categoria.id, conta.id, dados.nome), 403, ({ categoria: nova }) => {
      avisarCanais(categoria.sala_id, conta.id);
      return { categoria: nova };
    });
  });
  daConta.delete('/categorias/:categoriaId', ({ conta, de }) => {
    const categoria = categoriaDe(de.categoriaId, conta.id);
    if (!categoria) return semCategoria();
    return responder(canais.excluirCategoria(categoria.id, conta.id), 403, () => {
      avisarCanais(categoria.sala_id, conta.id);
      return { ok: true };
    });
  });
  daConta.post('/categorias/:categoriaId/mover', ({ conta, de, dados }) => {
    const categoria = categoriaDe(de.categoriaId, conta.id);
    if (!categoria) return semCategoria();
    // Only ok goes back: the new order reaches the person who moved it through the channel list,
    // which carries the categories too.
    return responder(canais.moverCategoria(categoria.id, conta.id, dados.direcao), 403, () => {
      avisarCanais(categoria.sala_id, conta.id);
      return { ok: true };
    });
  });
}
