/*
 * Builds the list of ICE servers for a WebRTC client. STUN addresses go in as they are; TURN
 * addresses go in with a temporary credential signed from the shared secret, whose expiry is
 * returned beside the list.
 */
import { createHmac } from 'node:crypto';

export interface ServidorIce {
  urls: string[];
  username?: string;
  credential?: string;
}

/** Uma credencial que o TURN confere com o mesmo segredo, sem lista de usuários, e que vence sozinha. */
export function makeTurnCredentials(secret: string, name: string, ttlSeconds: number, now: number) {
  if (!secret) throw new Error('TURN_SECRET ausente');
  const expiresAt = Math.floor(now / 1000) + ttlSeconds;
  // The expiry is part of the signed text, so altering it breaks the match with the credential.
  const username = `${expiresAt}:${name}`;
  return { username, credential: createHmac('sha1', secret).update(username).digest('base64'), expiresAt };
}

interface Opcoes {
  stunUrls: readonly string[];
  turnUrls: readonly string[];
  turnSecret: string;
  turnTtlSeconds?: number;
  name?: string;
  now?: number;
}

export function buildIceServers(opcoes: Opcoes): { iceServers: ServidorIce[]; expiresAt: number | null } {
  const { turnSecret, turnTtlSeconds = 43_200, name = 'quorbel', now = Date.now() } = opcoes;
  const stun = opcoes.stunUrls.filter(Boolean);
  const turn = opcoes.turnUrls.filter(Boolean);
  const iceServers: ServidorIce[] = stun.length > 0 ? [{ urls: stun }] : [];
  // Without TURN there is nothing to expire. Leaving here also keeps an empty secret from making
  // makeTurnCredentials throw.
  if (turn.length === 0 || !turnSecret) return { iceServers, expiresAt: null };
  const { username, credential, expiresAt } = makeTurnCredentials(turnSecret, name, turnTtlSeconds, now);
  iceServers.push({ urls: turn, username, credential });
  return { iceServers, expiresAt };
}
