/*
 * Tests the music downloader from the request to its last event, with a shell script in the place
 * of yt-dlp that notes its arguments and then runs a Node program from the test folder. A request
 * may give `dados` and then ends in `enviado` or `erro`, unless it is cancelled, when nothing more
 * is heard. Each test works in its own folder, temporary files included, so leftovers can be
 * counted. Whatever a test opens registers its own undoing in `desfazer`, which runs before the
 * folder goes.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EventoDoBaixador } from '../desktop/ponte.ts';
import { subirApi } from '../testes/api.ts';
import { criarBaixadorDeMusica } from './baixador-musica.ts';

const YTDLP = join(import.meta.dirname, '..', 'testes', 'yt-dlp.mjs');
/**
 * Twenty-four lowercase hex digits, the only form of id that the downloader accepts.
 */
const PEDIDO = 'a1'.repeat(12);

let pasta: string;
const desfazer: (() => unknown)[] = [];
beforeEach(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-baixador-'));
  mkdirSync(join(pasta, 'tmp'));
  // The downloader sweeps `tmpdir()` by prefix when created and when closed. Pointing it here
  // keeps the sweep away from the computer's real temporary folder.
  vi.stubEnv('TMPDIR', join(pasta, 'tmp'));
});
afterEach(async () => {
  // This has to come before the environment is restored, because `encerrar` sweeps the temporary
  // folder once more.
  for (const fazer of desfazer.splice(0)) await fazer();
  vi.unstubAllEnvs();
  rmSync(pasta, { recursive: true });
});

/** Um yt-dlp que anota com que argumentos o chamam. São dois processos, como o de verdade num arquivo só. */
function programa(nome = 'yt-dlp'): { caminho: string; chamadas: () => string[] } {
  const caminho = join(pasta, nome);
  const notas = join(pasta, `${nome}.chamadas`);
  // An update call is noted and ends there, leaving the file untouched. Node is called by its full
  // path, since one test replaces PATH, and without `exec`, so the shell stays alive as its
  // parent.
  const texto = `#!/bin/sh\necho "$*" >> "${notas}"\n[ "$1" = -U ] && exit\n"${process.execPath}" "${YTDLP}" "$@"\n`;
  writeFileSync(caminho, texto, { mode: 0o755 });
  return { caminho, chamadas: () => (existsSync(notas) ? readFileSync(notas, 'utf8').trim().split('\n') : []) };
}

function criar(opcoes: { binario?: string; release?: string } = {}) {
  const linhas: string[] = [];
  const baixador = criarBaixadorDeMusica({ pasta, log: (...partes) => linhas.push(partes.join(' ')), ...opcoes });
  desfazer.push(() => baixador.encerrar());
  return {
    baixador,
    linhas,
    /** Tudo o que se ouviu de um pedido, até ele acabar. */
    pedir: (consulta: string, pedido = PEDIDO, apiUrl = 'http://127.0.0.1:1/api') =>
      new Promise<EventoDoBaixador[]>((pronto) => {
        const ouvidos: EventoDoBaixador[] = [];
        // The promise settles at the first event that isn't `dados`. A cancelled request would
        // never settle it, so the cancellation test calls `baixar` directly. With the default
        // `apiUrl`, sending the finished sound fails.
        baixador.baixar({ pedido, consulta, apiUrl, token: 't' }, (evento) => {
          ouvidos.push(evento);
          if (evento.tipo !== 'dados') pronto(ouvidos);
        });
      }),
  };
}
const erroDe = async (ouvidos: Promise<EventoDoBaixador[]>) => {
  const ultimo = (await ouvidos).at(-1);
  // A request that ended well gives its event type instead, so a wrong outcome shows up in the
  // comparison.
  return ultimo?.tipo === 'erro' ? ultimo.erro : ultimo?.tipo;
};
const sobras = () => readdirSync(join(pasta, 'tmp')).filter((nome) => nome.startsWith('quorbel-musica-app-'));

test('o servidor pede uma música, e recebe os dados e o som inteiro dela', async () => {
  const api = await subirApi({ STUN_URLS: ',' });
  desfazer.push(() => api.fechar());
  const ana = api.pessoa('ana');
  const pagina = await ana.ligar();
  pagina.socket.emit('musica:sou-baixador');
  await pagina.ouviu();
  const { baixador } = criar({ binario: programa().caminho });
  // O que a página da janela faz com cada pedido.
  const acabou = new Promise<EventoDoBaixador>((pronto) => {
    // The song's details go back through the socket, while the closing event settles `acabou`.
    pagina.socket.on('musica:baixar', (pedido) =>
      baixador.baixar({ ...pedido, apiUrl: `${api.url}/api`, token: ana.token }, (evento) => {
        if (evento.tipo === 'dados') pagina.socket.emit('musica:dados', evento);
        else pronto(evento);
      }),
    );
  });
  const download = api.musica?.remoto.baixar(pagina.id, 'ytsearch1:canção 600hz 10s');
  expect(await download?.dados).toMatchObject({ titulo: 'canção 600hz 10s', duracao: 10 });
  // A 44-byte WAV header and ten seconds at 192,000 bytes each: 1,920,044 bytes.
  const som = readFileSync((await download?.arquivo) ?? '');
  // Quatro partes, a última incompleta.
  expect([som.length, som.subarray(0, 4).toString()]).toEqual([44 + 10 * 48_000 * 4, 'RIFF']);
  expect((await acabou).tipo).toBe('enviado');
  // The downloader doesn't wait for its temporary folder to be deleted, so the folder may outlive
  // the last event for a moment.
  await expect.poll(sobras).toEqual([]);
});

