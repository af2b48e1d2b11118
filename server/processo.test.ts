/*
 * Runs the server as a process of its own and checks what shows from outside: exit status, log
 * text, file modes, how it answers while closing, and what a restart does with what is left on
 * disk. Servers start through subirServidor, often with environment overrides, and are then judged
 * by log(), by HTTP or raw sockets, and by signals sent to processo. The promise fim gives the
 * exit status, so a test that kills a server awaits it before judging what was left behind. Tests
 * whose data must outlive a process go through subirComSala, which opens the same database file
 * from the test's side.
 */
import { once } from 'node:events';
import { chmodSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { Agent, get, request } from 'node:http';
import { type AddressInfo, connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { abrir } from '../shared/db/index.ts';
import { subirServidor } from '../testes/servidor.ts';
import { criarPessoa, criarSala } from '../testes/tempo-real.ts';

test('uma porta tomada ou um banco que não abre terminam o processo com status 1', async () => {
  const dono = await subirServidor();
  // The first server must still hold the port here, so it is stopped only afterwards. [^]* also
  // crosses line breaks, and the closing \n$ demands that the warning be the last thing printed.
  await expect(subirServidor({ PORT: String(dono.porta) })).rejects.toThrow(
    new RegExp(`terminou com 1:[^]*\\[warn\\] porta ${dono.porta} já em uso — assumindo servidor ativo\n$`),
  );
  await dono.parar();
  // /dev/null is not a folder, so nothing can be created below it, whatever the user's
  // permissions. The pattern wants an error beginning with E and holding neither a line break nor
  // a backslash, which keeps a stack trace, escaped as \n in JSON, from passing.
  await expect(subirServidor({ DB_PATH: '/dev/null/q.db' })).rejects.toThrow(
    /\[error\] não consegui subir com o que DB_PATH aponta, \/dev\/null\/q\.db {"err":"E[^\n\\]+"}\n$/,
  );
});

test('o que o servidor guarda só ele lê, também numa pasta aberta a todos', async () => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-processo-'));
  onTestFinished(() => rmSync(pasta, { recursive: true }));
  // mkdtemp creates the folder closed to others. Opening it leaves the modes of what the server
  // creates as the sole protection being tested.
  chmodSync(pasta, 0o755);
  // The folder of the first path does not exist yet and that of the second does, so both a created
  // folder and a found one are covered.
  const [nova, antiga] = [join(pasta, 'nova', 'q.db'), join(pasta, 'antiga.db')];
  for (const DB_PATH of [nova, antiga]) {
    const servidor = await subirServidor({ DB_PATH });
    expect(servidor.log()).not.toContain('chmod');
    await servidor.parar();
  }
  // The mask 0o077 keeps the bits of group and others: 0o600 gives 0 and drops out of the list,
  // while 0o644 gives 0o044 and stays. Folders are listed too, so their modes count as well.
  const abertos = readdirSync(pasta, { recursive: true, encoding: 'utf8' })
    // O código das páginas qualquer um recebe.
    .filter((nome) => !/^(nova.)?paginas/.test(nome) && statSync(join(pasta, nome)).mode & 0o077);
  expect(abertos).toEqual([]);

  // Um banco que já estava aberto pode estar assim para um backup.
  chmodSync(antiga, 0o644);
  // The file now exists with mode 0o644, so the server must advise closing the folder and leave
  // the mode as it found it. The bad PUBLIC_URL is a separate check in the same start: it earns a
  // warning and does not stop the server.
  const servidor = await subirServidor({ DB_PATH: antiga, PUBLIC_URL: 'x.test' });
  expect(servidor.log()).toContain(`feche a pasta dele com chmod 700 ${pasta}\n`);
  expect(servidor.log()).toContain('[warn] PUBLIC_URL precisa começar com https://');
  expect(statSync(antiga).mode & 0o777).toBe(0o644);
  await servidor.parar();
});

test('um Redis que aceita a conexão e não responde não segura a subida', async () => {
  const mudo = createServer();
  // Port 0 lets the system pick a free one. Nothing ever writes to the accepted connections, so a
  // client waiting for a reply gets neither data nor an error.
  await new Promise<void>((pronto) => mudo.listen(0, '127.0.0.1', pronto));
  const { port } = mudo.address() as AddressInfo;
  const servidor = await subirServidor({ REDIS_URL: `redis://127.0.0.1:${port}` });
  expect(servidor.log()).toContain('seguindo em instância única {"err":"o Redis não respondeu"}');
  await servidor.parar();
  mudo.close();
});

test('sem o que o bot de música precisa, o servidor sobe, e diz o que falta', async () => {
  // Sem uma pasta temporária o bot não tem onde pôr os sons.
  const semBot = await subirServidor({ TMPDIR: '/dev/null' });
  // The s flag lets the dot cross line breaks, so the warning and the later status can sit on
  // different lines, in this order.
  expect(semBot.log()).toMatch(/\[warn\] bot de música desligado .*"musica":"desligada"/s);
  const semProgramas = await subirServidor({ MUSICA_FFMPEG: '/não/há', MUSICA_YTDLP: '/não/há' });
  expect(semProgramas.log()).toContain('"musica":"ligada"');
  // Missing programs leave the bot marked as on. Their warnings may come after the server is
  // already up, hence the polling.
  for (const programa of ['ffmpeg', 'yt-dlp']) {
    await expect.poll(() => semProgramas.log()).toContain(`[warn] ${programa} não abriu: sem ele o bot de música não`);
  }
  const desligado = await subirServidor({ MUSICA_ATIVA: '0' });
  expect(desligado.log()).toMatch(/"musica":"desligada"/);
  await Promise.all([semBot, semProgramas, desligado].map((servidor) => servidor.parar()));
});

test('SIGTERM termina com status 0, sem esperar por conexões paradas, e um segundo sinal não muda nada', async () => {
  const servidor = await subirServidor();
  const situacao = () =>
    new Promise<number | undefined>((pronto) => {
      // A new agent per call means each poll opens its own connection and, with keepAlive, leaves
      // it idle. These are the idle connections that closing must not wait for; resume() drains
      // the body so that the socket is released.
      get(`${servidor.url}/readyz`, { agent: new Agent({ keepAlive: true }) }, (res) => {
        res.resume();
        pronto(res.statusCode);
      });
    });
  expect(await situacao()).toBe(200);
  const inicio = performance.now();
  servidor.processo.kill('SIGTERM');
  servidor.processo.kill('SIGINT');
  // The server has to go on answering for a while after the signal, saying 503, before the process
  // ends.
  await expect.poll(situacao).toBe(503);
  expect(await servidor.fim).toBe(0);
  expect(performance.now() - inicio).toBeLessThan(4000);
  // Two signals were sent, so a single match shows that the second did not begin another shutdown.
  expect(servidor.log().match(/encerrando/g)).toHaveLength(1);
});

/**
 * Linux caps the queue of a listening socket at this number. Without the file it counts as 0 and
 * the test is skipped, as it is below 1000, where 900 waiting connections might not fit.
 */
const FILA_DO_SISTEMA = '/proc/sys/net/core/somaxconn';
const cabemNaFila = existsSync(FILA_DO_SISTEMA) ? Number(readFileSync(FILA_DO_SISTEMA, 'utf8')) : 0;
test.skipIf(cabemNaFila < 1000)(
  'quem volta junto com todos espera a vez na porta, em vez de ficar de fora',
  async () => {
    const servidor = await subirServidor();
    // Um servidor ocupado com os primeiros ainda não atendeu ninguém mais.
    servidor.processo.kill('SIGSTOP');
    // With the process frozen nobody calls accept, yet the kernel completes connections for as
    // long as the queue has room.
    const conexoes = Array.from({ length: 900 }, () => connect(servidor.porta, '127.0.0.1'));
    const aceitas = Promise.all(conexoes.map((conexao) => once(conexao, 'connect')));
    // If the three seconds run out first, the race yields the one-item array of the abort event,
    // and the length of 900 fails.
    await expect(Promise.race([aceitas, once(AbortSignal.timeout(3000), 'abort')])).resolves.toHaveLength(900);
    for (const conexao of conexoes) conexao.destroy();
    await servidor.parar();
  },
);

test('sem quem leia o log o servidor continua, e ninguém de fora o enche', async () => {
  const servidor = await subirServidor();
  const longo = 'x'.repeat(8000);
  const casos: [string, string, RequestInit][] = [
    ['tempo real recusado a outra origem', '/socket.io/?EIO=4&transport=polling', { headers: { origin: longo } }],
    ['erro não tratado na rota', `/api/${longo}`, { method: 'POST', body: '{' }],
    ['download indisponível', '/baixar', {}],
  ];
  for (const [linha, caminho, opcoes] of casos) {
    for (let vez = 0; vez < 5; vez++) {
      const headers = { 'content-type': 'application/json', ...opcoes.headers };
      const resposta = await fetch(servidor.url + caminho, { ...opcoes, headers });
      // Of the three cases just the Socket.IO one replies with a sid. The packet 40 sent with it
      // asks to join the default namespace, which is where the refusal happens.
      const sid = /"sid":"([^"]+)"/.exec(await resposta.text())?.[1];
      // Só ao entrar no tempo real, com a conexão já aberta, alguém é recusado.
      if (sid) await fetch(`${servidor.url}${caminho}&sid=${sid}`, { method: 'POST', headers, body: '40' });
    }
    const escritas = servidor
      .log()
      .split('\n')
      .filter((escrita) => escrita.includes(linha));
    // Five identical requests must leave one line, and the 8000 characters sent must not reach it
    // whole. Comparing both values together makes a failure show the count too.
    expect([escritas.length, (escritas[0]?.length ?? 0) < 400], linha).toEqual([1, true]);
  }

  // Closing the reading ends makes later writes by the server fail. The requests come after this,
  // and the status 0 at the end shows that the process outlived it.
  for (const saida of [servidor.processo.stdout, servidor.processo.stderr]) saida?.destroy();
  const entrar = { method: 'POST', headers: { 'content-type': 'application/json', 'x-quorbel': '1' } };
  for (const email of ['ana@x.test', 'bia@x.test']) {
    await fetch(`${servidor.url}/api/auth/esqueci`, { ...entrar, body: JSON.stringify({ email }) });
  }
  servidor.processo.kill('SIGTERM');
  expect(await servidor.fim).toBe(0);
});

