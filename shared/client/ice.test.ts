/*
 * Tests how the ICE list is shared, renewed and replaced by the built-in one on failure. Fake
 * timers move the clock and a stubbed fetch counts the requests, so hours pass in an instant.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { criarIce } from './ice.ts';

const buscar = vi.fn();
const iceServers = [{ urls: 'turn:x' }];
const em = (segundos: number) => Math.floor(Date.now() / 1000) + segundos;

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', buscar.mockReset());
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('um pedido serve a todos até pouco antes de as senhas vencerem', async () => {
  buscar.mockImplementation(async () => Response.json({ iceServers, expiresAt: em(43_200) }));
  const obter = criarIce('/quorbel');
  const [uma, outra] = await Promise.all([obter(), obter()]);
  expect(uma).toEqual({ iceServers });
  expect(outra).toBe(uma);
  // Renewal is due 300 seconds before expiry. At 302 the list still holds, with room for the
  // fraction of a second that em rounds off; 3 seconds more pass the mark.
  vi.advanceTimersByTime((43_200 - 302) * 1000);
  await obter();
  expect(buscar).toHaveBeenCalledOnce();
  expect(buscar.mock.calls[0]?.[0]).toBe('/quorbel/api/ice');
  vi.advanceTimersByTime(3000);
  await obter();
  expect(buscar).toHaveBeenCalledTimes(2);
});

test('sem a lista do servidor vale a pública, por um minuto', async () => {
  const falhas = [
    () => Promise.reject(new Error('sem rede')),
    async () => new Response('', { status: 500 }),
    async () => Response.json({ iceServers: [] }),
  ];
  for (const falhar of falhas) {
    // Only the first request fails; the next would succeed, so the wait alone decides which list
    // comes back.
    buscar.mockImplementationOnce(falhar).mockImplementation(async () => Response.json({ iceServers }));
    const obter = criarIce('');
    expect((await obter()).iceServers?.[0]?.urls).toHaveLength(2);
    vi.advanceTimersByTime(59_000);
    expect(await obter()).not.toEqual({ iceServers });
    vi.advanceTimersByTime(1000);
    expect(await obter()).toEqual({ iceServers });
  }
});
