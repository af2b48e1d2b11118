import { ehRegistro } from '../../protocolo/campos.ts';

/** O que duas pessoas da mesma chamada se dizem para o som passar de uma à outra. */
export type SinalDeVoz =
  /** `recriar`: a conexão de quem manda é nova, e a de quem recebe já não serve. */
  | { tipo: 'oferta'; sdp: RTCSessionDescriptionInit; recriar?: true }
  /** `oferta`: a origem da que se responde. A conexão que a fez pode já ter dado lugar a outra. */
  | { tipo: 'resposta'; sdp: RTCSessionDescriptionInit; oferta?: string }
  | { tipo: 'ice'; candidate: RTCIceCandidateInit }
  /** Quem manda não ouve: o outro lado, que fez a oferta, refaz a conexão. */
  | { tipo: 'reconectar' };

function descricao(sdp: unknown, type: 'offer' | 'answer'): RTCSessionDescriptionInit | null {
  return ehRegistro(sdp) && typeof sdp.sdp === 'string' ? { type, sdp: sdp.sdp } : null;
}

/** O sinal como outra página o mandou; nada quando não é um. */
export function lerSinal(dados: unknown): SinalDeVoz | null {
  if (!ehRegistro(dados)) return null;
  if (dados.tipo === 'reconectar') return { tipo: 'reconectar' };
  if (dados.tipo === 'ice') return ehRegistro(dados.candidate) ? { tipo: 'ice', candidate: dados.candidate } : null;
  if (dados.tipo === 'resposta') {
    const sdp = descricao(dados.sdp, 'answer');
    return sdp && { tipo: 'resposta', sdp, ...(typeof dados.oferta === 'string' && { oferta: dados.oferta }) };
  }
  if (dados.tipo !== 'oferta') return null;
  const sdp = descricao(dados.sdp, 'offer');
  return sdp && { tipo: 'oferta', sdp, ...(dados.recriar === true && { recriar: true }) };
}

/** Muda quando o outro lado fez uma conexão nova, e fica quando ele só procura outro caminho. */
export const origemDe = (descricao: RTCSessionDescriptionInit | null): string | undefined =>
  descricao?.sdp?.match(/^o=\S+ (\d+)/m)?.[1];

/** Se uma resposta é à oferta desta conexão. Páginas antigas não dizem a qual respondem. */
export const respondeA = (minha: RTCSessionDescriptionInit | null, { oferta }: { oferta?: string }): boolean =>
  oferta === undefined || oferta === origemDe(minha);

/** O bot de música só manda: a tudo o que recebe ele responde com uma oferta nova. */
export const ehDoBot = (socketId: string): boolean => socketId.startsWith('bot-musica:');
