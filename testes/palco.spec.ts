import { expect, type Locator, test } from '@playwright/test';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { assistirA, compartilharTela, porTelaDeProva } from './tela.ts';
import { abrirTurma, entrarNaVoz } from './voz.ts';

test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
});
test.afterAll(() => servidor.parar());
// Uma página esquecida continuaria a codificar imagem durante os outros testes.
test.afterEach(async ({ browser }) => {
  await Promise.all(browser.contexts().map((contexto) => contexto.close()));
});

const altura = async (elemento: Locator) => Math.round((await elemento.boundingBox())?.height ?? 0);

test('a própria tela tem prévia, qualidade e altura, e o Esc fecha só o que está aberto', async ({ browser }) => {
  const [ana] = await abrirTurma(browser, servidor.url, ['Ana'], { antesDeAbrir: ([dona]) => porTelaDeProva(dona) });
  await entrarNaVoz(ana);
  await compartilharTela(ana);
  const minha = ana.getByRole('region', { name: 'Sua transmissão' });
  const previa = minha.locator('video');
  await expect.poll(() => previa.evaluate((video: HTMLVideoElement) => video.videoHeight)).toBe(720);

  await minha.getByRole('button', { name: '720p · 30 FPS' }).click();
  const qualidade = ana.getByRole('group', { name: 'Qualidade da transmissão' });
  await qualidade.getByRole('button', { name: '60 FPS' }).click();
  await expect(minha.getByRole('button', { name: '720p · 60 FPS' })).toHaveAttribute('aria-expanded', 'true');
  await ana.keyboard.press('Escape');
  await expect(qualidade).toHaveCount(0);
  await expect(minha).toBeVisible();

  // Quem assiste não perde nada por a própria pessoa não se ver.
  await minha.getByRole('button', { name: 'Esconder a prévia' }).click();
  await expect(minha).toContainText('Prévia desligadaQuem assiste continua vendo normalmente.');
  await minha.getByRole('button', { name: 'Mostrar a prévia' }).click();

  const divisor = ana.getByRole('separator', { name: 'Altura da transmissão' });
  const padrao = await altura(previa);
  const lugar = await divisor.boundingBox();
  await ana.mouse.move((lugar?.x ?? 0) + 200, (lugar?.y ?? 0) + 4);
  await ana.mouse.down();
  await ana.mouse.move((lugar?.x ?? 0) + 200, (lugar?.y ?? 0) - 96, { steps: 4 });
  await ana.mouse.up();
  await expect.poll(() => altura(previa)).toBe(padrao - 100);
  await divisor.press('ArrowDown');
  await expect.poll(() => altura(previa)).toBe(padrao - 84);
  await divisor.dblclick();
  await expect.poll(() => altura(previa)).toBe(padrao);

  // Fechar a aba agora derrubaria a transmissão.
  const pergunta = ana.waitForEvent('dialog');
  ana.close({ runBeforeUnload: true }).catch(() => {});
  const dialogo = await pergunta;
  expect(dialogo.type()).toBe('beforeunload');
  await dialogo.dismiss();
  await minha.getByRole('button', { name: 'Parar transmissão' }).click();
  await expect(ana.getByText('Transmissão encerrada.')).toBeVisible();
  await expect(minha).toBeHidden();
});

test('o palco expande, recolhe com Esc, e espera na sala da chamada', async ({ browser }) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([dona]) => porTelaDeProva(dona),
  });
  // Quem clica numa transmissão entra no canal dela.
  await entrarNaVoz(ana);
  await compartilharTela(ana);
  await assistirA(bia, 'Ana');
  await expect(bia.locator('#voz-conta')).toHaveText('2 pessoas');

  const palco = bia.getByRole('region', { name: 'Transmissões' });
  await palco.getByRole('button', { name: 'Expandir na janela' }).click();
  expect(await palco.boundingBox()).toEqual({ x: 0, y: 0, width: 1440, height: 900 });
  // O teclado não alcança o que está atrás.
  expect(await bia.evaluate(() => document.querySelector('#entrada')?.closest('[inert]') !== null)).toBe(true);
  await bia.keyboard.press('Escape');
  await expect(palco.getByRole('button', { name: 'Expandir na janela' })).toBeVisible();
  await expect(palco).toBeVisible();

  // No Início a transmissão continua, e volta como estava.
  await bia.getByRole('button', { name: 'Início' }).click();
  await expect(palco).toBeHidden();
  await expect(ana.getByTitle('1 pessoa assistindo')).toBeVisible();
  await bia.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: 'Turma' }).click();
  await expect(palco).toBeVisible();

  await bia.setViewportSize({ width: 390, height: 844 });
  await expect(bia.getByRole('button', { name: /^Ana está ao vivo/ })).toHaveClass(/assistindo/);
  await palco.getByRole('button', { name: 'Fechar todas' }).click();
  await expect(palco).toBeHidden();
  await expect(ana.getByTitle('Ninguém assistindo ainda')).toBeVisible();
});
