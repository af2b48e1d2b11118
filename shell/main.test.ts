/*
 * Starts the whole shell over a fake Electron and drives it from outside, with app events, menu
 * clicks, page calls and a moved clock. Each test opens a shell, which registers its listeners at
 * once, and then makes it ready, which is when windows and tray may appear. A page counts as
 * listening only after its load ends, so many tests choose the moment of that step. Results are
 * read from what the fakes recorded and from the log file.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { abrirCasca, fecharCascas } from '../testes/casca.ts';
import { evento, type Janela } from '../testes/electron.ts';

// Set before any shell opens, so that its intervals and timestamps use the fake clock. Only these
// functions are replaced.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'Date'] }));
afterEach(() => {
  vi.useRealTimers();
  fecharCascas();
});

type Casca = Awaited<ReturnType<typeof abrirCasca>>;

const CONVITE = { tipo: 'convite', codigo: 'ABCD' };

/** O que a página já ouviu por este caminho. */
const avisosDe = ({ webContents }: Janela, nome: string): unknown[] =>
  webContents.recebidos.filter(({ canal }) => canal === nome).map(({ dado }) => dado);

test('abre a janela, a bandeja e a procura por versões, nesta ordem e uma vez só', async () => {
  const casca = await abrirCasca();
  // The window waits for `whenReady`; loading the program alone must create none.
  expect(casca.janelas).toEqual([]);
  await casca.aprontar();
  const { opcoes, cargas } = casca.janela();
  expect(opcoes).toMatchObject({ width: 1180, height: 860, minWidth: 900, minHeight: 640, frame: false, show: true });
  expect(opcoes.webPreferences).toMatchObject({ contextIsolation: true, sandbox: false, backgroundThrottling: false });
  expect(cargas).toEqual([expect.stringMatching(/dist.desktop.app\.html$/)]);
  // The undefined label is the separator, which is why other tests reach the exit item as
  // `menu[2]`.
  expect(casca.sistema.menu.map(({ label }) => label)).toEqual(['Abrir o Quorbel', undefined, 'Sair do Quorbel']);
  expect(casca.updater.iniciarVerificacaoPeriodica).toHaveBeenCalledOnce();
  // A packaged application registers with the scheme alone; in development the program's path and
  // arguments would follow it.
  expect(casca.sistema.protocolos).toEqual([['quorbel']]);
  expect(casca.registro()).toMatch(/^\[\d{4}-\d\d-\d\dT[\d:.]{12}Z\] .*\n/);
  expect(casca.registro()).toContain('] app pronto — versão 1.66.1\n');
});

test('a janela cabe na tela, acima da barra de tarefas', async () => {
  // Each size is the smaller of the usual one and the work area. On 1097 × 569, 1180 × 860 becomes
  // 1097 × 569, and the minimum height falls from 640 to 569, while the minimum width of 900 still
  // fits.
  for (const [largura, altura, esperado] of [
    // 1366 × 768; 1080p a 150 % e a 175 %.
    [1366, 728, { width: 1180, height: 728, minWidth: 900, minHeight: 640 }],
    [1280, 670, { width: 1180, height: 670, minWidth: 900, minHeight: 640 }],
    [1097, 569, { width: 1097, height: 569, minWidth: 900, minHeight: 569 }],
  ] as const) {
    const casca = await abrirCasca();
    // Set before the shell is ready, because the window takes its measures when it is created.
    casca.sistema.areaUtil = { width: largura, height: altura };
    await casca.aprontar();
    expect(casca.janela().opcoes).toMatchObject(esperado);
    fecharCascas();
  }
});

