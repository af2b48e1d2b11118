/*
 * Checks the cap on connections that have not yet said who they are, and that such a connection
 * ends on a second message or a disconnect. Requests speak Engine.IO long polling by hand, so each
 * packet is under the test's control. Both tests share one server, and the first leaves its /64
 * full, so the second comes from another address.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { subirApi } from '../testes/api.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  api = await subirApi();
});
afterAll(() => api.fechar());

/** Uma sessão de tempo real só com pedidos HTTP, sem nada que se comporte como a página. */
async function pedir(sid = '', corpo?: string, de = '2001:db8::1', cookie = '') {
  const endereco = `${api.url}/socket.io/?EIO=4&transport=polling${sid && `&sid=${sid}`}`;
  const metodo = corpo === undefined ? 'GET' : 'POST';
  const resposta = await fetch(endereco, { method: metodo, body: corpo, headers: { 'x-forwarded-for': de, cookie } });
  return { status: resposta.status, texto: await resposta.text() };
}
const abrir = async (de?: string) => {
  const { status, texto } = await pedir('', undefined, de);
  // The opening packet is a type digit followed by JSON, so the first character is dropped before
  // parsing.
  return { status, sid: status === 200 ? (JSON.parse(texto.slice(1)).sid as string) : '' };
};

test('quem não diz quem é ocupa um lugar do endereço dele, e quem tem conta o devolve', async () => {
  const abertas: string[] = [];
  for (let n = 0; n < 12; n++) {
    // All 600 addresses differ only after the first 64 bits, so they count as one owner.
    const juntas = await Promise.all(Array.from({ length: 50 }, (_, i) => abrir(`2001:db8::${n}:${i}`)));
    abertas.push(...juntas.flatMap(({ sid }) => sid || []));
  }
  expect(abertas.length).toBe(600);
  expect([(await abrir()).status, (await abrir('2001:db8:0:1::1')).status]).toEqual([403, 200]);
  // Um navegador diz quem é já no cookie: a escola inteira volta de uma vez.
  expect((await pedir('', undefined, undefined, `quorbel_sessao=${api.pessoa('bia').token}`)).status).toBe(200);
  const [primeira = ''] = abertas;
  // 4 is an Engine.IO message and the 0 after it a Socket.IO connect.
  await pedir(primeira, `40${JSON.stringify({ token: api.pessoa('ana').token })}`);
  expect((await pedir(primeira)).texto).toMatch(/^40\{"sid"/);
  // One place was freed, so exactly one more opening fits.
  expect([(await abrir()).status, (await abrir()).status]).toEqual([200, 403]);
});

test('uma conexão diz quem é uma vez só, e acaba quando a pessoa sai dela', async () => {
  const de = '10.0.0.9';
  const { sid } = await abrir(de);
  await pedir(sid, Array(20_000).fill('40').join('\x1e'), de).catch(() => {});
  expect((await pedir(sid, undefined, de)).status).toBe(400);

  const { sid: daBia } = await abrir(de);
  await pedir(daBia, `40${JSON.stringify({ token: api.pessoa('bia').token })}`, de);
  await pedir(daBia, '41', de);
  expect((await pedir(daBia, undefined, de)).status).toBe(400);
});
