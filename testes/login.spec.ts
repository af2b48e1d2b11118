/*
 * Drives the account pages in a real browser: sign-up, sign-in, sign-out, password recovery, and
 * what other open tabs show when the session changes. The tests share one server, started before
 * them and stopped after, so accounts outlive the test that made them and each registration
 * written here uses an e-mail of its own. Small helpers fill in forms and return right after the
 * last click, leaving the caller to wait for the result. Where a slow, failed or lost answer
 * matters, a route is set before the action that sends the request.
 */
import { expect, type Locator, type Page } from '@playwright/test';
import { pararRelogio } from './bancada.ts';
import { abrirPessoa, criarSala, pedirComo, SENHA, semNovidades, test } from './pessoas.ts';
import { subirProxy, temNginx } from './proxy.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

/**
 * Filled in by beforeAll, so read it only inside tests, hooks and functions; while the module
 * loads it is still undefined.
 */
let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '50' });
});
// The arrow delays reading servidor until teardown, when it has a value.
test.afterAll(() => servidor.parar());

/**
 * The user name is 'Ana' for each caller and only the e-mail varies. It returns after the click
 * without waiting for the answer, so a caller must wait for an address or an element before moving
 * on.
 */
async function cadastrar(page: Page, raiz: string, email: string): Promise<void> {
  await page.goto(`${raiz}/cadastrar`);
  await page.getByLabel('Nome de usuário').fill('Ana');
  await page.getByLabel('Data de nascimento').fill('1995-03-10');
  await page.getByLabel('Nome completo').fill('ana lima');
  await page.getByLabel('E-mail').fill(email);
  await page.getByLabel('Senha').fill(SENHA);
  await page.getByRole('checkbox').check();
  await page.getByRole('button', { name: 'Criar conta' }).click();
}

