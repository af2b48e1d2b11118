import { expect, test } from '@playwright/test';
import { abrirLinha } from './linha.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { abrirTurma, entrarNaVoz, ouve } from './voz.ts';

test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
});
test.afterAll(() => servidor.parar());

test('três pessoas se ouvem, se calam, se silenciam e voltam de uma queda', async ({ browser }) => {
  const linha = await abrirLinha(servidor.porta);
  const [ana, bia, caio] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia', 'Caio'], {
    Caio: `http://127.0.0.1:${linha.porta}`,
  });
  await entrarNaVoz(ana);
  await expect(ana.locator('#voz-conta')).toHaveText('só você');
  await entrarNaVoz(bia, caio);
  await Promise.all([ouve(ana, ['Bia', 'Caio']), ouve(bia, ['Ana', 'Caio']), ouve(caio, ['Ana', 'Bia'])]);
  await expect(ana.locator('#voz-conta')).toHaveText('3 pessoas');

  // Muda, ninguém a ouve; sem ouvir, ela também não fala, e voltar a ouvir não reabre o microfone.
  const barra = ana.getByRole('region', { name: 'Chamada' });
  const [microfone, som] = ['Microfone', 'Som'].map((name) => barra.getByRole('button', { name }));
  await microfone?.click();
  await Promise.all([ouve(bia, ['Caio']), ouve(ana, ['Bia', 'Caio'])]);
  await expect(bia.locator('.voz-pessoa', { hasText: 'Ana' }).getByLabel('microfone desligado')).toBeVisible();
  await som?.click();
  await ouve(ana, []);
  await som?.click();
  await Promise.all([ouve(ana, ['Bia', 'Caio']), ouve(bia, ['Caio'])]);
  await som?.click();
  await microfone?.click();
  await Promise.all([ouve(ana, ['Bia', 'Caio']), ouve(bia, ['Ana', 'Caio'])]);
  await expect(bia.locator('.voz-pessoa', { hasText: 'Ana' }).locator('svg[role=img]')).toHaveCount(0);

  // O silêncio é da pessoa: continua quando ela volta por outra conexão.
  await ana.locator('.voz-pessoa', { hasText: 'Caio' }).click({ button: 'right' });
  await ana.getByLabel('Silenciar só para mim').check();
  await ana.keyboard.press('Escape');
  await ouve(ana, ['Bia']);
  linha.derrubar();
  await Promise.all([ouve(bia, ['Ana']), expect(caio.locator('#voz-sinal')).toHaveClass(/reconectando/)]);
  linha.levantar();
  await Promise.all([ouve(bia, ['Ana', 'Caio']), ouve(caio, ['Ana', 'Bia'])]);
  await ouve(ana, ['Bia']);
  await expect(ana.locator('#voz-conta')).toHaveText('3 pessoas');

  await barra.getByRole('button', { name: 'Sair da voz' }).click();
  await expect(barra).toBeHidden();
  await Promise.all([ouve(bia, ['Caio']), expect(ana.locator('audio')).toHaveCount(0)]);
  await linha.fechar();
});
