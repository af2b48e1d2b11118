/*
 * Pins down how environment variables become the server's configuration, which warnings they
 * raise, and which browser origins are let in. Most tests pass a small object to loadConfig in
 * place of process.env, so the machine's own environment plays no part. Values and warnings are
 * checked apart because a bad variable never throws: it yields some usable value and a sentence in
 * avisos.
 */
import { expect, test } from 'vitest';
import { isAllowedOrigin, loadConfig } from './config.ts';

test('cada variável é lida pela regra do seu tipo, e vazio não é zero', () => {
  const ler = (env: Record<string, string>) => loadConfig(env);
  expect(ler({})).toMatchObject({
    port: 3000,
    publicUrl: '',
    fundadorEmail: '',
    limits: { chatPerSec: 1.5 },
    musica: { ativa: true },
    smtp: { secure: false },
  });
  // parseInt reads the leading digits, so '8080x' gives 8080, while 'x' gives NaN and falls back
  // to 3000. A written '0' has to survive, which a plain "or default" would break.
  expect([ler({ PORT: '0' }).port, ler({ PORT: '8080x' }).port, ler({ PORT: 'x' }).port]).toEqual([0, 8080, 3000]);
  // Number(' ') is 0, which would be a rate of zero, so blank text must take the default of 1.5
  // before conversion. '-1' is a number but fails the lower bound.
  expect(['0', '', ' ', 'x', '-1', '0.5'].map((taxa) => ler({ CHAT_PER_SEC: taxa }).limits.chatPerSec)).toEqual([
    0, 1.5, 1.5, 1.5, 1.5, 0.5,
  ]);
  // parseBool does not trim, so ' on' is not in its list and reads as false. The empty text takes
  // the default, which is true here.
  expect(['0', 'off', 'YES', ' on', ''].map((valor) => ler({ MUSICA_ATIVA: valor }).musica.ativa)).toEqual([
    false,
    false,
    true,
    false,
    true,
  ]);
  // With SMTP_SECURE absent, port 465 alone turns it on. In the second case the port stays at 587
  // and the variable decides.
  expect([ler({ SMTP_PORT: '465' }).smtp.secure, ler({ SMTP_SECURE: '1' }).smtp.secure]).toEqual([true, true]);
  expect(ler({ PUBLIC_URL: ' https://x.test/quorbel// ', FUNDADOR_EMAIL: ' Eu@X.test ' })).toMatchObject({
    publicUrl: 'https://x.test/quorbel',
    fundadorEmail: 'eu@x.test',
  });
  // Two commas' worth of blanks still parse to an empty list, which brings back the two default
  // STUN servers.
  expect(ler({ STUN_URLS: ' , ' }).ice.stunUrls).toHaveLength(2);
  // URL.origin lowers the host and drops port 80 for http. For a scheme of its own, such as
  // janela, it gives 'null', so the written text is kept, as it is for '*', which is no URL.
  const origens = ' https://Amiga.test/, http://x.test:80,*, janela://app ,null';
  expect(ler({ ALLOWED_ORIGINS: origens }).allowedOrigins).toEqual([
    'https://amiga.test',
    'http://x.test',
    '*',
    'janela://app',
    'null',
  ]);
});

