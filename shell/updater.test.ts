/*
 * Puts the updater through whole launches: a version is published into a folder, served over HTTP
 * and downloaded, and the installed file, the log and the windows tell what came of it.
 * `beforeEach` sets up a simulated Electron and a computer with 1.66.1; `abrir` stands for one
 * launch, and can be repeated on the same disk. The module variables carry this state between
 * helpers and tests. A fake clock skips the long waits while HTTP runs in real time, so clock
 * jumps alternate with `expect.poll`.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { BrowserWindow } from 'electron';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { subirApi } from '../testes/api.ts';
import { type Computador, criarAtualizador, instalar, publicar } from '../testes/atualizador.ts';
import { criarElectron, type ElectronDeMentira } from '../testes/electron.ts';
import { criarUpdater } from './updater.ts';

const ATUAL = '1.66.1';

let electron: ElectronDeMentira;
let computador: Computador;
let linhas: string[];
/** A janela principal, quando há uma. */
let principal: BrowserWindow | null;
const aoMudarDeArquivo = vi.fn();
/** Depois de cada teste, na ordem inversa. */
const desfazer: (() => unknown)[] = [];
/**
 * Kept so that `afterEach` can wait for each download before deleting the folder it writes to.
 */
const atualizadores: ReturnType<typeof criarAtualizador>[] = [];

beforeEach(() => {
  // Just these timers are faked. Sockets and files go on working by themselves, and a test decides
  // when half an hour has passed.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval'] });
  electron = criarElectron({ versao: ATUAL });
  computador = instalar(electron.pasta, ATUAL);
  // This variable says which file is the installed application. Tests point it at a renamed file,
  // at a missing one, or remove it.
  vi.stubEnv('APPIMAGE', computador.appImage);
  linhas = [];
  principal = null;
});
afterEach(async () => {
  // The real clock comes back first: a timer awaited during the cleanup would otherwise not fire.
  vi.useRealTimers();
  vi.unstubAllEnvs();
  // `splice(0)` empties the list as it hands it over, so no step runs again after the next test.
  for (const fazer of desfazer.splice(0).toReversed()) await fazer();
  // Um download interrompido ainda arruma a pasta dele.
  for (const um of atualizadores.splice(0)) await Promise.allSettled([Reflect.get(um, 'downloadPromise')]);
  rmSync(electron.pasta, { recursive: true });
});

/** O aplicativo aberto de novo neste computador. */
function abrir(site: string, instalado = true) {
  const { app, BrowserWindow, dialog } = electron.modulo;
  app.isPackaged = instalado;
  // Launches within a test share one `app`. Without this, the handlers of the previous updater
  // would still answer when the new one quits.
  app.removeAllListeners();
  const daCasca = { app, BrowserWindow, dialog } as unknown as Pick<
    Parameters<typeof criarUpdater>[0],
    'app' | 'BrowserWindow' | 'dialog'
  >;
  return criarUpdater({
    ...daCasca,
    // A function, and not the value, because a test may open the main window while the updater is
    // already working.
    janelaPrincipal: () => principal,
    pagina: 'atualizando.html',
    ponte: 'atualizacao.cjs',
    icone: 'icone.png',
    site,
    aoMudarDeArquivo,
    async carregar() {
      const novo = criarAtualizador(electron);
      atualizadores.push(novo);
      return novo;
    },
    log: (...partes: unknown[]) => linhas.push(partes.join(' ')),
  });
}
/**
 * The installed file is read as a script, and its version is the word after the first `echo`:
 * `echo 1.67.0` gives `1.67.0`.
 */
const versaoInstalada = () => /echo (\S+)/.exec(readFileSync(computador.appImage, 'utf8'))?.[1];

