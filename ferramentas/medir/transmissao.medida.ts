/*
 * Measures a screen broadcast from a browser page and then from the application's window, as five
 * viewers see it: the time from the click to the picture, and the share of frames lost at full
 * resolution. Screen capture is replaced in every page by a generated moving picture that counts
 * the frames it hands over, and viewers' counts are compared with that number. Each page gets its
 * scripts before it opens the application, because they only take effect on the next navigation.
 * The first broadcast is stopped and gone from all viewers before the second begins.
 */
import { chromium, type Page } from '@playwright/test';
import { entrarNaMesa, NAVEGADOR_DA_MESA, porMesa } from '../../testes/mesa.ts';
import { abrirPessoa, pedirComo } from '../../testes/pessoas.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { FONTES, irAoVivo, listarFontesDeProva } from '../../testes/tela.ts';
import { SEM_MARCA } from './dupla.ts';
import { medir } from './quadro.ts';
import { canalDeVoz } from './sala-de-voz.ts';

const ESPECTADORES = 5;
const LINHAS = 1080;
const SEGUNDOS = 4;

const servidor = await subirServidor({ CADASTRO_BURST: '1000' });
const mesa = await porMesa(servidor.url);
const navegador = await chromium.launch(NAVEGADOR_DA_MESA);

/**
 * No lugar da tela, uma imagem que anda, já pronta em quadros: quase todo o custo é de quem a codifica. Cada pessoa tem a
 * máquina dela; aqui são todas numa só, e as vozes delas tomariam o lugar da imagem.
 */
function porImagem(altura: number): void {
  const QUADROS = 12;
  const largura = Math.round((altura * 16) / 9);
  // The background is 96 pixels wider than the picture, so each of the 12 frames can be a window
  // moved 8 pixels further. For 1080 lines the width is 1920 and the row 2016; the last frame
  // starts at 88 and ends at 2008, still inside the row.
  const passo = largura + 8 * QUADROS;
  // Blocks of 32 by 32 pixels get different greys, with noise on top so that the encoder has
  // detail to work on. The value starts at 20 and stays below 234, so it fits in a byte.
  const fundo = Uint8Array.from({ length: passo * altura }, (_, i) => {
    const [x, y] = [i % passo, Math.floor(i / passo)];
    return 20 + (((x >> 5) * 37 + (y >> 5) * 91) % 200) + Math.random() * 15;
  });
  const quadros = Array.from({ length: QUADROS }, (_, quadro) => {
    // I420 stores one full plane of brightness followed by two quarter-size colour planes, hence
    // the 3 / 2. At 1920 by 1080 that is 3,110,400 bytes. The colour planes keep 128, which is
    // neutral, and only the brightness rows are overwritten.
    const dados = new Uint8Array((largura * altura * 3) / 2).fill(128);
    for (let y = 0; y < altura; y++) {
      const inicio = y * passo + quadro * 8;
      dados.set(fundo.subarray(inicio, inicio + largura), y * largura);
    }
    return dados;
  });
  const imagem = { feitos: 0 };
  // The counter hangs on the window so that contar can read it from outside the page.
  Object.assign(window, { imagem });
  const capturar = async () => {
    const trilha = new (Reflect.get(window, 'MediaStreamTrackGenerator'))({ kind: 'video' });
    const escritor = trilha.writable.getWriter();
    const comeco = performance.now();
    let ultimo = 0;
    // The timer ticks far more often than 60 times a second, and a tick writes only when a new
    // frame is due. At 50 ms the third frame is due; if the last one written was the first, the
    // second is skipped instead of sent late, which would bunch frames together.
    const relogio = setInterval(() => {
      if (trilha.readyState === 'ended') return clearInterval(relogio);
      const devidos = Math.floor(((performance.now() - comeco) * 60) / 1000);
      if (devidos <= ultimo) return;
      ultimo = devidos;
      // Só o que se entregou: um quadro que o relógio desta página pulou nunca foi de ninguém.
      imagem.feitos++;
      // The frames play forwards and then backwards in a cycle of 22, so the picture never jumps.
      // Positions 0 to 11 use their own frame, 12 uses frame 10, 21 uses frame 1, and the next one
      // is 0 again.
      const ida = devidos % (2 * QUADROS - 2);
      const dados = quadros[ida < QUADROS ? ida : 2 * QUADROS - 2 - ida] as Uint8Array<ArrayBuffer>;
      // Timestamps are in microseconds and come from the frame number, so skipped frames leave a
      // real gap: frame 3 is stamped 50,000.
      const timestamp = Math.round((devidos * 1e6) / 60);
      const quadro = new VideoFrame(dados, { format: 'I420', codedWidth: largura, codedHeight: altura, timestamp });
      // The track can end between the check above and the write. The refusal is ignored so that it
      // does not surface as an unhandled rejection in the page.
      escritor.write(quadro).catch(() => {});
    }, 2);
    return new MediaStream([trilha]);
  };
  // A getUserMedia request counts as screen capture only when its video constraints carry
  // 'mandatory'. Any other, such as one for the microphone alone, fails as if no device existed.
  // Object() keeps the test from throwing when video is absent or just true.
  Object.assign(navigator.mediaDevices, {
    getDisplayMedia: capturar,
    // A janela do aplicativo pede por aqui o que ela mostra.
    getUserMedia: (pedido: { video?: object }) =>
      'mandatory' in Object(pedido.video) ? capturar() : Promise.reject(new DOMException('', 'NotFoundError')),
  });
}

const assistir = (page: Page) => page.locator('.selo-live').click();
const video = (page: Page) => page.locator('.mural-item video');
/**
 * Waiting for the video to leave the page matters: ateTer would otherwise find the old element
 * already tall enough and report almost no time.
 */