/** O último link de senha que o servidor, sem SMTP, escreveu no log. */
const ultimoLink = (): string =>
  servidor
    .log()
    .match(/http:\/\/[^\s"\\]+#token=[\w-]+/g)
    ?.at(-1) ?? '';

/**
 * The same steps serve a direct address and one behind a proxy, because each address is built from
 * raiz. The e-mail must not be registered yet, or the sign-up at the start would not reach /app.
 */
async function jornada(page: Page, raiz: string, email: string): Promise<void> {
  const erros: string[] = [];
  // Both listeners go in before the first navigation, so the first page load is covered too.
  page.on('pageerror', ({ message }) => erros.push(message));
  page.on('response', (resposta) => {
    // A 401 is let through because the journey crosses pages while signed out. Something like a
    // 404 is kept with its address, so a failed comparison with the empty list prints what went
    // wrong.
    if (resposta.status() >= 400 && resposta.status() !== 401) erros.push(`${resposta.status()} ${resposta.url()}`);
  });

  await semNovidades(page.context());
  await cadastrar(page, raiz, email);
  await expect(page).toHaveURL(`${raiz}/app`);
  await expect(page.locator('#eu-nome')).toHaveText('Ana');
  await sairDaConta(page);
  await expect(page.getByRole('link', { name: 'Criar conta' })).toBeVisible();

  await page.goto(`${raiz}/entrar`);
  await page.getByRole('link', { name: 'Esqueci minha senha' }).click();
  await expect(page).toHaveURL(`${raiz}/esqueci-senha`);
  await page.getByLabel('E-mail').fill(email);
  await page.getByRole('button', { name: 'Enviar link' }).click();
  await expect(page.getByRole('status')).toContainText('Se existir uma conta com esse e-mail');
  // The message on the page does not show that the log has been written, so the log is read again
  // until a link is found; ultimoLink gives '' while there is none.
  await expect.poll(ultimoLink).not.toBe('');

  const link = ultimoLink();
  await page.goto(`${raiz}/redefinir-senha${new URL(link).hash}`);
  await expect(page.getByLabel('Nova senha', { exact: true })).toBeFocused();
  // The wait for focus comes first because this check reads the address once, without retrying.
  // The reload that follows then shows that the page still knows the token after it has left the
  // address.
  expect(page.url()).not.toContain('token');
  await page.reload();
  await page.getByLabel('Nova senha', { exact: true }).fill('senha novinha');
  await page.getByLabel('Repita a nova senha').fill('senha novinha');
  await page.getByRole('button', { name: 'Salvar nova senha' }).click();
  await expect(page.getByRole('heading')).toHaveText('Senha nova salva');
  await expect(page).toHaveURL(`${raiz}/app`);
  await expect(page.locator('#eu-nome')).toHaveText('Ana');
  // Errors are judged before the spent link is opened again; what that second visit causes is not
  // part of this check.
  expect(erros).toEqual([]);

  // The link already changed the password once, so a second visit must be told that it has
  // expired.
  await page.goto(`${raiz}/redefinir-senha${new URL(link).hash}`);
  await expect(page.getByRole('heading')).toHaveText('Link expirado');
}

test('alguém se registra, sai, esquece a senha e volta', async ({ page }) => {
  await jornada(page, servidor.url, 'ana@x.test');
});

test('atrás de um proxy que tira o prefixo, tudo é igual', async ({ page }) => {
  // When the condition is true, skip ends the test on this line, so no proxy is started without
  // nginx.
  test.skip(!temNginx(), 'precisa do nginx');
  const proxy = await subirProxy(servidor.porta);
  try {
    await jornada(page, proxy.url, 'ana2@x.test');
    // Uma página desconhecida, em qualquer profundidade, chega inteira.
    await page.goto(`${proxy.url}/nao/existe/mesmo`);
    await page.getByRole('link', { name: 'Termos de Uso' }).click();
    await expect(page).toHaveURL(`${proxy.url}/termos`);
    await expect(page.getByRole('heading', { level: 1 })).toHaveText('Termos de Uso');
  } finally {
    // In a finally block, so the proxy stops even when an expectation above throws.
    await proxy.parar();
  }
});

test('quem acaba de se registrar não ouve o que mudou, e encontra por onde começar', async ({ page }) => {
  await cadastrar(page, servidor.url, 'nova@x.test');
  const comeco = page.getByRole('region', { name: 'Amigos' }).getByRole('button', { name: 'Criar uma sala' });
  await expect(comeco).toBeVisible();
  // An absence check passes at once if the dialog is merely late, so the page first gets a full
  // second in which it could show one.
  await page.waitForTimeout(1000);
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await comeco.click();
  await page.getByRole('dialog').getByRole('button', { name: 'Criar uma sala' }).click();
  await page.getByLabel('Nome da sala').fill('A primeira');
  await page.keyboard.press('Enter');
  await expect(page.getByText('Sala criada.')).toBeVisible();
  await page.getByRole('button', { name: 'Início' }).click();
  // More than one button may carry this name, and a locator that matches several is an error in a
  // strict assertion; last() picks one.
  await expect(page.getByRole('button', { name: 'Adicionar amigo' }).last()).toBeVisible();
  // The locator is looked up again on each use, so this sees the page as it is now: with a room
  // created, the suggestion to create the first one is gone.
  await expect(comeco).toHaveCount(0);
});

test('depois de entrar, a pessoa volta só para uma página deste site', async ({ page }) => {
  await cadastrar(page, servidor.url, 'volta@x.test');
  await expect(page).toHaveURL(/\/app$/);
  // Each key is a value for voltar and each value is where the browser must end up. The middle
  // three begin with a slash yet lead to another host: '//host' keeps only the scheme, browsers
  // read a backslash as a slash, and they drop a tab, which turns '/\t/fora.test/' into
  // '//fora.test/'. Checking the first character alone would not tell them from a local path.
  const destinos = {
    '/convite/AB12?x=1': `${servidor.url}/convite/AB12?x=1`,
    '//fora.test/': `${servidor.url}/app`,
    '/\\fora.test': `${servidor.url}/app`,
    '/\t/fora.test/': `${servidor.url}/app`,
    'https://fora.test/': `${servidor.url}/app`,
  };
  for (const [voltar, destino] of Object.entries(destinos)) {
    // Encoding brings the backslash and the tab to the page unchanged; a raw tab would vanish
    // while the browser parsed the address. The person is still signed in from the sign-up, so the
    // page moves on without a form being filled in.
    await page.goto(`${servidor.url}/entrar?voltar=${encodeURIComponent(voltar)}`);
    // The second argument to expect names the case in the failure message, since all five share
    // this line.
    await expect(page, voltar).toHaveURL(destino);
  }
});

test('o formulário diz o que falta, na ordem, no campo que falta, sem nada sair do lugar', async ({ page }) => {
  await page.goto(`${servidor.url}/cadastrar`);
  const enviar = page.getByRole('button', { name: 'Criar conta' });
  // Measured before any error appears, as the reference for the comparison after each attempt.
  const lugar = await enviar.boundingBox();
  const [email, senha, usuario, nome, nascimento] = [
    page.getByLabel('E-mail'),
    page.getByLabel('Senha'),
    page.getByLabel('Nome de usuário'),
    page.getByLabel('Nome completo'),
    page.getByLabel('Data de nascimento'),
  ];
  await expect(usuario).toBeFocused();
  const aceite = page.getByRole('checkbox');
  // Each step is an action, the field that must then be blamed, and its text. The form is never
  // cleared, so order matters: each step mends the previous complaint and uncovers the next. With
  // e-mail 'x' the blame moves on to the empty password, and only once everything is filled in and
  // accepted does it return to the e-mail for being malformed.
  const passos: [() => Promise<unknown>, Locator, string | RegExp][] = [
    [async () => {}, usuario, 'Escolha um nome de usuário com pelo menos 3 caracteres.'],
    [() => usuario.fill('Bia'), nome, 'Informe seu nome completo.'],
    [() => nome.fill('Bia Reis'), nascimento, 'Informe sua data de nascimento.'],
    [() => nascimento.fill('2015-01-01'), nascimento, 'O Quorbel é só para maiores de 18 anos.'],
    [() => nascimento.fill('1990-01-01'), email, 'Preencha e-mail e senha.'],
    [() => email.fill('x'), senha, 'Preencha e-mail e senha.'],
    [() => senha.fill('curta'), aceite, /aceitar os Termos de Uso/],
    [() => aceite.check(), email, 'E-mail inválido.'],
    [() => email.fill('bia@x.test'), senha, 'A senha precisa ter pelo menos 8 caracteres.'],
  ];
  for (const [preencher, campo, texto] of passos) {
    await preencher();
    await enviar.click();
    await expect(campo).toHaveAccessibleDescription(texto);
    await expect(campo).toBeFocused();
    // Exactly one field may be marked, so the mark on the previous field must go when the
    // complaint moves to another.
    await expect(page.locator('[aria-invalid]')).toHaveCount(1);
    await expect(page.getByRole('alert')).toHaveText(texto);
    // The box holds x, y, width and height, so an error text that pushed the button by even one
    // pixel would fail here.
    expect(await enviar.boundingBox()).toEqual(lugar);
  }
  await expect(nome).toHaveValue('Bia Reis');
  await page.getByRole('tab', { name: 'Entrar' }).click();
  await expect(page.locator('[aria-invalid]')).toHaveCount(0);
});

/** Uma resposta da API que só chega quando o teste manda. */
async function segurar(page: Page, caminho: string): Promise<() => void> {
  // The executor of a Promise runs at once, so by the time the function returns soltar is the real
  // resolver; the empty function only gives the variable an initial value.
  let soltar = () => {};
  const espera = new Promise<void>((pronto) => {
    soltar = pronto;
  });
  // The route must be in place before the request leaves, so callers await this function first.
  // All matching requests wait on the same promise: once released, later ones pass without delay.
  // fallback hands the request to any handler registered earlier, or to the network.
  await page.route(`**/api${caminho}`, async (rota) => {
    await espera;
    await rota.fallback();
  });
  return soltar;
}

test('a resposta do link de senha não se mistura com quem já voltou para entrar', async ({ page }) => {
  await pararRelogio(page);
  await page.goto(`${servidor.url}/esqueci-senha?voltar=%2Fconvite%2FAB12`);
  const soltar = await segurar(page, '/auth/esqueci');
  // Started before the click so the response cannot be missed, and not awaited here because it
  // cannot arrive until soltar is called.
  const resposta = page.waitForResponse('**/auth/esqueci');
  await page.getByLabel('E-mail').fill('ninguem@x.test');
  await page.getByRole('button', { name: 'Enviar link' }).click();
  await page.getByRole('link', { name: 'Voltar para entrar' }).click();
  await expect(page).toHaveURL(`${servidor.url}/entrar?voltar=%2Fconvite%2FAB12`);
  // Released only after the sign-in form is back, which makes the answer arrive for a form the
  // person has already left.
  soltar();
  // Waits for the whole body, then the page clock runs 100 ms, so the page has had its chance to
  // react before the checks that nothing changed.
  await (await resposta).finished();
  await page.clock.runFor(100);
  await expect(page.locator('#enviar')).toHaveText('Entrar');
  await expect(page.getByRole('status')).toHaveCount(0);

  await page.getByRole('link', { name: 'Esqueci minha senha' }).click();
  await page.locator('#enviar').click();
  const deNovo = page.getByRole('button', { name: 'Enviar de novo' });
  await expect(deNovo).toBeDisabled();
  // The button starts disabled after a send and must be usable again once 5100 ms have passed on
  // the page clock, without the test waiting that long.
  await page.clock.runFor(5100);
  await expect(deNovo).toBeEnabled();
});

test('uma entrada recusada ou sem resposta deixa o formulário pronto para outra tentativa', async ({ page }) => {
  await page.goto(`${servidor.url}/entrar`);
  await page.getByLabel('E-mail').fill('ninguem@x.test');
  await page.getByLabel('Senha').fill('segredo bom');
  const enviar = page.locator('#enviar');
  // Focus is put on the button so that Enter presses it. It must still be there after the refusal,
  // because the second attempt is made with Enter alone.
  await enviar.focus();
  await page.keyboard.press('Enter');
  await expect(page.getByRole('alert')).toHaveText('E-mail ou senha incorretos.');
  await expect(enviar).toBeFocused();
  await expect(enviar).toBeEnabled();
  // An aborted request gives the page a network failure rather than a refusal, so it must show a
  // different text.
  await page.route('**/api/auth/entrar', (rota) => rota.abort());
  await page.keyboard.press('Enter');
  await expect(page.getByRole('alert')).toHaveText('Não consegui falar com o servidor.');
  await expect(enviar).toBeEnabled();
  await expect(page.getByLabel('Senha')).toHaveValue('segredo bom');
});

/**
 * The first button asks and the second confirms. Names match by substring, so without exact 'Sair'
 * would also match 'Sair da conta'. It does not wait for the sign-out to finish.
 */
async function sairDaConta(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Sair da conta' }).click();
  await page.getByRole('button', { name: 'Sair', exact: true }).click();
}

test('quem sai numa aba sai de todas, mesmo sem ter aberto uma sala', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  // Pages of one context share cookies and storage, so all three tabs hold the same session. One
  // sits on the start page and one on the cover, neither with a room open.
  const [noInicio, naCapa] = [await ana.context().newPage(), await ana.context().newPage()];
  await noInicio.goto(`${servidor.url}/app`);
  await naCapa.goto(servidor.url);
  await expect(noInicio.locator('#eu-nome')).toHaveText('Ana');
  await expect(naCapa.getByRole('link', { name: 'Abrir o Quorbel' })).toBeVisible();
  // O servidor já a pôs para fora, e a resposta demora.
  await ana.route('**/api/auth/sair', async (rota) => {
    // fetch lets the server end the session at once, while the tab that asked gets its answer 2.5
    // seconds later. That tab may have moved on by then, so a failed fulfill is ignored instead of
    // failing the test.
    const response = await rota.fetch();
    await ana.waitForTimeout(2500);
    await rota.fulfill({ response }).catch(() => {});
  });
  await sairDaConta(ana);
  await expect(ana).toHaveURL(`${servidor.url}/`);
  await expect(noInicio).toHaveURL(/\/entrar\?voltar=/);
  await expect(naCapa.getByRole('link', { name: 'Entrar', exact: true })).toBeVisible();
});

test('quando outra pessoa entra neste navegador, as páginas abertas passam a ser dela', async ({ browser }) => {
  const [ana, bia] = [await abrirPessoa(browser, servidor.url, 'Ana'), await abrirPessoa(browser, servidor.url, 'Bia')];
  const convite = await criarSala(ana, 'Da Ana');
  const noConvite = await ana.context().newPage();
  await noConvite.goto(convite);
  await expect(noConvite.getByText('Você está como Ana.')).toBeVisible();
  // Asks the server for the e-mail of Bia's account, which is needed to sign in as her by hand in
  // Ana's browser.
  const { usuario } = await pedirComo<{ usuario: { email: string } }>(bia, 'GET', '/auth/eu');

  const outra = await ana.context().newPage();
  // Uma página de entrar que já estava aberta antes de a Ana entrar.
  await outra.route('**/api/auth/eu', (rota) => rota.abort());
  // With the question of who is signed in aborted for this tab alone, it cannot learn about Ana's
  // session and shows the form.
  await outra.goto(`${servidor.url}/entrar`);
  await outra.getByLabel('E-mail').fill(usuario.email);
  await outra.getByLabel('Senha').fill(SENHA);
  await outra.keyboard.press('Enter');
  await expect(ana.locator('#eu-nome')).toHaveText('Bia');
  await expect(noConvite.getByText('Você está como Bia.')).toBeVisible();
  // A sala aberta não é dela.
  await expect(ana.getByRole('button', { name: 'Da Ana' })).toHaveCount(0);
  await expect(ana).toHaveURL(`${servidor.url}/app`);

  // Trocada só a sessão, sem aviso de nenhuma aba, a conexão seguinte diz de quem é.
  const dados = { usuario: 'Caio', email: 'caio@x.test', senha: SENHA, nomeCompleto: 'Caio Lima', aceite: true };
  // ana.request shares the cookies of the browser context, so this sign-up replaces the session
  // for its pages while no page script takes part.
  await ana.request.post(`${servidor.url}/api/auth/cadastrar`, { data: { ...dados, nascimento: '1995-03-10' } });
  // Going offline breaks the live connection, and the one opened afterwards carries Caio's cookie.
  // The long limits leave the page time to notice the loss and to connect again.
  await ana.context().setOffline(true);
  await expect(ana.getByText('reconectando…')).toBeVisible({ timeout: 40_000 });
  await ana.context().setOffline(false);
  await expect(ana.locator('#eu-nome')).toHaveText('Caio', { timeout: 20_000 });
});

test('uma saída que o servidor não ouviu vale já, e a próxima página a conclui antes de tudo', async ({ browser }) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const contexto = ana.context();
  const outra = await contexto.newPage();
  await outra.goto(`${servidor.url}/app`);
  await expect(outra.locator('#eu-nome')).toHaveText('Ana');
  // Requests made through the context carry its cookies but do not pass through its routes, so
  // this asks the server itself whether the session is still valid.
  const sessaoAberta = async () => (await contexto.request.get(`${servidor.url}/api/auth/eu`)).ok();

  // Set on the context, so it covers both tabs: each attempt to sign out gets a 502 and the server
  // never hears of it.
  await contexto.route('**/api/auth/sair', (rota) => rota.fulfill({ status: 502, body: 'reiniciando' }));
  await sairDaConta(ana);
  await expect(ana.getByRole('link', { name: 'Criar conta' })).toBeVisible();
  await expect(outra).toHaveURL(/\/entrar\?voltar=/);
  await ana.goto(`${servidor.url}/app`);
  await expect(ana).toHaveURL(/\/entrar\?voltar=/);
  // The pages already act signed out while the session on the server is still open; without this
  // check the rest of the test could pass with nothing left to finish.
  expect(await sessaoAberta()).toBe(true);

  await contexto.unroute('**/api/auth/sair');
  const pedidos: string[] = [];
  ana.on('request', (pedido) => pedidos.push(pedido.url().split('/api')[1] ?? ''));
  await ana.goto(servidor.url);
  await expect.poll(sessaoAberta).toBe(false);
  expect(pedidos.find(Boolean)).toBe('/auth/sair');
});

