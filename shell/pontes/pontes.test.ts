/*
 * Exercises the bridges from the page's side: a test calls `ponte` as the page would and then
 * looks at what the simulated system, updater, overlay or window received. A fresh shell is opened
 * before each test, and `casca` and `ponte` always refer to the latest one. Reloading the page is
 * a recurring step, because much of what a page starts must end with it. The last tests cover the
 * sound module and the platform flags, which are answered in the page's own process.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DesktopStream, EstadoDaSobreposicao, EventoDoBaixador, PedidoDeMusica } from '../../desktop/ponte.ts';
import type { Procaudio } from '../../native/procaudio/index.ts';
import { abrirCasca, fecharCascas } from '../../testes/casca.ts';
import { Imagem } from '../../testes/electron.ts';
import { criarProcAudio } from './procaudio.ts';

let casca: Awaited<ReturnType<typeof abrirCasca>>;
let ponte: DesktopStream;

/**
 * The order matters: the shell is opened, made ready, and only then asked for its bridge. A test
 * that needs other options closes the current shell and calls this again.
 */
async function abrir(opcoes: Parameters<typeof abrirCasca>[0] = {}): Promise<void> {
  casca = await abrirCasca(opcoes);
  await casca.aprontar();
  ponte = await casca.ponte();
}
// Wrapped in an arrow so that the context Vitest gives to hooks is not taken for `opcoes`.
beforeEach(() => abrir());
// Timers are restored here rather than in the test that fakes them, so a failed assertion cannot
// leave them faked for the next one.
afterEach(() => {
  vi.useRealTimers();
  fecharCascas();
});

/**
 * Navigates to the file the window loaded first, which the shell treats as a new page. Loading
 * stays unfinished until `carregou()` is called.
 */
const recarregar = () => casca.janela().navegar(pathToFileURL(casca.janela().cargas[0] ?? '').href);

test('o computador: versão, ócio, monitores, endereços de fora, atualização', async () => {
  const monitor = {
    id: 1,
    bounds: { x: 0, y: 0, width: 2, height: 1 },
    size: { width: 2, height: 1 },
    scaleFactor: 1.5,
  };
  // The extra `rotation` must not show up in the answer, which is compared with the plain
  // `monitor`.
  Object.assign(casca.sistema, { ocioso: 42, monitores: [{ ...monitor, rotation: 0 }] });
  expect(ponte.plataforma).toEqual({ linux: false, wayland: false });
  expect(await ponte.getAppVersion()).toBe('1.66.1');
  expect(await ponte.ociosoSegundos()).toBe(42);
  expect(await ponte.listDisplays()).toEqual([monitor]);

  // One valid address with a space to encode, two that parse but use another protocol, and one
  // that does not parse at all.
  const enderecos = ['https://site.test/a b', 'file:///etc/passwd', 'mailto:a@b.test', 'isto não é endereço'];
  // `map` also passes the index and the array, and the bridge forwards them; the handler reads
  // only the address.
  expect(await Promise.all(enderecos.map(ponte.abrirExterno))).toEqual([true, false, false, false]);
  expect(casca.sistema.abertos).toEqual(['https://site.test/a%20b']);

  await ponte.checkForUpdates();
  expect(casca.updater.verificarManualmente).toHaveBeenCalledOnce();
  const pronta = vi.fn();
  ponte.aoAtualizacaoPronta(pronta);
  // The function the shell gave to the updater; calling it stands for an update that has become
  // ready.
  const aprontar = casca.updater.iniciarVerificacaoPeriodica.mock.calls[0]?.[0];
  aprontar?.('1.67.0');
  expect(pronta).toHaveBeenCalledWith({ versao: '1.67.0' });
  // Uma página que ainda carrega ouve no fim.
  recarregar();
  // The listener survives the simulated reload, so the count staying at one means the shell is
  // holding the notice back, not that nobody was listening.
  aprontar?.('1.68.0');
  expect(pronta).toHaveBeenCalledOnce();
  casca.janela().carregou();
  expect(pronta).toHaveBeenLastCalledWith({ versao: '1.68.0' });
  // The elements are evaluated in order, so the save counter is read after the installation has
  // answered.
  expect([await ponte.instalarAtualizacao(), casca.janela().webContents.gravacoes]).toEqual([true, 1]);
  casca.updater.instalarAgora.mockImplementation(() => {
    throw new Error('sem instalador');
  });
  // An installer that throws reaches the page as false, not as a rejected promise.
  expect(await ponte.instalarAtualizacao()).toBe(false);
});