/** Um servidor com a sala de ana, e uma pasta que sobrevive a ele. */
async function subirComSala() {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-processo-'));
  const DB_PATH = join(pasta, 'q.db');
  // Each call reuses the same DB_PATH, so a second server starts from what the first one left.
  const subir = () => subirServidor({ DB_PATH });
  const servidor = await subir();
  const db = abrir(DB_PATH);
  onTestFinished(() => {
    db.close();
    rmSync(pasta, { recursive: true });
  });
  const headers = { authorization: `Bearer ${criarPessoa(db, 'ana')}`, 'x-quorbel': '1' };
  return { pasta, subir, servidor, db, headers, sala: criarSala(db, 'ana') };
}

test('uma exclusão cortada por uma queda termina na próxima subida', async () => {
  const { subir, servidor, db, headers, sala } = await subirComSala();
  // The recursive query numbers the rows from 1 to 10000, enough for the deletion to be caught
  // halfway.
  db.prepare(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
     INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em) SELECT ?, ?, 'ana', 'bom dia ' || i, i FROM n`,
  ).run(sala.id, sala.texto);
  const restam = () => db.prepare<{ n: number }>('SELECT count(*) AS n FROM mensagens').get()?.n;
  // Not awaited, since the kill cuts the reply; the catch swallows that rejection.
  fetch(`${servidor.url}/api/salas/${sala.id}`, { method: 'DELETE', headers }).catch(() => {});
  await expect.poll(restam, { interval: 1, timeout: 10_000 }).toBeLessThan(10_000);
  servidor.processo.kill('SIGKILL');
  await servidor.fim;
  // Proves that the kill landed midway. With nothing left, the next start would have nothing to
  // finish.
  expect(restam()).toBeGreaterThan(0);
  const seguinte = await subir();
  await expect.poll(() => [restam(), db.prepare('SELECT id FROM salas').all()], { timeout: 10_000 }).toEqual([0, []]);
  await seguinte.parar();
});

test('uma saída forçada leva o envio que ainda chegava', async () => {
  const { pasta, servidor, headers, sala } = await subirComSala();
  // end() is never called, so the request stays incomplete and holds the shutdown until its
  // timeout.
  const envio = request(`${servidor.url}/api/salas/${sala.id}/anexos`, { method: 'POST', headers });
  envio.on('error', () => {});
  envio.write('metade');
  const chegando = () => readdirSync(join(pasta, 'anexos', '.tmp'));
  // The signal must wait until the partial file exists, or the empty folder at the end would prove
  // nothing.
  await expect.poll(chegando).toHaveLength(1);
  servidor.processo.kill('SIGTERM');
  expect(await servidor.fim).toBe(0);
  expect(servidor.log()).toContain('encerramento forçado após timeout');
  expect(chegando()).toEqual([]);
});
