/*
 * Compares how many bytes the desktop window and the browser page download when they open the same
 * channel full of media. It first generates the photos and a large video with ffmpeg, stores them
 * as messages in a temporary database, closes that database and only then starts the server on it.
 * Each round opens the channel once on each side and divides the window's bytes by the page's. The
 * server, the browser and the folder are released at the end even when a round fails.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from '@playwright/test';
import { COOKIE } from '../../server/sessao.ts';
import { Anexos } from '../../shared/anexos/index.ts';
import { abrir } from '../../shared/db/index.ts';
import { NAVEGADOR_DA_MESA, porMesa } from '../../testes/mesa.ts';
import { semNovidades } from '../../testes/pessoas.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { criarPessoa, criarSala } from '../../testes/tempo-real.ts';
import { SEM_MARCA } from './dupla.ts';
import { medir } from './quadro.ts';

const IMAGENS = 22;
const MB = 1_000_000;
const VIDEO = 300 * MB;
const SESSAO = 'quorbel.token';
/** Depois do último byte, nada mais vem por conta própria. */
const SOSSEGO_MS = 3000;

const pasta = mkdtempSync(join(tmpdir(), 'quorbel-medir-'));
const DB_PATH = join(pasta, 'q.db');
const db = abrir(DB_PATH);
const token = criarPessoa(db, 'ana');
const sala = criarSala(db, 'ana');
const anexos = new Anexos(db, { raiz: join(pasta, 'anexos') });

/**
 * Makes one file with ffmpeg, hands it over as an attachment and posts a message pointing to it.
 * The size is read before the handover, while the file is still known to be at the temporary path.
 * Returns the bytes written, which the caller uses to check the video.
 */
function mandar(nome: string, tipoBruto: string, ffmpeg: readonly string[]): number {
  const temporario = anexos.temporario();
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', ...ffmpeg, temporario]);
  const bytes = statSync(temporario).size;
  const dados = {
    salaId: sala.id,
    usuarioId: 'ana',
    nome,
    tipoBruto,
    temporario,
    bytes,
    pixels: 1280 * 960,
    mexe: false,
  };
  const guardado = anexos.guardarArquivo(dados);
  if (!guardado.ok) throw new Error(guardado.erro);
  db.prepare(
    "INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em, anexo_id) VALUES (?, ?, 'ana', '', ?, ?)",
  ).run(sala.id, sala.texto, Date.now(), guardado.anexo.id);
  return bytes;
}
for (let n = 0; n < IMAGENS; n++) {
  // Cheia de ruído, pesa como uma foto.
  const foto = ['-i', 'color=gray:s=1280x960,noise=alls=60:allf=t', '-frames:v', '1', '-q:v', '4', '-f', 'mjpeg'];
  mandar(`foto-${n}.jpg`, 'image/jpeg', foto);
}
/**
 * At 10 million bits per second for 240 seconds, the file comes to 300 million bytes, the size
 * expected by VIDEO. It is sent last, so it is the newest message in the channel.
 */
const peso = mandar('filme.mp4', 'video/mp4', [
  ...['-i', 'testsrc2=s=640x360:r=5:d=240', '-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p'],
  // O que falta para a taxa pedida se completa com nada.
  ...['-b:v', '10M', '-minrate', '10M', '-maxrate', '10M', '-bufsize', '10M', '-x264-params', 'nal-hrd=cbr'],
  ...['-movflags', '+faststart', '-f', 'mp4'],
]);
db.close();
// Anything under 270 MB would make the byte counts meaningless, so the run stops before the server
// starts.
if (peso < VIDEO * 0.9) throw new Error(`o vídeo saiu com ${peso} bytes`);

const servidor = await subirServidor({ DB_PATH });
const mesa = await porMesa(servidor.url);
const navegador = await chromium.launch(NAVEGADOR_DA_MESA);

/** Quantos bytes vêm pela rede do clique na sala até a linha sossegar, sem ninguém apertar nada. */
async function abrirCanal(page: Page): Promise<number> {
  // The page's own loading must be over before counting begins, or its scripts and styles would be
  // added to the channel's bytes.
  await page.waitForLoadState('networkidle');
  const depurador = await page.context().newCDPSession(page);
  let bytes = 0;
  let ultimo = Date.now();
  // The listener is in place before the network events are enabled, so none of them is missed.
  // Each arrival also restarts the quiet period.
  depurador.on('Network.dataReceived', ({ encodedDataLength }) => {
    bytes += encodedDataLength;
    ultimo = Date.now();
  });
  await depurador.send('Network.enable');
  await page.locator(`[data-sala-id="${sala.id}"]`).click();
  // One decoded photo and the video's metadata prove that the channel really opened; without this,
  // a slow start could pass for silence.
  await page.waitForFunction(() => {
    const fotos = [...document.querySelectorAll<HTMLImageElement>('.anexo-imagem')];
    const video = document.querySelector<HTMLVideoElement>('.anexo-video');
    return fotos.some(({ naturalWidth }) => naturalWidth > 0) && (video?.readyState ?? 0) > 0;
  });
  // Ends after three seconds without data, or as soon as the total reaches 300 MB, so a side that
  // downloads the whole video does not keep the run going.
  while (Date.now() - ultimo < SOSSEGO_MS && bytes < VIDEO) await page.waitForTimeout(200);
  return bytes;
}

async function noSite(): Promise<number> {
  // A new context starts with an empty cache, so every round downloads again instead of reusing
  // what the last one fetched.
  const contexto = await navegador.newContext();
  await semNovidades(contexto);
  await contexto.addCookies([{ name: COOKIE, value: token, url: servidor.url }]);
  const page = await contexto.newPage();
  await page.goto(`${servidor.url}/app`);
  return abrirCanal(page).finally(() => contexto.close());
}
async function naJanela(): Promise<number> {
  const contexto = await navegador.newContext();
  const page = await contexto.newPage();
  await page.addInitScript(SEM_MARCA);
  // The window gets its session from localStorage, where the site uses a cookie, and the script
  // has to be registered before the page opens to be there when its code runs.
  await page.addInitScript(([chave, valor]) => localStorage.setItem(chave, valor), [SESSAO, token] as const);
  await mesa.abrir(page);
  return abrirCanal(page).finally(() => contexto.close());
}

try {
  await medir({
    nome: 'bytes de abrir na janela um canal com um vídeo de 300 MB e 22 fotos, contra a página do navegador',
    teto: 1.2,
    unidade: '×',
    // The sides run one after the other, so they do not share the network or the processor. If the
    // site takes 10 MB and the window 11 MB, the round gives 1.1, under the limit of 1.2.
    async rodada() {
      const site = await noSite();
      return (await naJanela()) / site;
    },
  });
} finally {
  await navegador.close();
  await servidor.parar();
  mesa.apagar();
  rmSync(pasta, { recursive: true });
}
