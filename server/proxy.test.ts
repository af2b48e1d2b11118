/*
 * Checks, through a real nginx, that login attempts are counted by the caller's real address and
 * not by the one its headers claim.
 */
import { expect, test } from 'vitest';
import { subirProxy, temNginx } from '../testes/proxy.ts';
import { subirServidor } from '../testes/servidor.ts';

test.skipIf(!temNginx())('um endereço inventado atrás do proxy não ganha tentativas (pede nginx)', async () => {
  const servidor = await subirServidor({ LOGIN_BURST: '2', LOGIN_PER_SEC: '0' });
  const proxy = await subirProxy(servidor.porta);
  const tentar = async (de: string) => {
    const resposta = await fetch(`${proxy.url}/api/auth/entrar`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'x-forwarded-for': de, 'x-real-ip': de, forwarded: `for=${de}` },
      body: '{"email":"a@x.test","senha":"errada"}',
    });
    return resposta.status;
  };
  // The calls run one after another. With a burst of 2 and no refill, the first two reach the
  // password check and the third gets 429, though each claims a different address.
  expect([await tentar('10.0.0.1'), await tentar('10.0.0.2'), await tentar('10.0.0.3')]).toEqual([401, 401, 429]);
  await proxy.parar();
  await servidor.parar();
});
