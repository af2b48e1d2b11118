/*
 * Exercises the page shell in a browser, with one labelled button in each slot in place of the
 * real features. The tests start with abrir, which builds the shell and puts mudar and abrirCanal
 * on window, so later steps can change the state from inside the page. An open drawer makes what
 * is behind it inert, which shows up in the list of reachable buttons or in whether a click gets
 * through.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/** Só a casca, com uma sala aberta e um botão em cada lugar. */
async function abrir(page: Page, width: number): Promise<void> {
  await page.setViewportSize({ width, height: 700 });
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await abrirBancada(
    page,
    `import { criarCasca } from './shared/client/nucleo/casca.ts';
     import { criarEstado } from './shared/client/nucleo/estado.ts';
     const pagina = criarEstado();
     const casca = criarCasca(pagina);
     casca.cabecalho.append(casca.botaoDaGaveta('membros'));
     for (const lugar of ['trilha', 'recados', 'acoesDoTopo', 'lateral', 'conversa', 'membros']) {
       const botao = document.createElement('button');
       botao.textContent = 'em ' + lugar;
       if (lugar === 'lateral') botao.ariaCurrent = 'true';
       casca[lugar].append(botao);
     }
     window.mudar = pagina.mudar;
     window.abrirCanal = (canalAtual) => pagina.mudar({ canalAtual, detalhe: { dm: null, sala: { id: 's1' }, canais: [] } });
     window.abrirCanal('c1');
     document.addEventListener('keydown', ({ key }) => { window.passou = key; });`,
  );
}

/** Os lugares que o teclado alcança. */
const alcance = (page: Page) =>
  page
    .getByText(/^em /)
    .evaluateAll((botoes) =>
      botoes
        .filter((botao) => !botao.closest('[inert]') && botao.checkVisibility({ visibilityProperty: true }))
        .map(({ textContent }) => textContent),
    );

// ate is the widest viewport that still has the drawer: the side column has room from 900 px,
// hence 899, and the members column only above 1100, hence 1100.
for (const { gaveta, ate, dentro } of [
  { gaveta: 'Menu', ate: 899, dentro: ['em trilha', 'em acoesDoTopo', 'em lateral'] },
  { gaveta: 'Membros', ate: 1100, dentro: ['em membros'] },
]) {
  test(`a gaveta "${gaveta}" fica com o teclado, fecha com Esc e acaba em ${ate + 1} px`, async ({ page }) => {
    await abrir(page, ate);
    const botao = page.getByRole('button', { name: gaveta, exact: true });
    const naConversa = page.getByText('em conversa');
    await botao.click();
    expect(await alcance(page)).toEqual(dentro);

    // Um toque onde não há nada tira o foco da gaveta; o Esc continua sendo dela.
    await page.evaluate('document.activeElement.blur()');
    await page.keyboard.press('Escape');
    await expect(botao).toBeFocused();
    // The shell added its keydown listener to document before the bench added its own, so
    // stopImmediatePropagation keeps this Escape from the later one.
    expect(await page.evaluate('window.passou')).toBeUndefined();

    await botao.click();
    await page.getByRole('button', { name: 'Voltar à conversa' }).click({ position: { x: ate / 2, y: 300 } });
    // The click is itself the check: Playwright waits until the button can receive it, and it
    // cannot while the conversation is inert. The veil closes the drawer here, then a channel
    // change, then the extra pixel of width.
    await naConversa.click();
    await botao.click();
    await page.evaluate("abrirCanal('c2')");
    await naConversa.click();
    await botao.click();
    await page.setViewportSize({ width: ate + 1, height: 700 });
    await naConversa.click();
    await expect(botao).toBeHidden();
  });
}

test('o botão da gaveta diz que há algo novo dentro dela', async ({ page }) => {
  await abrir(page, 390);
  const botao = page.getByRole('button', { name: 'Menu', exact: true });
  const comNovidade = page.getByRole('button', { name: 'Menu: há algo novo para você' });
  // Each pair raises one source and then clears it, so each has to light the mark alone: one
  // received request gives 0 + 1 + 0 + 0 > 0, and null friendships count as zero.
  for (const [ha, nada] of [
    ['{ naoLidas: 2 }', '{ naoLidas: 0 }'],
    ['{ amizades: { amigos: [], recebidos: [{}], enviados: [] } }', '{ amizades: null }'],
    ['{ comunidade: { avisos: 1, denuncias: 0 } }', '{ comunidade: { avisos: 0, denuncias: 0 } }'],
  ]) {
    // The exact name matches only the plain label, so from the second round on this also confirms
    // the previous clearing.
    await expect(botao).toBeVisible();
    await page.evaluate(`mudar(${ha})`);
    await expect(comNovidade).toHaveClass(/tem-novidade/);
    await page.evaluate(`mudar(${nada})`);
  }
  await expect(botao).not.toHaveClass(/tem-novidade/);
});

test('tocar no canal que já está aberto volta à conversa', async ({ page }) => {
  await abrir(page, 390);
  await page.getByRole('button', { name: 'Menu' }).click();
  // This button carries aria-current and no state changes, so only the click handler can close the
  // drawer.
  await page.getByText('em lateral').click();
  await page.getByText('em conversa').click();
});

test('um recado por vez: o seguinte vem quando o primeiro é respondido', async ({ page }) => {
  await abrir(page, 1440);
  await page.evaluate(`
    const recados = document.querySelector('.recados');
    recados.replaceChildren();
    for (const texto of ['um', 'outro']) {
      const recado = document.createElement('div');
      recado.append(texto);
      recado.onclick = () => recado.remove();
      recados.append(recado);
    }`);
  const outro = page.getByText('outro', { exact: true });
  await expect(outro).toBeHidden();
  await page.getByText('um', { exact: true }).click();
  await expect(outro).toBeVisible();
});
