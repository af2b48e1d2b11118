/*
 * Opens the invitation page of a real server in a browser and checks what a visitor reads and
 * where the links lead. In the page tests, route handlers answer for the API, so each test picks
 * the invitation, the account and the outcome of accepting. Those handlers and the installer mark
 * must be in place before the page is visited. One server is shared by the tests, and the last
 * test uses a real account and room on it, replacing just the link preview.
 */
import { expect, type Page } from '@playwright/test';
import { abrirPessoa, criarSala, escrever, test } from './pessoas.ts';
import { subirProxy, temNginx } from './proxy.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor();
});
test.afterAll(() => servidor.parar());

/**
 * The code is in upper case while the first test visits /convite/ab12, and the app link is still
 * expected to carry AB12. With no icon the page falls back on the name, and a single member asks
 * for the singular text.
 */
const PREVIA = { codigo: 'AB12', salaNome: '🎮 Jogatina de sexta', salaCor: null, salaIcone: null, membros: 1 };

/** O servidor é o de verdade; só o convite e a conta são os que o teste quer. */
async function responder(page: Page, { previa = PREVIA as object, eu = null as string | null, aceitar = '' }) {
  // A single * stops at a slash, so this handler does not swallow the /aceitar request below.
  await page.route('**/api/convites/*', (rota) => rota.fulfill({ json: { convite: previa } }));
  // Without a name the account request gets a 401, which is how the page learns that nobody is
  // signed in.
  await page.route('**/api/auth/eu', (rota) =>
    eu ? rota.fulfill({ json: { usuario: { usuario: eu } } }) : rota.fulfill({ status: 401, json: { erro: 'Entre.' } }),
  );
  // A text in aceitar turns acceptance into a 400 carrying that text; the empty default lets the
  // visitor into sala-1.
  await page.route('**/api/convites/*/aceitar', (rota) =>
    aceitar
      ? rota.fulfill({ status: 400, json: { erro: aceitar } })
      : rota.fulfill({ json: { sala: { id: 'sala-1' }, jaEra: false } }),
  );
}

const cartao = (page: Page) => page.locator('#cartao');

/** Como a página sai do servidor depois que um instalador é publicado. */
const comInstalador = (page: Page) =>
  page.addInitScript(() => {
    // The init script runs before the document has any elements, so the mark waits for a change of
    // readyState, when the card has been parsed. Pages without a card are left alone.
    document.addEventListener('readystatechange', () => {
      document.getElementById('cartao')?.setAttribute('data-instalador', 'sim');
    });
  });

test('quem ainda não tem conta vê a sala e volta ao convite depois de se registrar', async ({ page }) => {
  const raizes = [servidor.url];
  // The same steps run again behind a proxy when nginx is installed; without it the direct address
  // is the whole list.
  const proxy = temNginx() ? await subirProxy(servidor.porta) : null;
  if (proxy) raizes.push(proxy.url);
  await comInstalador(page);
  await responder(page, {});
  for (const raiz of raizes) {
    // The trailing slash is on purpose: the next line expects the address to lose it.
    await page.goto(`${raiz}/convite/ab12/`);
    await expect(page).toHaveURL(`${raiz}/convite/ab12`);
    await expect(page.getByRole('heading')).toHaveText('🎮 Jogatina de sexta');
    await expect(cartao(page)).toContainText('1 pessoa nessa sala');
    // The fallback icon takes the first character of the first two words: "🎮 Jogatina de sexta"
    // gives 🎮 and J.
    await expect(page.locator('.convite-icone')).toHaveText('🎮J');
    const app = page.getByRole('link', { name: 'Abrir no app do Quorbel' });
    await expect(app).toHaveAttribute('href', 'quorbel://convite/AB12');
    await page.getByRole('link', { name: 'Criar conta pelo navegador' }).click();
    // Taking the path from the full address keeps any prefix the root may have. For a bare root,
    // voltar is %2Fconvite%2Fab12.
    const { pathname } = new URL(`${raiz}/convite/ab12`);
    await expect(page).toHaveURL(`${raiz}/cadastrar?voltar=${encodeURIComponent(pathname)}`);
  }
  await proxy?.parar();
});