/** A lista de arquivos publicados, atrás de um desvio como o de verdade. */
async function publicar(arquivos: Record<string, string | Buffer>): Promise<string> {
  // The files are looked up at each request, so a test can publish more after the server is up.
  const servidor: Server = createServer(({ url = '' }, resposta) => {
    const nome = url.split('/').at(-1) ?? '';
    if (url.startsWith('/latest/')) resposta.writeHead(302, { location: `/guardados/${nome}` }).end();
    else if (nome in arquivos) resposta.end(arquivos[nome]);
    else resposta.writeHead(404).end();
  });
  await new Promise<void>((pronto) => servidor.listen(0, '127.0.0.1', pronto));
  desfazer.push(() => servidor.close());
  return `http://127.0.0.1:${(servidor.address() as AddressInfo).port}/latest/`;
}

test('sem um yt-dlp o aplicativo busca o oficial, e só usa o que confere com a soma publicada', async () => {
  const { caminho, chamadas } = programa();
  const oficial = readFileSync(caminho);
  // Written in capitals, so the comparison has to accept either case.
  const soma = createHash('sha256').update(oficial).digest('hex').toUpperCase();
  const publicados: Record<string, string | Buffer> = {};
  const { pedir, linhas } = criar({ release: await publicar(publicados) });
  const instalado = join(pasta, 'bin', 'yt-dlp_linux');
  const porque = 'O app não conseguiu baixar a música:';

  expect(await erroDe(pedir('ytsearch1:sol'))).toBe(`${porque} não consegui baixar SHA2-256SUMS (404)`);
  // Only another system's file is listed. Its name begins with the one wanted, so matching by
  // prefix would wrongly accept it.
  publicados['SHA2-256SUMS'] = `${soma}  yt-dlp_linux_aarch64\n`;
  expect(await erroDe(pedir('ytsearch1:sol'))).toBe(`${porque} a release do yt-dlp não lista o arquivo deste sistema`);
  publicados['SHA2-256SUMS'] += `${soma}  yt-dlp_linux\n`;
  publicados['yt-dlp_linux'] = 'outro programa';
  expect(await erroDe(pedir('ytsearch1:sol'))).toBe(`${porque} o yt-dlp baixado não confere com a soma oficial`);
  // A download that fails the check must not stay where the next request would take it for an
  // installed program.
  expect(existsSync(instalado)).toBe(false);

  publicados['yt-dlp_linux'] = oficial;
  const juntos = [pedir('ytsearch1:robo'), pedir('ytsearch1:robo', 'b2'.repeat(12))];
  const robo = 'O YouTube pediu para confirmar que não é um robô.';
  expect(await Promise.all(juntos.map(erroDe))).toEqual([robo, robo]);
  // Three failed attempts and one that worked: the two simultaneous requests shared a single
  // download.
  expect(linhas.filter((linha) => linha === 'música: baixando o yt-dlp oficial')).toHaveLength(4);
  expect(readFileSync(instalado)).toEqual(oficial);
  // The installed copy is the same script and notes in the same place. Two notes for two requests
  // mean that a fresh download isn't updated as well.
  expect(chamadas()).toHaveLength(2);

  // Alguém o apagou com o aplicativo aberto: um pedido falha, e o próximo o traz de volta.
  rmSync(instalado);
  // This request still uses the path remembered from before. The program not opening is what makes
  // the downloader discard it.
  await pedir('ytsearch1:robo');
  expect(await erroDe(pedir('ytsearch1:robo'))).toBe(robo);
});

test('um yt-dlp de mais de um dia se atualiza, sem fazer ninguém esperar', async () => {
  const { caminho, chamadas } = programa('bin-velho');
  const instalado = join(pasta, 'bin', 'yt-dlp_linux');
  mkdirSync(join(pasta, 'bin'));
  writeFileSync(instalado, readFileSync(caminho), { mode: 0o755 });
  // Twenty-five hours ago, just past the one-day limit.
  const ontem = new Date(Date.now() - 25 * 3_600_000);
  utimesSync(instalado, ontem, ontem);
  const { pedir } = criar();
  await pedir('ytsearch1:robo');
  await pedir('ytsearch1:robo');
  expect(chamadas().filter((argumentos) => argumentos === '-U')).toHaveLength(1);
  // The script's `-U` changes nothing in the file, so the new date has to come from the
  // downloader. It is what tells the next instance that the update was already done.
  await expect.poll(() => Date.now() - statSync(instalado).mtimeMs).toBeLessThan(60_000);
  await criar().pedir('ytsearch1:robo');
  expect(chamadas().filter((argumentos) => argumentos === '-U')).toHaveLength(1);
});

