/*
 * Drives the pieces around the message box in a real browser page: command suggestions, the reply
 * or edit bar, and the footer with its typing line and bot card. Each test first calls abrirCaixa,
 * which builds a small page and hangs the pieces on window; the tests then act through the
 * keyboard or through evaluated strings, and check what is shown or what the page's arrays
 * recorded. The tests that depend on time call pararRelogio before that and advance the clock
 * themselves.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada, pararRelogio } from '../../../../testes/bancada.ts';

/** A caixa de texto com tudo o que mora em volta dela, na ordem em que a página liga. */
async function abrirCaixa(page: Page): Promise<void> {
  // The fixed answers 'eu', 's' and 'c' are what the footer tests match their events against.
  // enviados records the box's text at each Enter that reaches the last listener, so an Enter
  // spent on completing a command must not appear there.
  await abrirBancada(
    page,
    `import { criarCompositor } from './shared/client/conversa/escrever/resposta-ou-edicao.ts';
     import { criarRodapeDoChat } from './shared/client/conversa/escrever/rodape.ts';
     import { criarSugestoesDeComandos } from './shared/client/conversa/escrever/sugestoes.ts';
     const [formulario, linha, entrada] = ['formulario', 'linha', 'entrada'].map((id) => document.getElementById(id));
     const enviados = [];
     const avisos = [];
     const rodape = criarRodapeDoChat({
       antesDe: formulario, entrada, avisar: () => avisos.push(entrada.value),
       euId: () => 'eu', salaAtual: () => 's', canalAtual: () => 'c' });
     const minha = { id: 7, usuario: 'Ana', cor: '#fff', texto: 'a minha', enquete: null };
     const compositor = criarCompositor({ antesDe: linha, entrada, ultimaMinha: () => minha, aviso: () => {} });
     criarSugestoesDeComandos({ antesDe: linha, entrada, ativo: () => true });
     entrada.addEventListener('keydown', ({ key }) => key === 'Enter' && enviados.push(entrada.value));
     Object.assign(window, { rodape, compositor, minha, enviados, avisos });`,
    { corpo: '<form id="formulario"><div id="linha"><textarea id="entrada"></textarea></div></form>' },
  );
}

test('os comandos do bot se completam pelo teclado, e por inteiro se enviam', async ({ page }) => {
  await abrirCaixa(page);
  const [caixa, lista] = [page.locator('#entrada'), page.getByRole('listbox')];
  // Upper case still matches, but a command already complete, one with an argument, or text with a
  // space before the slash or a line break after it offers nothing.
  const casos: [string, number][] = [
    ['/', 14],
    ['/S', 4],
    ['/play', 0],
    ['/np', 0],
    ['/play x', 0],
    [' /s', 0],
    ['/s\n', 0],
    ['oi', 0],
  ];
  for (const [escrito, quantos] of casos) {
    await caixa.fill(escrito);
    await expect(lista.getByRole('option'), JSON.stringify(escrito)).toHaveCount(quantos);
  }

  await caixa.fill('/s');
  await caixa.press('ArrowUp');
  await expect(lista.getByRole('option', { selected: true })).toContainText('/seek');
  await caixa.press('ArrowDown');
  await caixa.press('Escape');
  await expect(lista).toBeHidden();
  // Enter here completes instead of sending: '/pl' becomes '/play ' with a space, while '/pau'
  // becomes '/pause' without one. Only the next Enter, on a complete command, is recorded.
  await caixa.fill('/pl');
  await caixa.press('Enter');
  await expect(caixa).toHaveValue('/play ');
  await caixa.fill('/pau');
  await caixa.press('Tab');
  await expect(caixa).toHaveValue('/pause');
  expect(await page.evaluate('enviados')).toEqual([]);
  await caixa.press('Enter');
  expect(await page.evaluate('enviados')).toEqual(['/pause']);
});

