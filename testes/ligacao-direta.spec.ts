/*
 * Plays calls between two friends in real pages, from the first ring to the last one hanging up,
 * and checks what each side sees and hears. abrirAmigas makes the friendship through the server's
 * routes; after that the tests work through the buttons and watch two places, the box that rings
 * and the panel of the call. The second test puts Ana and Bia's phone behind lines it can drop and
 * raise. The third replaces browser functions in Bia's page, to hold still an instant that would
 * otherwise pass too fast.
 */
import { type Browser, expect, type Page } from '@playwright/test';
import { abrirLinha } from './linha.ts';
import { pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';
import { abrirTurma, ouve } from './voz.ts';

test.describe.configure({ timeout: 180_000 });

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100' });
});
test.afterAll(() => servidor.parar());

/** Ana e Bia são amigas, e estão na mesma sala. */
async function abrirAmigas(browser: Browser, deAna = servidor.url): Promise<readonly [ana: Page, bia: Page]> {
  // Only Ana's address can differ, so her connection can go through a line that the test drops
  // while Bia's stays up.
  const amigas = await abrirTurma(browser, servidor.url, ['Ana', 'Bia'], { em: { Ana: deAna } });
  const [ana, bia] = amigas;
  // Both requests start at once and the list holds promises, hence the await at each use. Ana asks
  // with Bia's id, and Bia accepts with Ana's, in that order.
  const ids = amigas.map(async (page) => {
    const { usuario } = await pedirComo<{ usuario: { id: string } }>(page, 'GET', '/auth/eu');
    return usuario.id;
  });
  await pedirComo(ana, 'POST', '/amigos/pedidos', { usuarioId: await ids[1] });
  await pedirComo(bia, 'POST', `/amigos/${await ids[0]}/aceitar`);
  return amigas;
}
async function ligarPeloCartao(page: Page, nome: string): Promise<void> {
  await page.getByRole('complementary', { name: 'Membros' }).getByText(nome, { exact: true }).click();
  await page
    .getByRole('dialog', { name: `Perfil de ${nome}` })
    .getByRole('button', { name: 'Ligar' })
    .click();
}
const recebida = (page: Page) => page.getByRole('alertdialog', { name: 'Chamada recebida' });
const painel = (page: Page) => page.getByRole('region', { name: 'Chamada com' });

test('uma amiga é chamada, atende, e as duas se ouvem até uma desligar', { tag: '@tempo-real' }, async ({
  browser,
}) => {
  const [ana, bia] = await abrirAmigas(browser);
  await ligarPeloCartao(ana, 'Bia');
  await expect(painel(ana)).toContainText('Chamando Bia…');
  await expect(recebida(bia)).toContainText('Ana');

  await recebida(bia).getByRole('button', { name: 'Aceitar' }).click();
  await Promise.all([ouve(ana, ['Bia']), ouve(bia, ['Ana'])]);
  for (const page of [ana, bia]) await expect(painel(page)).toContainText('Em chamada');
  // There are two because Ana's panel marks her own voice as well as Bia's.
  await expect(painel(ana).locator('.falando')).toHaveCount(2);
  await painel(bia).getByRole('button', { name: 'Desativar microfone' }).click();
  await ouve(ana, []);
  await expect(painel(ana).locator('.dm-chamada-mudo')).toHaveCount(1);

  await painel(ana).getByRole('button', { name: 'Desligar' }).click();
  // Hanging up does not end the call while the other one stays: Ana's panel remains and offers a
  // way back in. It disappears from both pages only after the second of them leaves.
  await expect(painel(ana)).toContainText('Bia está numa chamada com você');
  await expect(painel(bia)).toContainText('Só você está na chamada');
  await ana.getByRole('button', { name: 'Entrar na chamada' }).click();
  // Bia's microphone is still off, so only her side has something to hear.
  await ouve(bia, ['Ana']);
  await painel(bia).getByRole('button', { name: 'Desligar' }).click();
  await expect(painel(ana)).toContainText('Só você está na chamada');
  await painel(ana).getByRole('button', { name: 'Desligar' }).click();
  for (const page of [ana, bia]) await expect(painel(page)).toBeHidden();
});

