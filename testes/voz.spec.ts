/*
 * Drives voice calls in real browser pages against one server shared by the tests. Two tests
 * gather several people, each sending a distinct tone, and use ouve to check who is audible while
 * controls are clicked or network lines are cut. The other two use a single page and wrap a
 * browser audio API with an init script, which has to be installed before the page goes to the
 * app. In each test the steps build on the call state left by the previous ones, so their order
 * matters.
 */
import { expect } from '@playwright/test';
import { abrirLinha } from './linha.ts';
import { abrirLinhaDeVoz } from './linha-de-voz.ts';
import { abrirPessoa, pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { abrirTurma, entrarNaVoz, ouve } from './voz.ts';

test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
});
test.afterAll(() => servidor.parar());

test('três pessoas se ouvem, se calam, se silenciam e voltam de uma queda', { tag: '@tempo-real' }, async ({
  browser,
}) => {
  const linha = await abrirLinha(servidor.porta);
  // Only Caio reaches the server through linha, so dropping it later cuts him off and leaves Ana
  // and Bia connected directly.
  const [ana, bia, caio] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia', 'Caio'], {
    em: { Caio: `http://127.0.0.1:${linha.porta}` },
  });
  await entrarNaVoz(ana);
  await expect(ana.locator('#voz-conta')).toHaveText('só você');
  await entrarNaVoz(bia, caio);
  // The names given to ouve must follow the order of TONS, because the poll compares arrays:
  // ['Caio', 'Bia'] would never match.
  await Promise.all([ouve(ana, ['Bia', 'Caio']), ouve(bia, ['Ana', 'Caio']), ouve(caio, ['Ana', 'Bia'])]);
  await expect(ana.locator('#voz-conta')).toHaveText('3 pessoas');
  await expect(bia.locator('.voz-pessoa.falando')).toHaveCount(3);

  // Muda, ninguém a ouve; sem ouvir, ela também não fala, e voltar a ouvir não reabre o microfone.
  const barra = ana.getByRole('region', { name: 'Chamada' });
  const [microfone, som] = ['Microfone', 'Som'].map((name) => barra.getByRole('button', { name }));
  await microfone?.click();
  await Promise.all([ouve(bia, ['Caio']), ouve(ana, ['Bia', 'Caio'])]);
  await expect(bia.locator('.voz-pessoa', { hasText: 'Ana' }).getByLabel('microfone desligado')).toBeVisible();
  for (const page of [ana, bia]) await expect(page.locator('.voz-pessoa.falando')).toHaveText([/Bia/, /Caio/]);
  await som?.click();
  await ouve(ana, []);
  await som?.click();
  await Promise.all([ouve(ana, ['Bia', 'Caio']), ouve(bia, ['Caio'])]);
  // Here the sound is on and the microphone off. This click turns the sound off, and the
  // microphone click after it must bring back both, so Ana hears and is heard again.
  await som?.click();
  await microfone?.click();
  await Promise.all([ouve(ana, ['Bia', 'Caio']), ouve(bia, ['Ana', 'Caio'])]);
  await expect(bia.locator('.voz-pessoa', { hasText: 'Ana' }).locator('svg[role=img]')).toHaveCount(0);

  // O fone que ela escolheu se desliga no meio da chamada, e volta.
  await ana.getByRole('button', { name: 'Voz e áudio' }).click();
  await ana.getByLabel('Dispositivo de saída').selectOption({ index: 2 });
  await ana.getByRole('button', { name: 'Pronto' }).click();
  // An empty sinkId means the default output. Ana's page has two audio elements, for Bia and Caio,
  // and both must move together.
  const naEscolhida = (sim: boolean) =>
    expect
      .poll(() => ana.evaluate(() => [...document.querySelectorAll('audio')].map(({ sinkId }) => sinkId !== '')), {
        timeout: 30_000,
      })
      .toEqual([sim, sim]);
  const desligado = (sim: boolean) =>
    ana.evaluate((sim) => {
      const { mediaDevices } = navigator;
      // The stub is an own property that hides the prototype's method, so deleting it brings the
      // real one back. No hardware changes, hence the devicechange event sent by hand.
      if (sim) mediaDevices.enumerateDevices = async () => [];
      else Reflect.deleteProperty(mediaDevices, 'enumerateDevices');
      mediaDevices.dispatchEvent(new Event('devicechange'));
    }, sim);
  await naEscolhida(true);
  await desligado(true);
  await naEscolhida(false);
  await desligado(false);
  await naEscolhida(true);

  // O silêncio é da pessoa: continua quando ela volta por outra conexão.
  await ana.locator('.voz-pessoa', { hasText: 'Caio' }).click({ button: 'right' });
  await ana.getByLabel('Silenciar só para mim').check();
  await ana.keyboard.press('Escape');
  await ouve(ana, ['Bia']);
  linha.derrubar();
  await Promise.all([ouve(bia, ['Ana']), expect(caio.locator('#voz-sinal')).toHaveClass(/reconectando/)]);
  linha.levantar();
  // Wait for Bia to hear Caio before checking Ana: while he is away, Ana hears only Bia whether or
  // not the silence was kept.
  await Promise.all([ouve(bia, ['Ana', 'Caio']), ouve(caio, ['Ana', 'Bia'])]);
  await ouve(ana, ['Bia']);
  await expect(ana.locator('#voz-conta')).toHaveText('3 pessoas');

  await barra.getByRole('button', { name: 'Sair da voz' }).click();
  await expect(barra).toBeHidden();
  await Promise.all([ouve(bia, ['Caio']), expect(ana.locator('audio')).toHaveCount(0)]);
  await linha.fechar();
});

