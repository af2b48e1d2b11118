import { ehRegistro } from './campos.ts';

/** Como o navegador descreve uma ponta da conexão. */
export interface Descricao {
  type: 'offer' | 'answer' | 'pranswer' | 'rollback';
  sdp?: string;
}

/** Um caminho até uma das pontas. */
export interface Candidato {
  candidate?: string;
  sdpMid?: string | null;
  sdpMLineIndex?: number | null;
  usernameFragment?: string | null;
}

/** O que duas pessoas da mesma chamada, ou uma pessoa e o bot de música, se dizem para o som passar de um ao outro. */
export type SinalDeVoz =
  /** `recriar`: a conexão de quem manda é nova, e a de quem recebe já não serve. */
  | { tipo: 'oferta'; sdp: Descricao; recriar?: true }
  /** `oferta`: a origem da que se responde. A conexão que a fez pode já ter dado lugar a outra. */
  | { tipo: 'resposta'; sdp: Descricao; oferta?: string }
  | { tipo: 'ice'; candidate: Candidato }
  /** Quem manda não ouve: o outro lado, que fez a oferta, refaz a conexão. */
  | { tipo: 'reconectar' };

function descricao(recebida: unknown, type: 'offer' | 'answer'): Descricao | null {
  const sdp = ehRegistro(recebida) ? recebida.sdp : recebida;
  return typeof sdp === 'string' ? { type, sdp } : null;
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
export const origemDe = (descricao: Descricao | null): string | undefined =>
  descricao?.sdp?.match(/^o=\S+ (\d+)/m)?.[1];

/** Se uma resposta é à oferta desta conexão. Páginas antigas não dizem a qual respondem. */
export const respondeA = (minha: Descricao | null, { oferta }: { oferta?: string }): boolean =>
  oferta === undefined || oferta === origemDe(minha);

/** O bot de música só manda: a tudo o que recebe ele responde com uma oferta nova. */
export const ehDoBot = (socketId: string): boolean => socketId.startsWith('bot-musica:');
