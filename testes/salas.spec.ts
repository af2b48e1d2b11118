import { type Browser, expect, test } from '@playwright/test';
import { abrirLinha } from './linha.ts';
import { abrirPessoa, conversa, criarSala, escrever, pedirComo } from './pessoas.ts';
import { subirProxy, temNginx } from './proxy.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500' });
});
test.afterAll(() => servidor.parar());

async function tresPessoasConversam(browser: Browser, raiz: string): Promise<void> {
  const ana = await abrirPessoa(browser, raiz, 'Ana');
  const link = await criarSala(ana, 'Estudos 📚');
  const bia = await abrirPessoa(browser, raiz, 'Bia', link.slice(raiz.length));
  await expect(bia.getByRole('heading')).toHaveText('Estudos 📚');
  await bia.getByRole('button', { name: /^Entrar/ }).click();
  const caio = await abrirPessoa(browser, raiz, 'Caio');
  await caio.getByRole('button', { name: 'Tenho um convite' }).click();
  await caio.getByLabel('Código ou link do convite').fill(link.toLowerCase());
  await caio.keyboard.press('Enter');
  await expect(caio.getByText('Bem-vindo à sala!')).toBeVisible();
  const membros = ana.getByRole('complementary', { name: 'Membros' });
  await expect(membros.locator('.membro')).toHaveText([/Ana/, /Bia/, /Caio/]);

  // Quem escreve aparece escrevendo, e o texto chega a todos.
  await bia.getByLabel('Mensagem', { exact: true }).pressSequentially('oi, gente');
  await expect(ana.getByText('Bia está digitando')).toBeVisible();
  await bia.keyboard.press('Enter');
  await expect(ana.getByText('Bia está digitando')).toBeHidden();
  await escrever(caio, 'veja www.x.test/a.');
  await expect(ana.getByRole('link', { name: 'www.x.test/a' })).toHaveAttribute('href', 'https://www.x.test/a');

  // Responder, editar, reagir, fixar e apagar.
  const daBia = ana.locator('.msg', { hasText: 'oi, gente' }).first();
  await daBia.hover();
  await daBia.getByTitle('Responder').click();
  await escrever(ana, 'oi, Bia!');
  await expect(caio.locator('.msg-resposta')).toHaveText('@Biaoi, gente');
  await bia.keyboard.press('ArrowUp');
  await expect(bia.getByText('Editando mensagem')).toBeVisible();
  await escrever(bia, 'oi, pessoal');
  await expect(caio.locator('.msg-resposta')).toHaveText('@Biaoi, pessoal');
  await expect(caio.getByText('(editada)')).toBeVisible();
  const noCaio = caio.locator('.msg', { hasText: 'oi, Bia!' });
  await noCaio.hover();
  await noCaio.getByTitle('Reagir com 👍').click();
  await expect(ana.getByTitle('Caio reagiu com 👍')).toHaveText('👍1');
  await expect(noCaio.getByTitle('Fixar mensagem')).toHaveCount(0);
  const editada = ana.locator('.msg', { hasText: 'oi, pessoal' }).first();
  await editada.click({ button: 'right' });
  await ana.getByRole('menuitem', { name: 'Fixar mensagem' }).click();
  await expect(bia.getByTitle('Mensagem fixada')).toBeVisible();
  await editada.click({ button: 'right' });
  await ana.getByRole('menuitem', { name: 'Apagar mensagem' }).click();
  await ana.getByRole('button', { name: 'Apagar', exact: true }).click();
  await expect(caio.getByText('Mensagem original apagada')).toBeVisible();

  // Outro canal: o que chega lá fica por ler até alguém abrir.
  const salaId = new URL(ana.url()).searchParams.get('sala') ?? '';
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'Dúvidas', tipo: 'texto' });
  const canais = (de: typeof ana) => de.getByRole('complementary', { name: 'Canais' });
  await canais(ana).getByRole('button', { name: 'dúvidas' }).click();
  await escrever(ana, 'alguém entendeu?');
  await expect(canais(bia).getByRole('button', { name: 'dúvidas' })).toHaveText('#dúvidas1');
  await canais(bia).getByRole('button', { name: 'dúvidas' }).click();
  await expect(bia.getByText('alguém entendeu?')).toBeVisible();
  await expect(canais(bia).getByRole('button', { name: 'dúvidas' })).toHaveText('#dúvidas');
  await caio.getByRole('button', { name: 'Início' }).click();
  await expect(caio).toHaveTitle('(1) Quorbel');
  await caio.reload();
  await expect(caio.locator('.bolha-badge')).toHaveText('1');

  // Sair, e ser removido.
  await bia
    .getByRole('button', { name: /Estudos/, exact: false })
    .and(bia.locator('#titulo-sala'))
    .click();
  await bia.getByRole('menuitem', { name: 'Sair da sala' }).click();
  await bia.getByRole('button', { name: 'Sair da sala' }).click();
  await expect(bia.getByRole('heading', { name: 'Escolha uma sala' })).toBeVisible();
  await expect(bia.getByRole('alert')).toHaveCount(0);
  await expect(membros.locator('.membro')).toHaveText([/Ana/, /Caio/]);
  for (const page of [ana, bia, caio]) await page.context().close();
}

