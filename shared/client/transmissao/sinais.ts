import { ehRegistro } from '../protocolo/campos.ts';

type Conteudo =
  | { type: 'offer' | 'answer'; sdp: RTCSessionDescriptionInit }
  | { type: 'ice'; candidate: RTCIceCandidateInit }
  /** Se quem assiste está olhando: a imagem só é codificada para quem olha. */
  | { type: 'vendo'; vendo: boolean };

/**
 * O que quem transmite e quem assiste se dizem. As mesmas duas conexões podem ter uma tela, uma câmera e outra tela no
 * sentido contrário: `tid` diz de que transmissão se fala.
 */
export type SinalDeTransmissao = Conteudo & { tid?: string };

function lerConteudo({ type, sdp, candidate, vendo }: Record<string, unknown>): Conteudo | null {
  if (type === 'vendo') return { type, vendo: vendo !== false };
  if (type === 'ice') return ehRegistro(candidate) ? { type, candidate } : null;
  if (type !== 'offer' && type !== 'answer') return null;
  return ehRegistro(sdp) && typeof sdp.sdp === 'string' ? { type, sdp: { type, sdp: sdp.sdp } } : null;
}

/** O sinal como outra página o mandou; nada quando não é um. */
export function lerSinal(dados: unknown): SinalDeTransmissao | null {
  const conteudo = ehRegistro(dados) ? lerConteudo(dados) : null;
  const tid = ehRegistro(dados) && typeof dados.tid === 'string' ? dados.tid : undefined;
  return conteudo && { ...conteudo, ...(tid !== undefined && { tid }) };
}
