import { ehRegistro } from '../../protocolo/campos.ts';

type Conteudo =
  | { type: 'offer'; sdp: RTCSessionDescriptionInit }
  /** `oferta`: a origem da que se responde. A conexão que a fez pode já ter dado lugar a outra. */
  | { type: 'answer'; sdp: RTCSessionDescriptionInit; oferta?: string }
  | { type: 'ice'; candidate: RTCIceCandidateInit }
  /** Se quem assiste está olhando: a imagem só é codificada para quem olha. */
  | { type: 'vendo'; vendo: boolean };

/**
 * O que quem transmite e quem assiste se dizem. As mesmas duas conexões podem ter uma tela, uma câmera e outra tela no
 * sentido contrário: `tid` diz de que transmissão se fala.
 */
export type SinalDeTransmissao = Conteudo & { tid?: string };

function lerConteudo({ type, sdp, oferta, candidate, vendo }: Record<string, unknown>): Conteudo | null {
  if (type === 'vendo') return { type, vendo: vendo !== false };
  if (type === 'ice') return ehRegistro(candidate) ? { type, candidate } : null;
  if (type !== 'offer' && type !== 'answer') return null;
  if (!ehRegistro(sdp) || typeof sdp.sdp !== 'string') return null;
  if (type === 'offer') return { type, sdp: { type, sdp: sdp.sdp } };
  return { type, sdp: { type, sdp: sdp.sdp }, ...(typeof oferta === 'string' && { oferta }) };
}

/** O sinal como outra página o mandou; nada quando não é um. */
export function lerSinal(dados: unknown): SinalDeTransmissao | null {
  const conteudo = ehRegistro(dados) ? lerConteudo(dados) : null;
  const tid = ehRegistro(dados) && typeof dados.tid === 'string' ? dados.tid : undefined;
  return conteudo && { ...conteudo, ...(tid !== undefined && { tid }) };
}