/** Um site que só tem versões, e que o teste pode segurar. */
async function abrirSite() {
  const pasta = mkdtempSync(join(electron.pasta, 'site-'));
  const presos: (() => void)[] = [];
  const site = {
    url: '',
    pasta: join(pasta, 'updates'),
    // Holds nothing until a test replaces it. The server consults it at each request, so a change
    // affects later requests; those already held wait for `soltar`.
    segurar: (_caminho: string) => false,
    soltar,
    presos: () => presos.length,
  };
  function soltar(): void {
    for (const responder of presos.splice(0)) responder();
  }
  function responder(caminho: string, resposta: ServerResponse): void {
    // The file is looked up when the answer goes out, not when the request came in. A site with
    // nothing published answers 404.
    const arquivo = join(pasta, caminho);
    if (existsSync(arquivo)) resposta.end(readFileSync(arquivo));
    else resposta.writeHead(404).end();
  }
  const servidor = createServer(({ url = '' }, resposta) => {
    // The query is not part of the file name: `/updates/a.yml?x=1` looks for `/updates/a.yml`.
    const caminho = url.replace(/\?.*/, '');
    if (site.segurar(caminho)) presos.push(() => responder(caminho, resposta));
    else responder(caminho, resposta);
  });
  // Port 0 lets the system pick a free one, which is why the address is read only after the server
  // listens.
  await new Promise<void>((pronto) => servidor.listen(0, '127.0.0.1', pronto));
  desfazer.push(() => {
    // A request still held keeps its connection open, and `close` alone would wait for it.
    servidor.closeAllConnections();
    servidor.close();
  });
  site.url = `http://127.0.0.1:${(servidor.address() as AddressInfo).port}`;
  return site;
}

test('na abertura a versão nova vem do servidor, entra sozinha e o aplicativo volta', async () => {
  // Here nothing jumps ahead: the download, the installation and the restart take their own time.
  vi.useRealTimers();
  const api = await subirApi();
  desfazer.push(() => api.fechar());
  const publico = join(import.meta.dirname, '..', 'public');
  // The process number keeps two runs at the same time from sharing a folder inside `public`.
  const noSite = `updates/teste-${process.pid}`;
  desfazer.push(() => rmSync(join(publico, noSite), { recursive: true }));
  publicar(join(publico, noSite, 'updates'), '1.67.0', computador);

  // Left pending, so the test can play the window's part and emit `ready-to-show` before reading
  // the answer.
  const resposta = abrir(`${api.url}/${noSite}`).verificarNoInicio();
  await expect.poll(() => electron.janelas.length).toBe(1);
  const [janela] = electron.janelas;
  expect(janela?.opcoes).toMatchObject({ width: 420, height: 210, frame: false, alwaysOnTop: true, show: false });
  janela?.emit('ready-to-show');
  expect(await resposta).toBe('atualizando');
  await expect.poll(() => electron.sistema.saidas).toEqual(['vez', 'quit']);
  expect(versaoInstalada()).toBe('1.67.0');
  await expect.poll(() => existsSync(computador.marca) && readFileSync(computador.marca, 'utf8')).toBe('1.67.0\n');

  const avisos = janela?.webContents.recebidos ?? [];
  expect(avisos).toContainEqual({ canal: 'aoVersao', dado: '1.67.0' });
  expect(avisos.at(-1)).toEqual({ canal: 'aoInstalar', dado: undefined });
  // Do que não mudou, nada se baixa.
  const progresso = avisos.findLast(({ canal }) => canal === 'aoProgresso')?.dado as { total: number };
  // `total` counts the bytes to fetch. Downloading the whole package again would go past half the
  // size of the file.
  expect(progresso.total).toBeLessThan(statSync(computador.appImage).size / 2);
});

test('um pacote que não é o que se publicou não se instala, nem ao sair', async () => {
  const site = await abrirSite();
  publicar(site.pasta, '1.67.0', computador, { trocado: true });
  const updater = abrir(site.url);
  expect(await updater.verificarNoInicio()).toBe('em-dia');
  expect(linhas).toContainEqual(expect.stringMatching(/^updater: verificação de abertura falhou: sha512 checksum/));
  expect([electron.janelas[0]?.destruida, updater.instalarAgora()]).toEqual([true, false]);
  // Quitting is the other road to an installation, so the refused package must not be waiting
  // there either.
  electron.app.quit();
  expect(versaoInstalada()).toBe(ATUAL);
});

