/*
 * Runs the Mercado Pago client against one local service shared by the tests, and checks webhook
 * signatures without any network. The client tests send a request, then look both at the result
 * and at the last entry in `servico.pedidos`, so order matters: an assertion on `at(-1)` must
 * follow its own call. The clock is fixed, which makes expiry dates exact.
 */
import { createHmac } from 'node:crypto';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { subirMercadoPago, TOKEN } from '../../testes/mercado-pago.ts';
import { assinaturaValida, dataComFuso, MercadoPago } from './mercado-pago.ts';

/**
 * Months count from zero, so this is 31 October, 15:00 UTC, or 12:00 in Brasília; the 30-minute
 * validity gives the 12:30 expected below.
 */
const AGORA = Date.UTC(2026, 9, 31, 15, 0);
const doacao = { id: 'doacao-1', centavos: 1250, txid: 'QBABCDEFGH23' };

let servico: Awaited<ReturnType<typeof subirMercadoPago>>;
beforeAll(async () => {
  servico = await subirMercadoPago();
});
// The service outlives each test, so a response forced by one must not leak into the next.
afterEach(() => servico.atrapalhar(null));
afterAll(() => servico.fechar());

const cliente = (opcoes = {}) => new MercadoPago({ accessToken: TOKEN, url: servico.url, now: () => AGORA, ...opcoes });

test('um Pix pedido duas vezes é um pagamento só, e consultá-lo o conta inteiro', async () => {
  const pix = await cliente({ urlNotificacao: 'https://x.test/aviso' }).criarPix(doacao, 'ana@x.test');
  expect(pix).toMatchObject({ copiaECola: `pix do pagamento ${pix.mpId}`, expiraEm: AGORA + 1_800_000 });
  expect(servico.pedidos.at(-1)?.corpo).toEqual({
    transaction_amount: 12.5,
    description: 'Doação Quorbel QBABCDEFGH23',
    payment_method_id: 'pix',
    payer: { email: 'ana@x.test' },
    external_reference: 'doacao-1',
    date_of_expiration: '2026-10-31T12:30:00.000-03:00',
    notification_url: 'https://x.test/aviso',
  });
  // The idempotency key is the donation id, so a new client instance still gets the first payment
  // back.
  expect((await cliente().criarPix(doacao, 'ana@x.test')).mpId).toBe(pix.mpId);
  expect(servico.pedidos.at(-1)?.corpo).not.toHaveProperty('notification_url');
  expect(await cliente().buscar(pix.mpId)).toMatchObject({ status: 'pending', external_reference: 'doacao-1' });
  // Shifting by three hours can change the day, month and year at once.
  expect(dataComFuso(Date.UTC(2026, 0, 1, 1))).toBe('2025-12-31T22:00:00.000-03:00');
});

test('cada falha diz o que aconteceu, e nada fica esperando para sempre', async () => {
  // Returns a function, so building the table forces nothing; each row takes effect only when the
  // loop calls `preparar`.
  const responder = (status: number, corpo: string) => () =>
    servico.atrapalhar((res) => void res.writeHead(status).end(corpo));
  const pedir = (prazo: object = {}) => cliente(prazo).criarPix(doacao, 'ana@x.test');
  for (const [preparar, motivo] of [
    [responder(500, ''), 'Mercado Pago: HTTP 500'],
    [responder(400, '{"message":"payer inválido","error":"bad_request"}'), 'Mercado Pago: payer inválido'],
    [responder(403, '{"error":"forbidden"}'), 'Mercado Pago: forbidden'],
    [responder(200, '<html>'), 'Mercado Pago: resposta sem o Pix'],
    [responder(201, '{"id":7}'), 'Mercado Pago: resposta sem o Pix'],
    [() => servico.atrapalhar(() => {}), /timeout/],
    // Os cabeçalhos chegam, o corpo não.
    [() => servico.atrapalhar((res) => void res.writeHead(201).write('{"id"')), /timeout/],
  ] as const) {
    preparar();
    // Só quem não responde encontra um prazo curto: numa máquina cheia, os outros passariam dele.
    await expect(pedir(motivo instanceof RegExp ? { timeoutMs: 100 } : {})).rejects.toThrow(motivo);
  }
  // The QR image is optional, unlike the id and `qr_code`, and a numeric id comes out as a string.
  const sem = { id: 7, point_of_interaction: { transaction_data: { qr_code: 'pix' } } };
  responder(201, JSON.stringify(sem))();
  expect(await pedir()).toMatchObject({ mpId: '7', qrBase64: '' });

  // The id goes into the URL path, so anything but digits must be rejected before a request
  // leaves; the unchanged count proves it.
  const antes = servico.pedidos.length;
  for (const id of ['12a', '', '../users']) {
    await expect(cliente().buscar(id)).rejects.toThrow('Mercado Pago: id de pagamento inválido');
  }
  expect(servico.pedidos).toHaveLength(antes);
});

test('só passa o aviso que o Mercado Pago assinou', () => {
  const segredo = 'segredo';
  const assinar = (manifesto: string) => createHmac('sha256', segredo).update(manifesto).digest('hex');
  // Signed with `abc9` while the notice carries `ABC9`: the id is lowercased before hashing. In
  // the table, a repeated `v1` keeps its last value.
  const certa = assinar('id:abc9;request-id:r1;ts:17;');
  const aviso = { segredo, requestId: 'r1', dataId: 'ABC9' };
  for (const [assinatura, passa] of [
    [`ts=17,v1=${certa}`, true],
    [` ts = 17 , x, v1 = ${certa} `, true],
    [`v1=0,ts=17,v1=${certa}`, true],
    [`ts=18,v1=${certa}`, false],
    [`ts=17,v1=${certa.toUpperCase()}`, false],
    // Tem o mesmo número de letras, e não de bytes.
    [`ts=17,v1=${'é'.repeat(64)}`, false],
    [`v1=${certa}`, false],
    ['ts=17', false],
    ['', false],
  ] as const) {
    expect(assinaturaValida({ ...aviso, assinatura }), assinatura).toBe(passa);
  }
  // Absent ids drop out of the manifest entirely, leaving just `ts:17;`.
  expect(assinaturaValida({ segredo, assinatura: `ts=17,v1=${assinar('ts:17;')}` })).toBe(true);
  expect([assinaturaValida({ ...aviso, segredo: '' }), assinaturaValida(aviso)]).toEqual([true, false]);
});
