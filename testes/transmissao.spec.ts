/*
 * Browser tests of screens and cameras shown in a voice channel: what reaches the viewer, what
 * becomes of a capture when its owner leaves at an awkward moment, and how both sides return after
 * a cut. Each test opens a group with `abrirTurma`, and those that replace the capture do so in
 * `antesDeAbrir`, before the application loads. From there people join the voice, share and watch,
 * in that order. `segurarCapturas` adds a queue of pending questions in `window.teste`, which lets
 * a test act between a request and its answer. One server serves them all, except in the test that
 * replaces it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, type Page } from '@playwright/test';
import { abrirLinha } from './linha.ts';
import { pedirComo, test } from './pessoas.ts';
import { portaLivre } from './proxy.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { assistirA, compartilharTela, passou, porTelaDeProva, separacaoDoSom, seVeNitida } from './tela.ts';
import { abrirTurma, entrarNaVoz } from './voz.ts';

// Three minutes each, because a single test may go through several waits of up to 30 s.
test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
});
test.afterAll(() => servidor.parar());

test('uma tela chega nítida a quem assiste, com o som em estéreo, e acaba para os dois', {
  tag: '@tempo-real',
}, async ({ browser }) => {
  // The pages come in the order of the names, so only Ana, the first, gets the test screen. Init
  // scripts act on later page loads, hence the hook before opening.
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([dona]) => porTelaDeProva(dona),
  });
  await entrarNaVoz(ana, bia);
  await compartilharTela(ana);

  await assistirA(bia, 'Ana');
  await seVeNitida(bia, 'Ana');
  // Each figure is how far an ear's own tone stands above the other's. [45, 47] passes; sound
  // mixed to mono would give about 0 in both, and swapped ears would give negatives.
  for (const decibeis of await separacaoDoSom(bia, 'Ana')) expect(decibeis).toBeGreaterThan(20);
  await expect(ana.getByTitle('1 pessoa assistindo')).toBeVisible();
  await expect(bia.getByText('1 transmissão')).toBeVisible();

  await ana.getByRole('button', { name: 'Parar transmissão' }).click();
  await expect(bia.getByText('a transmissão terminou')).toBeVisible();
  await expect(bia.locator('.mural-item')).toHaveCount(0);
  await expect(bia.getByRole('region', { name: 'Transmissões' })).toBeHidden();
  await expect(ana.getByRole('region', { name: 'Sua transmissão' })).toBeHidden();
  // The expression is a string because `telaDeProva` exists only in the page. The image and the
  // sound must both have ended: hiding the panel alone would leave the capture running.
  expect(await ana.evaluate('telaDeProva.getTracks().map(({ readyState }) => readyState)')).toEqual(['ended', 'ended']);
});

test('a tela de quem recarrega ou fecha a página some na hora do palco dos outros', async ({ browser }) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([dona]) => porTelaDeProva(dona),
  });
  // O navegador pergunta a quem transmite se quer mesmo sair.
  ana.on('dialog', (pergunta) => pergunta.accept());
  await entrarNaVoz(bia);
  // Reloading comes first because closing ends Ana's page for good. `runBeforeUnload` makes the
  // close ask its question too, which the handler above accepts.
  for (const ir of [() => ana.reload(), () => ana.close({ runBeforeUnload: true })]) {
    // Bia stays in the voice from round to round, while Ana comes back as a new arrival each time.
    await entrarNaVoz(ana);
    await compartilharTela(ana);
    await assistirA(bia, 'Ana');
    await expect(bia.locator('.mural-item')).toHaveCount(1);
    await ir();
    await expect(bia.locator('.mural-item')).toHaveCount(0);
    await expect(bia.locator('#voz-conta')).toHaveText('só você');
  }
});

/** O navegador pergunta qual tela ou câmera até o teste responder. */
async function segurarCapturas(page: Page): Promise<void> {
  // The test screen goes in first, because the wrappers below take hold of the capture functions
  // they find.
  await porTelaDeProva(page);
  await page.addInitScript(() => {
    const { mediaDevices } = navigator;
    const capturas: MediaStream[] = [];
    // One entry for each request still waiting; calling it lets that request go on.
    const perguntas: (() => void)[] = [];
    const segurar =
      <Pedido>(abrir: (pedido?: Pedido) => Promise<MediaStream>) =>
      async (pedido?: Pedido) => {
        // `Object(undefined)` is an empty object, so a call without arguments can be taken apart
        // as well.
        const { video, audio } = Object(pedido);
        // O som que vai com uma tela é pedido em estéreo, e a voz não.
        if (!video && !audio?.channelCount?.ideal) return abrir(pedido);
        // The wait comes before the real call, so no capture exists until the test answers, just
        // as when a person has not yet chosen.
        await new Promise<void>((pronto) => perguntas.push(pronto));
        const captura = await abrir(pedido);
        // Captures are kept in the order they opened and never removed, so a test can still check
        // an old one many steps later.
        capturas.push(captura);
        return captura;
      };
    // The browser's functions need `mediaDevices` as their `this`, which a bare reference would
    // lose.
    mediaDevices.getDisplayMedia = segurar(mediaDevices.getDisplayMedia.bind(mediaDevices));
    mediaDevices.getUserMedia = segurar(mediaDevices.getUserMedia.bind(mediaDevices));
    const responder = () => {
      // `splice(0)` empties the queue before anyone is answered. A question that arises from an
      // answer, such as the sound after the image, waits for the next call.
      for (const pronto of perguntas.splice(0)) pronto();
    };
    Object.assign(window, { teste: { capturas, perguntas, responder } });
  });
}
const barraDe = (page: Page) => page.getByRole('region', { name: 'Chamada' });
/**
 * Unlike `compartilharTela`, this does not wait for the stream to be on the air, which cannot
 * happen while the question is held.
 */