test('três pessoas criam uma sala, se encontram nela e conversam', async ({ browser }) => {
  await tresPessoasConversam(browser, servidor.url);
});

test('atrás de um proxy que tira o prefixo, a conversa é a mesma', async ({ browser }) => {
  test.skip(!temNginx(), 'precisa do nginx');
  const proxy = await subirProxy(servidor.porta);
  try {
    await tresPessoasConversam(browser, proxy.url);
  } finally {
    await proxy.parar();
  }
});

test('uma linha que cai no meio da conversa não perde nem repete nada', async ({ browser }) => {
  const linha = await abrirLinha(servidor.porta);
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, 'Linha');
  const bia = await abrirPessoa(browser, `http://127.0.0.1:${linha.porta}`, 'Bia', new URL(link).pathname);
  await bia.getByRole('button', { name: /^Entrar/ }).click();
  await escrever(ana, 'antes');
  await escrever(ana, 'vai sumir');
  await expect(bia.getByText('vai sumir')).toBeVisible();

  linha.derrubar();
  await expect(bia.getByText('reconectando…').or(bia.getByText('offline'))).toBeVisible();
  for (let n = 1; n <= 5; n++) await escrever(ana, `no meio ${n}`);
  const some = ana.locator('.msg', { hasText: 'vai sumir' });
  await some.hover();
  await some.getByTitle(/^Apagar/).click({ modifiers: ['Shift'] });
  await escrever(bia, 'sem linha');
  await expect(bia.getByRole('alert')).toHaveText('Sem conexão.');
  await expect(bia.getByLabel('Mensagem', { exact: true })).toHaveValue('sem linha');

  linha.levantar();
  const esperado = ['antes', ...[1, 2, 3, 4, 5].map((n) => `no meio ${n}`)];
  await expect.poll(() => conversa(bia), { timeout: 15_000 }).toEqual(esperado);
  await expect(bia.getByText('online', { exact: true })).toBeVisible();
  await bia.getByLabel('Mensagem', { exact: true }).press('Enter');
  await expect.poll(() => conversa(ana)).toEqual([...esperado, 'sem linha']);
  await linha.fechar();
});

test('quem perde a sessão volta ao login e, de lá, à conversa em que estava', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await criarSala(ana, 'Volta');
  const conversaAberta = ana.url();
  await ana.context().clearCookies();
  await ana.reload();
  await expect(ana).toHaveURL(
    `${servidor.url}/entrar?voltar=${encodeURIComponent(new URL(conversaAberta).pathname + new URL(conversaAberta).search)}`,
  );
});

test('só com o teclado dá para escrever, responder, editar e mudar de sala', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await criarSala(ana, 'Primeira');
  await escrever(ana, 'oi');
  await criarSala(ana, 'Segunda');
  await ana.getByLabel('Mensagem', { exact: true }).focus();
  await ana.keyboard.type('olá');
  await ana.keyboard.press('Enter');
  await expect.poll(() => conversa(ana)).toEqual(['olá']);

  const foco = () =>
    ana.evaluate(
      () => document.activeElement?.getAttribute('title') ?? document.activeElement?.getAttribute('aria-label'),
    );
  const voltarAte = async (rotulo: string) => {
    for (let passos = 0; passos < 40 && (await foco()) !== rotulo; passos++) await ana.keyboard.press('Shift+Tab');
    expect(await foco()).toBe(rotulo);
  };
  await voltarAte('Responder');
  await ana.keyboard.press('Enter');
  await ana.keyboard.type('respondo a mim');
  await ana.keyboard.press('Enter');
  await expect(ana.locator('.msg-resposta')).toHaveText('@Anaolá');
  await ana.keyboard.press('ArrowUp');
  await ana.keyboard.type('!');
  await ana.keyboard.press('Enter');
  await expect.poll(() => conversa(ana)).toEqual(['olá', 'respondo a mim! (editada)']);
  await voltarAte('Primeira');
  await ana.keyboard.press('Enter');
  await expect.poll(() => conversa(ana)).toEqual(['oi']);
  await ana.keyboard.press('Escape');
  await expect(ana.getByRole('heading', { name: 'Escolha uma sala' })).toBeVisible();
});
