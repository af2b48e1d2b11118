import { createHmac } from 'node:crypto';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { subirMercadoPago, TOKEN } from '../../testes/mercado-pago.ts';

const PIX = { PIX_CHAVE: '123.456.789-09', PIX_NOME: 'Ana', FUNDADOR_EMAIL: 'chefe@x.test' };
const SEGREDO = 'segredo do aviso';

type Api = Awaited<ReturnType<typeof subirApi>>;
let servico: Awaited<ReturnType<typeof subirMercadoPago>>;
let api: Api;
beforeAll(async () => {
  // The service starts first because its address goes into the API's settings.
  servico = await subirMercadoPago();
  const comMp = { MP_ACCESS_TOKEN: TOKEN, MP_API_URL: `${servico.url}/`, MP_WEBHOOK_SECRET: SEGREDO };
  api = await subirApi({ ...PIX, ...comMp, PUBLIC_URL: 'https://x.test' });
});
// Clears a simulated failure even when a test stops halfway, so the next one finds the service
// answering.
afterEach(() => servico.atrapalhar(null));
afterAll(async () => {
  await api.fechar();
  await servico.fechar();
});

interface Criada {
  doacao: { id: string; txid: string; expiraEm?: number };
  pix: { copiaECola: string; qr: string | null; automatico: boolean };
}

/**
 * The cast describes a success. On a refusal `doacao` and `pix` are absent, and only `status` and
 * `erro` can be used.
 */
async function doar(quem: ReturnType<Api['pessoa']>, valor: unknown) {
  const { status, corpo } = await quem.pedir('POST', '/doacoes', { valor });
  return { status, ...(corpo as unknown as Criada), erro: corpo.erro };
}

/** Um aviso como o Mercado Pago o manda; a assinatura certa, se nenhuma outra vier. */
async function avisar(pergunta: string, corpo: object = {}, assinatura?: string) {
  const id = new URLSearchParams(pergunta).get('data.id') ?? new URLSearchParams(pergunta).get('id') ?? '';
  // The signed text must repeat what the headers say: request id `r` and `ts` 1. Changing one
  // without the other makes the notice fail with 401.
  const certa = createHmac('sha256', SEGREDO).update(`id:${id};request-id:r;ts:1;`).digest('hex');
  const resposta = await fetch(`${api.url}/api/doacoes/webhook?${pergunta}`, {
    method: 'POST',
    headers: {
      'content-type': 'application/json',
      'x-request-id': 'r',
      'x-signature': assinatura ?? `ts=1,v1=${certa}`,
    },
    body: JSON.stringify(corpo),
  });
  // Read as text because the 401 and 502 answers have an empty body, which would not parse as
  // JSON.
  return [resposta.status, await resposta.text()];
}

test('uma doação paga se confirma pelo aviso, e a pessoa é agradecida na hora', async () => {
  const [ana, bia] = [api.pessoa('ana'), api.pessoa('bia')];
  const naAna = await ana.ligar();
  const criada = await doar(ana, 12.5);
  const { id: mpId } = servico.ultimo();
  expect(criada).toMatchObject({
    status: 201,
    doacao: { centavos: 1250, estado: 'pendente', expiraEm: expect.any(Number) },
    pix: { copiaECola: `pix do pagamento ${mpId}`, automatico: true, qr: expect.stringMatching(/^data:image\/png/) },
  });
  expect(servico.pedidos.at(-1)?.corpo).toMatchObject({
    payer: { email: 'ana@x.test' },
    notification_url: 'https://x.test/api/doacoes/webhook',
  });
  const caminho = `/doacoes/${criada.doacao.id}`;
  // Someone else's donation looks the same as one that does not exist.
  expect((await bia.pedir('GET', caminho)).corpo).toEqual({ erro: 'Doação não encontrada.' });
  expect((await bia.pedir('DELETE', caminho)).status).toBe(404);

  // O que um aviso diz não vale: só o que o serviço responde.
  const dados = { type: 'payment', data: { id: String(mpId) }, status: 'approved' };
  expect(await avisar(`data.id=${mpId}&type=payment`, dados)).toEqual([200, '{"ok":true}']);
  // The notice claimed `approved`, but the service still had the payment open, so nothing changed.
  expect((await ana.pedir('GET', caminho)).corpo.doacao).toMatchObject({ estado: 'pendente' });
  servico.ultimo().status = 'approved';
  // The service now says approved, so only the bad signature keeps this notice from confirming the
  // donation.
  expect(await avisar(`data.id=${mpId}&type=payment`, dados, 'ts=1,v1=0')).toEqual([401, '']);
  servico.atrapalhar((res) => void res.writeHead(500).end());
  expect(await avisar(`data.id=${mpId}&type=payment`)).toEqual([502, '']);
  servico.atrapalhar(null);
  await naAna.ouviu();

  // Repetido, no formato antigo, e junto com a página que pergunta.
  await Promise.all([
    avisar(`data.id=${mpId}&type=payment`, dados),
    avisar(`id=${mpId}&topic=payment`),
    ana.pedir('GET', caminho),
    api.sincronizarDoacoes(),
  ]);
  // Four checks ran at once, yet the list holds a single event: only one of them made the change.
  // R$ 12.50 is 1250 cents and earns 12,500 points, ten per cent donated.
  expect(await naAna.ouviuDe('doacao:confirmada')).toEqual([
    {
      centavos: 1250,
      nivelAntes: 0,
      nivel: 2,
      pontos: 12_500,
      resumo: expect.objectContaining({ centavos: 1250, mes: { centavos: 1250, posicao: 1, paraPassar: null } }),
      usuario: expect.objectContaining({ doou: true, doadorNivel: 2, pontos: 12_500 }),
    },
  ]);
  expect((await ana.pedir('GET', '/doacoes/minhas')).corpo).toMatchObject({ doacoes: [{ estado: 'confirmada' }] });

  const antes = servico.pedidos.length;
  for (const outro of [`id=${mpId}&topic=merchant_order`, 'data.id=abc&type=payment', 'type=payment', '']) {
    expect(await avisar(outro)).toEqual([200, '{"ok":true}']);
  }
  // Other topics, an id that is not a number and a notice without an id are all accepted without
  // asking the service anything.
  expect(servico.pedidos).toHaveLength(antes);
});