test('a voz volta sozinha depois de um corte da linha e de uma troca de rede', { tag: '@tempo-real' }, async ({
  browser,
}) => {
  const doServidor = await abrirLinha(servidor.porta);
  let daVoz: Awaited<ReturnType<typeof abrirLinhaDeVoz>> | undefined;
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    em: { Bia: `http://127.0.0.1:${doServidor.porta}` },
    // Runs once the pages exist and share a room, but before they open the app, so the voice line
    // is in place before any call starts.
    async antesDeAbrir(paginas) {
      daVoz = await abrirLinhaDeVoz(paginas);
    },
  });
  await entrarNaVoz(ana, bia);
  const seOuvem = () => Promise.all([ouve(ana, ['Bia']), ouve(bia, ['Ana'])]);
  await seOuvem();

  daVoz?.cortar();
  // Silence has to be seen first, otherwise seOuvem could pass on sound from before the cut.
  await ouve(ana, []);
  await ana.waitForTimeout(10_000);
  const religada = Date.now();
  daVoz?.religar();
  await seOuvem();
  // The clock starts at religar, so the 10 s outage is not counted, but the 200 ms or more that
  // each listening sample takes is.
  expect(Date.now() - religada).toBeLessThan(4000);

  // Quem troca de rede perde também o servidor, numa conexão que ainda parece viva por 40 s.
  const trocou = Date.now();
  daVoz?.emudecer();
  doServidor.emudecer();
  await ouve(ana, []);
  // Nothing is switched back on here: the call has to recover by itself, and the 25 s limit
  // includes the time it took to go silent.
  await seOuvem();
  expect(Date.now() - trocou).toBeLessThan(25_000);
  daVoz?.fechar();
  await doServidor.fechar();
});

