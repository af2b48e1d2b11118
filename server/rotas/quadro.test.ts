/*
 * Checks the rules that the route framework applies before a handler runs: contract coverage, body
 * limits, unfinished requests and image requests. These use a real server, while the last test is
 * checked by the type checker.
 */
import { request } from 'node:http';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { rotas } from '../../shared/protocolo/rotas.ts';
import { subirApi } from '../../testes/api.ts';
import { criado, recusar } from '../resposta.ts';
import type { Quadro } from './quadro.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  api = await subirApi();
});
afterAll(() => api.fechar());

test('cada rota do contrato tem quem a atenda', async () => {
  const semNinguem: string[] = [];
  for (const nome of Object.keys(rotas)) {
    // `GET /salas/:salaId/mensagens` becomes `/api/salas/x/mensagens`. A refusal such as 401 still
    // proves the route exists; only the "route not found" text counts as missing.
    const [metodo, caminho = ''] = nome.split(' ');
    const resposta = await fetch(`${api.url}/api${caminho.replace(/:\w+/g, 'x')}`, { method: metodo });
    if ((await resposta.text()).includes('Rota não encontrada.')) semNinguem.push(nome);
  }
  expect(semNinguem).toEqual([]);
});

test('o corpo de quem não entrou só se lê até onde vai um formulário', async () => {
  const { token } = api.pessoa('ana');
  const enviar = async (letras: number, authorization = '', comprimido = false) => {
    const como = { 'content-encoding': comprimido ? 'gzip' : 'identity' };
    const headers = { 'content-type': 'application/json', authorization, ...como };
    const texto = JSON.stringify({ email: 'x'.repeat(letras) });
    const body = comprimido ? gzipSync(texto) : texto;
    return (await fetch(`${api.url}/api/auth/entrar`, { method: 'POST', headers, body })).status;
  };
  // A 401 means the body was read and the login failed. Without a session, 5,000 letters fit in
  // the 8,192-byte limit and 50,000 do not; with a token the limit is 65,536, so the same 50,000
  // are read.
  expect([await enviar(5000), await enviar(50_000), await enviar(50_000, `Bearer ${token}`)]).toEqual([401, 500, 401]);
  // Um comprimido de mil bytes ocuparia quinhentas vezes isso.
  expect(await enviar(5000, '', true)).toBe(500);
});

test('os pedidos que uma pessoa não acaba de mandar não se juntam na memória', async () => {
  const { token } = api.pessoa('bia');
  // The length promises 100 bytes but only one is written, so each body stays unfinished.
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json', 'content-length': 100 };
  let abertos = 60;
  const pedidos = Array.from({ length: abertos }, () => {
    const pedido = request(`${api.url}/api/salas`, { method: 'POST', headers });
    pedido.on('error', () => {}).on('close', () => abertos--);
    return pedido;
  });
  for (const pedido of pedidos) pedido.write('{');
  // Of 60 open requests, the server closes the 10 beyond its limit of 50 per person.
  await expect.poll(() => abertos).toBe(50);
  for (const pedido of pedidos) pedido.destroy();
});

test('a imagem de um link, cujo endereço qualquer um escolhe, não gasta nada de quem a vê', async () => {
  const { pedir } = api.pessoa('ana');
  const comoImagem = { 'sec-fetch-dest': 'image' };
  // Four refusals followed by a success show that the image requests did not use up the person's
  // allowance for this route.
  for (let vez = 0; vez < 4; vez++) {
    expect((await pedir('GET', '/conta/dados', undefined, comoImagem)).status).toBe(403);
  }
  expect((await pedir('GET', '/conta/dados')).status).toBe(200);
  // This route serves media, so the image request passes the gate and gets the route's own answer.
  expect((await pedir('GET', '/avatares/ninguem', undefined, comoImagem)).corpo.erro).toBe('Sem imagem.');
});

test('uma rota só responde o que o contrato diz', () => {
  // Só os tipos importam: nenhuma destas rotas é ligada de verdade.
  const daConta = { get() {}, post() {}, delete() {} } as unknown as Quadro['daConta'];
  const chave = 'x';

  // These two calls must compile. Each one below must not: an expected error that fails to appear
  // is itself a type error.
  daConta.get('/push/chave', () => ({ chave }));
  daConta.post('/push/inscricao', async () => recusar(503, 'Indisponível.'));
  // @ts-expect-error o campo mudou de nome
  daConta.get('/push/chave', () => ({ publica: chave }));
  // @ts-expect-error o nome antigo ficou ao lado do novo
  daConta.get('/push/chave', () => ({ chave, publica: chave }));
  // @ts-expect-error o mesmo, depois de uma espera e com outro status
  daConta.get('/push/chave', async () => criado({ chave, publica: chave }));
  // @ts-expect-error o caminho não é do contrato
  daConta.get('/push/chaves', () => ({ chave }));
  // @ts-expect-error a rota não lê este campo
  daConta.delete('/conta', ({ dados }) => ({ ok: dados.nome === '' }));
});