async function pedirTela(page: Page): Promise<void> {
  await barraDe(page).getByRole('button', { name: 'Compartilhar tela' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Transmitir ao vivo' }).click();
}
const pedirCamera = (page: Page) =>
  barraDe(page)
    .getByRole('button', { name: /^Ligar câmera/ })
    .click();
/**
 * Counts the questions pending now, not those asked since the start, since each answer empties the
 * queue.
 */
const perguntou = (page: Page, vezes = 1) => expect.poll(() => page.evaluate('teste.perguntas.length')).toBe(vezes);
/**
 * One boolean per capture, oldest first: true while it still has a live track.
 */
const abertas = (page: Page) => page.evaluate<boolean[]>('teste.capturas.map((captura) => captura.active)');

test('quem troca de canal enquanto a tela ou a câmera abre não a mostra a quem está no seguinte', async ({
  browser,
}) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([, bia]) => segurarCapturas(bia),
  });
  const salaId = new URL(ana.url()).searchParams.get('sala');
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'Biblioteca', tipo: 'voz' });
  // The bar and the count are both awaited, so the change of channel is complete before the test
  // answers a question.
  const irABiblioteca = async (page: Page) => {
    await page.getByRole('button', { name: 'Biblioteca, canal de voz' }).click();
    await expect(barraDe(page)).toContainText('Biblioteca');
    await expect(page.locator('#voz-conta')).toHaveText(/só você|pessoas/);
  };
  // Ana waits in the channel Bia will move to, since hers is the screen where a stray image would
  // appear.
  await irABiblioteca(ana);
  for (const [caso, pedir] of [pedirTela, pedirCamera].entries()) {
    await entrarNaVoz(bia);
    await pedir(bia);
    await perguntou(bia);
    await irABiblioteca(bia);
    await bia.evaluate('teste.responder()');
    // Captures add up on the same page, so the first round expects one closed capture and the
    // second two.
    await expect.poll(() => abertas(bia)).toEqual(Array.from({ length: caso + 1 }, () => false));
    // Something that must not appear needs time in which it could: without the half second, the
    // check could pass before a late badge arrived.
    await bia.waitForTimeout(500);
    await expect(ana.locator('.selo-live, .selo-camera')).toHaveCount(0);
  }

  // Também quando só falta o som da tela.
  await entrarNaVoz(bia);
  await barraDe(bia).getByRole('button', { name: 'Compartilhar tela' }).click();
  // Choosing a sound makes the sharing ask twice, first for the image and then for the sound.
  await bia.getByLabel('Som da transmissão').selectOption({ index: 1 });
  await bia.getByRole('dialog').getByRole('button', { name: 'Transmitir ao vivo' }).click();
  await perguntou(bia);
  await bia.evaluate('teste.responder()');
  // The image has been granted and the sound is still pending, so the change of channel falls
  // between the two.
  await perguntou(bia);
  await irABiblioteca(bia);
  await bia.evaluate('teste.responder()');
  // The first two captures belong to the rounds above. The image and the sound of this attempt
  // come after them, and both must be closed.
  await expect.poll(async () => (await abertas(bia)).slice(2)).toEqual([false, false]);
  await bia.waitForTimeout(500);
  await expect(ana.locator('.selo-live')).toHaveCount(0);

  // Pedida de novo no canal seguinte, ela é dele, ainda que a primeira pergunta espere.
  await entrarNaVoz(bia);
  await pedirCamera(bia);
  await perguntou(bia);
  await irABiblioteca(bia);
  await pedirCamera(bia);
  // Two questions wait at once, one from each channel, and a single answer releases both.
  await perguntou(bia, 2);
  await bia.evaluate('teste.responder()');
  await expect(ana.locator('.mural-item')).toHaveText([/Bia · câmera/]);
  // Of the two cameras just opened, only the one asked for in the present channel stays on; the
  // other is closed.
  expect((await abertas(bia)).filter(Boolean)).toHaveLength(1);
});

