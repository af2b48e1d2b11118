/*
 * Checks the ICE server list and its expiry against a fixed clock, which lets the credential be
 * compared as an exact string.
 */
import { expect, test } from 'vitest';
import { buildIceServers, makeTurnCredentials } from './ice.ts';

test('o TURN só entra na lista com endereço e segredo, e a credencial vence em segundos inteiros', () => {
  const base = { stunUrls: ['stun:a', ''], turnUrls: ['', 'turn:b'], turnSecret: 'segredo', now: 1_000_999 };
  // 1,000,999 ms rounds down to 1000 s, and 60 more make 1060, in the username as well.
  expect(buildIceServers({ ...base, turnTtlSeconds: 60 })).toEqual({
    iceServers: [
      { urls: ['stun:a'] },
      { urls: ['turn:b'], username: '1060:quorbel', credential: 'J6nrnZMfkBfgR/YpKBlde1BFK+g=' },
    ],
    expiresAt: 1060,
  });
  for (const falta of [{ turnSecret: '' }, { turnUrls: [] }]) {
    expect(buildIceServers({ ...base, ...falta })).toEqual({ iceServers: [{ urls: ['stun:a'] }], expiresAt: null });
  }
  expect(() => makeTurnCredentials('', 'x', 1, 1)).toThrow('TURN_SECRET ausente');
});
