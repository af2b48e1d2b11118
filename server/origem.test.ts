/*
 * Runs a table of settings, headers and `Origin` values through `loadConfig` and `podeUsarCookie`,
 * comparing each answer with the expected one. The rows cover direct access, forwarded headers, a
 * public address and allowed origins.
 */
import { expect, test } from 'vitest';
import { loadConfig } from '../shared/config.ts';
import { podeUsarCookie } from './origem.ts';

test('só uma página nossa, ou de uma origem escolhida, fala com o cookie de quem a visita', () => {
  const NOSSA = { PUBLIC_URL: 'https://chat.test/quorbel' };
  const AMIGA = { ALLOWED_ORIGINS: 'https://amiga.test' };
  const direto = { host: 'chat.test:3000' };
  // Only the first forwarded host counts: `chat.test` passes over https, `interno` does not. The
  // forwarded `https` also rules out plain http, and `TRUST_PROXY: '0'` leaves just `host` to
  // match.
  const trocado = { host: '127.0.0.1:3000', 'x-forwarded-host': 'chat.test, interno', 'x-forwarded-proto': 'https' };
  const casos: [Record<string, string>, Record<string, string>, string | undefined, boolean][] = [
    [{}, direto, undefined, true],
    [{}, direto, 'http://chat.test:3000', true],
    [{}, direto, 'https://chat.test:3000', true],
    [{}, direto, 'http://chat.test:3001', false],
    [{}, direto, 'http://outro.chat.test:3000', false],
    [{}, direto, 'null', false],
    [{}, {}, 'http://', false],
    [{}, { host: 'chat.test:443' }, 'https://chat.test', true],
    [{}, trocado, 'https://chat.test', true],
    [{}, trocado, 'http://chat.test', false],
    [{}, trocado, 'https://interno', false],
    [{ TRUST_PROXY: '0' }, trocado, 'https://chat.test', false],
    [NOSSA, { host: '127.0.0.1:3000' }, 'https://chat.test', true],
    [NOSSA, { host: '127.0.0.1:3000' }, 'https://blog.chat.test', false],
    [AMIGA, direto, 'https://amiga.test', true],
    [AMIGA, direto, 'http://chat.test:3000', true],
    [AMIGA, direto, 'https://fora.test', false],
    [{ ALLOWED_ORIGINS: '*' }, direto, 'https://fora.test', true],
  ];
  for (const [ambiente, headers, origin, pode] of casos) {
    const caso = JSON.stringify([ambiente, headers, origin]);
    // A missing origin adds no key at all, like a request without the header; `caso` identifies
    // the row that failed.
    expect(podeUsarCookie({ ...headers, ...(origin && { origin }) }, loadConfig(ambiente)), caso).toBe(pode);
  }
});
