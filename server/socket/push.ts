/*
 * Sends a push notice about a new message to members with no connection, passing over those who
 * silenced the room or were notified about it less than 15 seconds ago.
 */
import type { ResumoDeNotificacao } from '../../shared/protocolo/registros.ts';
import type { Base } from './contexto.ts';

const ENTRE_AVISOS_MS = 15_000;
const MAX_LEMBRADOS = 5000;

/** Leva uma mensagem nova a quem não tem nenhuma página aberta. Uma conversa animada avisa de vez em quando. */
export function criarAvisosDePush({ push, salas, conexoes, config, agora }: Base) {
  /** Pessoa e sala → o último aviso. */
  const ultimos = new Map<string, number>();

  return function avisarAusentes(membros: readonly string[], { salaId, sala, canal, mensagem }: ResumoDeNotificacao) {
    const ausentes = push.ativo ? membros.filter((id) => !conexoes.tem(id)) : [];
    if (ausentes.length === 0) return;
    const silenciaram = salas.silenciaramASala(salaId);
    const ehDm = sala.tipo === 'dm';
    const onde = ehDm ? '' : ` em ${sala.nome}${canal ? ` #${canal.nome}` : ''}`;
    const aviso = {
      titulo: mensagem.usuario + onde,
      corpo: mensagem.texto || 'Mandou uma mensagem.',
      url: `${config.publicUrl}/app?${ehDm ? 'dm' : 'sala'}=${encodeURIComponent(salaId)}`,
      tag: `sala-${salaId}`,
    };
    for (const id of ausentes) {
      const chave = `${id}|${salaId}`;
      // Without an earlier notice the difference is infinite, so the first one goes out. Only a
      // notice sent records the time.
      if (silenciaram.has(id) || agora() - (ultimos.get(chave) ?? Number.NEGATIVE_INFINITY) < ENTRE_AVISOS_MS) continue;
      ultimos.set(chave, agora());
      push.enviar(id, aviso);
    }
    // Keeps memory bounded; forgetting everything means that someone may be notified again before
    // the 15 seconds are up.
    if (ultimos.size > MAX_LEMBRADOS) ultimos.clear();
  };
}
