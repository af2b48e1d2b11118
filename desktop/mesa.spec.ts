import { expect } from '@playwright/test';
import { entrarNaMesa, type Mesa, NAVEGADOR_DA_MESA, porMesa } from '../testes/mesa.ts';
import { abrirPessoa, criarSala, escrever, test } from '../testes/pessoas.ts';
import { type ServidorDeTeste, subirServidor } from '../testes/servidor.ts';

let servidor: ServidorDeTeste;
let mesa: Mesa;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500' });
  mesa = await porMesa(servidor.url);
});
test.afterAll(async () => {
  await servidor.parar();
  mesa.apagar();
});
test.use({ launchOptions: NAVEGADOR_DA_MESA });

test('a janela abre do disco, entra e conversa com quem está no navegador', async ({ browser, page }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, 'Duas janelas');
  await mesa.abrir(page);
  await entrarNaMesa(page, 'Bia');
  await page.reload();
  await expect(page.locator('#eu-nome')).toHaveText('Bia');
  await page.getByRole('button', { name: 'Criar uma sala' }).click();
  await page.getByRole('button', { name: 'Tenho um convite' }).click();
  await page.getByLabel('Código ou link do convite').fill(link);
  await page.keyboard.press('Enter');
  await escrever(page, 'da janela');
  await expect(ana.getByText('da janela')).toBeVisible();
});
