import { type Browser, expect, type Page } from '@playwright/test';
import { entrarNaMesa, type Mesa, NAVEGADOR_DA_MESA, porMesa } from '../../testes/mesa.ts';
import { abrirPessoa, criarSala, test } from '../../testes/pessoas.ts';
import type { OpcoesDaPonte } from '../../testes/ponte.ts';
import { type ServidorDeTeste, subirServidor } from '../../testes/servidor.ts';
import {
  assistirA,
  compartilharTela,
  fonteDe,
  listarFontesDeProva,
  porTelaDeProva,
  separacaoDoSom,
  seVeNitida,
} from '../../testes/tela.ts';
import { entrarNaVoz } from '../../testes/voz.ts';

test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
let mesa: Mesa;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
  mesa = await porMesa(servidor.url);
});
test.afterAll(async () => {
  await servidor.parar();
  mesa.apagar();
});
test.use({ launchOptions: NAVEGADOR_DA_MESA });

const JOGO = 42;

/** Ana no navegador e Bia na janela, na mesma chamada. */
async function abrirDupla(browser: Browser, page: Page, opcoes: OpcoesDaPonte<'desktopStream'> = {}) {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const codigo = (await criarSala(ana, 'Jogo')).split('/').at(-1) ?? '';
  await porTelaDeProva(page, { altura: 1080 });
  const casca = await mesa.abrir(page, {
    ...opcoes,
    respostas: { listSources: listarFontesDeProva, 'link.pendente': { tipo: 'convite', codigo }, ...opcoes.respostas },
  });
  await entrarNaMesa(page, 'Bia');
  await entrarNaVoz(ana, page);
  return { ana, casca };
}
const fonte = (page: Page) => page.locator('#live-fonte');

test('uma janela vai ao ar com o som só dela, muda de qualidade e acaba quando se fecha', {
  tag: '@tempo-real',
}, async ({ browser, page }) => {
  const { ana, casca } = await abrirDupla(browser, page, { computador: { processos: { 'window:5:0': JOGO } } });
  await compartilharTela(page, 'Vale das Estrelas');
  await expect(page.getByText('Você está ao vivo na sala.')).toBeVisible();
  await expect(fonte(page)).toHaveAttribute('title', 'Vale das Estrelas — áudio isolado da janela');
  expect(await casca.capturas()).toEqual([JOGO]);
  await assistirA(ana, 'Bia');
  await seVeNitida(ana, 'Bia');
  await expect.poll(() => fonteDe(ana, 'Bia')).toBe('Vale das Estrelas');
  for (const decibeis of await separacaoDoSom(ana, 'Bia')) expect(decibeis).toBeGreaterThan(20);

  await page.getByRole('button', { name: '720p · 30 FPS' }).click();
  await page.getByRole('button', { name: '1080p' }).click();
  await seVeNitida(ana, 'Bia', 1080);
  for (const decibeis of await separacaoDoSom(ana, 'Bia')) expect(decibeis).toBeGreaterThan(20);
  // Aqui não há placa de vídeo.
  await expect(page.getByText(/^A transmissão está sendo codificada pelo processador/)).toBeVisible({
    timeout: 15_000,
  });

  await page.evaluate("telaDeProva.getVideoTracks()[0].dispatchEvent(new Event('ended'))");
  await expect(page.getByText('Transmissão encerrada.')).toBeVisible();
  await expect(ana.locator('.mural-item')).toHaveCount(0);
  expect(await casca.capturas()).toEqual([]);
});
