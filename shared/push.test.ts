/*
 * Sends notices through `Push` to an HTTP server on this machine, opens them with the subscriber's
 * own keys, then checks the table and the log. `rede` leads each connection to that server
 * whatever host the endpoint names, and the endpoint's path picks the status that comes back.
 * `recebidos` is emptied before each test, while `pasta` lasts for the whole run, so a
 * `vapid.json` left by one test is still there for the next.
 */
import { createECDH, randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { createRequire } from 'node:module';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { criarCenario } from '../testes/cenario.ts';
import type { Rede } from './previas/conexao.ts';
import { Push } from './push.ts';

// Sem tipos; vem com o pacote que fecha os avisos.
const ece = createRequire(import.meta.url)('http_ece');

/** Um navegador inscrito: só ele abre o que lhe mandam. */
function navegador(endereco: string) {
  const chave = createECDH('prime256v1');
  const [p256dh, auth] = [chave.generateKeys('base64url'), randomBytes(16).toString('base64url')];
  return {
    inscricao: { endpoint: `https://entrega.test/${endereco}`, keys: { p256dh, auth } },
    // Decryption is authenticated: a body closed for other keys throws here instead of giving
    // wrong text.
    abrir: (corpo: Buffer) =>
      JSON.parse(ece.decrypt(corpo, { version: 'aes128gcm', privateKey: chave, authSecret: auth }).toString()),
  };
}

/** O serviço de entrega de um navegador: o caminho diz com que status ele responde. */
let entrega: Server;
let recebidos: { caminho: string; cabecalhos: Record<string, unknown>; corpo: Buffer }[] = [];
let rede: Rede;
const pasta = mkdtempSync(join(tmpdir(), 'quorbel-push-'));
beforeAll(async () => {
  entrega = createServer(async (req, res) => {
    const partes: Buffer[] = [];
    for await (const parte of req) partes.push(parte);
    const caminho = req.url ?? '';
    recebidos.push({ caminho, cabecalhos: req.headers, corpo: Buffer.concat(partes) });
    // `/410/b` splits into an empty piece, `410` and `b`, so the answer is 410; a first piece that
    // isn't a number falls back to 201.
    res.writeHead(Number(caminho.split('/')[1]) || 201).end('x'.repeat(100));
  });
  await new Promise<void>((pronto) => entrega.listen(0, '127.0.0.1', pronto));
  const { port } = entrega.address() as AddressInfo;
  rede = { conectar: () => connect(port, '127.0.0.1') };
});
beforeEach(() => {
  recebidos = [];
});
afterAll(() => {
  entrega.close();
  rmSync(pasta, { recursive: true });
});

function abrirPush(opcoes: { pasta?: string; contato?: string } = {}) {
  const { db, entrar } = criarCenario();
  for (const id of ['ana', 'bia']) entrar('s', id);
  const log: string[] = [];
  const anotar = (_nivel: string, texto: string, extra?: object) => log.push(`${texto} ${JSON.stringify(extra)}`);
  let agora = 0;
  // The clock goes up by one at each reading, so new subscriptions never tie in `criado_em` and
  // their order is certain. `opcoes` comes last to win over the defaults.
  const push = new Push(db, {
    ...{ pasta: '', contato: 'mailto:quem@cuida.test', log: anotar, rede, now: () => ++agora },
    ...opcoes,
  });
  const inscricoes = () =>
    db
      .prepare<{ quem: string }>("SELECT usuario_id || ' ' || endpoint AS quem FROM push_inscricoes ORDER BY criado_em")
      .all()
      .map(({ quem }) => quem.replace('https://entrega.test/', ''));
  return { push, log, inscricoes };
}

test('o aviso chega fechado a cada navegador da pessoa, e o que não existe mais é esquecido', async () => {
  const { push, log, inscricoes } = abrirPush();
  const dela = navegador('201/a');
  for (const { inscricao } of [dela, navegador('410/b'), navegador('500/c')]) push.inscrever('ana', inscricao);
  const aviso = { titulo: 'Bia em Estudos #geral', corpo: 'oi 👋', url: '/app?sala=s', tag: 'sala-s' };
  expect(await push.enviar('ana', aviso)).toBe(1);
  expect(await push.enviar('bia', aviso)).toBe(0);

  const aceito = recebidos.find(({ caminho }) => caminho === '/201/a');
  expect(dela.abrir(aceito?.corpo ?? Buffer.alloc(0))).toEqual(aviso);
  expect(aceito?.cabecalhos).toMatchObject({ ttl: '3600', urgency: 'high', host: 'entrega.test' });
  expect(aceito?.cabecalhos.authorization).toContain(`k=${push.chavePublica()}`);
  expect(inscricoes()).toEqual(['ana 201/a', 'ana 500/c']);
  // A 410 deletes the row and returns before the log call. Only the 500 leaves a line, and its row
  // stays for the next notice.
  expect(log).toEqual(['push falhou {"status":500}']);
});

test('uma sala cheia de ausentes não para o servidor, e quem saiu antes da sua vez não recebe nada', async () => {
  const { push } = abrirPush();
  for (let n = 0; n < 20; n++) push.inscrever('ana', navegador(`201/${n}`).inscricao);
  const aviso = { titulo: 'Estudos', corpo: 'oi', url: '/app' };
  let voltas = 0;
  let parar = false;
  const contar = () => {
    voltas++;
    if (!parar) setImmediate(contar);
  };
  setImmediate(contar);
  // `enviar` reads the 20 endpoints before it returns its promise, but each delivery waits for its
  // turn before reading its row. The two changes below land in between: 19 has no row left and 18
  // now belongs to bia, which leaves 20 - 2 = 18 deliveries.
  const entregues = push.enviar('ana', aviso);
  push.remover('ana', 'https://entrega.test/201/19');
  push.inscrever('bia', navegador('201/18').inscricao);
  expect(await entregues).toBe(18);
  parar = true;
  expect(voltas).toBeGreaterThanOrEqual(20);
  expect(recebidos.map(({ caminho }) => caminho)).not.toContain('/201/18');
});

test('uma inscrição é de quem está no navegador, e só as 20 mais novas ficam', () => {
  const { push, inscricoes } = abrirPush();
  const { inscricao } = navegador('a');
  push.inscrever('ana', inscricao);
  // The endpoint is the conflict key, so the row changes owner instead of being doubled, and the
  // removal by ana no longer matches it.
  push.inscrever('bia', inscricao);
  push.remover('ana', inscricao.endpoint);
  expect(inscricoes()).toEqual(['bia a']);
  // Each insert keeps the new row and ana's 19 newest others: after 25, numbers 0 to 4 are gone
  // and 5 to 24 remain. The cut looks at one account, so bia's row stays.
  for (let n = 0; n < 25; n++) push.inscrever('ana', navegador(String(n)).inscricao);
  expect(inscricoes()).toEqual(['bia a', ...Array.from({ length: 20 }, (_, n) => `ana ${n + 5}`)]);
  expect(push.inscritos().sort()).toEqual(['ana', 'bia']);

  const erradas = [
    null,
    { ...inscricao, endpoint: 'http://entrega.test/a' },
    { ...inscricao, endpoint: 'https://entrega.test' },
    { ...inscricao, endpoint: 'https://10.0.0.1/a' },
    { ...inscricao, endpoint: `https://entrega.test/${'a'.repeat(1000)}` },
    { ...inscricao, keys: { p256dh: 'a'.repeat(201), auth: 'a' } },
    { ...inscricao, keys: { p256dh: 'a' } },
  ];
  for (const errada of erradas) {
    expect(push.inscrever('ana', errada), JSON.stringify(errada)).toEqual({ ok: false, erro: 'Inscrição inválida.' });
  }
});

test('as chaves sobrevivem a um reinício, e só se trocam quando não há mesmo chaves', () => {
  const arquivo = join(pasta, 'vapid.json');
  const chave = () => abrirPush({ pasta }).push.chavePublica();
  // Valid JSON without a private key counts as no pair, so a new one is written. The file already
  // exists with 0644, so reaching 0600 depends on the `chmodSync`.
  writeFileSync(arquivo, '{"publicKey":"só metade"}', { mode: 0o644 });
  const primeira = chave();
  expect(statSync(arquivo).mode & 0o777).toBe(0o600);
  expect(chave()).toBe(primeira);

  // Um erro de leitura passa; um par novo por cima encerraria todas as inscrições.
  const ilegivel = join(pasta, 'outra', 'vapid.json');
  // A directory in the file's place makes the read fail with something other than `ENOENT`. A
  // single log line shows that no write was tried: it would fail too and log a second.
  mkdirSync(ilegivel, { recursive: true });
  const porEnquanto = abrirPush({ pasta: dirname(ilegivel) });
  expect(porEnquanto.push.ativo).toBe(true);
  expect(porEnquanto.log).toEqual([expect.stringContaining('não consegui ler')]);
  expect(statSync(ilegivel).isDirectory()).toBe(true);
});

test('sem o que ele pede o push fica desligado, e o log diz o que falta', () => {
  // Both halves are present, so `guardadas` accepts the pair and it is the trial `getVapidHeaders`
  // call in `conferidas` that refuses it.
  writeFileSync(join(pasta, 'vapid.json'), '{"publicKey":"a","privateKey":"b"}');
  const casos = [
    [{ contato: '' }, /PUBLIC_URL em https .* PUSH_CONTATO/],
    [{ contato: 'http://site.test' }, /PUBLIC_URL em https .* PUSH_CONTATO/],
    [{ pasta }, /chaves VAPID inválidas/],
  ] as const;
  for (const [opcoes, falta] of casos) {
    const { push, log } = abrirPush(opcoes);
    expect([push.ativo, push.chavePublica()]).toEqual([false, '']);
    expect(log).toEqual([expect.stringMatching(falta)]);
  }
});