test('a janela obedece à página e conta a ela o que o sistema mudou', async () => {
  const janela = casca.janela();
  const [estado, foco] = [vi.fn(), vi.fn()];
  ponte.janela.aoMudarEstado(estado);
  ponte.notificacoes.aoMudarFoco(foco);
  ponte.janela.maximizar();
  // `maximizar` returns nothing to wait for, so its effect is seen by asking for the state
  // afterwards.
  expect(await ponte.janela.maximizada()).toBe(true);
  ponte.janela.maximizar();
  expect(estado.mock.calls).toEqual([[true], [false]]);
  expect(await ponte.notificacoes.naFrente()).toBe(true);
  ponte.janela.minimizar();
  expect(await ponte.notificacoes.naFrente()).toBe(false);
  ponte.janela.mostrar();
  ponte.janela.fechar();
  // Closing from the page hides the window.
  expect(janela.visivel).toBe(false);
  // Three equal values in a row show that a repeated focus state is passed on and not merged. Only
  // the first argument of each call is compared.
  expect(foco.mock.calls.map(([naFrente]) => naFrente)).toEqual([false, false, false, true, false]);
});

test('as fontes de captura: cada lista se faz uma vez para quem a pede junto', async () => {
  const imagem = (dados: string) => new Imagem(dados);
  const fonte = (id: string, name: string, dados = '') => ({
    id,
    name,
    thumbnail: imagem(dados),
    appIcon: imagem('i'),
  });
  // Only the first two make it into the list; among the three left out are the windows that carry
  // the app's own name.
  const fontes = [
    fonte('screen:1:0', 'Tela 1', 'a'),
    fonte('window:5:0', 'Jogo'),
    fonte('window:6:1', 'Quorbel'),
    fonte('window:7:1', 'Sobreposição do Quorbel'),
    fonte('window:8:0', ''),
  ];
  const pedidos: unknown[] = [];
  casca.sistema.fontes = async (pedido) => {
    pedidos.push(pedido);
    return fontes;
  };
  // No options and both types spelled out mean the same request, so the two calls share one trip
  // to the system.
  const [uma, outra] = await Promise.all([ponte.listSources(), ponte.listSources({ tipos: ['screen', 'window'] })]);
  expect(uma).toEqual(outra);
  // A screen gets no icon even though the system supplied one, and a thumbnail without data
  // becomes null.
  expect(uma).toEqual([
    { id: 'screen:1:0', name: 'Tela 1', isScreen: true, thumbnail: 'data:image/png;base64,a', appIcon: null },
    { id: 'window:5:0', name: 'Jogo', isScreen: false, thumbnail: null, appIcon: 'data:image/png;base64,i' },
  ]);
  // These differ in `miniaturas`, so they cannot share a result even though they run together.
  await Promise.all([
    ponte.listSources({ tipos: ['screen'], miniaturas: false }),
    ponte.listSources({ tipos: ['screen'] }),
  ]);
  const semNada = { width: 0, height: 0 };
  // Four calls, three trips. Refusing thumbnails asks for a size of 0 by 0, and window icons are
  // fetched only when windows are wanted.
  expect(pedidos).toEqual([
    { types: ['window', 'screen'], thumbnailSize: { width: 320, height: 180 }, fetchWindowIcons: true },
    { types: ['screen'], thumbnailSize: semNada, fetchWindowIcons: false },
    { types: ['screen'], thumbnailSize: { width: 320, height: 180 }, fetchWindowIcons: false },
  ]);

  const responder = vi.fn();
  await casca.sistema.capturaDaTela?.({}, responder);
  casca.sistema.fontes = async () => {
    throw new Error('negado');
  };
  await casca.sistema.capturaDaTela?.({}, responder);
  // The system's own capture request gets the first screen with loopback audio. When listing fails
  // it is answered with null, whereas `listSources` passes the error to the page.
  expect(responder.mock.calls).toEqual([[{ video: fontes[0], audio: 'loopback' }], [null]]);
  await expect(ponte.listSources()).rejects.toThrow('negado');
});

