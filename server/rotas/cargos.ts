/*
 * Connects the HTTP routes for roles and nicknames to the role rules, and tells the room after a
 * change. Routes under a room receive the room already resolved, while those that start from a
 * role id must first find the role and check that the caller belongs to its room. The rules decide
 * whether the change is allowed; a refusal answers 403 and sends no notice.
 */
import { criado, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** Os cargos de uma sala, quem os tem, e os apelidos. */
export function ligarCargos({ salas, cargos, quadro, avisarCargos, avisarMembro }: Contexto): void {
  const { daConta, naSala } = quadro;

  naSala.post('/salas/:salaId/cargos', ({ conta, sala, dados }) =>
    responder(cargos.criar(sala.id, conta.id, dados), 403, ({ cargo }) => {
      avisarCargos(sala.id, conta.id);
      return criado({ cargo });
    }),
  );

  /** O cargo do caminho, para quem participa da sala dele. */
  function cargoDe(cargoId: string | undefined, usuarioId: string) {
    const cargo = cargos.buscar(cargoId);
    return salas.ehMembro(cargo?.sala_id, usuarioId) ? cargo : undefined;
  }
  const semCargo = () => recusar(404, 'Cargo não encontrado.');

  daConta.patch('/cargos/:cargoId', ({ conta, de, dados }) => {
    const cargo = cargoDe(de.cargoId, conta.id);
    if (!cargo) return semCargo();
    return responder(cargos.editar(cargo.id, conta.id, dados), 403, ({ cargo: novo }) => {
      avisarCargos(cargo.sala_id, conta.id);
      return { cargo: novo };
    });
  });
  daConta.delete('/cargos/:cargoId', ({ conta, de }) => {
    const cargo = cargoDe(de.cargoId, conta.id);
    if (!cargo) return semCargo();
    return responder(cargos.excluir(cargo.id, conta.id), 403, () => {
      // The room id comes from the row read before the deletion, when the role still existed.
      avisarCargos(cargo.sala_id, conta.id);
      return { ok: true };
    });
  });
  daConta.post('/cargos/:cargoId/mover', ({ conta, de, dados }) => {
    const cargo = cargoDe(de.cargoId, conta.id);
    if (!cargo) return semCargo();
    return responder(cargos.mover(cargo.id, conta.id, dados.direcao), 403, () => {
      avisarCargos(cargo.sala_id, conta.id);
      return { ok: true };
    });
  });

  naSala.post('/salas/:salaId/membros/:alvoId/cargos', ({ conta, sala, de: { alvoId }, dados }) =>
    responder(cargos.atribuir(sala.id, conta.id, alvoId, dados.cargoId ?? '', dados.sim === true), 403, () => {
      avisarCargos(sala.id, conta.id, alvoId);
      return { ok: true };
    }),
  );
  naSala.post('/salas/:salaId/membros/:alvoId/apelido', ({ conta, sala, de: { alvoId }, dados }) =>
    responder(cargos.definirApelido(sala.id, conta.id, alvoId, dados.apelido), 403, ({ apelido }) => {
      avisarMembro(sala.id, alvoId, conta.id);
      return { ok: true, apelido };
    }),
  );
}
