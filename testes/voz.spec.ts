import { type Browser, expect, type Page, test } from '@playwright/test';
import { criarSala, pedirComo } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { abrirComTom, esperarTons } from './voz.ts';

const TONS = [600, 900, 1300] as const;

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
});
test.afterAll(() => servidor.parar());

/** Pessoas na mesma sala, cada uma com o seu tom. */
async function abrirSala(browser: Browser, nomes: readonly string[]): Promise<Page[]> {
  const pessoas = await Promise.all(nomes.map((nome, i) => abrirComTom(browser, servidor.url, nome, TONS[i] ?? 0)));
  const [dona, ...outras] = pessoas as [Page, ...Page[]];
  const codigo = (await criarSala(dona, 'Turma')).split('/').at(-1);
  for (const outra of outras) {
    await pedirComo(outra, 'POST', `/convites/${codigo}/aceitar`);
    await outra.reload();
    await outra.getByRole('button', { name: 'Turma' }).first().click();
  }
  return pessoas;
}

const entrarNaVoz = (page: Page) =>
  page.getByRole('navigation', { name: 'Canais' }).locator('#x, .canal').last().click();

test('duas pessoas se ouvem', async ({ browser }) => {
  const [ana, bia] = (await abrirSala(browser, ['Ana', 'Bia'])) as [Page, Page];
  await entrarNaVoz(ana);
  await expect(ana.locator('#barra-voz')).toContainText('só você');
  await entrarNaVoz(bia);
  await Promise.all([esperarTons(bia, TONS, [600]), esperarTons(ana, TONS, [900])]);
  await ana.screenshot({ path: '/tmp/voz-ana.png' });
});