test('uma imagem do computador chega com os bytes e o tipo; a que não se lê é recusada', async () => {
  // Choosing nothing is an answer, null, and not an error.
  expect(await ponte.escolherImagem()).toBeNull();
  const caminho = join(casca.pasta, 'Foto.PNG');
  // The bytes are not a real PNG, so the type has to come from the file name, and an upper-case
  // extension counts.
  writeFileSync(caminho, 'abc');
  casca.sistema.escolhido = [caminho];
  expect(await ponte.escolherImagem()).toEqual({
    nome: 'Foto.PNG',
    tipo: 'image/png',
    dados: new Uint8Array(Buffer.from('abc')),
  });
  casca.sistema.escolhido = [join(casca.pasta, 'sumiu.png')];
  // A file that is gone rejects, which lets the page tell a failure from a cancelled choice.
  await expect(ponte.escolherImagem()).rejects.toThrow('ENOENT');
});

test('imagens entram e saem da área de transferência, e o texto não', async () => {
  // Taking the members out of their group works because each is a plain closure that does not use
  // `this`.
  const { imagem, copiarImagem, copiarImagemNaTela } = ponte.areaDeTransferencia;
  casca.sistema.copiado = { 'text/plain': new Blob(['senha']) };
  // Text in the clipboard is answered like an empty one, so the page never sees what was copied.
  expect(await imagem()).toBeNull();
  // Bytes that do not decode to an image are refused with false; the next ones are accepted and
  // come back unchanged.
  expect(await copiarImagem(new Uint8Array(Buffer.from('lixo')))).toBe(false);
  expect(await copiarImagem(new Uint8Array(Buffer.from('PNG1')))).toBe(true);
  expect(await imagem()).toEqual({ tipo: 'image/png', dados: new Uint8Array(Buffer.from('PNG1')) });

  const { webContents } = casca.janela();
  webContents.zoom = 1.5;
  expect(await copiarImagemNaTela(10, 3)).toBe(true);
  expect(await copiarImagemNaTela(10, undefined as never)).toBe(false);
  // Page coordinates are scaled by the zoom: 10 × 1.5 = 15, and 3 × 1.5 = 4.5 becomes 5. The call
  // with a missing coordinate leaves no entry.
  expect(webContents.copiadas).toEqual([[15, 5]]);

  casca.modulo.clipboard.read = async () => {
    throw new Error('ocupada');
  };
  // A clipboard that cannot be read also gives null; the reason goes to the log alone.
  expect(await imagem()).toBeNull();
  expect(casca.registro()).toContain('área de transferência: não consegui ler a imagem: Error: ocupada');
});

