import type { ParticipanteNaLista } from '../../shared/protocolo/registros.ts';
import type { ParticipanteDaSala } from '../../shared/voz.ts';
import type { Base } from './contexto.ts';
import type { LigacaoDireta } from './ligacao-direta.ts';
import type { Presenca } from './presenca.ts';

interface Partes {
  presenca: Presenca;
  ligacaoDireta: LigacaoDireta;
}

/** O que as telas sabem de quem está em voz. */
export function criarAvisosDeVoz(base: Base, { presenca, ligacaoDireta }: Partes) {
  const { salas, voz, musica, transmissoes, aConexao, aoMembrosDaSala, paraOCanal } = base;
  const vozPorSala = new Map<string, number>();

  /** A trilha mostra a todos os membros quanta gente está em voz; por isso, só uma mudança no número sai. */
  function avisarVozNaTrilha(salaId: string): void {
    const emVoz = Object.values(voz.daSala(salaId)).reduce((soma, canal) => soma + canal.length, 0);
    if (emVoz === (vozPorSala.get(salaId) ?? 0)) return;
    if (emVoz > 0) vozPorSala.set(salaId, emVoz);
    else vozPorSala.delete(salaId);
    if (!salas.ehDm(salaId)) aoMembrosDaSala(salaId, 'sala:voz', { emVoz });
  }

  /** Quem está no canal, e quem assiste a uma tela agora. */
  const participantesNaLista = (canalId: string): ParticipanteNaLista[] =>
    voz.doCanal(canalId).map((pessoa) => ({ ...pessoa, assistindo: transmissoes.estaAssistindo(pessoa.socketId) }));

  function avisarVoz(canalId: string, salaId: string): void {
    const participantes = participantesNaLista(canalId);
    // Quem está na chamada a segue de qualquer tela.
    const mais = participantes.map(({ socketId }) => socketId);
    paraOCanal(salaId, canalId, { passo: 'ver', mais }).emit('voz:estado', { salaId, canalId, participantes });
    avisarVozNaTrilha(salaId);
  }

  /** Quem acabou de sair do registro, de um canal só. Muita gente de uma vez não lê a sala uma vez por pessoa. */
  function avisarSaidaDaVoz(canalId: string, salaId: string, saidos: readonly ParticipanteDaSala[]): void {
    const quemVe = paraOCanal(salaId, canalId, { passo: 'ver' });
    for (const { socketId } of saidos) {
      for (const { socketId: outro } of voz.doCanal(canalId)) aConexao(outro).emit('voz:saiu', { canalId, socketId });
      quemVe.emit('voz:saiu', { canalId, socketId });
    }
    avisarVoz(canalId, salaId);
    for (const { afk, usuarioId } of saidos) if (afk) presenca.avisarPresencaDeTodoJeito(usuarioId);
    ligacaoDireta.aoSairDaVoz(salaId, canalId);
    for (const saido of saidos) musica?.aoSairDaVoz(saido);
  }

  return { avisarVoz, avisarVozNaTrilha, avisarSaidaDaVoz };
}

export type AvisosDeVoz = ReturnType<typeof criarAvisosDeVoz>;