test('a conferência de cada minuto pega o que o aviso perdeu, e uma falha não para as outras', async () => {
  const caio = api.pessoa('caio');
  const doacoes: Awaited<ReturnType<typeof doar>>[] = [];
  // Each status is set right after its donation is created, while `ultimo` still points to that
  // payment.
  for (const status of ['approved', 'expired', 'approved', 'pending']) {
    doacoes.push(await doar(caio, '10'));
    Object.assign(servico.ultimo(), { status });
  }
  const estados = () => doacoes.map(({ doacao }) => api.doacoes.buscar(doacao.id)?.estado);
  const primeira = api.doacoes.pendentesMp()[0]?.mp_id;
  // Points the first pending donation at a payment the service does not know, so its lookup fails
  // before the others are checked.
  api.db.prepare('UPDATE doacoes SET mp_id = ? WHERE mp_id = ?').run('404404', primeira ?? '');
  await api.sincronizarDoacoes();
  // The first stays pending although its own payment was approved, because its lookup failed. The
  // next three still follow their status: expired cancels, approved confirms, pending waits.
  expect(estados()).toEqual(['pendente', 'cancelada', 'confirmada', 'pendente']);
});

test('uma doação paga não se perde, quem quer que a cancele e quando quer que o pagamento chegue', async () => {
  const [chefe, dora] = [api.pessoa('chefe'), api.pessoa('dora')];
  // The donor and the founder cancel through different routes, and the loop below holds both to
  // the same rules.
  const cancelar = {
    desistir: (id: string) => dora.pedir('DELETE', `/doacoes/${id}`),
    cancelar: (id: string) => chefe.pedir('POST', `/admin/doacoes/${id}/cancelar`),
  };
  const pagar = () => Object.assign(servico.ultimo(), { status: 'approved' });
  const estado = (id: string) => api.doacoes.buscar(id)?.estado;
  for (const [como, tentar] of Object.entries(cancelar)) {
    const { id } = (await doar(dora, '10')).doacao;
    servico.atrapalhar((res) => void res.writeHead(500).end());
    // With the service down nobody can tell whether it was paid, so the cancellation is refused
    // and the donation stays open for the next attempt.
    expect(await tentar(id), como).toMatchObject({
      status: 502,
      corpo: { erro: 'Não consegui conferir o pagamento agora. Tente de novo daqui a pouco.' },
    });
    servico.atrapalhar(null);
    expect((await tentar(id)).corpo, como).toEqual({ ok: true });
    expect(estado(id), como).toBe('cancelada');
    // O código continuava no telefone, e o aviso se perdeu.
    pagar();
    await api.sincronizarDoacoes();
    // A cancelled donation is still confirmed when its payment turns up later, so the sweep must
    // keep looking at it.
    expect(estado(id), como).toBe('confirmada');

    const paga = (await doar(dora, '10')).doacao.id;
    pagar();
    // No notice arrived for this payment. The cancellation itself asks the service first, confirms
    // the donation and then has nothing left to cancel.
    expect((await tentar(paga)).corpo.erro, como).toBe('Essa doação já foi resolvida.');
    expect(estado(paga), como).toBe('confirmada');
  }
  // Two ways of cancelling, each with two donations of 1000 cents that end confirmed: 4000.
  expect(api.doacoes.resumo('dora').centavos).toBe(4000);

  // De outra conta do Mercado Pago ninguém mais sabe nada, e a doação não pode esperar para sempre.
  const { id } = (await doar(dora, '10')).doacao;
  // The service does not know this id. Unlike an outage, that answer lets the cancellation go
  // ahead.
  api.doacoes.vincularMp(id, '404405', Date.now());
  expect((await cancelar.cancelar(id)).corpo).toEqual({ ok: true });

  // O Pix direto na chave não vence, e só o extrato diz que ele caiu.
  const eva = api.pessoa('eva');
  // Failing only while the donation is created forces the direct Pix, which has no payment id to
  // look up.
  servico.atrapalhar((res) => void res.writeHead(503).end());
  const direta = (await doar(eva, '10')).doacao.id;
  servico.atrapalhar(null);
  expect((await eva.pedir('DELETE', `/doacoes/${direta}`)).corpo).toEqual({ ok: true });
  const confirmar = () => chefe.pedir('POST', `/admin/doacoes/${direta}/confirmar`);
  // The founder can confirm even after the donor gave up, but only once; the total below stays at
  // 1000 cents.
  expect([(await confirmar()).corpo, (await confirmar()).corpo]).toEqual([
    { ok: true },
    { erro: 'Essa doação já foi resolvida.' },
  ]);
  expect(api.doacoes.resumo('eva').centavos).toBe(1000);
});