test('o botão direito corrige, recorta, copia e cola onde se escreve, e copia um texto escolhido', async () => {
  const casca = await abrirCasca();
  await casca.aprontar();
  const { webContents } = casca.janela();
  const nada = { canCut: false, canCopy: false, canPaste: true, canSelectAll: true };
  const clicar = (onde: object) => {
    const comum = { isEditable: false, selectionText: '', dictionarySuggestions: [], editFlags: nada };
    webContents.emit('context-menu', evento(), { ...comum, ...onde });
    // `splice(0)` empties the record, so each click sees just the menu it opened; a click without
    // a menu gives an empty list.
    const itens = casca.sistema.menusAbertos.splice(0).flat() as typeof casca.sistema.menu;
    // A separator has no label and shows as a dash; a disabled item goes in parentheses.
    return itens.map(({ label = '—', enabled = true }) => (enabled ? label : `(${label})`));
  };
  expect(clicar({})).toEqual([]);
  expect(clicar({ isEditable: true })).toEqual(['(Recortar)', '(Copiar)', 'Colar', 'Selecionar tudo']);
  const escolhido = { selectionText: 'mensajem', editFlags: { ...nada, canCut: true, canCopy: true } };
  // Outside an editable field the text can only be copied, even with `canCut` on.
  expect(clicar(escolhido)).toEqual(['Copiar']);
  expect(clicar({ ...escolhido, isEditable: true, dictionarySuggestions: ['mensagem', 'mensagens'] })).toEqual([
    ...['mensagem', 'mensagens', '—'],
    ...['Recortar', 'Copiar', 'Colar', 'Selecionar tudo'],
  ]);
  // The first item of the last menu built is the first suggestion, so clicking it must put
  // `mensagem` in place of the selection.
  casca.sistema.menu[0]?.click?.();
  expect(webContents.corrigidas).toEqual(['mensagem']);
  expect(casca.sistema.corretor).toEqual(['pt-BR']);
});

test('um segundo começo não passa da porta: o que já está aberto recebe os argumentos dele', async () => {
  // Without the single-instance lock `carregar` never runs, so there is no window and not even a
  // log file.
  const segundo = await abrirCasca({ unica: false });
  await segundo.aprontar();
  expect([segundo.sistema.saidas, segundo.janelas, existsSync(join(segundo.pasta, 'quorbel.log'))]).toEqual([
    ['quit'],
    [],
    false,
  ]);
  fecharCascas();

  const casca = await abrirCasca();
  await casca.aprontar();
  const janela = casca.janela();
  janela.carregou();
  // Minimised first, to prove that a second start restores and focuses the window besides
  // delivering the link.
  janela.minimize();
  casca.app.emit('second-instance', {}, ['quorbel.exe', '--flag', 'QUORBEL://convite/abcd']);
  expect(janela).toMatchObject({ minimizada: false, focada: true });
  expect(avisosDe(janela, 'link.aoReceber')).toEqual([CONVITE]);
  // This has the right scheme, so it is picked from the arguments, but `sala` is not a known type:
  // it is logged and the page hears nothing new.
  casca.app.emit('second-instance', {}, ['quorbel.exe', 'quorbel://sala/abcd']);
  expect(avisosDe(janela, 'link.aoReceber')).toHaveLength(1);
  expect(casca.registro()).toContain('link ignorado (formato desconhecido): quorbel://sala/abcd');
});

test('um link chega à página uma vez, por qualquer dos dois caminhos', async () => {
  const casca = await abrirCasca({ argv: ['quorbel://convite/abcd'] });
  await casca.aprontar();
  const ponte = await casca.ponte();
  // A carga que terminou já o entregou.
  expect(avisosDe(casca.janela(), 'link.aoReceber')).toEqual([CONVITE]);
  // Delivery at the end of the load cleared the pending link; asking afterwards must not yield it
  // a second time.
  expect(await ponte.link.pendente()).toBeNull();

  // Com outra página ainda a caminho, o link espera que ela pergunte.
  casca.janela().navegar(pathToFileURL(casca.janela().cargas[0] ?? '').href);
  casca.app.emit('second-instance', {}, ['quorbel.exe', 'quorbel://convite/efgh']);
  // While the page loads `entregar` answers false and the link stays pending. This question takes
  // it, so the load that ends next has nothing left to deliver.
  expect(await ponte.link.pendente()).toEqual({ tipo: 'convite', codigo: 'EFGH' });
  casca.janela().carregou();
  expect(avisosDe(casca.janela(), 'link.aoReceber')).toHaveLength(1);

  // No macOS ele pode vir antes de tudo.
  fecharCascas();
  const mac = await abrirCasca({ plataforma: 'darwin' });
  const pedido = evento();
  // The listener exists before the application is ready. With no page to receive it, the link
  // stays pending, and reading the opening arguments does not erase it when they hold none.
  mac.app.emit('open-url', pedido, 'quorbel://convite/abcd');
  expect(pedido.defaultPrevented).toBe(true);
  await mac.aprontar();
  mac.janela().carregou();
  expect(avisosDe(mac.janela(), 'link.aoReceber')).toEqual([CONVITE]);
});