test('uma notificação leva de volta à conversa dela, e a barra pisca até alguém olhar', async () => {
  const alvo = { salaId: 's1', canalId: null };
  const clicou = vi.fn();
  ponte.notificacoes.aoClicar(clicou);
  // The taskbar flashes only for a window without focus, so focus is taken away first.
  casca.janela().blur();
  const mostrar = (icone: string | null, titulo = 'Ana') =>
    ponte.notificacoes.mostrar({ titulo, corpo: 'oi'.repeat(200), alvo, icone });
  mostrar('data:image/png;base64,foto', 'A'.repeat(200));
  // Each falls back to the app's icon: the wrong format, a data URL of 22 + 400,000 characters
  // when it must stay under 400,000, and none at all.
  for (const icone of ['data:image/jpeg;base64,foto', `data:image/png;base64,${'f'.repeat(400_000)}`, null])
    mostrar(icone);
  mostrar(null, '');
  // Showing is sent without a reply, so the test waits for the five notifications: one, three and
  // one.
  await vi.waitFor(() => expect(casca.sistema.avisos).toHaveLength(5));
  const [primeiro, ...outros] = casca.sistema.avisos;
  expect(primeiro?.opcoes).toMatchObject({ title: 'A'.repeat(120), silent: true, icon: { dados: 'foto' } });
  expect(primeiro?.opcoes.body).toHaveLength(240);
  for (const { opcoes } of outros) expect(opcoes.icon).toMatch(/favicon\.png$/);
  expect(outros.at(-1)?.opcoes.title).toBe('Quorbel');
  expect(casca.sobreposicao.notificar).toHaveBeenCalledTimes(5);

  expect(casca.janela().piscando).toBe(true);
  // Counts above zero leave the flashing alone; NaN counts as zero and stops it.
  ponte.notificacoes.naoLidas(3);
  ponte.notificacoes.naoLidas(1);
  expect(casca.janela().piscando).toBe(true);
  ponte.notificacoes.naoLidas(Number.NaN);
  expect(casca.janela().piscando).toBe(false);
  // The first entry is the tooltip from before any count arrived; after that come the plural, the
  // singular and the plain name again.
  expect(casca.sistema.dicas).toEqual(['Quorbel', 'Quorbel — 3 não lidas', 'Quorbel — 1 não lida', 'Quorbel']);

  // With the window hidden, the click has to bring it back and focus it as well as deliver the
  // conversation.
  ponte.janela.fechar();
  primeiro?.emit('click');
  expect(clicou).toHaveBeenCalledWith(alvo);
  expect(casca.janela().focada).toBe(true);

  casca.sistema.semAvisos = true;
  mostrar(null);
  // Without system notifications the overlay is not told either, so the count stays at five.
  expect(casca.sobreposicao.notificar).toHaveBeenCalledTimes(5);
});

test('os atalhos valem em qualquer programa, e quem recarrega no meio de uma gravação não os perde', async () => {
  const acionou = vi.fn();
  ponte.atalhos.aoAcionar(acionou);
  const mapa = { mic: 'Ctrl+M', janela: 'F9' };
  expect(await ponte.atalhos.aplicar(mapa)).toEqual({ registrados: mapa, erros: {} });
  // Calling the registered function stands for pressing the keys.
  casca.sistema.atalhos.get('Ctrl+M')?.();
  expect(acionou).toHaveBeenCalledWith({ acao: 'mic' });
  casca.sistema.atalhos.get('F9')?.();
  // `janela` is handled by the shell itself: the window hides and the page hears nothing, so the
  // count stays at one. A second press brings it back.
  expect([casca.janela().visivel, acionou.mock.calls.length]).toEqual([false, 1]);
  casca.sistema.atalhos.get('F9')?.();
  expect(casca.janela()).toMatchObject({ visivel: true, focada: true });

  expect(await ponte.atalhos.pausar(true)).toEqual({ registrados: {}, erros: {} });
  // Pausing releases the keys from the system, leaving them free to be typed into a new shortcut.
  expect(casca.sistema.atalhos.size).toBe(0);
  recarregar();
  // The pause belonged to the page that asked for it, so a reload registers the same shortcuts
  // again.
  expect([...casca.sistema.atalhos.keys()]).toEqual(['Ctrl+M', 'F9']);
});

