/*
 * Checks criarEnvioUnico against an array that plays the server, where a send can be lost on the
 * way or arrive without an answer. All cases share one sender, so what a failure leaves behind
 * carries into the next call.
 */
import { expect, test } from 'vitest';
import { criarEnvioUnico } from './envio-unico.ts';

test('o que falhou só se manda de novo se não tinha chegado', async () => {
  const mural: { id: number; texto: string }[] = [{ id: 1, texto: 'oi' }];
  const enviar = criarEnvioUnico();
  const publicar = (texto: string, { responde = true, chega = true } = {}) =>
    enviar({
      partes: [texto],
      depoisDe: mural.length,
      procurar: async (depoisDe) => mural.find((um) => um.id > depoisDe && um.texto === texto),
      async mandar() {
        const novo = { id: mural.length + 1, texto };
        if (chega) mural.push(novo);
        if (!responde) throw new Error();
        return novo;
      },
    }).then(
      ({ id }) => id,
      () => 'falhou',
    );
  const perdido = { responde: false, chega: false };
  const semResposta = { responde: false };

  // O mesmo texto, que já estava lá de antes ou que já teve resposta, é outro envio.
  expect([await publicar('oi', semResposta), await publicar('oi'), await publicar('oi')]).toEqual(['falhou', 2, 3]);
  expect([await publicar('a', perdido), await publicar('a')]).toEqual(['falhou', 4]);
  // The first b never arrives, so the second finds nothing after id 4, stores 5 and loses the
  // answer. The third finds 5 and sends nothing.
  expect([await publicar('b', perdido), await publicar('b', semResposta), await publicar('b')]).toEqual([
    'falhou',
    'falhou',
    5,
  ]);
});