test('uma saída por concluir nunca tira quem entrou depois', async ({ browser }) => {
  const bia = { usuario: 'Bia', email: 'bia-depois@x.test', senha: SENHA };
  const dados = { ...bia, nomeCompleto: 'Bia Lima', nascimento: '1995-03-10', aceite: true };
  // A context of its own keeps the cookie of this sign-up out of Ana's browser.
  const { request } = await browser.newContext();
  expect((await request.post(`${servidor.url}/api/auth/cadastrar`, { data: dados })).ok()).toBe(true);

  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  await ana.context().route('**/api/auth/sair', (rota) => rota.abort());
  await expect(ana.locator('#eu-nome')).toHaveText('Ana');
  await sairDaConta(ana);
  await ana.getByRole('link', { name: 'Entrar' }).click();
  const saida = await ana.evaluate(() => localStorage.getItem('quorbel.saida') ?? '');
  // The stored value is put back later, so it has to be real; with an empty one the final checks
  // would prove nothing.
  expect(saida).not.toBe('');
  await ana.getByLabel('E-mail').fill(bia.email);
  await ana.getByLabel('Senha').fill(SENHA);
  await ana.keyboard.press('Enter');
  await expect(ana.locator('#eu-nome')).toHaveText('Bia');

  // A página pode ter fechado antes de esquecer a saída: o servidor sabe de qual sessão ela era.
  await ana.context().unroute('**/api/auth/sair');
  // Recreates the pending sign-out of Ana's session after Bia has signed in. The route is lifted
  // by now, so the next page can really send it, and Bia must stay signed in while the stored
  // value disappears.
  await ana.evaluate((sessao) => localStorage.setItem('quorbel.saida', sessao), saida);
  await ana.goto(`${servidor.url}/app`);
  await expect(ana.locator('#eu-nome')).toHaveText('Bia');
  expect(await ana.evaluate(() => localStorage.getItem('quorbel.saida'))).toBeNull();
});