test('sem o Mercado Pago a doação segue pelo Pix direto, e só o fundador a confirma', async () => {
  const [chefe, davi] = [api.pessoa('chefe'), api.pessoa('davi')];
  servico.atrapalhar((res) => void res.writeHead(503).end());
  const criada = await doar(davi, 'R$ 5');
  // The key was configured as `123.456.789-09` and comes back with digits only.
  expect(criada.pix).toEqual({
    copiaECola: expect.stringContaining(criada.doacao.txid),
    qr: expect.stringMatching(/^data:image\/png;base64,/),
    chave: '12345678909',
    nome: 'Ana',
    automatico: false,
  });
  // The amount in the message uses a no-break space after `R$`; an ordinary space would not match.
  expect(await doar(davi, '4')).toMatchObject({ status: 400, erro: 'O valor mínimo é R$\u00a05,00.' });

  const painel = '/admin/doacoes';
  // `as const` keeps each entry a fixed pair, so it can be spread into `pedir` later.
  const escondidas = [
    ['GET', painel],
    ['POST', `${painel}/${criada.doacao.id}/confirmar`],
    ['POST', `${painel}/${criada.doacao.id}/cancelar`],
  ] as const;
  for (const [metodo, caminho] of escondidas) {
    const { status, corpo } = await davi.pedir(metodo, caminho);
    // Anyone but the founder gets 404, not 403, so the answer does not reveal that the panel
    // exists.
    expect([status, corpo]).toEqual([404, { erro: 'Não encontrado.' }]);
  }
  const naDavi = await davi.ligar();
  const lista = await chefe.pedir('GET', painel);
  expect(lista.corpo.doacoes).toContainEqual(expect.objectContaining({ txid: criada.doacao.txid, usuario: 'davi' }));
  expect((await chefe.pedir(...escondidas[1])).corpo).toEqual({ ok: true });
  expect((await chefe.pedir(...escondidas[1])).corpo.erro).toBe('Essa doação já foi resolvida.');
  expect(await naDavi.ouviuDe('doacao:confirmada')).toMatchObject([{ pontos: 5000 }]);
  expect((await chefe.pedir('GET', '/auth/eu')).corpo.usuario).toMatchObject({ admin: true, fundador: true });

  const { corpo } = await davi.pedir('POST', '/perfil/doador', { tag: false });
  expect(corpo.usuario).toMatchObject({ doadorTag: false, doadorNivel: 1 });
  const placar = await fetch(`${api.url}/api/doadores/ranking?periodo=ano`);
  expect(placar.headers.get('cache-control')).toBe('public, max-age=30');
  // `ano` is not a known period and falls back to `geral`. With the tag turned off, the donor
  // still counts in the ranking but without a name.
  expect(await placar.json()).toMatchObject({
    periodo: 'geral',
    niveis: [{ nivel: 1 }, {}, {}, {}, {}],
    ranking: expect.arrayContaining([expect.objectContaining({ usuario: 'Doador anônimo', centavos: 500 })]),
  });
  expect((await davi.pedir('GET', '/conta/dados')).corpo.doacoes).toMatchObject([{ estado: 'confirmada' }]);
});

test('sem chave Pix, uma falha do Mercado Pago recusa em vez de deixar algo que não se pode pagar', async () => {
  const semChave = await subirApi({ MP_ACCESS_TOKEN: TOKEN, MP_API_URL: servico.url });
  const ana = semChave.pessoa('ana');
  expect(await doar(ana, '5')).toMatchObject({ status: 201, pix: { automatico: true } });
  servico.atrapalhar((res) => void res.writeHead(500).end());
  expect(await doar(ana, '5')).toMatchObject({ status: 400, erro: 'As doações estão indisponíveis no momento.' });
  // The newest comes first: the attempt that could not be paid was cancelled at once, while the
  // earlier one keeps waiting.
  expect(semChave.doacoes.minhas('ana').map(({ estado }) => estado)).toEqual(['cancelada', 'pendente']);
  await semChave.fechar();

  const semNada = await subirApi();
  expect(await doar(semNada.pessoa('ana'), '5')).toMatchObject({ status: 400 });
  expect((await semNada.pessoa('ana').pedir('POST', '/doacoes/webhook')).status).toBe(404);
  await semNada.fechar();
});