test('uma chamada toca em todos os aparelhos, e é recusada, perdida ou atendida num só', async ({ browser }) => {
  const linha = await abrirLinha(servidor.porta);
  const linhaDoCelular = await abrirLinha(servidor.porta);
  const [ana, bia] = await abrirAmigas(browser, `http://127.0.0.1:${linha.porta}`);
  // Bia's phone is a second page in the same context. Cookies do not tell ports apart, so it can
  // come in through another port and share hers.
  const celular = await bia.context().newPage();
  // The clock has to be replaced before the page loads, so that the timers the page sets can be
  // moved forward later.
  await celular.clock.install();
  await celular.goto(`http://127.0.0.1:${linhaDoCelular.porta}/app`);
  await expect(celular.getByText('online', { exact: true })).toBeVisible();
  const ligar = () => ana.getByRole('button', { name: 'Ligar', exact: true }).click();

  // Por cima até de uma tela cheia, e nenhuma tecla a fecha nem chega à página de baixo.
  await bia.bringToFront();
  // The draft is there to be checked at the end: if the keys pressed during the ringing reached
  // the page below, they could change it or open the search.
  await bia.getByRole('textbox', { name: 'Mensagem', exact: true }).fill('pela metade');
  await bia.locator('body').click();
  await bia.evaluate(() => document.querySelector('main.conversa')?.requestFullscreen());
  await ligarPeloCartao(ana, 'Bia');
  for (const page of [bia, celular]) await expect(recebida(page)).toBeVisible();
  // Each of these would close or open something on an ordinary page. The button pressed next is
  // inside the box, so the test goes on only if the box is still there.
  await bia.keyboard.press('Escape');
  await bia.keyboard.press('Control+f');
  await bia.mouse.click(5, 5);
  await recebida(bia).getByRole('button', { name: 'Recusar' }).click();
  await expect(ana.getByText('Bia recusou a chamada.')).toBeVisible();
  await expect(painel(ana)).toBeHidden();
  for (const page of [bia, celular]) await expect(recebida(page)).toBeHidden();
  await expect(bia.getByRole('textbox', { name: 'Mensagem', exact: true })).toHaveValue('pela metade');
  await expect(bia.getByRole('dialog')).toHaveCount(0);

  await ligar();
  await expect(recebida(celular)).toBeVisible();
  // Only the phone's clock jumps, yet Ana gets the answer and the box closes on Bia's computer
  // too, so the end of the ringing reaches all three pages.
  await celular.clock.fastForward(30_000);
  await expect(ana.getByText('Bia não atendeu.')).toBeVisible();
  for (const page of [bia, celular]) await expect(recebida(page)).toBeHidden();
  // Meio minuto de uma vez também parece uma linha morta.
  await celular.reload();
  await expect(celular.getByText('online', { exact: true })).toBeVisible();

  await ligar();
  await recebida(celular).getByRole('button', { name: 'Aceitar' }).click();
  await expect(painel(ana)).toContainText('Em chamada');
  await expect(recebida(bia)).toBeHidden();
  // The call belongs to the device that answered; the computer stops ringing and does not join the
  // voice.
  await expect(bia.locator('#barra-voz')).toBeHidden();

  // Quem liga desiste antes de alguém atender.
  for (const page of [celular, ana]) await painel(page).getByRole('button', { name: 'Desligar' }).click();
  await ligar();
  await expect(recebida(bia)).toBeVisible();
  // Uma linha que cai enquanto toca não perde a chamada.
  linha.derrubar();
  // The dropped line is the caller's, so Bia stops being rung while Ana is away. When it comes
  // back the ringing returns by itself, without Ana pressing anything.
  await expect(recebida(bia)).toBeHidden();
  linha.levantar();
  for (const page of [bia, celular]) await expect(recebida(page)).toBeVisible({ timeout: 15_000 });
  // Quem estava sem linha quando a chamada acabou não fica tocando à toa.
  linhaDoCelular.derrubar();
  await painel(ana).getByRole('button', { name: 'Desligar' }).click();
  await expect(recebida(bia)).toBeHidden();
  // With its line down the phone cannot learn that the call ended, so it rings on. This check
  // makes sure of that state before the line is raised.
  await expect(recebida(celular)).toBeVisible();
  linhaDoCelular.levantar();
  await expect(recebida(celular)).toBeHidden({ timeout: 15_000 });
  await Promise.all([linha.fechar(), linhaDoCelular.fechar()]);
});

test('quem atende no instante em que a outra pessoa desliga não fica sozinho na chamada', async ({ browser }) => {
  const [ana, bia] = await abrirAmigas(browser);
  const desligar = () => painel(ana).getByRole('button', { name: 'Desligar' }).click();
  const saiu = async () => {
    await expect(bia.getByText('Ana já desligou.')).toBeVisible();
    // Without exact, this name would also match the panel, whose own name begins with the same
    // word.
    await expect(bia.getByRole('region', { name: 'Chamada', exact: true })).toBeHidden();
    await expect(painel(bia)).toBeHidden();
  };
  await ligarPeloCartao(ana, 'Bia');
  await expect(recebida(bia)).toBeVisible();
  // O microfone da Bia demora a abrir, e a Ana não espera.
  await bia.evaluate(() => {
    const { mediaDevices } = navigator;
    const abrir = mediaDevices.getUserMedia;
    mediaDevices.getUserMedia = async (pedido) => {
      // The function that ends the wait is left on window, so the test decides when the microphone
      // may go on.
      await new Promise((pronto) => Object.assign(window, { abrirMicrofone: pronto }));
      mediaDevices.getUserMedia = abrir;
      return abrir(pedido);
    };
  });
  await recebida(bia).getByRole('button', { name: 'Aceitar' }).click();
  // That function exists only after Bia's page has asked for the microphone. Waiting for it places
  // Ana's hanging up between the acceptance and the opening.
  await expect.poll(() => bia.evaluate('typeof abrirMicrofone')).toBe('function');
  await desligar();
  await expect(painel(ana)).toBeHidden();
  await bia.evaluate('abrirMicrofone()');
  await saiu();

  // As duas se encontram, mas a Ana já ia desligando: a voz dela não chega.
  await bia.evaluate(() => {
    // This promise never settles, so Bia's page goes on waiting for Ana's side of the connection
    // while both panels already show the call.
    RTCPeerConnection.prototype.setRemoteDescription = () => new Promise(() => {});
  });
  await ana.getByRole('button', { name: 'Ligar', exact: true }).click();
  await recebida(bia).getByRole('button', { name: 'Aceitar' }).click();
  for (const page of [ana, bia]) await expect(painel(page)).toContainText('Em chamada');
  await desligar();
  await saiu();
});