test('o segredo do link sai do endereço mesmo que o resto da página não carregue', async ({ page }) => {
  // Only this page's own script is cut, so whatever clears the address has to run without it.
  await page.route('**/js/redefinir-senha-*.js', (rota) => rota.abort());
  await page.goto(`${servidor.url}/redefinir-senha#token=segredo`);
  await expect(page).toHaveURL(`${servidor.url}/redefinir-senha`);
});

test('antes do código da página, a senha não vai para o endereço', async ({ page }) => {
  await page.route('**/js/entrar-*.js', (rota) => rota.abort());
  await page.goto(`${servidor.url}/entrar`);
  await page.getByLabel('Senha').fill('segredo bom');
  // Listening starts before Enter. With the script aborted the browser submits the form itself,
  // and the exact address expected below leaves no room for a query string holding the fields.
  const enviado = page.waitForRequest((pedido) => pedido.isNavigationRequest());
  await page.keyboard.press('Enter');
  expect((await enviado).url()).toBe(`${servidor.url}/entrar`);
});

test('antes do estilo, todas as páginas já são escuras', async ({ page }) => {
  await page.route('**/*.css', (rota) => rota.abort());
  await page.route('**/*.js', (rota) => rota.abort());
  const caminhos = ['/', '/app', '/entrar', '/redefinir-senha', '/convite/AB12', '/termos', '/privacidade'];
  for (const caminho of caminhos) {
    await page.goto(servidor.url + caminho);
    // With styles and scripts aborted, the colour can only come from the HTML itself. Text is
    // black by default on a light page, so white shows that the document already declares itself
    // dark.
    expect(await page.evaluate(() => getComputedStyle(document.body).color), caminho).toBe('rgb(255, 255, 255)');
  }
});

