/*
 * Drives a browser through the account pages: signing up, signing out, resetting a password and
 * being sent back after signing in. One server serves the whole run, so sign-ups that go through
 * use different e-mails. The long path takes its root address as a parameter and runs twice,
 * straight against the server and through a proxy. The reset link is read from the server's log,
 * so that path needs no mailbox.
 */
import { expect, type Page, test } from '@playwright/test';
import { subirProxy, temNginx } from './proxy.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '50' });
});
test.afterAll(() => servidor.parar());

const SENHA = 'segredo bom';

/**
 * Returns right after the click, without waiting for the server's answer. Callers check the
 * address next, which also keeps them from navigating away while the sign-up is still under way.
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

async function jornada(page: Page, raiz: string, email: string): Promise<void> {
  const erros: string[] = [];
  page.on('pageerror', ({ message }) => erros.push(message));
  // Both listeners are attached before the first navigation, so nothing the pages do early is
  // missed. A 401 is let through; other answers from 400 up end in the list, for example "404"
  // followed by the address.
  page.on('response', (resposta) => {
    if (resposta.status() >= 400 && resposta.status() !== 401) erros.push(`${resposta.status()} ${resposta.url()}`);
  });

  await cadastrar(page, raiz, email);
  await expect(page).toHaveURL(`${raiz}/app`);
  await expect(page.getByText('Você entrou como Ana.')).toBeVisible();
  await page.getByRole('button', { name: 'Sair' }).click();
  await expect(page.getByRole('link', { name: 'Criar conta' })).toBeVisible();

  await page.goto(`${raiz}/entrar`);
  await page.getByRole('link', { name: 'Esqueci minha senha' }).click();
  await expect(page).toHaveURL(`${raiz}/esqueci-senha`);
  await page.getByLabel('E-mail').fill(email);
  await page.getByRole('button', { name: 'Enviar link' }).click();
  await expect(page.getByRole('status')).toContainText('Se existir uma conta com esse e-mail');
  await expect.poll(ultimoLink).not.toBe('');

  const link = ultimoLink();
  // Only the fragment of the logged link is used, put on the root under test: a link ending in
  // "#token=abc" gives "#token=abc". This lets the same steps run under the proxy's address.
  await page.goto(`${raiz}/redefinir-senha${new URL(link).hash}`);
  await expect(page.getByLabel('Nova senha', { exact: false }).first()).toBeFocused();
  expect(page.url()).not.toContain('token');
  // The token has already left the address bar, so this shows that the form can still save after a
  // reload without it there.
  await page.reload();
  // The pattern is anchored because a plain label matches by substring and ignores case: "Nova
  // senha" would also find "Repita a nova senha", and filling needs exactly one field.
  await page.getByLabel(/^Nova senha/).fill('senha novinha');
  await page.getByLabel('Repita a nova senha').fill('senha novinha');
  await page.getByRole('button', { name: 'Salvar nova senha' }).click();
  await expect(page.getByRole('heading')).toHaveText('Senha nova salva');
  await expect(page).toHaveURL(`${raiz}/app`);
  await expect(page.getByText('Você entrou como Ana.')).toBeVisible();
  expect(erros).toEqual([]);

  // The link has been spent by the change above, so a second visit has to be refused. It comes
  // after the check of the collected errors, which therefore covers just the normal path.
  await page.goto(`${raiz}/redefinir-senha${new URL(link).hash}`);
  await expect(page.getByRole('heading')).toHaveText('Link expirado');
}

test('alguém se registra, sai, esquece a senha e volta', async ({ page }) => {
  await jornada(page, servidor.url, 'ana@x.test');
});

test('atrás de um proxy que tira o prefixo, tudo é igual', async ({ page }) => {
  test.skip(!temNginx(), 'precisa do nginx');
  const proxy = await subirProxy(servidor.porta);
  try {
    await jornada(page, proxy.url, 'ana2@x.test');
    // Uma página desconhecida, em qualquer profundidade, chega inteira.
    await page.goto(`${proxy.url}/nao/existe/mesmo`);
    // From an address three segments deep, a link resolved against the current folder would end
    // under /nao/existe/ instead of at the proxy's root.
    await page.getByRole('link', { name: 'Termos de Uso' }).click();
    await expect(page).toHaveURL(`${proxy.url}/termos`);
    await expect(page.getByRole('heading', { level: 1 })).toHaveText('Termos de Uso');
  } finally {
    await proxy.parar();
  }
});

test('depois de entrar, a pessoa volta só para uma página deste site', async ({ page }) => {
  await cadastrar(page, servidor.url, 'volta@x.test');
  await expect(page).toHaveURL(/\/app$/);
  // Values of "voltar" and where they must lead. A path of this site keeps its query. The others
  // would leave the site: two slashes start a host name, browsers read a backslash as a slash, and
  // they drop a tab, which turns "/\t/" into "//".
  const destinos = {
    '/convite/AB12?x=1': `${servidor.url}/convite/AB12?x=1`,
    '//fora.test/': `${servidor.url}/app`,
    '/\\fora.test': `${servidor.url}/app`,
    '/\t/fora.test/': `${servidor.url}/app`,
    'https://fora.test/': `${servidor.url}/app`,
  };
  for (const [voltar, destino] of Object.entries(destinos)) {
    // The person is still signed in from the sign-up, so no form is filled here. Encoding keeps
    // "?x=1" and the tab inside the one parameter instead of splitting the address.
    await page.goto(`${servidor.url}/entrar?voltar=${encodeURIComponent(voltar)}`);
    await expect(page, voltar).toHaveURL(destino);
  }
});

test('o formulário diz o que falta, na ordem, e guarda o que foi escrito', async ({ page }) => {
  await page.goto(`${servidor.url}/cadastrar`);
  const alerta = page.getByRole('alert');
  const enviar = page.getByRole('button', { name: 'Criar conta' });
  // The steps build on each other in one form: each fills something in, and the text is what the
  // next submit must complain about. "x" and "curta" go in early but are faulted last, which
  // proves that missing fields are reported before badly formed ones. Reordering the list breaks
  // the expectations.
  const passos: [() => Promise<unknown>, string][] = [
    [async () => {}, 'Preencha e-mail e senha.'],
    [
      async () => {
        await page.getByLabel('E-mail').fill('x');
        await page.getByLabel('Senha').fill('curta');
      },
      'Escolha um nome de usuário com pelo menos 3 caracteres.',
    ],
    [() => page.getByLabel('Nome de usuário').fill('Bia'), 'Informe seu nome completo.'],
    [() => page.getByLabel('Nome completo').fill('Bia Reis'), 'Informe sua data de nascimento.'],
    [() => page.getByLabel('Data de nascimento').fill('2015-01-01'), 'O Quorbel é só para maiores de 18 anos.'],
    [() => page.getByLabel('Data de nascimento').fill('1990-01-01'), /aceitar os Termos de Uso/.source],
    [() => page.getByRole('checkbox').check(), 'E-mail inválido.'],
    [() => page.getByLabel('E-mail').fill('bia@x.test'), 'A senha precisa ter pelo menos 8 caracteres.'],
  ];
  for (const [preencher, texto] of passos) {
    await preencher();
    await enviar.click();
    await expect(alerta).toContainText(texto);
  }
  // The name was typed in the fourth step and must survive the refused submits that followed.
  await expect(page.getByLabel('Nome completo')).toHaveValue('Bia Reis');
});