test('quem sai da voz enquanto a transmissão começa não volta ao ar', async ({ browser }) => {
  let servidorMudo = false;
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    async antesDeAbrir([, bia]) {
      await segurarCapturas(bia);
      // The socket is intercepted before the page opens, so its connection is covered from the
      // start.
      await bia.routeWebSocket(/socket\.io/, (pagina) => {
        const comOServidor = pagina.connectToServer();
        pagina.onMessage((recado) => {
          // Only messages from the page that mention `stream:iniciar` are dropped, and only once
          // the flag is set. Everything else still passes, so Bia remains connected and in the
          // voice.
          if (!servidorMudo || !String(recado).includes('stream:iniciar')) comOServidor.send(recado);
        });
      });
    },
  });
  await entrarNaVoz(ana);
  const barra = barraDe(bia);
  const desligar = () => barra.getByRole('button', { name: 'Sair da voz' }).click();
  // Ana does the removing, so for Bia the exit comes from outside, and not from her own click.
  const serTirada = async () => {
    await ana.locator('.voz-pessoa-quem', { hasText: 'Bia' }).press('Enter');
    await ana.getByRole('button', { name: 'Desconectar da voz' }).click();
  };
  const casos = [
    [pedirTela, desligar],
    [pedirTela, serTirada],
    [pedirCamera, desligar],
  ] as const;
  // The cases share one page, so after the third the list must read [false, false, false].
  for (const [caso, [pedir, sair]] of casos.entries()) {
    await entrarNaVoz(bia);
    await pedir(bia);
    await perguntou(bia);
    await sair();
    await expect(barra).toBeHidden();
    // No notice is checked before the answer and again after it, since a late failure of the
    // capture could also raise one.
    await expect(bia.locator('.torrada')).toHaveCount(0);
    await bia.evaluate('teste.responder()');
    await expect.poll(() => abertas(bia)).toEqual(Array.from({ length: caso + 1 }, () => false));
    await bia.waitForTimeout(500);
    await expect(barra).toBeHidden();
    await expect(bia.locator('.torrada')).toHaveCount(0);
    await expect(ana.locator('.voz-pessoa')).toHaveCount(1);
  }

  // A câmera que só espera pelo servidor se apaga na hora.
  servidorMudo = true;
  await entrarNaVoz(bia);
  await pedirCamera(bia);
  await perguntou(bia);
  await bia.evaluate('teste.responder()');
  // The camera is already on, though the request to start never reached the server; leaving must
  // switch it off without waiting for a reply.
  await expect.poll(async () => (await abertas(bia)).at(-1)).toBe(true);
  await desligar();
  await expect.poll(async () => (await abertas(bia)).at(-1)).toBe(false);

  // Tirada antes de escolher, ela nem chega a escolher.
  for (const [nome, button] of [
    ['Compartilhar tela', 'left'],
    ['Ligar câmera', 'right'],
  ] as const) {
    await entrarNaVoz(bia);
    // The camera's dialog opens with the right button, the screen's with the left.
    await barra.getByRole('button', { name: nome }).click({ button });
    await expect(bia.getByRole('dialog')).toBeVisible();
    await serTirada();
    await expect(bia.getByRole('dialog')).toHaveCount(0);
  }
});

