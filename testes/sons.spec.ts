/*
 * Checks the sounds people play in a voice channel and the one a donor arrives with, by recording
 * what each page really plays. The files sent are silent WAVs built here with an exact length, to
 * fall on either side of the limits. anotarSons replaces the page's play function and has to run
 * after the page has loaded and before the first sound, since the counts accumulate from then on.
 * The database lives in a folder of this suite, so that a test can write to it directly.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, type Page } from '@playwright/test';
import { abrir } from '../shared/db/index.ts';
import { test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { abrirTurma, entrarNaVoz } from './voz.ts';

test.describe.configure({ timeout: 180_000 });

const pasta = mkdtempSync(join(tmpdir(), 'quorbel-sons-'));
const banco = join(pasta, 'q.db');
let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', DB_PATH: banco });
});
test.afterAll(async () => {
  // The server goes first: its database must not be deleted while it is still using it. The folder
  // is removed here because this suite, not subirServidor, created it.
  await servidor.parar();
  rmSync(pasta, { recursive: true });
});

/** Silêncio em WAV, de 8 mil amostras de um byte por segundo. */
function wav(segundos: number): Buffer {
  // Unsigned 8-bit samples rest at 128, not 0, so this value is silence. Three seconds take 24000
  // bytes.
  const dados = Buffer.alloc(8000 * segundos, 128);
  const cabeca = Buffer.alloc(44);
  cabeca.write('RIFF');
  // The RIFF size leaves out its own first 8 bytes: 44 of header minus 8, plus the data. Three
  // seconds give 24036.
  cabeca.writeUInt32LE(36 + dados.length, 4);
  cabeca.write('WAVEfmt ', 8);
  // The 32-bit fields: length of the format block, samples per second, bytes per second and length
  // of the data. With one byte per sample, the two rates are equal.
  for (const [posicao, valor] of [
    [16, 16],
    [24, 8000],
    [28, 8000],
    [40, dados.length],
  ] as const) {
    cabeca.writeUInt32LE(valor, posicao);
  }
  // The 16-bit fields: uncompressed PCM, one channel, one byte per frame, 8 bits per sample.
  for (const [posicao, valor] of [
    [20, 1],
    [22, 1],
    [32, 1],
    [34, 8],
  ] as const) {
    cabeca.writeUInt16LE(valor, posicao);
  }
  cabeca.write('data', 36);
  return Buffer.concat([cabeca, dados]);
}
const arquivo = (name: string, segundos: number) => ({ name, mimeType: 'audio/wav', buffer: wav(segundos) });

/** Anota o volume de cada som que a página toca, menos as vozes, e guarda o último. */
const anotarSons = (page: Page) =>
  page.evaluate(() => {
    const tocados: number[] = [];
    // Keeps the browser's own function, which the replacement still calls so that the sound really
    // plays.
    const { play } = HTMLMediaElement.prototype;
    HTMLMediaElement.prototype.play = function () {
      // A live voice plays from a stream in srcObject, while a sound file does not, and that tells
      // them apart.
      if (!this.srcObject) {
        // Rounded to three places so that the volumes can be compared exactly with 0.09.
        tocados.push(Math.round(this.volume * 1000) / 1000);
        Object.assign(window, { ultimo: this });
      }
      return play.call(this);
    };
    Object.assign(window, { tocados });
  });
const tocados = (page: Page) => page.evaluate<number[]>('tocados');

