/*
 * Drives criarLista and decidir in a browser page where the test itself plays the server. The page
 * built by abrir puts lista, ler and pedidos on window, and each request made there adds one entry
 * to pedidos. The helpers settle an entry by its index, so a test has to keep count of the
 * requests sent so far, rereads included. The first test follows readings that overlap or arrive
 * too late; the second follows decisions through question, request, outcome and keyboard focus.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../testes/bancada.ts';

declare global {
  interface Window {
    ler: () => Promise<void>;
    lista: ReturnType<typeof import('./lista.ts').criarLista<string>>;
    /** Os pedidos na ordem em que saíram; o teste os responde na que quiser. */
    pedidos: { aceitar: (resposta: unknown) => void; recusar: (texto: string, status?: number) => void }[];
  }
}

/** Um painel em que cada nome se tira ou se guarda. */
async function abrir(page: Page): Promise<void> {
  // Here reler goes through lerMais, so the rows stay in view during a reread; ler would first
  // replace them with "Carregando…".
  await abrirBancada(
    page,
    `import { ErroApi } from './shared/client/api.ts';
     import { botao } from './shared/client/botoes.ts';
     import { el } from './shared/client/dom.ts';
     import { criarLista, decidir } from './shared/client/lista.ts';
     import { criarTentar } from './shared/client/nucleo/nucleo.ts';
     import { criarTorradas } from './shared/client/ui/index.ts';
     const pedidos = [];
     const pedir = () => new Promise((aceitar, falhar) =>
       pedidos.push({ aceitar, recusar: (texto, status = 400) => falhar(new ErroApi(texto, status, null)) }));
     const aviso = criarTorradas(document.querySelector('.torradas'));
     const nucleo = { aviso, tentar: criarTentar(aviso) };
     function linha(nome) {
       const tirar = decidir(nucleo, {
         pergunta: { titulo: 'Tirar ' + nome + '?', botao: 'Sim' },
         pedir, feito: nome + ' saiu.', aplicar: () => lista.tirar(item), reler,
       });
       const guardar = decidir(nucleo, { pedir, aplicar: (nomes) => lista.mostrar(nomes), reler });
       const item = el('div', {}, nome, el('span', {}, botao('Tirar', tirar), botao('Guardar', guardar, { 'data-id': nome })));
       return item;
     }
     const lista = criarLista({ linha, nada: 'Ninguém aqui.' });
     document.body.append(lista.elemento);
     async function ler(ler = lista.ler) {
       const nomes = await ler(pedir());
       if (nomes) lista.mostrar(nomes);
     }
     const reler = () => ler(lista.lerMais);
     Object.assign(window, { lista, ler, pedidos });`,
    { folha: 'base.css', corpo: '<div class="torradas"></div>' },
  );
  await page.waitForFunction(() => 'pedidos' in window);
}

/**
 * The void drops the promise; returned, it would keep evaluate waiting for an answer the test
 * gives only later.
 */
const ler = (page: Page) => page.evaluate(() => void window.ler());
const aceitar = (page: Page, qual: number, resposta: unknown) =>
  page.evaluate(([pedido, dados]) => window.pedidos[pedido]?.aceitar(dados), [qual, resposta] as const);
/**
 * Without a status the page uses 400, which decidir takes as a refusal and follows with a reread.
 */
const recusar = (page: Page, qual: number, texto: string, status?: number) =>
  page.evaluate(([pedido, dito, com]) => window.pedidos[pedido]?.recusar(dito, com), [qual, texto, status] as const);
const lista = (page: Page) => page.locator('.painel-lista');
const linha = (page: Page, nome: string) => lista(page).locator('> div', { hasText: nome });