test('quem é tirado da voz ou da sala no meio de uma transmissão lê por quê', async ({ browser }) => {
  const [ana, bia, caio] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia', 'Caio'], {
    // Ana only does the removing, so the test screen goes to the other two.
    antesDeAbrir: ([, ...outros]) => Promise.all(outros.map((page) => porTelaDeProva(page))),
  });
  const salaId = new URL(ana.url()).searchParams.get('sala');
  const { usuario } = await pedirComo<{ usuario: { id: string } }>(bia, 'GET', '/auth/eu');
  const tirarDaVoz = async () => {
    await ana.locator('.voz-pessoa-quem', { hasText: 'Bia' }).press('Enter');
    await ana.getByRole('button', { name: 'Desconectar da voz' }).click();
  };
  // The order runs from the mildest removal to the widest. Bia must still be a member to lose the
  // voice and then the sala, and deleting the sala leaves nothing for a later case, so Caio comes
  // last.
  for (const [page, tirar, aviso] of [
    [bia, tirarDaVoz, 'Você foi desconectado da voz por um moderador da sala.'],
    [
      bia,
      () => pedirComo(ana, 'DELETE', `/salas/${salaId}/membros/${usuario.id}`),
      'Você não faz mais parte dessa sala.',
    ],
    [caio, () => pedirComo(ana, 'DELETE', `/salas/${salaId}`), 'Essa sala foi excluída.'],
  ] as const) {
    await entrarNaVoz(page);
    await compartilharTela(page);
    await tirar();
    await expect(page.getByRole('region', { name: 'Chamada' })).toBeHidden();
    await expect(page.getByRole('alert')).toHaveText(aviso);
    // Each start stores its own stream in `telaDeProva`, so this looks at the one that was just
    // cut off.
    expect(await page.evaluate('telaDeProva.active')).toBe(false);
  }
});

test('quem dormiu no meio de uma transmissão acorda fora do ar, e sabe por quê', async ({ browser }) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: async ([dona]) => {
      await porTelaDeProva(dona);
      // The clock is replaced before the application loads, so the timers it creates obey the
      // test.
      await dona.clock.install();
    },
  });
  await entrarNaVoz(ana, bia);
  await compartilharTela(ana);
  // Eleven minutes pass in one jump, as on a computer that slept, which goes beyond the ten the
  // notice speaks of.
  await ana.clock.fastForward('11:00');
  await expect(ana.getByText('A chamada ficou mais de 10 minutos sem conexão')).toBeVisible();
  await expect(bia.locator('#voz-conta')).toHaveText('só você');
  expect(await ana.evaluate('telaDeProva.active')).toBe(false);
});

