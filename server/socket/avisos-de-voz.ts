import type { ParticipanteNaLista } from '../../shared/protocolo/registros.ts';
import type { ParticipanteDaSala } from '../../shared/voz.ts';
import { ehCheia, juntarNaSala } from '../sala-cheia.ts';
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
  const avisarVozNaTrilha = juntarNaSala(base, 'gente em voz', (salaId) => {
    const emVoz = Object.values(voz.daSala(salaId)).reduce((soma, canal) => soma + canal.length, 0);
    if (emVoz === (vozPorSala.get(salaId) ?? 0)) return;
    if (emVoz > 0) vozPorSala.set(salaId, emVoz);
    else vozPorSala.delete(salaId);
    if (!salas.ehDm(salaId)) aoMembrosDaSala(salaId, 'sala:voz', { emVoz });
  });

  /** Quem está no canal, e quem assiste a uma tela agora. */
  const participantesNaLista = (canalId: string): ParticipanteNaLista[] =>
    voz.doCanal(canalId).map((pessoa) => ({ ...pessoa, assistindo: transmissoes.estaAssistindo(pessoa.socketId) }));

  /** Quem está na chamada a segue de qualquer tela. Com `saidos`, a lista vai só a ela e a eles, e não à sala. */
  function mostrarVoz(salaId: string, canalId: string, saidos?: readonly ParticipanteDaSala[]): void {
    const participantes = participantesNaLista(canalId);
    const mais = [...participantes, ...(saidos ?? [])].map(({ socketId }) => socketId);
    const destino = paraOCanal(salaId, canalId, { passo: 'ver', mais, soMais: saidos !== undefined });
    destino.emit('voz:estado', { salaId, canalId, participantes });
  }
  const mostrarNaSala = juntarNaSala(base, 'lista da voz', (salaId, canalId) => mostrarVoz(salaId, canalId));

  /** A chamada e quem acaba de sair dela não esperam pela vez da sala. */
  function avisarVoz(canalId: string, salaId: string, saidos: readonly ParticipanteDaSala[] = []): void {
    if (!mostrarNaSala(salaId, canalId)) mostrarVoz(salaId, canalId, saidos);
    avisarVozNaTrilha(salaId);
  }

  /** Quem acabou de sair do registro, de um canal só. Muita gente de uma vez não lê a sala uma vez por pessoa. */
  function avisarSaidaDaVoz(canalId: string, salaId: string, saidos: readonly ParticipanteDaSala[]): void {
    // Numa sala cheia, a quem só a olha basta a lista.
    const quemVe = ehCheia(salas, salaId) ? null : paraOCanal(salaId, canalId, { passo: 'ver' });
    for (const { socketId } of saidos) {
      for (const { socketId: outro } of voz.doCanal(canalId)) aConexao(outro).emit('voz:saiu', { canalId, socketId });
      quemVe?.emit('voz:saiu', { canalId, socketId });
    }
    avisarVoz(canalId, salaId, saidos);
    for (const { afk, usuarioId } of saidos) if (afk) presenca.avisarPresencaDeTodoJeito(usuarioId);
    ligacaoDireta.aoSairDaVoz(salaId, canalId);
    for (const saido of saidos) musica?.aoSairDaVoz(saido);
  }

  return { avisarVoz, avisarVozNaTrilha, avisarSaidaDaVoz };
}

export type AvisosDeVoz = ReturnType<typeof criarAvisosDeVoz>;