test('uma lista sem linhas diz se vem, se falhou ou se não há nada, e vale a última leitura', async ({ page }) => {
  await abrir(page);
  const dito = lista(page).getByRole('status');
  await ler(page);
  await expect(dito).toHaveText('Carregando…');
  await recusar(page, 0, 'Agora não.');
  await expect(dito).toHaveText('Agora não.');

  // Quem tenta de novo, e logo outra vez, não vê a falha nem a lista de antes.
  await ler(page);
  await ler(page);
  await expect(dito).toHaveText('Carregando…');
  // Request 2 is already the current one, so this late failure must leave the text alone.
  await recusar(page, 1, 'Atrasada.');
  await expect(dito).toHaveText('Carregando…');
  await aceitar(page, 2, []);
  await expect(dito).toHaveText('Ninguém aqui.');

  // O que se salvou no meio de uma leitura continua lá quando ela chega.
  await ler(page);
  // mostrar ends the wait, so the answer to request 3 comes out undefined and the two rows stay,
  // instead of shrinking to Ana alone.
  await page.evaluate(() => window.lista.mostrar(['Ana', 'Bia']));
  await aceitar(page, 3, ['Ana']);
  await expect(lista(page).locator('> div')).toHaveCount(2);

  // Com o painel fechado ninguém espera a resposta.
  const depoisDeFechar = page.evaluate(() => {
    // The list leaves the page before the awaited answer is looked at, so it is no longer
    // connected when that happens.
    const resposta = window.lista.lerMais(Promise.resolve(['Caio']));
    window.lista.elemento.remove();
    return resposta;
  });
  expect(await depoisDeFechar).toBeUndefined();
});

test('uma decisão pergunta, segura os botões da linha e conta o que deu', async ({ page }) => {
  await abrir(page);
  await page.evaluate(() => window.lista.mostrar(['Ana', 'Bia', 'Caio']));
  const botao = (nome: string, name: string) => linha(page, nome).getByRole('button', { name });
  const presos = lista(page).getByRole('button', { disabled: true });
  async function tirar(nome: string, tecla: string): Promise<void> {
    await botao(nome, 'Tirar').press('Enter');
    // A pergunta anterior ainda pode estar sumindo.
    await expect(page.locator('.modal-fundo').getByRole('button', { name: 'Sim' })).toBeFocused();
    await page.keyboard.press(tecla);
  }
  await tirar('Ana', 'Escape');
  await expect(presos).toHaveCount(0);
  expect(await page.evaluate(() => window.pedidos.length)).toBe(0);

  await tirar('Ana', 'Enter');
  // Only the buttons beside the clicked one are held; those of Bia and Caio stay usable.
  await expect(presos).toHaveText(['Tirar', 'Guardar']);
  // A 502 is not below 500, so no reread goes out and the next request has index 1.
  await recusar(page, 0, 'O servidor está reiniciando.', 502);
  await expect(page.getByRole('alert')).toHaveText('O servidor está reiniciando.');
  await expect(presos).toHaveCount(0);
  await expect(botao('Ana', 'Tirar')).toBeFocused();

  // Noutro aparelho já o tinham tirado: a recusa traz a lista como ela está.
  await tirar('Caio', 'Enter');
  await recusar(page, 1, 'Já foi resolvido.');
  await expect(page.getByRole('alert')).toHaveText('Já foi resolvido.');
  await aceitar(page, 2, ['Ana', 'Bia']);
  await expect(linha(page, 'Caio')).toHaveCount(0);
  // Caio's button went with its row, so focus falls to the list, which decidir looked up before
  // sending the request.
  await expect(lista(page)).toBeFocused();

  // Com a lista refeita, o teclado continua no mesmo botão; sem a linha, na lista.
  await botao('Ana', 'Guardar').press('Enter');
  await expect(presos).toHaveCount(2);
  // mostrar builds new rows, so the button focused afterwards is not the element that was pressed.
  await aceitar(page, 3, ['Bia', 'Ana']);
  await expect(botao('Ana', 'Guardar')).toBeFocused();
  // Requests 0 to 3 are spent: two refusals, one reread and one Guardar. Ana therefore takes 4 and
  // Bia 5.
  for (const [qual, nome] of ['Ana', 'Bia'].entries()) {
    await tirar(nome, 'Enter');
    // The buttons are disabled just before pedir runs, in the same step, so seeing two held means
    // the request exists. Answering an index not yet there would silently do nothing.
    await expect(presos).toHaveCount(2);
    await aceitar(page, 4 + qual, { ok: true });
    await expect(page.getByText(`${nome} saiu.`)).toBeVisible();
    await expect(lista(page)).toBeFocused();
  }
  await expect(lista(page)).toHaveText('Ninguém aqui.');
});