test('a música que o servidor pede acaba na página que a pediu, e em nenhuma outra', async () => {
  const pedido: PedidoDeMusica = { pedido: 'a1', consulta: 'ytsearch1:x', apiUrl: 'http://x/api', token: 't' };
  const ouvir = vi.fn();
  ponte.musica.aoEvento(ouvir);
  await ponte.musica.cancelar('a0');
  // Cancelling before any download must not create the downloader.
  expect(casca.criadores.criarBaixadorDeMusica).not.toHaveBeenCalled();
  expect(await ponte.musica.baixar(pedido)).toBe(true);
  // The second request reuses the downloader made by the first.
  await ponte.musica.baixar(pedido);
  expect(casca.criadores.criarBaixadorDeMusica).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ pasta: casca.pasta }),
  );
  // The function through which the downloader reports its progress for the first request.
  const contar = casca.baixador.baixar.mock.calls[0]?.[1] as (evento: EventoDoBaixador) => void;
  contar({ pedido: 'a1', tipo: 'enviado' });
  recarregar();
  contar({ pedido: 'a1', tipo: 'enviado' });
  // The same event was reported twice, but the second came after the reload, when the page that
  // asked was gone.
  expect(ouvir.mock.calls).toEqual([[{ pedido: 'a1', tipo: 'enviado' }]]);
  await ponte.musica.cancelar('a1');
  expect(casca.baixador.cancelar).toHaveBeenCalledWith('a1');
});

test('o jogo e a música chegam quando mudam, e na hora para quem pergunta', async () => {
  // Only `setInterval` is faked; everything else keeps real time. The shell is reopened because
  // the first one set its intervals before the fake was in place.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  fecharCascas();
  await abrir();
  const [jogo, musica] = [vi.fn(), vi.fn()];
  ponte.jogo.aoMudar(jogo);
  ponte.spotify.aoMudar(musica);
  casca.jogos.push({ nome: 'Xadrez' }, { nome: 'Damas' });
  vi.advanceTimersByTime(15_000);
  expect(jogo.mock.calls).toEqual([[{ nome: 'Xadrez' }]]);
  expect(musica).not.toHaveBeenCalled();
  casca.partes.musica = { artista: 'Tom', titulo: 'Wave' };
  casca.jogos.length = 0;
  expect(await ponte.spotify.atual()).toEqual({ musica: { artista: 'Tom', titulo: 'Wave' } });
  // With no game running the answer is an empty name, not null.
  expect(await ponte.jogo.atual()).toEqual({ nome: '' });
  vi.advanceTimersByTime(5000);
  // The game ending counts as a change, hence its second call; the music, set after the first
  // check, is reported once.
  expect([jogo.mock.calls.length, musica.mock.calls.length]).toEqual([2, 1]);
});