test('um servidor que demora não segura o aplicativo: ele abre, e a versão entra quando a pessoa sai', async () => {
  const site = await abrirSite();
  publicar(site.pasta, '1.67.0', computador);
  const updater = abrir(site.url);
  site.segurar = (caminho) => caminho.endsWith('.yml');
  const semResposta = updater.verificarNoInicio();
  // The clock moves only after the check has begun; a jump made earlier would not count against
  // its time limit.
  await expect.poll(() => linhas).toContain('updater: verificando…');
  await vi.advanceTimersByTimeAsync(6000);
  expect(await semResposta).toBe('em-dia');
  expect(electron.janelas).toEqual([]);

  const aoPronta = vi.fn();
  updater.iniciarVerificacaoPeriodica(aoPronta);
  site.segurar = () => false;
  // The late answer is released once the callback is in place, and the version found by the
  // abandoned wait still reaches it.
  site.soltar();
  await expect.poll(() => aoPronta.mock.calls).toEqual([['1.67.0']]);
  // A cada meia hora ela fica pronta outra vez, e disso ninguém precisa saber.
  const achada = () => linhas.filter((linha) => linha === 'updater: versão 1.67.0 disponível').length;
  await vi.advanceTimersByTimeAsync(1_800_000);
  await expect.poll(achada).toBe(2);
  electron.app.quit();
  // Found twice, announced once, and installed on the way out.
  expect([aoPronta.mock.calls.length, versaoInstalada()]).toEqual([1, '1.67.0']);
});

test('um download que não acaba também não: a janela dele se fecha, e o aplicativo abre', async () => {
  const site = await abrirSite();
  publicar(site.pasta, '1.67.0', computador);
  site.segurar = (caminho) => caminho.endsWith('.AppImage');
  const semDownload = abrir(site.url).verificarNoInicio();
  await expect.poll(() => electron.janelas.length).toBe(1);
  await vi.advanceTimersByTimeAsync(230_000);
  expect(electron.janelas[0]?.destruida).toBe(false);
  // The limit lies between the two jumps: at 230 seconds the window is still there, and at 240 it
  // is gone.
  await vi.advanceTimersByTimeAsync(10_000);
  expect([await semDownload, electron.janelas[0]?.destruida]).toEqual(['em-dia', true]);
});

test.each(['durante o download', 'quando ela já ia se instalar'])(
  'quem já está na janela não a perde para uma versão que chegou depois: %s',
  async (quando) => {
    const site = await abrirSite();
    publicar(site.pasta, '1.67.0', computador);
    site.segurar = (caminho) => caminho.endsWith('.AppImage');
    const updater = abrir(site.url);
    const resposta = updater.verificarNoInicio();
    await expect.poll(() => electron.janelas.length).toBe(1);
    const abrirJanela = () => {
      principal = new electron.modulo.BrowserWindow({}) as unknown as BrowserWindow;
    };
    // In the first case the main window exists before the package is released; in the second it
    // appears after the log says the download is complete.
    if (quando === 'durante o download') abrirJanela();
    site.segurar = () => false;
    site.soltar();
    await expect.poll(() => linhas).toContainEqual(expect.stringContaining('updater: versão 1.67.0 baixada'));
    abrirJanela();
    // Carries the clock past the short pause between the end of the download and the installation.
    await vi.advanceTimersByTimeAsync(600);
    expect([await resposta, electron.janelas[0]?.destruida, electron.sistema.saidas]).toEqual(['em-dia', true, []]);
    const aoPronta = vi.fn();
    await updater.iniciarVerificacaoPeriodica(aoPronta);
    // The version is not lost: the periodic check announces it without the clock moving again.
    expect(aoPronta.mock.calls).toEqual([['1.67.0']]);
  },
);