test('o microfone troca de aparelho sozinho, e quem fica sem nenhum o recebe de volta', { tag: '@tempo-real' }, async ({
  browser,
}) => {
  const page = await abrirPessoa(browser, servidor.url, 'Edu', '/version');
  await page.addInitScript(() => {
    // As capturas de verdade, à vista do teste; `recusar` é não haver mais nenhum aparelho.
    const capturas: MediaStreamTrack[] = [];
    const { mediaDevices } = navigator;
    const abrir = mediaDevices.getUserMedia.bind(mediaDevices);
    const filtros: unknown[] = [];
    // The page and the test share this object. recusar is read on each request, so changing it
    // from the test affects the next capture.
    const teste = { capturas, filtros, recusar: false };
    mediaDevices.getUserMedia = async (pedido) => {
      if (teste.recusar) throw new DOMException('', 'NotFoundError');
      const fluxo = await abrir(pedido);
      // Recorded only after a successful capture, so refused requests leave no entry in either
      // list. Object() tolerates a missing audio constraint.
      filtros.push(Object(pedido?.audio).noiseSuppression);
      capturas.push(...fluxo.getAudioTracks());
      return fluxo;
    };
    Object.assign(window, { teste });
  });
  await pedirComo(page, 'POST', '/salas', { nome: 'Só eu' });
  await page.goto(`${servidor.url}/app`);
  await page.getByRole('button', { name: 'Só eu' }).first().click();
  await entrarNaVoz(page);
  const fazer = <T>(codigo: string): Promise<T> => page.evaluate(codigo);
  const vivas = () => fazer<string[]>('teste.capturas.map(({ readyState }) => readyState)');
  // Com a IA ligada, o filtro do navegador fica de fora.
  expect(await fazer('teste.filtros')).toEqual([false]);

  // stop() does not fire "ended" on the track itself, so the event is dispatched by hand to look
  // like an unplugged device.
  const desplugar = 'teste.capturas.at(-1).stop(); teste.capturas.at(-1).dispatchEvent(new Event("ended"))';
  await fazer(desplugar);
  await expect.poll(vivas).toEqual(['ended', 'live']);
  await fazer(`teste.recusar = true; ${desplugar}`);
  await expect(page.getByText('Seu microfone sumiu.')).toBeVisible();
  // Para todos, quem ninguém ouve está muda.
  const muda = page.locator('.voz-pessoa').getByLabel('microfone desligado');
  await expect(muda).toBeVisible();
  await fazer('teste.recusar = false; navigator.mediaDevices.dispatchEvent(new Event("devicechange"))');
  await expect(page.getByText('Microfone de volta.')).toBeVisible();
  await expect(muda).toBeHidden();
  // Three captures in all: the two unplugged ones and the new live one. The refused attempt added
  // nothing.
  await expect.poll(vivas).toEqual(['ended', 'ended', 'live']);

  // O que outro programa largou volta sem o computador dizer nada: quem liga o microfone de novo o recebe.
  await fazer(`teste.recusar = true; ${desplugar}`);
  await expect(page.getByText('Seu microfone sumiu.')).toBeVisible();
  await fazer('teste.recusar = false');
  const microfone = page.getByRole('region', { name: 'Chamada' }).getByRole('button', { name: 'Microfone' });
  await expect(muda).toBeVisible();
  await microfone.click();
  // No devicechange is sent this time, so the click alone has to trigger the new capture.
  await expect.poll(async () => (await vivas()).at(-1)).toBe('live');
  await expect(page.getByText('Microfone de volta.')).toBeVisible();
  await expect(muda).toBeHidden();

  await page.getByRole('button', { name: 'Voz e áudio' }).click();
  await expect(page.getByText('✓ IA ativa no seu microfone.')).toBeVisible();
  await page.getByRole('radio', { name: /^Padrão/ }).check();
  // Na hora, no microfone do painel e no da chamada.
  await expect.poll(() => fazer('teste.filtros.slice(-3)')).toEqual([false, true, true]);
  await page.getByRole('button', { name: 'Pronto' }).click();
  await page.getByRole('region', { name: 'Chamada' }).getByRole('button', { name: 'Sair da voz' }).click();
  // The Set ignores how many captures there were: one track still live, from the panel or the
  // call, would add a second value and fail.
  await expect.poll(async () => new Set(await vivas())).toEqual(new Set(['ended']));
});

test('entrar na voz e sair dela não deixa áudio nenhum na memória', async ({ browser }) => {
  const page = await abrirPessoa(browser, servidor.url, 'Flor', '/version');
  await page.addInitScript(() => {
    // Weak references let the test count contexts without keeping them alive itself.
    const abertos: WeakRef<AudioContext>[] = [];
    window.AudioContext = class extends AudioContext {
      constructor(opcoes?: AudioContextOptions) {
        super(opcoes);
        abertos.push(new WeakRef(this));
      }
    };
    Object.assign(window, { naMemoria: () => abertos.filter((um) => um.deref()).length });
  });
  await pedirComo(page, 'POST', '/salas', { nome: 'Só eu' });
  await page.goto(`${servidor.url}/app`);
  await page.getByRole('button', { name: 'Só eu' }).first().click();
  const navegador = await page.context().newCDPSession(page);
  // Repeating the cycle makes a leak add up: one context kept per call would leave six more than
  // the expected one.
  for (let vez = 0; vez < 6; vez++) {
    await entrarNaVoz(page);
    await page.waitForTimeout(300);
    await page.getByRole('region', { name: 'Chamada' }).getByRole('button', { name: 'Sair da voz' }).click();
  }
  // O dos sons da página fica.
  await expect
    .poll(
      async () => {
        // Collection is forced before each count, since an unreachable context still answers
        // deref() until it is collected. Polling gives contexts that are still closing time to go.
        await navegador.send('HeapProfiler.collectGarbage');
        return page.evaluate<number>('naMemoria()');
      },
      { timeout: 30_000, intervals: [1000] },
    )
    .toBe(1);
});