test('uma versão que se instala na abertura não abre janela, e o link que a pessoa clicou volta depois dela', async () => {
  const casca = await abrirCasca({
    argv: ['quorbel://convite/abcd'],
    // This answer makes the opening return before the window and tray, right after saving the
    // pending link to disk.
    antes: ({ updater }) => updater.verificarNoInicio.mockResolvedValue('atualizando'),
  });
  await casca.aprontar();
  expect([casca.janelas, casca.sistema.bandeja]).toEqual([[], null]);
  expect(casca.updater.iniciarVerificacaoPeriodica).not.toHaveBeenCalled();

  // Kept in memory because each new shell gets the file written into its own folder before it
  // starts.
  const guardado = readFileSync(join(casca.pasta, 'link-guardado.json'));
  const reabrir = async (minutos: number) => {
    fecharCascas();
    // The fake clock keeps running from one reopening to the next: 9 minutes, then 9 + 2 = 11. The
    // limit is 10, so the first delivers the link and the second drops it.
    vi.setSystemTime(Date.now() + minutos * 60_000);
    const nova = await abrirCasca({ antes: ({ pasta }) => writeFileSync(join(pasta, 'link-guardado.json'), guardado) });
    await nova.aprontar();
    nova.janela().carregou();
    // The file goes away in both cases, since it is removed before its age is judged; a stale link
    // does not linger.
    expect(existsSync(join(nova.pasta, 'link-guardado.json'))).toBe(false);
    return avisosDe(nova.janela(), 'link.aoReceber');
  };
  expect(await reabrir(9)).toEqual([CONVITE]);
  expect(await reabrir(2)).toEqual([]);
});

test('quem clica de novo no ícone durante a procura por versões não ganha uma segunda janela', async () => {
  let responder: (resposta: string) => void = () => {};
  const casca = await abrirCasca({
    // The promise stays open until `responder` is called, which holds the opening at the update
    // check, before the main window.
    antes: ({ updater }) => updater.verificarNoInicio.mockReturnValue(new Promise((pronto) => (responder = pronto))),
  });
  await casca.aprontar();
  expect(casca.janelas).toHaveLength(0);
  // A janela da atualização é a única, e fecha: o aplicativo continua.
  casca.app.emit('window-all-closed');
  // This click already creates the window, so when the check ends the opening must find it alive
  // and skip its own.
  casca.app.emit('second-instance', {}, ['quorbel.exe']);
  responder('em-dia');
  // The tray comes after the decision about the window, so once it exists the count below is
  // final.
  await vi.waitFor(() => expect(casca.sistema.bandeja).not.toBeNull());
  // No exit either: closing the last window only quits when the application is already leaving.
  expect([casca.janelas.length, casca.sistema.saidas]).toEqual([1, []]);
});

test('o que falha na abertura se registra, e o resto abre', async () => {
  const casca = await abrirCasca({
    argv: ['--oculto'],
    antes({ updater }) {
      // One collaborator rejects and the other throws on the spot; `tentar` awaits the call inside
      // its `try`, so both end in the log.
      updater.verificarNoInicio.mockRejectedValue(new Error('sem rede'));
      updater.iniciarVerificacaoPeriodica.mockImplementation(() => {
        throw new Error('sem relógio');
      });
    },
  });
  // Replaced after the program loads but before it is ready, which is when the tray builds its
  // menu.
  casca.modulo.Menu.buildFromTemplate = () => {
    throw new Error('sem bandeja');
  };
  await casca.aprontar();
  // `--oculto` still creates the window, just not in view, even with the tray missing.
  expect(casca.janela().visivel).toBe(false);
  const registro = casca.registro();
  for (const linha of [
    'sobreposição: sem o módulo nativo, só o modo "sempre" funciona:',
    'updater: verificação de abertura falhou: Error: sem rede',
    'abertura pelo início do Windows: indo direto para a bandeja',
    'bandeja não iniciou: Error: sem bandeja',
    'updater: verificação periódica não iniciou: Error: sem relógio',
    'servidor embutido desativado (usando VPS). Defina QUORBEL_LOCAL_SERVER=1 para ligar.',
  ]) {
    expect(registro).toContain(linha);
  }
});