test('sair no meio do download de outra versão deixa o aplicativo como estava', async () => {
  const site = await abrirSite();
  const updater = abrir(site.url);
  const aoPronta = vi.fn();
  // The site is still empty, so this first search finds nothing and 1.67.0 comes with the next
  // half hour.
  await updater.iniciarVerificacaoPeriodica(aoPronta);
  publicar(site.pasta, '1.67.0', computador);
  await vi.advanceTimersByTimeAsync(1_800_000);
  await expect.poll(() => aoPronta.mock.calls).toEqual([['1.67.0']]);

  publicar(site.pasta, '1.68.0', computador);
  site.segurar = (caminho) => caminho.endsWith('.AppImage');
  // A procura de antes pode ainda estar acabando, e a hora que cai nela não procura de novo.
  const aoLongoDasHoras = async () => {
    await vi.advanceTimersByTimeAsync(1_800_000);
    return site.presos();
  };
  await expect.poll(aoLongoDasHoras).toBeGreaterThan(0);
  // While 1.68.0 is halfway, 1.67.0 is not installed in its place, either now or on quitting.
  expect(updater.instalarAgora()).toBe(false);
  electron.app.quit();
  expect(versaoInstalada()).toBe(ATUAL);
});

test('um disco em que a versão nova não cabe deixa o aplicativo no lugar, na hora e ao sair', async () => {
  const site = await abrirSite();
  publicar(site.pasta, '1.67.0', computador);
  const com = join(electron.pasta, 'programas');
  mkdirSync(com);
  writeFileSync(join(com, 'mv'), '#!/bin/sh\necho metade > "$3"\nexit 1\n', { mode: 0o755 });
  // First in the `PATH`, it is found before the system's own, and the other programs remain within
  // reach.
  vi.stubEnv('PATH', `${com}:${process.env.PATH}`);
  const updater = abrir(site.url);
  const aoPronta = vi.fn();
  await updater.iniciarVerificacaoPeriodica(aoPronta);
  await vi.advanceTimersByTimeAsync(1_800_000);
  await expect.poll(() => aoPronta.mock.calls.length).toBe(1);
  expect([updater.instalarAgora(), versaoInstalada()]).toEqual([false, ATUAL]);
  electron.app.quit();
  // Proves that quitting did try. Without this line, an unchanged version could also mean that
  // nothing was attempted.
  expect(linhas).toContain('updater: Auto install update on quit');
  expect(versaoInstalada()).toBe(ATUAL);
  // Neither the half-written file nor a spare copy stays beside the application.
  expect(readdirSync(electron.pasta).filter((nome) => nome.startsWith('Quorbel'))).toEqual(['Quorbel.AppImage']);
});

test('a versão que chega com outro nome de arquivo se diz ao sistema', async () => {
  const site = await abrirSite();
  publicar(site.pasta, '1.67.0', computador);
  // The version is part of the file name, so updating changes the path, and whatever points to the
  // old one has to be told.
  const [velho, novo] = ['1.66.1', '1.67.0'].map((versao) => join(electron.pasta, `Quorbel-${versao}.AppImage`));
  renameSync(computador.appImage, velho ?? '');
  vi.stubEnv('APPIMAGE', velho);
  const aoPronta = vi.fn();
  await abrir(site.url).iniciarVerificacaoPeriodica(aoPronta);
  await vi.advanceTimersByTimeAsync(1_800_000);
  await expect.poll(() => aoPronta.mock.calls.length).toBe(1);
  electron.app.quit();
  expect(aoMudarDeArquivo.mock.calls).toEqual([[novo]]);
  expect(readdirSync(electron.pasta).filter((nome) => nome.startsWith('Quorbel'))).toEqual(['Quorbel-1.67.0.AppImage']);
});

