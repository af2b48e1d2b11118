import type { Transmissao } from '../../protocolo/registros.ts';
import { sons } from '../sons.ts';

/** O som de uma tela que entra no ar ou sai dele. Câmeras e a própria tela não fazem som. */
export function soarTransmissoes(
  antes: readonly Transmissao[],
  agora: readonly Transmissao[],
  eu: string | null,
): void {
  const algumaSoEm = (lista: readonly Transmissao[], outra: readonly Transmissao[]) =>
    lista.some(
      ({ id, tipo, usuarioId }) => tipo !== 'camera' && usuarioId !== eu && !outra.some((uma) => uma.id === id),
    );
  if (algumaSoEm(agora, antes)) sons.aoVivo();
  else if (algumaSoEm(antes, agora)) sons.transmissaoEncerrou();
}