test('quem assiste e quem transmite voltam sozinhos de uma queda', { tag: '@tempo-real' }, async ({ browser }) => {
  // One line per person, so that either can be cut without touching the other.
  const linhas = { Ana: await abrirLinha(servidor.porta), Bia: await abrirLinha(servidor.porta) };
  const por = (nome: keyof typeof linhas) => `http://127.0.0.1:${linhas[nome].porta}`;
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    em: { Ana: por('Ana'), Bia: por('Bia') },
    antesDeAbrir: ([dona]) => porTelaDeProva(dona),
  });
  await entrarNaVoz(ana, bia);
  await compartilharTela(ana);
  await assistirA(bia, 'Ana');
  await seVeNitida(bia, 'Ana');

  linhas.Bia.derrubar();
  await expect(bia.getByText('conexão instável — reconectando…')).toBeVisible();
  // Ana's count falls back to nobody, which shows that the cut was noticed on her side before the
  // line returns.
  await expect(ana.getByTitle('Ninguém assistindo ainda')).toBeVisible();
  linhas.Bia.levantar();
  await expect(ana.getByTitle('1 pessoa assistindo')).toBeVisible({ timeout: 30_000 });
  await seVeNitida(bia, 'Ana');

  linhas.Ana.derrubar();
  // When the one transmitting drops, the viewer keeps a waiting notice, unlike a stream that was
  // ended on purpose.
  await expect(bia.getByText('transmissor caiu — aguardando reconexão (até 45s)')).toBeVisible();
  linhas.Ana.levantar();
  await expect(bia.getByText('transmissor caiu')).toBeHidden({ timeout: 30_000 });
  await seVeNitida(bia, 'Ana');

  // Fora da voz ninguém transmite.
  await ana.getByRole('region', { name: 'Chamada' }).getByRole('button', { name: 'Sair da voz' }).click();
  await expect(ana.getByText('Sua transmissão foi encerrada: você saiu do canal de voz.')).toBeVisible();
  await expect(ana.getByRole('region', { name: 'Sua transmissão' })).toBeHidden();
  await expect(bia.locator('.mural-item')).toHaveCount(0);
  for (const linha of Object.values(linhas)) await linha.fechar();
});

test('uma versão nova do servidor não interrompe quem transmite nem quem assiste', { tag: '@tempo-real' }, async ({
  browser,
}) => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-troca-'));
  // Both servers get the same database and the same port: the new one finds the accounts and the
  // sala, and the open pages find it at the address they already use.
  const ambiente = { CADASTRO_BURST: '100', DB_PATH: join(pasta, 'q.db'), PORT: String(await portaLivre()) };
  const velho = await subirServidor(ambiente);
  const [ana, bia] = await abrirTurma(browser, velho.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([dona]) => porTelaDeProva(dona),
  });
  await entrarNaVoz(ana, bia);
  await compartilharTela(ana);
  await assistirA(bia, 'Ana');
  await seVeNitida(bia, 'Ana');

  velho.processo.kill('SIGTERM');
  // The old process must have ended before the new one starts, as both need the same port.
  await velho.fim;
  const novo = await subirServidor(ambiente);
  await expect(bia.locator('#voz-sinal')).not.toHaveClass(/reconectando/, { timeout: 30_000 });
  // A frozen image is as sharp as a live one, so the count of frames has to grow before sharpness
  // means anything.
  await expect.poll(() => passou(bia, 'Ana'), { timeout: 30_000 }).toBe(true);
  await seVeNitida(bia, 'Ana');
  await expect(ana.getByTitle('1 pessoa assistindo')).toBeVisible();
  expect(novo.log()).not.toContain('[warn] sinalização bloqueada');
  await Promise.all([velho.parar(), novo.parar()]);
  // The folder holds the database, so it goes only after both servers have stopped.
  rmSync(pasta, { recursive: true });
});

