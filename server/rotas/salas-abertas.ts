/*
 * Registers the routes through which rooms are listed publicly, joined directly and given their
 * listing settings. The work is done by `vitrine`; `responder` turns its refusal into an error
 * status, and sockets are told only once an operation is accepted.
 */
import { responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** As salas que aceitam quem quiser entrar, sem convite. */
export function ligarSalasAbertas(contexto: Contexto): void {
  const { comunidade, voz, quadro, ganchos, log, avisarMembro, entregarMidia } = contexto;
  const { vitrine } = comunidade;
  const { daConta, naSala } = quadro;

  daConta.get('/comunidade/salas', ({ conta, dados }) => ({
    salas: vitrine.salasAbertas(conta.id, dados).map((sala) => ({
      ...sala,
      emVoz: Object.values(voz.daSala(sala.id)).flat().length,
    })),
  }));
  daConta.get('/comunidade/salas/:salaId/icone', ({ de, dados, res }) =>
    entregarMidia(res, vitrine.salaAberta(de.salaId)?.icone, dados.t),
  );
  daConta.post('/comunidade/salas/:salaId/entrar', ({ conta, de }) =>
    responder(vitrine.entrar(de.salaId, conta.id), 400, ({ sala, jaEra }) => {
      // Entering a room one already belongs to is accepted too, but then nobody is notified and
      // nothing is logged; `jaEra` tells the caller which case it was.
      if (!jaEra) {
        ganchos.aoUsuario(conta.id, 'conta:salas', {});
        avisarMembro(sala.id, conta.id);
        log('info', 'entrou por sala aberta', { sala: sala.id, usuario: conta.usuario });
      }
      return { sala, jaEra };
    }),
  );

  naSala.post('/salas/:salaId/vitrine', ({ conta, sala: { id }, dados }) =>
    responder(vitrine.definirVitrine(id, conta.id, dados), 403, ({ sala }) => {
      ganchos.aoMembrosDaSala(id, 'sala:atualizada', { sala });
      log('info', 'vitrine da sala', { sala: id, publica: sala.publica });
      return { sala };
    }),
  );
}