test('cada falha tem o texto dela, e nada do que veio fica no disco', async () => {
  const video = (id: string) => `https://www.youtube.com/watch?v=${id}`;
  const casos: [consulta: string, erro: string][] = [
    ['ytsearch1:idade', 'Esse vídeo tem restrição de idade.'],
    ['ytsearch1:privado', 'Esse vídeo é privado.'],
    ['ytsearch1:sumiu', 'Esse vídeo não está disponível.'],
    [video('aovivo'), 'Não toco transmissões ao vivo nem vídeos com mais de 3 horas.'],
    ['ytsearch1:nada', 'Não consegui baixar essa música.'],
    ['ytsearch1:cortado', 'Não consegui baixar essa música.'],
    ['ytsearch1:grande', 'Não consegui baixar essa música.'],
    // O som veio, e o servidor que o espera não está mais lá.
    ['ytsearch1:chuva 1s', 'O app não conseguiu baixar a música: fetch failed'],
    ['https://site.test/watch?v=abcdef', 'Pedido de música inválido.'],
  ];
  const { pedir, linhas } = criar({ binario: programa().caminho });
  // Padded to 24 digits, the index is a valid id. Each must differ because the requests run
  // together and are tracked by id.
  const ids = casos.map((_, i) => String(i).padStart(24, '0'));
  const erros = await Promise.all(casos.map(([consulta], i) => erroDe(pedir(consulta, ids[i]))));
  expect(casos.map(([consulta], i) => [consulta, erros[i]])).toEqual(casos);
  // The log keeps yt-dlp's own words, while whoever asked gets only the translated sentence.
  expect(linhas).toContainEqual(expect.stringMatching(/^música: o yt-dlp falhou ERROR: .*Private video/));

  const recusados = [pedir('ytsearch1:x', 'A1'.repeat(12)), pedir('ytsearch1:x', PEDIDO, 'file:///etc')];
  // An id in capitals and an address that isn't HTTP get the same refusal as the last case, the
  // one with a foreign site.
  expect(await Promise.all(recusados.map(erroDe))).toEqual(casos.slice(-1).flatMap(([, erro]) => [erro, erro]));
  await expect.poll(sobras).toEqual([]);
});

test('um pedido cancelado acaba com todos os processos dele, e calado', async () => {
  mkdirSync(join(pasta, 'tmp', 'quorbel-musica-app-de-antes'));
  const { caminho, chamadas } = programa();
  const { baixador } = criar({ binario: caminho });
  // Creating the downloader is enough to clear what an earlier run left, and it is done before
  // `criar` returns.
  expect(sobras()).toEqual([]);
  const ouvir = vi.fn();
  // Matches whole command lines that mention the test folder, which finds the script's shell and
  // the Node process under it.
  const correm = () => spawnSync('pgrep', ['-f', pasta]).stdout.toString().trim().split('\n').filter(Boolean).length;
  for (const acabar of [() => baixador.cancelar(PEDIDO), () => baixador.encerrar()]) {
    // Counted anew in each round, so the wait is for this round's call and not satisfied by the
    // previous one.
    const antes = chamadas().length;
    baixador.baixar({ pedido: PEDIDO, consulta: 'ytsearch1:mudo', apiUrl: 'http://x', token: 't' }, ouvir);
    await expect.poll(() => chamadas().length).toBeGreaterThan(antes);
    await expect.poll(correm).toBe(2);
    acabar();
    await expect.poll(correm).toBe(0);
    await expect.poll(sobras).toEqual([]);
  }
  expect(ouvir).not.toHaveBeenCalled();
});

test.each([
  ['deno, antes de qualquer outro', { deno: 'deno 2.5.0', node: 'v24.0.0' }, 'deno'],
  ['um Node novo', { node: 'v22.1.0' }, 'node'],
  ['um Node velho não serve', { node: 'v20.20.2' }, null],
])('o yt-dlp usa o motor que este computador tem: %s', async (_qual, motores, motor) => {
  const caminhos = join(pasta, 'caminhos');
  mkdirSync(caminhos);
  for (const [nome, versao] of Object.entries(motores)) {
    writeFileSync(join(caminhos, nome), `#!/bin/sh\necho ${versao}\n`, { mode: 0o755 });
  }
  // PATH holds nothing but the invented engines, so one installed on this computer can't be
  // chosen.
  vi.stubEnv('PATH', caminhos);
  const { caminho, chamadas } = programa();
  await criar({ binario: caminho }).pedir('ytsearch1:robo');
  // With no `--js-runtimes` in the last call, the default turns the missing match into `null`, as
  // expected for Node 20.
  const [, escolhido = null] = /--js-runtimes (\S+)/.exec(chamadas().at(-1) ?? '') ?? [];
  expect(escolhido).toBe(motor);
});