test('uma página que caiu não instala nada: o aplicativo já está voltando', async () => {
  const site = await abrirSite();
  publicar(site.pasta, '1.67.0', computador);
  const aoPronta = vi.fn();
  await abrir(site.url).iniciarVerificacaoPeriodica(aoPronta);
  await vi.advanceTimersByTimeAsync(1_800_000);
  await expect.poll(() => aoPronta.mock.calls.length).toBe(1);
  // Emits `quit` alone, without going through `app.quit()`. The version is downloaded and ready,
  // and still must not go in.
  electron.app.emit('quit', {}, 0);
  expect(versaoInstalada()).toBe(ATUAL);
});

test('um instalador que falha não fecha o aplicativo a cada vez que ele abre', async () => {
  const site = await abrirSite();
  publicar(site.pasta, '1.67.0', computador);
  // The folder does not exist, so the download succeeds and the installation fails.
  vi.stubEnv('APPIMAGE', join(electron.pasta, 'sumiu', 'Quorbel.AppImage'));
  const primeira = abrir(site.url).verificarNoInicio();
  await expect.poll(() => linhas).toContain('updater: versão 1.67.0 baixada — instalando');
  await vi.advanceTimersByTimeAsync(600);
  expect([await primeira, electron.janelas[0]?.destruida]).toEqual(['em-dia', true]);

  vi.stubEnv('APPIMAGE', computador.appImage);
  // A second launch on the same disk, now with a valid path: what the first one left there is what
  // this one finds.
  const updater = abrir(site.url);
  const aoPronta = vi.fn();
  expect(await updater.verificarNoInicio()).toBe('em-dia');
  await updater.iniciarVerificacaoPeriodica(aoPronta);
  // The one window is from the first launch; the second opened none.
  expect(electron.janelas).toHaveLength(1);
  // Quem quer tentar de novo, tenta.
  await expect.poll(() => aoPronta.mock.calls).toEqual([['1.67.0']]);
  expect(updater.instalarAgora()).toBe(true);
  expect(versaoInstalada()).toBe('1.67.0');
});

test('quem procura uma versão ouve a resposta, qualquer que ela seja', async () => {
  const site = await abrirSite();
  // Publishes a version if given one, searches by hand and returns the last dialog shown. With no
  // dialog the three parts are undefined, and the comparison fails.
  const procurar = async (versao: string, endereco = site.url, instalado = true) => {
    if (versao) publicar(site.pasta, versao, computador);
    await abrir(endereco, instalado).verificarManualmente();
    const { type, message, detail } = electron.sistema.recados.pop() ?? {};
    return [type, message, detail];
  };
  const falhou = ['warning', 'Não consegui verificar atualizações agora.'];
  const emDia = ['info', 'Você já está na versão mais recente.', 'Versão 1.66.1'];
  const soInstalado = ['info', 'O auto-update só funciona no app instalado (Windows ou Linux).', undefined];
  const baixando = ['info', 'Baixando a versão 1.67.0…', 'Ela é aplicada quando você reiniciar o app.'];
  // Has to come first: once a version is published, the site no longer answers 404.
  expect(await procurar('')).toEqual([...falhou, expect.stringContaining('404')]);
  expect(await procurar('1.66.1')).toEqual(emDia);
  // The parts compare as numbers: 9 is less than 66, though as text `1.9.0` would come after
  // `1.66.1`.
  expect(await procurar('1.9.0')).toEqual(emDia);
  expect(await procurar('1.67.0')).toEqual(baixando);
  // Plain http is refused for this host, while the local address of the test site is accepted.
  expect(await procurar('', 'http://quorbel.test')).toEqual([...falhou, 'As versões novas só vêm por https.']);
  expect(await procurar('', site.url, false)).toEqual(soInstalado);
  // A packaged application without this variable gets the same answer as one that is not
  // installed.
  vi.stubEnv('APPIMAGE', undefined);
  expect(await procurar('')).toEqual(soInstalado);
  expect(await abrir(site.url, false).verificarNoInicio()).toBe('pulado');
});