test('o que está escrito e não serve é dito com o nome da variável, e o resto não se comenta', () => {
  const certas = {
    ...{ PORT: '0', CHAT_PER_SEC: '.5', MUSICA_ATIVA: ' off', SMTP_PORT: '', SOCKET_PATH: '/quorbel/socket.io' },
    ...{ PUBLIC_URL: ' https://x.test/quorbel/ ', ALLOWED_ORIGINS: 'https://x.test, janela://app,null,*,' },
    ...{ SMTP_HOST: 'smtp.x.test', TURN_URLS: 'turn:x.test,turns:x.test', TURN_SECRET: 's', PIX_CHAVE: 'eu@x.test' },
  };
  expect(loadConfig(certas).avisos).toEqual([]);
  // Twelve variables go in and eleven warnings come out. ALLOWED_ORIGINS counts once although one
  // of its two items is fine, and SMTP_USER lacks just its password because SMTP_HOST is present.
  const erradas = {
    ...{ PORT: '8080x', CHAT_PER_SEC: '1,5', TRUST_PROXY: 'sim', PUBLIC_URL: 'x.test', SOCKET_PATH: 'socket.io' },
    ...{ ALLOWED_ORIGINS: 'https://x.test,y.test', PUSH_CONTATO: 'eu@x.test', MP_API_URL: 'x.test' },
    ...{ PIX_CHAVE: `${'x'.repeat(71)}@x.test`, SMTP_HOST: 'smtp.x.test', SMTP_USER: 'eu', TURN_URLS: 'turn:x.test' },
  };
  const { avisos } = loadConfig(erradas);
  // The space after the name stops a variable from matching a warning about a longer name that
  // begins the same way.
  const ditas = Object.keys(erradas).filter((nome) => avisos.some((aviso) => aviso.startsWith(`${nome} `)));
  // O servidor de e-mail está certo: o que falta é a senha.
  expect([avisos.length, ditas]).toEqual([11, Object.keys(erradas).filter((nome) => nome !== 'SMTP_HOST')]);
  expect(avisos).toContain('PORT não é um número inteiro: fica valendo 8080');
  expect(avisos).toContain('SMTP_USER não serve sem SMTP_PASS');
});

test('a chave Pix fica como os bancos a conhecem, e um celular não vira CPF', () => {
  const casos = {
    '123.456.789-09': '12345678909',
    // Colada de uma página, com um espaço que não quebra a linha.
    '12.345.678/0001-95\u00a0': '12345678000195',
    '11\u00a098888-7777': '+5511988887777',
    '(55) 98888-7777': '+5555988887777',
    '55 11 3888-7777': '+551138887777',
    '+55 (11) 98888-7777': '+5511988887777',
    '(011) 98888-7777': '+5511988887777',
    // O mesmo número é um CPF e um celular; e um que não é nenhum dos dois.
    '119.888.877-63': '11988887763',
    '(11) 98888-7763': '+5511988887763',
    ' eu2@x.test ': 'eu2@x.test',
    '123e4567-e12b-12d1-a456-426655440000': '123e4567-e12b-12d1-a456-426655440000',
  };
  for (const [chave, esperada] of Object.entries(casos)) {
    // The key and the warnings are checked together: each spelling must come out in its final form
    // and also pass the check made at loading.
    const { pix, avisos } = loadConfig({ PIX_CHAVE: chave });
    expect([pix.chave, avisos]).toEqual([esperada, []]);
  }
  // A estas nenhum banco paga, e quem as escreveu lê isso ao subir.
  for (const chave of ['123.456.789-00', '98888-7777', 'tel:11988887777', 'Maria', `${'x'.repeat(71)}@x.test`]) {
    // The key is passed as the message, so a failure says which one was accepted. The last key has
    // 78 characters.
    expect(loadConfig({ PIX_CHAVE: chave }).avisos, chave).toEqual([expect.stringMatching(/^PIX_CHAVE não é um CPF/)]);
  }
});

test('só entra a origem escrita igual, ou qualquer uma quando a lista não escolhe', () => {
  const lista = ['https://x.test'];
  const casos = [undefined, 'https://x.test', 'https://x.test/', 'https://X.test'];
  // isAllowedOrigin compares exactly and does not tidy the incoming origin, so a final slash or a
  // capital letter is enough to be refused. A request with no origin passes.
  expect(casos.map((origem) => isAllowedOrigin(origem, lista))).toEqual([true, true, false, false]);
  expect([isAllowedOrigin('https://y.test', []), isAllowedOrigin('https://y.test', ['*'])]).toEqual([true, true]);
});