const parar = async (page: Page) => {
  await page.locator('#btn-fechar-palco').click();
  await video(page).waitFor({ state: 'detached' });
};
/** Em quantos milissegundos, depois do clique, a imagem tem pelo menos estas linhas. */
async function ateTer(page: Page, linhas: number): Promise<number> {
  // The clock starts before the click, so the click itself is part of the time. The page is polled
  // every 10 ms, which limits how fine the result can be.
  const comeco = performance.now();
  await assistir(page);
  await page.waitForFunction(
    (linhas) => (document.querySelector<HTMLVideoElement>('.mural-item video')?.videoHeight ?? 0) >= linhas,
    linhas,
    { polling: 10, timeout: 60_000 },
  );
  return performance.now() - comeco;
}

try {
  const nomes = ['Dona', ...Array.from({ length: ESPECTADORES }, (_, i) => `Plateia${String.fromCharCode(65 + i)}`)];
  const pessoas: Page[] = [];
  // Everyone first opens a plain address, which gives them a session while leaving time to add the
  // scripts before the application loads.
  for (const nome of nomes) pessoas.push(await abrirPessoa(navegador, servidor.url, nome, '/version'));
  const [noSite, ...plateia] = pessoas as [Page, ...Page[]];
  const [primeira] = plateia as [Page];
  const { sala } = await pedirComo<{ sala: { id: string } }>(noSite, 'POST', '/salas', { nome: 'Cinema' });
  const { convite } = await pedirComo<{ convite: { codigo: string } }>(
    noSite,
    'POST',
    `/salas/${sala.id}/convites`,
    {},
  );
  for (const outra of plateia) await pedirComo(outra, 'POST', `/convites/${convite.codigo}/aceitar`);
  const naJanela = await navegador.newPage({ locale: 'pt-BR' });
  for (const pessoa of [...pessoas, naJanela]) {
    await pessoa.addInitScript(SEM_MARCA);
    await pessoa.addInitScript(porImagem, LINHAS);
    await pessoa.addInitScript(() => {
      // The encoder settings have to be in storage before the application's own code runs, which
      // is why they are written by an initial script.
      localStorage.setItem('quorbel.encoder.v1', JSON.stringify({ outputHeight: 1080, maxFramerate: 60 }));
    });
  }
  for (const pessoa of pessoas) {
    await pessoa.goto(`${servidor.url}/app?sala=${sala.id}`);
    await canalDeVoz(pessoa).click();
  }
  await mesa.abrir(naJanela, {
    respostas: { listSources: listarFontesDeProva, 'link.pendente': { tipo: 'convite', codigo: convite.codigo } },
    computador: { processos: Object.fromEntries(Object.keys(FONTES).map((fonte, i) => [fonte, i + 1])) },
  });
  await entrarNaMesa(naJanela, 'Mesa');
  await canalDeVoz(naJanela).click();

  for (const { onde, dona, fonte } of [
    { onde: 'do navegador', dona: noSite },
    { onde: 'da janela, com som', dona: naJanela, fonte: 'Vale das Estrelas' },
  ]) {
    await dona.locator('#btn-transmitir-voz').click();
    await irAoVivo(dona, fonte);
    for (const { ate, linhas, teto } of [
      { ate: 'à primeira imagem', linhas: 1, teto: 1000 },
      { ate: `às ${LINHAS} linhas`, linhas: LINHAS, teto: 2000 },
    ]) {
      await medir({
        nome: `${onde}: do clique em AO VIVO ${ate}`,
        teto,
        unidade: ' ms',
        async rodada() {
          const passou = await ateTer(primeira, linhas);
          await parar(primeira);
          return passou;
        },
      });
    }

    // All five watch at once from here on. The 9 seconds that follow keep the start of the
    // broadcast out of the frame rates.
    for (const pessoa of plateia) await assistir(pessoa);
    await dona.waitForTimeout(9000);
    /** Cada página conta os quadros pelo próprio relógio: uma resposta que demora não parece um quadro perdido. */
    const contar = () =>
      Promise.all([
        dona.evaluate(() => [Reflect.get(window, 'imagem').feitos, performance.now()]),
        ...plateia.map((page) =>
          video(page).evaluate((video: HTMLVideoElement) => [
            video.getVideoPlaybackQuality().totalVideoFrames,
            performance.now(),
          ]),
        ),
      ]);
    await medir({
      nome: `${onde}: quadros perdidos de ${LINHAS}p60 para ${ESPECTADORES}, no pior deles`,
      teto: 5,
      unidade: ' %',
      async rodada() {
        const antes = await contar();
        await dona.waitForTimeout(SEGUNDOS * 1000);
        const depois = await contar();
        // Each page yields its own rate, frames gained over time elapsed, with the broadcaster
        // first. If 240 frames go out in 4000 ms and the worst viewer shows 228, the rates are
        // 0.06 and 0.057 and the loss is 5 %.
        const [feitos = 0, ...vistos] = depois.map(
          ([quadros, quando], i) => (quadros - antes[i]?.[0]) / (quando - antes[i]?.[1]),
        );
        return 100 * (1 - Math.min(...vistos) / feitos);
      },
    });
    const linhas = plateia.map((page) => video(page).evaluate((video: HTMLVideoElement) => video.videoHeight));
    console.log(`  linhas vistas: ${(await Promise.all(linhas)).join(', ')}`);
    // Stopping and waiting for every viewer to lose the video leaves the next broadcast with no
    // leftover element to match.
    await dona.locator('#btn-parar').click();
    for (const page of plateia) await video(page).waitFor({ state: 'detached' });
  }
} finally {
  await navegador.close();
  await servidor.parar();
  mesa.apagar();
}