test('quem cuida da sala põe um som, e ele toca para todos no canal', async ({ browser }) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia']);
  await entrarNaVoz(ana, bia);
  for (const page of [ana, bia]) await anotarSons(page);
  const sons = (page: Page) => page.getByRole('dialog', { name: 'Sons da sala' });
  const barra = (page: Page) => page.getByRole('region', { name: 'Chamada' });

  await barra(ana).getByRole('button', { name: 'Sons da sala' }).click();
  await expect(sons(ana)).toContainText('Adicione o primeiro aqui embaixo.');
  const [escolher, adicionar] = [
    sons(ana).locator('input[type=file]'),
    sons(ana).getByRole('button', { name: 'Adicionar' }),
  ];
  // One second over the limit of 10.
  await escolher.setInputFiles(arquivo('Comprido demais.wav', 11));
  await adicionar.click();
  await expect(ana.getByText('O som tem 11 s — o máximo é 10 s.')).toBeVisible();
  await sons(ana).getByLabel('Nome do som').fill('');
  await escolher.setInputFiles(arquivo('Rufar de tambores.wav', 3));
  // With the name field empty, the chosen file fills it with its own name, minus the extension.
  await expect(sons(ana).getByLabel('Nome do som')).toHaveValue('Rufar de tambores');
  await sons(ana).getByRole('button', { name: 'Escolher o emoji do som' }).click();
  await ana.getByLabel('Pesquisar emoji').fill('tambor');
  await ana.locator('.emoji-item', { hasText: '🥁' }).click();
  await adicionar.click();
  const som = sons(ana).getByRole('button', { name: 'Rufar de tambores', exact: false }).first();
  await expect(som).toContainText('🥁');
  await expect(sons(ana).getByLabel('Nome do som')).toHaveValue('');

  await som.click();
  await expect(bia.locator('.sons-balao').first()).toBeAttached();
  for (const page of [ana, bia]) {
    await expect.poll(() => tocados(page)).toEqual([0.09]);
    // Both screens mark Ana as speaking while the sound she started plays.
    await expect(page.locator('.voz-pessoa.falando', { hasText: 'Ana' })).toBeVisible();
  }
  await sons(ana).getByRole('button', { name: 'Parar' }).click();
  await expect(sons(ana).getByRole('button', { name: 'Parar' })).toBeHidden();

  // Quem desliga deixa de ouvir no meio.
  await som.click();
  await expect.poll(() => tocados(bia)).toHaveLength(2);
  await barra(bia).getByRole('button', { name: 'Sair da voz' }).click();
  await expect.poll(() => bia.evaluate('ultimo.paused')).toBe(true);
  // Paused but not ended: the sound was cut by her leaving, and did not simply reach its third
  // second.
  expect(await bia.evaluate('ultimo.ended')).toBe(false);
  await entrarNaVoz(bia);

  // Quem não ouve também não toca; e o mesmo botão que abriu fecha.
  await barra(bia).getByRole('button', { name: 'Som', exact: true }).click();
  await som.click();
  // Waits for Ana's third sound before looking at Bia's count, which then must still be 2.
  await expect.poll(() => tocados(ana)).toHaveLength(3);
  expect(await tocados(bia)).toHaveLength(2);
  await barra(bia).getByRole('button', { name: 'Sons da sala' }).click();
  await expect(sons(bia).getByRole('button', { name: 'Apagar som' })).toHaveCount(0);
  await barra(bia).getByRole('button', { name: 'Sons da sala' }).click();
  await expect(sons(bia)).toBeHidden();

  await som.hover();
  await sons(ana).getByRole('button', { name: 'Apagar som' }).click();
  // The first click only arms the button, which changes its name; the second deletes.
  await sons(ana).getByRole('button', { name: 'Clique de novo para apagar' }).click();
  await expect(som).toHaveCount(0);
  // The button that had the focus is gone with the sound, so the focus goes to the dialog instead
  // of being lost.
  await expect(sons(ana)).toBeFocused();
});

test('um doador escolhe o som com que chega, e o canal o ouve', async ({ browser }) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    async antesDeAbrir() {
      const db = abrir(banco);
      // Matches by user name, so it changes nothing unless Ana's account already exists when it
      // runs.
      db.prepare("UPDATE usuarios SET doador_em = 1 WHERE usuario = 'Ana'").run();
      db.close();
    },
  });
  for (const page of [ana, bia]) await anotarSons(page);
  await ana.getByRole('button', { name: 'Foto de perfil e status' }).click();
  await ana.getByRole('button', { name: 'Som de entrada' }).click();
  const dialogo = ana.getByRole('dialog', { name: 'Som de entrada' });
  await expect(dialogo).toContainText('Você ainda não escolheu um som de entrada.');
  // Six seconds would do for a room's sound, but the limit for an entrance is 5.
  await dialogo.locator('input[type=file]').setInputFiles(arquivo('oi.wav', 6));
  await expect(ana.getByText('O som tem 6 s — o máximo para entrada é 5 s.')).toBeVisible();
  await dialogo.locator('input[type=file]').setInputFiles(arquivo('oi.wav', 2));
  await expect(dialogo).toContainText('Seu som de entrada está ativo.');
  await dialogo.getByRole('button', { name: 'Ouvir' }).click();
  // The record holds two plays at this point, which is why her arrival below brings it to three.
  await expect.poll(() => tocados(ana)).toEqual([0.09, 0.09]);
  await dialogo.getByRole('button', { name: 'Pronto' }).click();

  // Bia is named first so that she is in the channel when Ana arrives. She hears a single sound,
  // as only Ana has chosen one, and Ana hears her own too.
  await entrarNaVoz(bia, ana);
  await expect.poll(() => tocados(bia)).toEqual([0.09]);
  await expect.poll(() => tocados(ana)).toHaveLength(3);
});
