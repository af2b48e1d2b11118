import { expect, test } from '@playwright/test';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { compartilharTela, porTelaDeProva, separacaoDoSom, seVeNitida } from './tela.ts';
import { abrirTurma, entrarNaVoz } from './voz.ts';

test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
});
test.afterAll(() => servidor.parar());

test('uma tela chega nítida a quem assiste, com o som em estéreo, e acaba para os dois', {
  tag: '@tempo-real',
}, async ({ browser }) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([dona]) => porTelaDeProva(dona),
  });
  await entrarNaVoz(ana, bia);
  await compartilharTela(ana);

  await bia.getByRole('button', { name: 'Ana está transmitindo — clique para assistir', exact: true }).click();
  await seVeNitida(bia, 'Ana');
  for (const decibeis of await separacaoDoSom(bia, 'Ana')) expect(decibeis).toBeGreaterThan(20);
  await expect(ana.getByTitle('1 pessoa assistindo')).toBeVisible();
  await expect(bia.getByText('1 transmissão')).toBeVisible();

  await ana.getByRole('button', { name: 'Parar transmissão' }).click();
  await expect(bia.getByText('a transmissão terminou')).toBeVisible();
  await expect(bia.locator('.mural-item')).toHaveCount(0);
  await expect(bia.getByRole('region', { name: 'Transmissões' })).toBeHidden();
  await expect(ana.getByRole('region', { name: 'Sua transmissão' })).toBeHidden();
  expect(await ana.evaluate('telaDeProva.getTracks().map(({ readyState }) => readyState)')).toEqual(['ended', 'ended']);
});