test('fechar a janela a guarda na bandeja; sair, não, e a página é ouvida antes', async () => {
  const casca = await abrirCasca();
  await casca.aprontar();
  const janela = casca.janela();
  const [abrir, , sair] = casca.sistema.menu;

  janela.close();
  expect([janela.visivel, janela.destruida, casca.sistema.baloes.length]).toEqual([false, false, 1]);
  // Reopened and closed again to show that the tray balloon appears on the first hiding only.
  abrir?.click?.();
  janela.close();
  expect(casca.sistema.baloes).toHaveLength(1);

  const ponte = await casca.ponte();
  const perguntar = vi.fn();
  ponte.saida.aoPedir(perguntar);
  sair?.click?.();
  // The window was hidden, so it must come back into view for the person to see the page's
  // question.
  expect([perguntar.mock.calls.length, janela.visivel]).toEqual([1, true]);
  ponte.saida.ficar();
  // `ficar` has to cancel the deadline too; otherwise the application would leave a minute later.
  vi.advanceTimersByTime(60_000);
  expect(casca.sistema.saidas).toEqual([]);
  // Uma página que não responde segura o aplicativo por um minuto, contado do último pedido.
  sair?.click?.();
  vi.advanceTimersByTime(30_000);
  sair?.click?.();
  // The request at 30 s restarts the minute. The exit comes 60 000 ms after it, 90 000 ms after
  // the one before, and not a millisecond sooner.
  vi.advanceTimersByTime(59_999);
  expect(casca.sistema.saidas).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(casca.sistema.saidas).toEqual(['quit']);
  expect(casca.sobreposicao.destruir).toHaveBeenCalledOnce();
});

test.each([
  ['o sistema', ({ app }) => app.quit()],
  ['a página', async (casca) => (await casca.ponte()).saida.sair()],
  [
    'a sessão do Windows, que termina sem mais avisos',
    ({ janela }) => [janela().emit('session-end'), janela().close()],
  ],
  ['a bandeja, com a página ainda carregando', ({ sistema }) => sistema.menu[2]?.click?.()],
  [
    'a bandeja, com a página já morta',
    async (casca) => {
      // Lets the page finish loading first, so that its later death is what removes the question,
      // not an unfinished load.
      await casca.ponte();
      casca.janela().webContents.emit('render-process-gone', {}, { reason: 'killed', exitCode: 9 });
      casca.sistema.menu[2]?.click?.();
    },
  ],
] as [string, (casca: Casca) => unknown][])('quem manda sair é obedecido na hora: %s', async (_quem, sair) => {
  const casca = await abrirCasca();
  await casca.aprontar();
  await sair(casca);
  const { destruida, webContents } = casca.janela();
  // Whichever way it leaves, the window is destroyed, `quit` happens once and the page is written
  // exactly once.
  expect([destruida, casca.sistema.saidas, webContents.gravacoes]).toEqual([true, ['quit'], 1]);
});

test('uma página que cai volta uma vez sem a placa de vídeo, e tudo o que corria acaba antes', async () => {
  const parar = vi.fn();
  const casca = await abrirCasca({
    argv: ['--oculto', 'quorbel://convite/abcd', '--outra'],
    antes: ({ audioLinux }) => audioLinux.iniciar.mockReturnValue(parar),
  });
  await casca.aprontar();
  const ponte = await casca.ponte();
  // From here a capture, a download and an overlay state are all alive, so the crash has something
  // to end in each.
  await ponte.audioLinux.iniciar({ chave: 'pid:9', nome: 'Jogo', pid: 9, serials: [] });
  await ponte.musica.baixar({ pedido: 'x', consulta: '', apiUrl: '', token: '' });
  ponte.sobreposicao.estado({ emVoz: true } as never);
  const cair = () => casca.janela().webContents.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 5 });

  // The shell started hidden; with the window now in view, the relaunch must not carry `--oculto`.
  casca.janela().show();
  cair();
  // The link is dropped too, as the page already received it; unrelated arguments such as
  // `--outra` survive.
  expect(casca.sistema.relance).toEqual({ args: ['--outra', '--no-hw'] });
  // Electron's `exit` skips `before-quit` and `will-quit`, so writing the page and ending the
  // processes must happen before it is called.
  expect([casca.sistema.saidas, casca.janela().webContents.gravacoes]).toEqual([['exit 0'], 1]);
  expect([parar, casca.baixador.encerrar].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  expect(casca.sobreposicao.definirEstado).toHaveBeenLastCalledWith(null);

  // A second fall in the same run gets an error box with the path of the log instead of another
  // relaunch.
  cair();
  expect(casca.sistema.caixas).toEqual([['Quorbel', expect.stringMatching(/renderer\)\.\nLog: .*quorbel\.log$/)]]);
  // Quem procura a janela de novo acha a página de volta.
  casca.app.emit('activate');
  expect(casca.janela().cargas).toHaveLength(2);

  fecharCascas();
  const semPlaca = await abrirCasca({ argv: ['--no-hw'], plataforma: 'linux' });
  await semPlaca.aprontar();
  semPlaca.janela().webContents.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 5 });
  // Already running with `--no-hw` there is nothing left to turn off, so the first fall shows the
  // box and relaunches nothing.
  expect([semPlaca.sistema.caixas.length, semPlaca.sistema.relance]).toEqual([1, null]);
  expect(semPlaca.sistema.chaves.slice(1)).toEqual([['sem aceleração'], ['enable-features', 'WebRTCPipeWireCapturer']]);
});