test('o som de um programa, no Linux, acaba com a página que o pediu', async () => {
  const { audioLinux } = ponte;
  const parar = [vi.fn(), vi.fn()];
  // Each capture gets its own stop function, so the test can tell which of them ended.
  for (const fazer of parar) casca.audioLinux.iniciar.mockReturnValueOnce(fazer);
  expect(await audioLinux.disponivel()).toBe(true);
  const [app] = await audioLinux.listar();
  expect(app).toMatchObject({ chave: 'pid:9', serials: [process.pid, 77] });
  expect(await audioLinux.iniciar({} as never)).toBeNull();
  // The refused request used up no number: the first accepted capture is 1.
  expect([await audioLinux.iniciar(app as never), await audioLinux.iniciar(app as never)]).toEqual([1, 2]);

  const ouvir = vi.fn();
  audioLinux.aoDados(ouvir);
  // The data function of capture 2; it is the second call because the refused request never
  // reached `iniciar`.
  const entregar = casca.audioLinux.iniciar.mock.calls[1]?.[1];
  entregar?.(new Uint8Array([1, 2, 3]));
  expect(ouvir.mock.calls).toEqual([[{ id: 2, dados: new Uint8Array([1, 2, 3]) }]]);
  await audioLinux.parar(1);
  await audioLinux.parar(1);
  // Stopping the same capture twice ends it once and does not touch the other.
  expect(parar.map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
  recarregar();
  entregar?.(new Uint8Array([4]));
  // The reload stopped capture 2, and a block delivered after that is dropped.
  expect([parar[1]?.mock.calls.length, ouvir.mock.calls.length]).toEqual([1, 1]);
});

test('o resto vai a quem cuida dele: a sobreposição, o início com o sistema', async () => {
  const estado = { emVoz: true } as EstadoDaSobreposicao;
  ponte.sobreposicao.estado(estado);
  expect(casca.sobreposicao.definirEstado).toHaveBeenCalledWith(estado);
  // Sent straight to the channel, as the overlay's page would do it, without going through the
  // main bridge.
  casca.modulo.ipcMain.emit('concluir', {});
  expect(casca.sobreposicao.sairDaEdicao).toHaveBeenCalledOnce();
  expect(await ponte.inicio.obter()).toEqual({ suportado: true, motivo: '', ligado: false, minimizado: true });
  // A missing choice is replaced by an empty one, so asking with nothing changes nothing.
  expect(await ponte.inicio.definir(undefined as never)).toMatchObject({ ligado: false });
});

test('só a janela principal é atendida', async () => {
  // A second window with access to the same channels but which is not the main one.
  const outra = casca.naPagina(new casca.modulo.BrowserWindow({}));
  await expect(outra.ipcRenderer.invoke('areaDeTransferencia.imagem')).rejects.toThrow('não é para esta janela');
  outra.ipcRenderer.send('saida.sair');
  // `send` has no reply to reject, so the refusal shows only in the exit not happening.
  expect(casca.sistema.saidas).toEqual([]);
});

test('o módulo do Windows responde na própria página, e a falta dele também é resposta', async () => {
  const { available, error } = ponte.procAudio;
  expect([available, error]).toEqual([false, expect.stringContaining('Error: ')]);
  // Questions get empty answers when the module did not load; only `start` throws, and it repeats
  // the loading error.
  expect([ponte.procAudio.pidForWindowId('window:1:0'), ponte.procAudio.fullscreenApps()]).toEqual([0, []]);
  expect(() => ponte.procAudio.start(1, {}, () => {})).toThrow(`procaudio indisponível: ${error}`);
  ponte.procAudio.stop(1);
  expect(casca.registro()).toContain(JSON.stringify({ procAudioAvailable: false, procAudioError: error }));
});

test('um bloco de som que a página não aguenta não derruba a captura, e uma pergunta que falha responde vazio', () => {
  const start = vi.fn((..._dados: Parameters<Procaudio['start']>) => 7);
  const pidForWindowId = () => {
    throw new Error('janela fechada');
  };
  // This module lacks `fullscreenApps`, so one object covers both a function that throws and one
  // that does not exist.
  const procAudio = criarProcAudio(() => ({ start, pidForWindowId }));
  const ouvir = vi.fn().mockImplementationOnce(() => {
    throw new Error('página ocupada');
  });
  expect(procAudio.start(9, { includeTree: false }, ouvir)).toBe(7);
  const [pid, opcoes, entregar] = start.mock.calls[0] ?? [];
  // What the page chose wins over the defaults, and what it left out is filled in.
  expect([pid, opcoes]).toEqual([9, { includeTree: false, sampleRate: 48_000, channels: 2 }]);
  for (const amostra of [1, 2]) entregar?.(new Int16Array([amostra, amostra]));
  // The first block made the listener throw; the second still arrives.
  expect(ouvir).toHaveBeenLastCalledWith(new Int16Array([2, 2]));
  expect([procAudio.pidForWindowId('window:1:0'), procAudio.fullscreenApps()]).toEqual([0, []]);
});

test('a ponte sabe em que sistema está', async () => {
  fecharCascas();
  const ambiente = { XDG_SESSION_TYPE: 'wayland', WAYLAND_DISPLAY: 'wayland-0', DISPLAY: ':0' };
  await abrir({ plataforma: 'linux', ambiente });
  expect(ponte.plataforma).toEqual({ linux: true, wayland: true });
  expect(casca.registro()).toContain('sessão linux: {"tipo":"wayland","wayland":"wayland-0","x11":":0","desktop":');
  fecharCascas();
  await abrir({ plataforma: 'linux', ambiente: { ...ambiente, WAYLAND_DISPLAY: '' } });
  // A session that calls itself Wayland is not enough: the display must be named too.
  expect(ponte.plataforma).toEqual({ linux: true, wayland: false });
});
