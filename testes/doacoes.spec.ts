/*
 * Follows a donation from the dialog to the thanks, along the two ways a payment can be confirmed.
 * One server talks to a simulated payment service, and the test approves the payment there; the
 * other has just a Pix key, and the founder confirms by hand. Both servers live for the whole run,
 * so what one test donates stays on its server. The second test also reads the QR code from the
 * screen's pixels and cuts the donor's connection to see what arrives late.
 */
import { type Browser, expect, type Page } from '@playwright/test';
import lerQr from 'jsqr';
import { abrirLinha } from './linha.ts';
import { subirMercadoPago, TOKEN } from './mercado-pago.ts';
import { abrirPessoa, pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

/**
 * The same address goes into the server's settings and into the account opened as Chefe, which is
 * how that account reaches the donation panel.
 */
const CHEFE = 'chefe@x.test';

let servico: Awaited<ReturnType<typeof subirMercadoPago>>;
let servidor: ServidorDeTeste;
let direto: ServidorDeTeste;
test.beforeAll(async () => {
  // The service comes up first because its address is part of the first server's settings.
  servico = await subirMercadoPago();
  // The accent in the name matters: the Pix code is later expected to say CAFE QUORBEL.
  const PIX = { PIX_CHAVE: '123.456.789-09', PIX_NOME: 'Café Quorbel', FUNDADOR_EMAIL: CHEFE, CADASTRO_BURST: '50' };
  servidor = await subirServidor({ ...PIX, MP_ACCESS_TOKEN: TOKEN, MP_API_URL: servico.url });
  direto = await subirServidor(PIX);
});
test.afterAll(async () => {
  // The servers stop before the service that one of them calls.
  await Promise.all([servidor.parar(), direto.parar()]);
  await servico.fechar();
});

async function abrir(browser: Browser, raiz: string, nome: string, caminho?: string, email?: string): Promise<Page> {
  const page = await abrirPessoa(browser, raiz, nome, caminho, email);
  await page.emulateMedia({ reducedMotion: 'reduce' });
  return page;
}

const apoio = (page: Page) => page.getByRole('dialog', { name: '💜 Apoie o Quorbel' });
const doar = (page: Page) => page.getByRole('button', { name: 'Apoie o Quorbel' }).click();

/** O que um banco lê no desenho que está na tela. */
async function lerDaTela(page: Page): Promise<string | undefined> {
  const { pontos, lado } = await page.getByAltText('QR Code do Pix').evaluate(async (img: HTMLImageElement) => {
    // Until the image is decoded, its natural size and pixels cannot be relied on.
    await img.decode();
    const quadro = new OffscreenCanvas(img.naturalWidth, img.naturalHeight).getContext('2d');
    quadro?.drawImage(img, 0, 0);
    const dados = quadro?.getImageData(0, 0, img.naturalWidth, img.naturalHeight).data;
    // The pixels cross from the browser as a plain array, because a typed array would not arrive
    // as one. The width stands for both sides, as a QR code is square.
    return { pontos: [...(dados ?? [])], lado: img.naturalWidth };
  });
  // Gives undefined when no code is found in the drawing, so a comparison with the expected text
  // fails instead of throwing.
  return lerQr(new Uint8ClampedArray(pontos), lado, lado)?.data;
}

test('quem doa paga pelo código da tela, e é agradecido sem ninguém conferir nada', async ({ browser }) => {
  // The doar parameter opens the dialog by itself; no button is clicked here.
  const ana = await abrir(browser, servidor.url, 'Ana', '/app?doar=1');
  const dialogo = apoio(ana);
  await expect(dialogo.getByText('Nenhuma ainda.')).toBeVisible();
  await expect(dialogo.getByRole('status')).toHaveText('✨ Com esta doação você vira ⚡ Turbinador!');
  // No telefone, um campo com o foco abriria o teclado por cima de tudo.
  await expect(dialogo).toBeFocused();

  const outro = dialogo.getByLabel('Valor da doação em reais');
  // Three reais is under the minimum of five, so Enter must bring an error and no code. Typing an
  // amount also releases the ready-made button.
  await outro.fill('3');
  await expect(dialogo.getByRole('button', { name: 'R$ 10' })).toHaveAttribute('aria-pressed', 'false');
  await ana.keyboard.press('Enter');
  await expect(ana.getByRole('alert')).toHaveText('O valor mínimo é R$ 5,00.');
  await expect(outro).toHaveAttribute('aria-invalid', 'true');
  await dialogo.getByRole('button', { name: 'R$ 15' }).click();
  await expect(outro).toHaveValue('');
  await dialogo.getByRole('button', { name: 'Gerar Pix' }).click();
  await expect(dialogo.getByLabel('Pix copia e cola')).toHaveValue(/^pix do pagamento \d+$/);
  await expect(dialogo.getByText('Esperando confirmação')).toBeVisible();

  // Only the service's record changes. The page has to hear of it through the server, hence the
  // longer wait below.
  servico.ultimo().status = 'approved';
  const obrigado = ana.getByRole('dialog', { name: 'Você agora é Chama Viva!' });
  await expect(obrigado).toContainText('O fundo "Doador oficial" também está liberado.', { timeout: 15_000 });
  // R$ 15 is expected to bring 15.000 points, a thousand for each real.
  await expect(obrigado).toContainText('🪙 +15.000 Pontos Quorbel!');
  await obrigado.getByRole('button', { name: 'Fechar' }).click();
  await expect(dialogo.getByText('💜 Pagamento confirmado!')).toBeVisible();
  await expect(dialogo.getByRole('button', { name: 'Copiar código' })).toBeDisabled();
  await expect(dialogo.getByText('Confirmada 💜')).toBeVisible();

  // Agora ela escolhe se o nome aparece.
  await ana.keyboard.press('Escape');
  await doar(ana);
  // Ela tinha visto vazio o placar do mês, e o navegador guardou a resposta.
  await expect(apoio(ana).locator('.doacao-placar-item')).toHaveText(['🥇Ana🔥 Chama VivaR$ 15,00']);
  await apoio(ana).getByLabel('Mostrar a tag').uncheck();
  await expect(ana.getByText('A tag foi escondida e você aparece como Doador anônimo no placar.')).toBeVisible();
});

test('um Pix direto na chave se lê no desenho, e vale quando o fundador o confirma', async ({ browser }) => {
  // Bia reaches the server through a line the test can cut, while Chefe connects directly and
  // keeps working during the cut.
  const linha = await abrirLinha(direto.porta);
  const [bia, chefe] = [
    await abrir(browser, `http://127.0.0.1:${linha.porta}`, 'Bia'),
    await abrir(browser, direto.url, 'Chefe', '/app', CHEFE),
  ];
  const dialogo = apoio(bia);
  await doar(bia);
  // Two donations of the same value: the first is given up, the second stays open to be paid.
  for (let vezes = 0; vezes < 2; vezes++) {
    await dialogo.getByLabel('Valor da doação em reais').fill('12,50');
    await dialogo.getByRole('button', { name: 'Gerar Pix' }).click();
    await expect(dialogo.getByText('Café Quorbel · CPF ***.456.789-**')).toBeVisible();
    if (vezes === 0) {
      // Desta ela desiste: o código já não se oferece.
      const certeza = bia.getByRole('dialog', { name: 'Desistir desta doação?' });
      // Voltar comes first and must change nothing. The second round proves it, since the code can
      // still be copied when the question is opened again.
      for (const resposta of ['Voltar', 'Desistir']) {
        await dialogo.getByRole('button', { name: 'Desistir (não paguei)' }).click();
        await expect(dialogo.getByRole('button', { name: 'Copiar código' })).toBeEnabled();
        await certeza.getByRole('button', { name: resposta }).click();
      }
      await expect(dialogo.getByText('Você desistiu desta doação.')).toBeVisible();
      await expect(dialogo.getByRole('button', { name: 'Copiar código' })).toBeDisabled();
      await bia.keyboard.press('Escape');
      await doar(bia);
    }
  }
  const txid = await dialogo.locator('dd').last().textContent();
  const lido = await lerDaTela(bia);
  expect(lido).toBe(await dialogo.getByLabel('Pix copia e cola').inputValue());
  // Each field is a two-digit id, a two-digit length and the value: 01, 11 and the key's digits;
  // 02, 14 and DOACAO QUORBEL; 54, 05 and 12.50. The donation's identifier has 12 characters, and
  // 6304 introduces the checksum.
  expect(lido).toMatch(new RegExp(`0111123456789090214DOACAO QUORBEL.*540512.50.*5912CAFE QUORBEL.*0512${txid}6304`));

  await doar(chefe);
  await apoio(chefe).getByRole('button', { name: 'Painel de doações' }).click();
  const painel = chefe.getByRole('dialog', { name: 'Painel de doações' });
  await expect(painel.getByText(txid ?? '')).toBeVisible();
  await painel.getByRole('button', { name: 'Confirmar' }).click();
  const pergunta = chefe.getByRole('dialog', { name: 'Confirmar doação?' });
  await expect(pergunta).toContainText(
    `Confirmar R$ 12,50 de Bia? Confira no extrato o valor e o identificador ${txid}.`,
  );
  // Going back must leave the donation waiting, or the next click would find no Confirmar button.
  await pergunta.getByRole('button', { name: 'Voltar' }).click();
  await painel.getByRole('button', { name: 'Confirmar' }).click();
  await pergunta.getByRole('button', { name: 'Confirmar' }).click();
  await expect(chefe.getByText('Bia agora é doador oficial. 💜')).toBeVisible();
  await expect(painel.getByText('Nada aqui.')).toBeVisible();
  await painel.getByRole('button', { name: 'Canceladas' }).click();
  // Bia desistiu desta, mas o código dela ainda se paga.
  await expect(painel.locator('.painel-linha', { hasText: 'R$ 12,50 · Bia#' }).getByRole('button')).toHaveText([
    'Confirmar',
  ]);
  const obrigado = (nome: string) => bia.getByRole('dialog', { name: nome });
  await expect(obrigado('Você agora é Turbinador!')).toBeVisible();
  await bia.keyboard.press('Escape');
  // O código que ainda estava na tela já não se oferece.
  const pago = async () => {
    await expect(dialogo.getByText('💜 Pagamento confirmado!')).toBeVisible();
    await expect(dialogo.getByRole('button', { name: 'Copiar código' })).toBeDisabled();
  };
  await pago();
  await bia.keyboard.press('Escape');

  // Da outra vez ela estava sem rede quando tudo chegou.
  await doar(bia);
  await dialogo.getByRole('button', { name: 'R$ 10' }).click();
  await dialogo.getByRole('button', { name: 'Gerar Pix' }).click();
  await expect(dialogo.getByRole('button', { name: 'Copiar código' })).toBeEnabled();
  // The first item is taken as the donation just made. Both ids are read before the cut, while
  // Bia's page can still ask for them.
  const { doacoes } = await pedirComo<{ doacoes: { id: string }[] }>(bia, 'GET', '/doacoes/minhas');
  const { usuario } = await pedirComo<{ usuario: { id: string } }>(bia, 'GET', '/auth/eu');
  linha.derrubar();
  // The confirmation and the gift both happen while Bia is offline, so she can learn of them only
  // after the line is back.
  await pedirComo(chefe, 'POST', `/admin/doacoes/${doacoes[0]?.id}/confirmar`);
  await pedirComo(chefe, 'POST', '/admin/presentes', { usuarioId: usuario.id, fundo: 'dragao' });
  linha.levantar();
  // R$ 10,00 alone would not explain the new tag: 12,50 made her Turbinador, and with this one the
  // total is 22,50.
  await expect(obrigado('Você agora é Diamante!')).toContainText('R$ 10,00', { timeout: 20_000 });
  await bia.keyboard.press('Escape');
  // The two notices queue up: the gift shows after the thanks is closed.
  await expect(obrigado('🎁 Chefe lhe enviou um presente!')).toBeVisible();
  await bia.keyboard.press('Escape');
  await pago();
  await linha.fechar();
});
