/*
 * Sends real letters through criarCorreio to an SMTP server on the loopback address, then looks at
 * what arrived and what was logged. certificado gives servidorSmtp its key pair, correioPara
 * builds a client aimed at the chosen port, and both the received letters and the log lines end up
 * in arrays that the assertions read. Sender choice and the missing configuration need no network,
 * so those tests pass a fake transport or no host. The last test calls the templates directly.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SMTPServer } from 'smtp-server';
import { afterEach, expect, test } from 'vitest';
import { loadConfig } from '../config.ts';
import type { Log } from '../log.ts';
import { criarCorreio, emailRedefinirSenha, emailSenhaAlterada } from './index.ts';

/**
 * Cleanup steps run in the order they were registered, each awaited before the next. Taking them
 * out with splice leaves the list empty for the following test.
 */
const aoFim: (() => unknown)[] = [];
afterEach(async () => {
  for (const fechar of aoFim.splice(0)) await fechar();
});

/** Um certificado de um dia, feito na hora. */
function certificado() {
  // The folder is registered for removal before openssl runs, so a failed command leaves nothing
  // behind. It may go before the server closes, because the key and certificate are already in
  // memory.
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-smtp-'));
  aoFim.push(() => rmSync(pasta, { recursive: true }));
  const [key, cert] = [join(pasta, 'k'), join(pasta, 'c')];
  const argumentos = ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '1', '-subj', '/CN=localhost'];
  execFileSync('openssl', [...argumentos, '-keyout', key, '-out', cert], { stdio: 'ignore' });
  return { key: readFileSync(key), cert: readFileSync(cert) };
}

/**
 * A letter as the server saw it: the addresses come from the SMTP envelope and corpo is the raw
 * message, headers included.
 */
interface Carta {
  de: string;
  para: string[];
  corpo: string;
  cifrada: boolean;
}

/**
 * With secure true the connection is TLS from the first byte; with false it starts in clear and is
 * upgraded by STARTTLS.
 */
async function servidorSmtp(secure: boolean) {
  const cartas: Carta[] = [];
  const servidor = new SMTPServer({
    secure,
    ...certificado(),
    onAuth: ({ username, password }, _sessao, pronto) =>
      password === 'segredo' ? pronto(null, { user: username }) : pronto(new Error('recusado')),
    // The refusal repeats the address in capitals, so a log filter that searched for the exact
    // address sent would miss it.
    onRcptTo: ({ address }, _sessao, pronto) =>
      address.includes('cheia') ? pronto(new Error(`caixa de ${address.toUpperCase()} cheia`)) : pronto(),
    onData(fluxo, { envelope, secure: cifrada }, pronto) {
      let corpo = '';
      fluxo.on('data', (parte) => {
        corpo += parte;
      });
      // The letter is stored before the server acknowledges it, so once enviar resolves to true it
      // can already be read in cartas.
      fluxo.on('end', () => {
        const de = envelope.mailFrom ? envelope.mailFrom.address : '';
        cartas.push({ de, para: envelope.rcptTo.map(({ address }) => address), corpo, cifrada });
        pronto();
      });
    },
  });
  // A client that gives up on the certificate raises an error event here, and an emitter with no
  // listener would throw it.
  servidor.on('error', () => {});
  // Port 0 lets the system pick a free one, which is read back below.
  await new Promise<void>((pronto) => servidor.listen(0, '127.0.0.1', pronto));
  aoFim.push(() => new Promise<void>((pronto) => servidor.close(pronto)));
  return { cartas, porta: (servidor.server.address() as AddressInfo).port };
}

function correioPara(porta: number, secure: boolean, nodeEnv = 'production') {
  const linhas: unknown[][] = [];
  const log: Log = (...linha) => linhas.push(linha);
  const smtp = {
    ...loadConfig({}).smtp,
    host: 'localhost',
    port: porta,
    secure,
    user: 'quorbel@x.test',
    pass: 'segredo',
  };
  return { correio: criarCorreio(smtp, { log, nodeEnv }), linhas };
}

const carta = { para: 'ana@x.test', assunto: 'Oi', texto: 'olá' };