test('sem armazenamento o link ainda serve, e outro colado na mesma aba também', async ({ page }) => {
  await page.addInitScript(() => {
    // The getter throws on mere access, as in a browser that blocks storage. As an init script it
    // runs before the page's own code on each load.
    Object.defineProperty(window, 'sessionStorage', {
      get() {
        throw new DOMException('bloqueado', 'SecurityError');
      },
    });
  });
  const conferidos: unknown[] = [];
  // Answers in place of the server: only 'novo' is valid. The recorded tokens later show that each
  // link was checked once and in order.
  await page.route('**/api/auth/redefinir/conferir', (rota) => {
    const { token } = rota.request().postDataJSON();
    conferidos.push(token);
    return rota.fulfill({ json: { valido: token === 'novo' } });
  });
  await page.goto(`${servidor.url}/redefinir-senha`);
  await expect(page.getByRole('heading')).toHaveText('Link incompleto');
  // Only the fragment differs from the current address, so the browser does not load the document
  // again; the page itself has to notice the new token. The same holds for 'novo' below.
  await page.goto(`${servidor.url}/redefinir-senha#token=velho`);
  await expect(page.getByRole('heading')).toHaveText('Link expirado');
  await page.goto(`${servidor.url}/redefinir-senha#token=novo`);
  await expect(page.getByLabel('Nova senha', { exact: true })).toBeFocused();
  await expect(page).toHaveURL(`${servidor.url}/redefinir-senha`);
  expect(conferidos).toEqual(['velho', 'novo']);
});

test('nenhuma página passa da largura de um telefone estreito', async ({ page }) => {
  await page.setViewportSize({ width: 360, height: 640 });
  for (const caminho of ['/', '/entrar', '/cadastrar', '/redefinir-senha', '/termos', '/privacidade']) {
    await page.goto(servidor.url + caminho);
    // scrollWidth is never less than the viewport width, so exactly 360 means that nothing sticks
    // out sideways.
    expect(await page.evaluate(() => document.documentElement.scrollWidth), caminho).toBe(360);
  }
  // O recado aparece longe do botão, e a página vai até ele.
  await page.setViewportSize({ width: 360, height: 420 });
  await page.goto(`${servidor.url}/cadastrar`);
  await page.locator('#enviar').click();
  // A ratio of 1 asks for the whole message to be visible, not just an edge of it.
  await expect(page.getByRole('alert')).toBeInViewport({ ratio: 1 });
});
