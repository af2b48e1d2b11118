import { type Browser, type BrowserContext, test as base, expect, type Page } from '@playwright/test';
import { CHAVE_VISTA, NOVIDADES } from '../shared/client/novidades/tabela.ts';

export const SENHA = 'segredo bom';

/** Um teste entre pessoas. As páginas delas se fecham com ele: esquecidas, gastariam o processador dos seguintes. */
export const test = base.extend<{ fecharPaginas: undefined }>({
  fecharPaginas: [
    async ({ browser }, usar) => {
      await usar(undefined);
      await Promise.all(browser.contexts().map((contexto) => contexto.close()));
    },
    { auto: true },
  ],
});

/** Num aparelho novo as novidades se abrem por cima de tudo. Aqui elas já foram vistas, até depois de se limpar o que ele guarda. */
export const semNovidades = (contexto: BrowserContext) =>
  contexto.addInitScript(
    ([chave, vista]) => {
      // Uma página em branco não tem onde guardar.
      if (location.protocol !== 'about:') localStorage.setItem(chave, vista);
    },
    [CHAVE_VISTA, NOVIDADES[0]?.id ?? ''] as const,
  );

/** Alguém com a conta criada, no próprio navegador, na página do aplicativo. Nenhum erro da página passa calado. */
export async function abrirPessoa(
  browser: Browser,
  raiz: string,
  nome: string,
  caminho = '/app',
  email = `${nome.toLowerCase()}-${Date.now()}@x.test`,
): Promise<Page> {
  const contexto = await browser.newContext({ locale: 'pt-BR', timezoneId: 'America/Sao_Paulo' });
  await semNovidades(contexto);
  const page = await contexto.newPage();
  page.on('pageerror', (erro) => {
    throw erro;
  });
  // O que a política da página barra não é um erro dela: só o console conta.
  page.on('console', (linha) => {
    if (linha.text().includes('Content Security Policy')) throw new Error(linha.text());
  });
  const resposta = await page.request.post(`${raiz}/api/auth/cadastrar`, {
    data: {
      usuario: nome,
      email,
      senha: SENHA,
      nomeCompleto: `${nome} Lima`,
      nascimento: '1995-03-10',
      aceite: true,
    },
  });
  if (!resposta.ok()) throw new Error(await resposta.text());
  await page.goto(raiz + caminho);
  return page;
}

/** O que a própria pessoa pediria à API, com a sessão dela. */
export async function pedirComo<T>(page: Page, metodo: string, caminho: string, data?: object): Promise<T> {
  const raiz = new URL('.', await page.evaluate<string>('document.baseURI')).href.replace(/\/$/, '');
  const resposta = await page.request.fetch(`${raiz}/api${caminho}`, {
    method: metodo,
    headers: { 'X-Quorbel': '1' },
    data,
  });
  if (!resposta.ok()) throw new Error(`${metodo} ${caminho}: ${await resposta.text()}`);
  return resposta.json();
}

export async function escrever(page: Page, texto: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Mensagem', exact: true }).fill(texto);
  await page.keyboard.press('Enter');
}

/** Os textos da conversa, na ordem em que aparecem. */
export const conversa = (page: Page): Promise<string[]> => page.locator('.msg-texto').allTextContents();

/** Entra numa sala pela tela, com o convite colado. */
export async function usarConvite(page: Page, convite: string): Promise<void> {
  await page.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: 'Criar uma sala' }).click();
  await page.getByRole('button', { name: 'Tenho um convite' }).click();
  await page.getByLabel('Código ou link do convite').fill(convite);
  await page.keyboard.press('Enter');
}

/** Cria uma sala pela tela e devolve o link de convite. */
export async function criarSala(page: Page, nome: string): Promise<string> {
  await page.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: 'Criar uma sala' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Criar uma sala' }).click();
  await page.getByLabel('Nome da sala').fill(nome);
  await page.keyboard.press('Enter');
  await expect(page.getByRole('textbox', { name: 'Mensagem', exact: true })).toBeFocused();
  await page.getByRole('button', { name: 'Convidar' }).click();
  const link = page.getByLabel('Ou mande um link');
  await expect(link).toHaveValue(/\/convite\//);
  const endereco = await link.inputValue();
  await page.keyboard.press('Escape');
  return endereco;
}