test('o e-mail sai cifrado, por STARTTLS ou TLS direto, para um destinatário só', async () => {
  // The variable holds for the whole process, so it is removed even if an assertion fails midway.
  aoFim.push(() => delete process.env.NODE_TLS_REJECT_UNAUTHORIZED);
  for (const secure of [false, true]) {
    const { cartas, porta } = await servidorSmtp(secure);
    // Um certificado em que ninguém confia não recebe nem a senha nem a carta.
    delete process.env.NODE_TLS_REJECT_UNAUTHORIZED;
    // The send finishes before cartas is compared, so the empty list shows that nothing got
    // through. On the second round the delete above undoes the first round's setting.
    expect([await correioPara(porta, secure).correio.enviar(carta), cartas]).toEqual([false, []]);

    // Daqui em diante este processo o aceita.
    process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0';
    const { correio, linhas } = correioPara(porta, secure);
    expect(await correio.enviar(carta), JSON.stringify(linhas)).toBe(true);
    expect(await correio.enviar({ ...carta, para: 'a,b@x.test' })).toBe(true);
    expect(cartas[0]).toMatchObject({ de: 'quorbel@x.test', para: ['ana@x.test'], cifrada: true });
    expect(cartas[1]?.para).toHaveLength(1);

    // O servidor repete o endereço na recusa, do jeito dele; no log não fica de jeito nenhum.
    for (const para of ['cheia@x.test', 'cheia,a@x.test']) expect(await correio.enviar({ ...carta, para })).toBe(false);
    // Successful sends log nothing, so two refusals make two lines. The word "cheia" at the end of
    // the server's reason survives the masking, while the address before it does not, in either
    // case.
    expect(linhas).toHaveLength(2);
    for (const linha of linhas) {
      expect(JSON.stringify(linha)).toContain('cheia');
      expect(JSON.stringify(linha)).not.toMatch(/x\.test/i);
    }
  }
});

test('toda carta tem remetente: o configurado, senão o usuário, senão a própria máquina', async () => {
  const remetentes: string[] = [];
  // A given transport counts as configured even without a host, so the sender can be read without
  // opening a connection.
  const transporte = { sendMail: async ({ from }: { from: string }) => remetentes.push(from) };
  for (const quem of [{ from: 'oi@x.test', user: 'u@x.test' }, { user: 'u@x.test' }, {}]) {
    const smtp = { ...loadConfig({}).smtp, ...quem };
    expect(await criarCorreio(smtp, { log: () => {}, nodeEnv: 'production', transporte }).enviar(carta)).toBe(true);
  }
  expect(remetentes).toEqual(['oi@x.test', 'u@x.test', expect.stringMatching(/^quorbel@.+/)]);
});

test('sem SMTP nada sai, e só fora da produção o log mostra o que sairia', async () => {
  const linhas: unknown[][] = [];
  const log: Log = (...linha) => linhas.push(linha);
  for (const nodeEnv of ['production', 'development']) {
    const correio = criarCorreio(loadConfig({}).smtp, { log, nodeEnv });
    expect([correio.configurado, await correio.enviar(carta)]).toEqual([false, false]);
  }
  // Production logs the subject alone; development logs the recipient and text too, so a link can
  // be followed without a mail server.
  expect(linhas).toEqual([
    ['warn', 'e-mail não enviado: SMTP não configurado', { assunto: 'Oi' }],
    ['info', 'SMTP não configurado — e-mail que seria enviado', { ...carta }],
  ]);
});

test('o nome e o link aparecem como são no texto, e escapados no HTML', () => {
  const dados = { usuario: `<b>"A&'`, link: 'https://x.test/r?a=1&b=2#token=t', minutos: 60 };
  const { texto, html } = emailRedefinirSenha(dados);
  expect(texto).toContain(`Olá, ${dados.usuario}!`);
  expect(texto).toMatch(/— Quorbel · Brandwick$/);
  expect(html).toContain('&lt;b&gt;&quot;A&amp;&#39;');
  // Three times: the button's href, the fallback link's href and its visible text. The minutes
  // appear twice, in the preview and in the paragraph.
  expect(html.match(/a=1&amp;b=2#token=t/g)).toHaveLength(3);
  expect(html).not.toContain('<b>');
  expect(html.match(/60 minutos/g)).toHaveLength(2);
  expect(emailSenhaAlterada(dados).html).toContain('href="https://x.test/r?a=1&amp;b=2#token=t"');

  // Um nome que viraria um link não sai em e-mail nenhum.
  for (const escrever of [emailRedefinirSenha, emailSenhaAlterada]) {
    // The dot in the name makes the greeting drop it. Serialising the whole result checks subject,
    // text and HTML at once.
    const carta = escrever({ ...dados, usuario: 'pix-premiado.example.com' });
    expect([carta.texto.startsWith('Olá!\n'), JSON.stringify(carta)]).toEqual([
      true,
      expect.not.stringContaining('premiado'),
    ]);
  }
});