test('a janela só mostra as páginas do aplicativo, e o resto vai para o navegador', async () => {
  const casca = await abrirCasca();
  await casca.aprontar();
  const ponte = await casca.ponte();
  const { webContents, cargas } = casca.janela();
  const app = pathToFileURL(cargas[0] ?? '').href;
  // Tells whether a navigation was let through: it starts one, offers it to the `will-navigate`
  // listener and checks that nobody prevented it.
  const ir = (url: string) => {
    const pedido = evento({ url });
    casca.janela().navegar(url);
    webContents.emit('will-navigate', pedido);
    return !pedido.defaultPrevented;
  };
  // Query and fragment do not count when a page is recognised. The `replace` changes the first
  // `app.` in the address, so the folders above must not contain one.
  expect([`${app}?sala=1#x`, app.replace('app.', 'entrar.')].map(ir)).toEqual([true, true]);
  // The allowed navigations left a page on its way; ending the load makes it listen again for the
  // exit question below.
  casca.janela().carregou();
  expect(
    ['file:///tmp/veneno.html', 'file://outro/app.html', 'https://site.test/a', 'mailto:a@b.test', 'javascript:1'].map(
      ir,
    ),
  ).toEqual([false, false, false, false, false]);
  expect(webContents.abrirJanela({ url: 'HTTP://site.test/b' })).toEqual({ action: 'deny' });
  webContents.abrirJanela({ url: 'file:///etc/passwd' });
  // Only the web addresses reach the browser, in capitals or not; the file, mail and script ones
  // are blocked and opened nowhere.
  expect(casca.sistema.abertos).toEqual(['https://site.test/a', 'HTTP://site.test/b']);
  // Uma ida impedida não troca a página: ela continua ouvindo.
  casca.sistema.menu[2]?.click?.();
  expect(avisosDe(casca.janela(), 'saida.aoPedir')).toHaveLength(1);
  ponte.saida.ficar();

  webContents.emit('console-message', { level: 'error', message: 'quebrou', sourceId: '', lineNumber: 7 });
  // Only the page's errors go to the log: ordinary messages may hold private content.
  webContents.emit('console-message', { level: 'info', message: 'segredo', sourceId: 'a.js', lineNumber: 7 });
  expect(casca.registro()).toContain('renderer ERRO: quebrou (?:7)');
  expect(casca.registro()).not.toContain('segredo');
});

test('uma exceção que ninguém esperava aparece numa caixa, e uma nos relógios só no registro', async () => {
  const casca = await abrirCasca();
  await casca.aprontar();
  const erro = new Error('inesperado');
  // Calls the listener added last, the shell's own, directly; emitting the event would also wake
  // those of the test runner.
  process.listeners('uncaughtException').at(-1)?.(erro, 'uncaughtException');
  expect(casca.sistema.caixas).toEqual([['Quorbel — erro', erro.stack]]);
  Object.defineProperty(casca.partes, 'jogos', {
    get() {
      throw new Error('módulo quebrado');
    },
  });
  // The clock ticks every 5 s, so 15 s give three failures: three lines in the log, and no box
  // beyond the first.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(casca.registro().match(/módulo quebrado/g)).toHaveLength(3);
  expect(casca.sistema.caixas).toHaveLength(1);
  // O terminal que abriu o aplicativo fechou.
  expect(() => process.stdout.emit('error', new Error('EPIPE'))).not.toThrow();
});