test('câmeras abrem sozinhas no canal, e uma fechada não volta', { tag: '@tempo-real' }, async ({ browser }) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia']);
  await entrarNaVoz(ana, bia);
  const chamada = ana.getByRole('region', { name: 'Chamada' });
  await chamada.getByRole('button', { name: /^Ligar câmera/ }).click();
  const propria = ana.locator('.mural-item.local');
  await expect(propria).toContainText('Ana · câmera');
  await expect(propria.getByRole('button', { name: 'Parar de assistir' })).toBeHidden();

  const dela = bia.locator('.mural-item', { hasText: 'Ana · câmera' });
  // The window may appear before its first image, when the height is still 0, hence the polling.
  await expect.poll(() => dela.locator('video').evaluate((video: HTMLVideoElement) => video.videoHeight)).toBe(720);
  await expect(dela.getByRole('slider')).toBeHidden();
  // The pointer goes over the window first, to bring out its controls.
  await dela.hover();
  await dela.getByRole('button', { name: 'Parar de assistir' }).click();
  await expect(dela).toHaveCount(0);

  // Outra câmera no canal não traz de volta a que se fechou.
  await bia
    .getByRole('region', { name: 'Chamada' })
    .getByRole('button', { name: /^Ligar câmera/ })
    .click();
  // The list fixes both number and order: Ana sees the two cameras, while Bia, who closed Ana's,
  // sees only her own.
  await expect(ana.locator('.mural-item')).toHaveText([/Ana · câmera/, /Bia · câmera/]);
  await expect(bia.locator('.mural-item')).toHaveText([/Bia · câmera/]);
  // Closing is not final: the same camera returns when she asks for it by hand.
  await bia.getByRole('button', { name: 'Câmera de Ana — clique para ver', exact: true }).click();
  await expect(dela).toBeVisible();

  await chamada.getByRole('button', { name: /^Desligar câmera/ }).click();
  await expect(ana.getByText('Câmera desligada.')).toBeVisible();
  await expect(propria).toHaveCount(0);
  await expect(dela).toHaveCount(0);
});

test('numa ligação a tela da outra pessoa abre sozinha, uma vez só', { tag: '@tempo-real' }, async ({ browser }) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([dona]) => porTelaDeProva(dona),
  });
  // `Promise.all` keeps the order of the pages, so the first id is Ana's whichever answer comes
  // first.
  const [deAna, deBia] = await Promise.all(
    [ana, bia].map(async (page) => {
      const { usuario } = await pedirComo<{ usuario: { id: string } }>(page, 'GET', '/auth/eu');
      return usuario.id;
    }),
  );
  // The request needs Bia's id and the acceptance Ana's, so both are fetched beforehand.
  await pedirComo(ana, 'POST', '/amigos/pedidos', { usuarioId: deBia });
  await pedirComo(bia, 'POST', `/amigos/${deAna}/aceitar`);
  const { dm } = await pedirComo<{ dm: { salaId: string } }>(ana, 'POST', '/dms', { usuarioId: deBia });
  for (const page of [ana, bia]) await page.goto(`${servidor.url}/app?dm=${dm.salaId}`);

  // Transmitir já entra na ligação.
  await ana.getByRole('button', { name: 'Transmitir tela' }).click();
  await ana.getByRole('dialog').getByRole('button', { name: 'Transmitir ao vivo' }).click();
  await expect(ana.getByRole('button', { name: 'Parar de compartilhar a tela' }).first()).toBeVisible();
  await bia.getByRole('button', { name: 'Entrar na chamada' }).click();
  // Nobody calls `assistirA` here: a sharp image proves that the window opened by itself on
  // joining.
  await seVeNitida(bia, 'Ana');

  const janela = bia.locator('.mural-item');
  await janela.hover();
  await janela.getByRole('button', { name: 'Parar de assistir' }).click();
  await expect(janela).toHaveCount(0);
  const selo = bia.getByRole('region', { name: 'Chamada com Ana' }).locator('.selo-live');
  // Once closed, the screen is offered as a badge and does not reopen; the click below brings it
  // back, and the badge goes away.
  await expect(selo).toBeVisible();
  await selo.click();
  await seVeNitida(bia, 'Ana');
  await expect(selo).toHaveCount(0);
});
