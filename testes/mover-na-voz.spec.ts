import { expect, type Page } from '@playwright/test';
import { pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { abrirTurma, entrarNaVoz } from './voz.ts';

test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
});
test.afterAll(() => servidor.parar());

const canal = (page: Page, nome: string) =>
  page.getByRole('navigation', { name: 'Canais' }).getByRole('button', { name: `${nome}, canal de voz` });
const linhaDe = (page: Page, nome: string) => page.locator('.voz-pessoa', { hasText: nome });

/** Segura a linha de alguém em cima de um canal, sem soltar. */
async function segurar(page: Page, nome: string, em: string): Promise<void> {
  await linhaDe(page, nome).hover();
  await page.mouse.down();
  await canal(page, em).hover();
  await canal(page, em).hover({ position: { x: 40, y: 10 } });
}

test('quem cuida da sala leva as pessoas de um canal de voz a outro, e cada um leva a si mesmo', async ({
  browser,
}) => {
  /** Os avisos de que a Bia foi movida, enquanto o teste os segura no caminho. */
  let noCaminho: (() => void)[] | null = null;
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([, bia]) =>
      bia.routeWebSocket(/socket\.io/, (pagina) => {
        pagina.connectToServer().onMessage((recado) => {
          if (noCaminho && String(recado).includes('voz:mover')) noCaminho.push(() => pagina.send(recado));
          else pagina.send(recado);
        });
      }),
  });
  const salaId = new URL(ana.url()).searchParams.get('sala');
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'Biblioteca', tipo: 'voz' });
  await entrarNaVoz(ana, bia);
  const naBarra = (nome: string) => expect(bia.getByRole('region', { name: 'Chamada' })).toContainText(nome);

  // As linhas se refazem enquanto a Bia está no ar, e ela chega assim mesmo.
  await segurar(ana, 'Bia', 'Biblioteca');
  await expect(canal(ana, 'Biblioteca')).toHaveClass(/solta-aqui/);
  await bia.getByRole('region', { name: 'Chamada' }).getByRole('button', { name: 'Microfone' }).click();
  await expect(linhaDe(ana, 'Bia').getByLabel('microfone desligado')).toBeVisible();
  await ana.mouse.up();
  await expect(bia.getByText('Ana te moveu para 🔊 Biblioteca.')).toBeVisible();
  await naBarra('Biblioteca');
  await expect(ana.locator('.solta-aqui, .arrastando')).toHaveCount(0);

  // A Bia não pega a Ana, mas volta sozinha.
  await segurar(bia, 'Ana', 'Biblioteca');
  await expect(bia.locator('.solta-aqui')).toHaveCount(0);
  await bia.mouse.up();
  await segurar(bia, 'Bia', 'Geral');
  await bia.mouse.up();
  await naBarra('Geral');

  // A página de quem move sabe da mudança um pouco depois da de quem muda.
  const noCanal = (lugar: number) => expect(ana.locator('.voz-lista').nth(lugar)).toContainText('Bia');
  await noCanal(0);

  // A Bia liga o microfone enquanto a Ana aperta a linha dela, e o clique vale.
  await linhaDe(ana, 'Bia').hover();
  await ana.mouse.down();
  await bia.getByRole('region', { name: 'Chamada' }).getByRole('button', { name: 'Microfone' }).click();
  await ana.waitForTimeout(500);
  await ana.mouse.up();
  await expect(ana.getByRole('button', { name: 'Mover para' })).toBeVisible();
  await expect(linhaDe(ana, 'Bia').getByLabel('microfone desligado')).toHaveCount(0);
  await ana.keyboard.press('Escape');

  // Sem o mouse, pelo cartão.
  await linhaDe(ana, 'Bia').getByRole('button').press('Enter');
  await ana.getByRole('button', { name: 'Mover para' }).press('Enter');
  await expect(ana.getByRole('menuitem')).toHaveText(['🔊 Biblioteca']);
  await ana.keyboard.press('Enter');
  await naBarra('Biblioteca');
  await noCanal(1);
  // A linha se refez noutro canal, e o teclado volta a ela.
  await ana.keyboard.press('Escape');
  await expect(linhaDe(ana, 'Bia').getByRole('button')).toBeFocused();
  await ana.keyboard.press('Enter');
  // O cartão continua ali, e já oferece a volta.
  await ana.getByRole('button', { name: 'Mover para' }).press('Enter');
  await expect(ana.getByRole('menuitem')).toHaveText(['🔊 Geral']);
  await ana.keyboard.press('Escape');
  await ana.getByRole('button', { name: 'Desconectar da voz' }).click();
  await expect(bia.getByText('Você foi desconectado da voz por um moderador da sala.')).toBeVisible();
  await expect(linhaDe(ana, 'Bia')).toHaveCount(0);

  // O cartão dela ainda está ali, e o "Mover para" dele some quando outro se abre.
  await ana.keyboard.press('Escape');

  // A Bia desliga com o aviso a caminho: ele não a põe de volta, de microfone aberto.
  await entrarNaVoz(bia);
  noCaminho = [];
  await linhaDe(ana, 'Bia').getByRole('button').press('Enter');
  await ana.getByRole('button', { name: 'Mover para' }).press('Enter');
  await ana.keyboard.press('Enter');
  await expect.poll(() => noCaminho?.length).toBe(1);
  await bia.getByRole('region', { name: 'Chamada' }).getByRole('button', { name: 'Sair da voz' }).click();
  await expect(linhaDe(ana, 'Bia')).toHaveCount(0);
  noCaminho[0]?.();
  await bia.waitForTimeout(1000);
  await expect(bia.getByRole('region', { name: 'Chamada' })).toBeHidden();
});

test('quem dormiu na chamada não é levada a outro canal pelo aviso que a esperou acordar', async ({ browser }) => {
  const [ana, bia] = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], {
    antesDeAbrir: ([, bia]) => bia.clock.install(),
  });
  const salaId = new URL(ana.url()).searchParams.get('sala');
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'Biblioteca', tipo: 'voz' });
  await entrarNaVoz(ana, bia);
  const agora = await bia.evaluate(() => Date.now());
  await bia.clock.pauseAt(agora + 5000);
  await linhaDe(ana, 'Bia').getByRole('button').press('Enter');
  await ana.getByRole('button', { name: 'Mover para' }).press('Enter');
  await expect(ana.getByRole('menuitem')).toBeFocused();
  // Horas depois, o aviso chega antes da primeira batida de qualquer relógio. O que a página dissesse derrubaria a conexão.
  await bia.clock.setSystemTime(agora + 3 * 3_600_000);
  await ana.keyboard.press('Enter');
  await expect(linhaDe(ana, 'Bia')).toHaveCount(0);
  await bia.clock.resume();
  await expect(bia.getByText('A chamada ficou mais de 10 minutos sem conexão')).toBeVisible();
  await expect(linhaDe(ana, 'Bia')).toHaveCount(0);
});