test('quem já entrou aceita o convite e cai na sala', async ({ page }) => {
  await comInstalador(page);
  await responder(page, { previa: { ...PREVIA, salaNome: 'Estudos', salaIcone: 'x.png', membros: 12 }, eu: 'Ana' });
  const pixel = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  );
  // The v in the address is the salaIcone given above, so the image appears only if the page
  // builds its address from the invitation.
  await page.route('**/api/convites/AB12/icone?v=x.png', (rota) =>
    rota.fulfill({ contentType: 'image/png', body: pixel }),
  );
  await page.goto(`${servidor.url}/convite/AB12`);
  await expect(cartao(page)).toContainText('12 pessoas nessa sala');
  await expect(cartao(page)).toContainText('Você está como Ana.');
  await expect(page.locator('.convite-icone img')).toBeVisible();
  await page.getByRole('button', { name: 'Entrar pelo navegador' }).click();
  await expect(page).toHaveURL(`${servidor.url}/app?sala=sala-1`);
});

test('sem instalador, nada leva ao aplicativo: o navegador é o caminho principal', async ({ page }) => {
  await responder(page, {});
  await page.goto(`${servidor.url}/convite/AB12`);
  await expect(page.getByRole('link', { name: 'Criar conta e entrar' })).toHaveClass(/btn-primario/);
  // A list demands exactly these links in this order, so an extra link to the app would fail here.
  await expect(cartao(page).getByRole('link')).toHaveText(['Criar conta e entrar', 'Já tenho conta']);
});

test('no celular também, mesmo com instalador', async ({ browser }) => {
  // A page made straight from the browser has a context of its own, needed here for the phone's
  // user agent, and the test has to close it.
  const page = await browser.newPage({ userAgent: 'Mozilla/5.0 (Linux; Android 15) Mobile' });
  await comInstalador(page);
  await responder(page, { eu: 'Ana', aceitar: 'Essa sala está cheia.' });
  await page.goto(`${servidor.url}/convite/AB12`);
  const entrar = page.getByRole('button', { name: 'Entrar na sala' });
  await expect(entrar).toHaveClass(/btn-primario/);
  await expect(cartao(page).getByRole('link')).toHaveCount(0);
  await entrar.click();
  await expect(page.getByRole('heading')).toHaveText('Convite indisponível');
  await expect(cartao(page)).toContainText('Essa sala está cheia.');
  await page.close();
});

test('um convite que não vale diz por quê e leva ao início', async ({ page }) => {
  // The second address has no code, so its text is not the one in this 404.
  await page.route('**/api/convites/*', (rota) => rota.fulfill({ status: 404, json: { erro: 'Convite expirado.' } }));
  for (const [endereco, texto] of [
    ['/convite/AB12', 'Convite expirado.'],
    ['/convite/', 'O link do convite está incompleto.'],
  ]) {
    await page.goto(servidor.url + endereco);
    await expect(cartao(page)).toContainText(texto ?? '');
    await page.getByRole('link', { name: 'Ir para o início' }).click();
    await expect(page).toHaveURL(`${servidor.url}/`);
  }
});

test('numa conversa, só é convite o que este servidor conhece ou o que aponta para ele', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = new URL(await criarSala(ana, 'Estudos'));
  await ana.route('**/api/previa?**', (rota) => {
    // The preview repeats the address it was asked about, so the one fixed answer serves whichever
    // link is written.
    const url = new URL(rota.request().url()).searchParams.get('url');
    const previa = {
      url,
      tipo: 'site',
      titulo: 'Festa junina',
      descricao: null,
      imagem: null,
      cor: null,
      site: 'festa.test',
    };
    return rota.fulfill({ json: { previa } });
  });
  // In order: an unknown code on a foreign address stays an ordinary site; this server's own code
  // is an invitation even under another address; an unknown code on this address is an invitation
  // that is unavailable.
  const casos = [
    ['https://festa.test/convite/junina2026', 'Festa junina'],
    [`https://endereco-antigo.test${link.pathname}`, 'Estudos'],
    [`${link.origin}/convite/ABCD2345`, 'Convite indisponível'],
    // Já se sabe que não é um convite: o cartão vem sem perguntar de novo.
    ['de novo: https://festa.test/convite/junina2026', 'Festa junina'],
  ] as const;
  for (const [texto, cartao] of casos) {
    await escrever(ana, texto);
    const mensagem = ana.locator('.msg').last();
    await expect(mensagem.locator('.msg-texto')).toHaveText(texto);
    // The one-item list also requires a single card, so a preview and an invitation cannot both
    // show.
    await expect(mensagem.locator('.previa-titulo, .cartao-convite b')).toHaveText([cartao]);
  }
});
