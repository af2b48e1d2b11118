/*
 * Checks that founder status follows the configured e-mail to whichever account owns it. The tests
 * share one in-memory database and the module-level state of fundador, so that state is reset
 * after each of them.
 */
import { afterEach, expect, test } from 'vitest';
import { Contas } from './contas/index.ts';
import type { Banco } from './db/banco.ts';
import { abrir } from './db/index.ts';
import * as fundador from './fundador.ts';

const db = abrir(':memory:');
const contas = new Contas(db);

async function criar(email: string): Promise<string> {
  const criada = await contas.registro.criarUsuario({ email, usuario: 'Chefe', senha: '12345678' });
  if (!criada.ok) throw new Error(criada.erro);
  return criada.usuario.id;
}

/** Quantos avisos o começo do servidor deixa no log. */
function avisos(): number {
  let quantos = 0;
  fundador.avisarSemConta(() => quantos++);
  return quantos;
}

// Without an e-mail, configurar clears both the address and the remembered id.
afterEach(() => fundador.configurar({ db }));

test('a conta do fundador vale desde que nasce, e até lá o começo avisa', async () => {
  fundador.configurar({ db, email: ' Chefe@X.test ' });
  expect([fundador.id(), fundador.eh(''), fundador.eh(undefined), avisos()]).toEqual([null, false, false, 1]);

  const chefe = await criar(' CHEFE@x.test');
  expect([fundador.eh(chefe), fundador.eh(await criar('outra@x.test')), avisos()]).toEqual([true, false, 0]);

  // Reconfiguring drops the id found earlier, and the new address has no account yet.
  fundador.configurar({ db, email: 'nova@x.test' });
  expect(fundador.eh(chefe)).toBe(false);
});

test('sem e-mail configurado ninguém é fundador, e o banco nem é perguntado', () => {
  const mudo = new Proxy({} as Banco, {
    get() {
      throw new Error('perguntou ao banco');
    },
  });
  // A lone space trims to nothing, so id() returns before it touches the proxy, where reading a
  // property throws.
  fundador.configurar({ db: mudo, email: ' ' });
  expect([fundador.id(), fundador.eh('a'), avisos()]).toEqual([null, false, 0]);
});