test('editar usa a mesma caixa, e o que a pessoa escrevia volta depois', async ({ page }) => {
  await abrirCaixa(page);
  const [caixa, barra] = [page.locator('#entrada'), page.locator('.compositor-barra')];
  // Com algo escrito, a seta é do cursor.
  await caixa.fill('rascunho');
  await caixa.press('ArrowUp');
  await expect(barra).toBeHidden();
  // An edit can end by Escape or because message 7 is forgotten. Both must bring the draft back,
  // which also leaves the box ready for the second round.
  for (const terminar of [() => caixa.press('Escape'), () => page.evaluate('compositor.esquecer(7)')]) {
    await page.evaluate('compositor.editar(minha)');
    await expect(caixa).toHaveValue('a minha');
    await terminar();
    await expect(barra).toBeHidden();
    await expect(caixa).toHaveValue('rascunho');
  }
  await page.evaluate('compositor.responder(minha)');
  await expect(barra).toContainText('Respondendo a Ana');
  // Editing replaces the reply, and replying again leaves the edit: the draft from before both
  // must survive the two switches.
  await page.evaluate('compositor.editar(minha)');
  expect(await page.evaluate('compositor.modo().tipo')).toBe('edicao');
  await page.evaluate('compositor.responder(minha)');
  await expect(caixa).toHaveValue('rascunho');
  expect(await page.evaluate('[compositor.modo().tipo, compositor.modo().alvo.id]')).toEqual(['resposta', 7]);
});

test('a linha de quem escreve diz os nomes, e esquece quem parou', async ({ page }) => {
  await pararRelogio(page);
  await abrirCaixa(page);
  const linha = page.locator('.digitando');
  const digita = (nome: string, onde = "salaId: 's', canalId: 'c'") =>
    page.evaluate(`rodape.digitando({ ${onde}, usuario: { id: '${nome}', usuario: '${nome}' } })`);
  // None of these may show: the person's own typing, another channel of the same room, and another
  // room. Below, a null channel in room 's' does count.
  await digita('eu');
  await digita('Zé', "salaId: 's', canalId: 'outro'");
  await digita('Zé', "salaId: 'outra', canalId: null");
  await expect(linha).toHaveText('');
  const frases = [
    ['Ana', 'Ana está digitando'],
    ['Bia', 'Ana e Bia estão digitando'],
    ['Caio', 'Ana, Bia e Caio estão digitando'],
    ['Duda', 'Várias pessoas estão digitando'],
  ] as const;
  for (const [nome, frase] of frases) {
    await digita(nome, "salaId: 's', canalId: null");
    await expect(linha).toHaveText(frase);
  }
  // Duda leaves at once by parou. After 2000 + 1500 ms, Ana and Caio have been silent for 3500 ms
  // and are gone, while Bia, renewed 1500 ms ago, stays.
  await page.evaluate("rodape.parou('Duda')");
  await page.clock.runFor(2000);
  await digita('Bia');
  await page.clock.runFor(1500);
  await expect(linha).toHaveText('Bia está digitando');

  // A própria pessoa avisa que escreve, de vez em quando e nunca de caixa vazia.
  const caixa = page.locator('#entrada');
  // The blank text gives no notice, 'o' gives the first, and 'oi' comes too soon after it. Once
  // 2000 ms pass, 'oi!' gives another.
  for (const escrito of [' ', 'o', 'oi']) await caixa.fill(escrito);
  await page.clock.runFor(2000);
  await caixa.fill('oi!');
  expect(await page.evaluate('avisos')).toEqual(['o', 'oi!']);
});

test('o que o bot procura se lê uma vez só, e some com ele', async ({ page }) => {
  await pararRelogio(page);
  await abrirCaixa(page);
  const cartao = page.getByRole('status');
  const avisar = (texto: string | null, canalId = 'c') =>
    page.evaluate(`rodape.carregando(${JSON.stringify({ salaId: 's', canalId, texto })})`);
  await avisar('Procurando', 'outro');
  await expect(cartao).toBeHidden();
  await avisar('Procurando');
  // Counting starts after the card is already showing, so only changes caused by repeated notices
  // are seen; rewriting a status region could make a screen reader announce it again.
  await page.evaluate(`window.mexidas = 0;
    new MutationObserver((vistas) => { mexidas += vistas.length; })
      .observe(document.querySelector('[role=status]'), { attributes: true, childList: true, characterData: true, subtree: true });`);
  // Each repeat comes 2500 ms after the last and must renew the card without touching it. With no
  // repeat, it is gone within 6000 ms.
  for (let vez = 0; vez < 3; vez++) {
    await page.clock.runFor(2500);
    await avisar('Procurando');
  }
  expect(await page.evaluate('mexidas')).toBe(0);
  await page.clock.runFor(6000);
  await expect(cartao).toBeHidden();
  await avisar('Carregando');
  await expect(cartao).toContainText('Carregando');
  await avisar(null);
  await expect(cartao).toBeHidden();
});
