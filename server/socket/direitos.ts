import type { AvisosDeVoz } from './avisos-de-voz.ts';
import type { Base } from './contexto.ts';
import type { TransmissoesDoTempoReal } from './transmissoes.ts';
import type { VozDoTempoReal } from './voz.ts';

interface Partes {
  avisosDeVoz: AvisosDeVoz;
  voz: VozDoTempoReal;
  telas: TransmissoesDoTempoReal;
}

/** Um direito que acaba leva na hora a chamada e as transmissões que estavam de pé sobre ele. */
export function criarConferencia(base: Base, { avisosDeVoz, voz: chamadas, telas }: Partes) {
  const { canais, amigos, voz, transmissoes } = base;
  const { avisarVoz } = avisosDeVoz;

  /** As regras, os cargos ou os papéis da sala mudaram, ou um bloqueio fechou a conversa. */
  return function conferirDireitos(salaId: string): void {
    const vozes = Object.entries(voz.daSala(salaId));
    const comTela = transmissoes.canaisDaSala(salaId);
    const emUso = new Set([...vozes.map(([canalId]) => canalId), ...comTela]);
    const impedidos = canais.impedidosNaVoz(salaId, emUso, 'acessar');
    const fechada = emUso.size > 0 && amigos.dmBloqueada(salaId);
    const perdeu = (canalId: string | null, usuarioId: string): boolean =>
      fechada || impedidos.get(canalId ?? '')?.has(usuarioId) === true;

    for (const [canalId, pessoas] of vozes) {
      const fora = pessoas.flatMap(({ socketId, usuarioId }) => (perdeu(canalId, usuarioId) ? socketId : []));
      if (fora.length > 0) chamadas.tirarDaVoz(fora, { motivo: 'sem-acesso' });
      // Quem passou a ver o canal ainda não sabe quem está nele.
      else avisarVoz(canalId, salaId);
    }
    // As que esperavam o dono, e as de quem voltou de uma queda sem voltar à voz.
    telas.encerrarTodas((outra) => outra.salaId === salaId && perdeu(outra.canalId, outra.usuarioId));
    // A todos: quem deixou de ver um canal ainda mostra o que se transmitia nele.
    if (comTela.length > 0) telas.avisarTransmissoes(salaId);
  };
}
