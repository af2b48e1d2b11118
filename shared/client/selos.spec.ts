/*
 * Runs three browser tests over a bench page. abrir bundles a small script that switches the
 * tooltips on and hangs the badge and copy functions on window.selos, so the tests reach them
 * through page.evaluate. What runs in there must return plain data, because DOM nodes do not cross
 * back to the test. The first test checks which badges come out and how they measure, the second
 * where the tooltip lands and when it hides, the third how a button answers a copy.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada, pararRelogio } from '../../testes/bancada.ts';

declare global {
  interface Window {
    selos: typeof import('./selos.ts') & typeof import('./niveis/selo.ts') & typeof import('./copiar-codigo.ts');
  }
}

/**
 * The script assigns window.selos last, so once that key exists ligarDicas has already run and a
 * test may hover straight away.
 */
async function abrir(page: Page, corpo = ''): Promise<void> {
  await abrirBancada(
    page,
    `import { copiar } from './shared/client/copiar-codigo.ts';
     import { ligarDicas } from './shared/client/dicas.ts';
     import { selo } from './shared/client/niveis/selo.ts';
     import * as selos from './shared/client/selos.ts';
     ligarDicas();
     window.selos = { ...selos, selo, copiar };`,
    { corpo },
  );
  await page.waitForFunction(() => 'selos' in window);
}

test('cada pessoa ganha os seus selos, só com o ícone e na ordem da casa', async ({ page }) => {
  await abrir(page);
  const [todos, doadores, inteiros] = await page.evaluate(() => {
    const { selos, seloDoador, seloSteam, emblemaDoador, iconeDoador, selo } = window.selos;
    const dica = ({ dataset, textContent }: HTMLElement) => [textContent, dataset.dica, dataset.dicaSub];
    const todas = selos({ bot: true, fundador: true, doador: 3, parceiro: true, steamTag: 1 });
    // The badges go into the real page because the checks further down measure them once rendered.
    document.body.append(...todas);
    return [
      todas.map(dica),
      [true, 0, undefined, null, 9].map((doador) => selos({ doador, steamTag: 0 }).map((marca) => marca.dataset.dica)),
      [
        seloDoador(3).textContent,
        seloSteam().textContent,
        emblemaDoador(7, 'atual').className,
        iconeDoador(4).children.length,
        iconeDoador(7).isEqualNode(iconeDoador(1)),
        selos(null).length,
        selo(1500, 'grande').outerHTML,
      ],
    ] as const;
  });
  // The first column is just the emoji: the words were taken out of the badge and moved to the two
  // tooltip fields. Steam has a drawing and no emoji, so its text is empty.
  expect(todos).toEqual([
    ['🤖', 'Bot', 'Conta automática do Quorbel — atende /play no chat'],
    ['👑', 'CEO - Founder', 'Criador do Quorbel'],
    ['🔥', 'Doador Chama Viva', 'Doador nível 3 do Quorbel (R$\u00a015,00 ou mais doados)'],
    ['🤝', 'Feedback Parceiro', 'Mandou um feedback que ajudou a melhorar o Quorbel'],
    ['', 'Steam', 'Conectou a Steam ao Quorbel'],
  ]);
  // One inner list per input: true counts as level 1, while 0, undefined and null give no badge.
  // Level 9 does not exist and falls back to the first. steamTag 0 adds nothing in any of them.
  expect(doadores).toEqual([['Doador Apoiador'], [], [], [], ['Doador Apoiador']]);
  // Called directly, the builders keep their words. Level 7 falls back to level 1 in both the
  // emblem class and the icon, and the fourth icon has 2 children, its shape and the facet lines
  // over it.
  expect(inteiros).toEqual([
    '🔥 Chama Viva',
    'Steam',
    'emblema-doador emblema-doador-1 atual',
    2,
    true,
    0,
    '<span class="nivel-selo grande" title="Nível 5 · Bronze" data-faixa="2">Nv 5</span>',
  ]);

  // Um SVG criado sem o espaço de nomes certo está na árvore, mas não aparece.
  expect((await page.locator('.selo-steam circle').first().boundingBox())?.width).toBeGreaterThan(3);
  const tamanhos = await page
    .locator('.selo-icone')
    .evaluateAll((marcas) => marcas.map((marca) => `${marca.clientWidth}x${marca.clientHeight}`));
  // Equal sizes collapse into one entry, so one odd badge makes the set 2. Finding no badge at all
  // fails too, with 0.
  expect(new Set(tamanhos).size).toBe(1);
});

test('o balão fica junto do que explica, sem sair da janela', async ({ page }) => {
  // The escaped tags decode to a literal <b>…</b> in the attribute, which lets the test see
  // whether the tooltip treats it as text or as markup.
  const alvo = (id: string, lugar: string, sub = '') =>
    `<span id="${id}" data-dica="&lt;b&gt;${id}&lt;/b&gt;" ${sub} style="position:fixed;${lugar}"><i>${id}</i></span>`;
  await abrir(
    page,
    alvo('meio', 'left:300px;top:200px', 'data-dica-sub="Uma explicação que ocupa mais de uma linha do balão"') +
      alvo('canto', 'right:2px;top:4px') +
      '<div id="lista" style="position:fixed;top:300px;height:40px;overflow:auto"><p style="height:200px">lista</p></div>',
  );
  const balao = page.getByRole('tooltip');
  const apontar = async (id: string) => {
    // The pointer goes to the inner <i>, which has no data-dica, so the tooltip has to be found
    // from a descendant.
    await page.hover(`#${id} i`);
    const [dele, dica] = await Promise.all([page.locator(`#${id}`).boundingBox(), balao.boundingBox()]);
    if (!dele || !dica) throw new Error('nada na tela');
    return { dele, dica };
  };
  const conferirMeio = async () => {
    const { dele, dica } = await apontar('meio');
    // With 0 digits, toBeCloseTo accepts a difference under half a pixel: centred on the target,
    // and on the next line ending 8 px above it.
    expect(dica.x + dica.width / 2).toBeCloseTo(dele.x + dele.width / 2, 0);
    expect(dica.y + dica.height).toBeCloseTo(dele.y - 8, 0);
  };

  await conferirMeio();
  const { dele, dica } = await apontar('canto');
  // Centred on this target the balloon would leave the window, so it stops 6 px from the right
  // edge. With the target 4 px from the top there is no room above, so it opens 8 px below.
  expect(dica.x + dica.width).toBeCloseTo((page.viewportSize()?.width ?? 0) - 6, 0);
  expect(dica.y).toBeCloseTo(dele.y + dele.height + 8, 0);
  await expect(balao).toHaveText('<b>canto</b>');
  // A dica anterior, espremida no canto, não muda a medida desta.
  await conferirMeio();

  // The scrolled list does not contain the hovered target, and the tooltip hides all the same.
  await page.locator('#lista').evaluate((lista) => lista.scrollTo(0, 50));
  await expect(balao).toBeHidden();
  await apontar('canto');
  await page.mouse.move(5, 500);
  await expect(balao).toBeHidden();
});

test('copiar o código responde no botão, e sem licença ensina a copiar à mão', async ({ page }) => {
  await pararRelogio(page);
  await abrir(page, '<button>Copiar código</button>');
  const botao = page.getByRole('button');
  // The flag travels as an argument because the function is serialised into the page and cannot
  // see the test's variables.
  const copiar = (deixar: boolean) =>
    page.evaluate((pode) => {
      const writeText = async () => {
        if (!pode) throw new Error('sem licença');
      };
      // An own property hides the browser's clipboard. It must be configurable, or the second
      // round could not define it again.
      Object.defineProperty(navigator, 'clipboard', { value: { writeText }, configurable: true });
      return window.selos.copiar('00020126', document.querySelector('button') as HTMLButtonElement);
    }, deixar);
  for (const [deixar, resposta] of [
    [true, 'Copiado!'],
    [false, 'Selecione e copie (Ctrl+C)'],
  ] as const) {
    await copiar(deixar);
    await expect(botao).toHaveText(resposta);
    await page.clock.runFor(2500);
    // The label must be back before the next round, which reuses the same button.
    await expect(botao).toHaveText('Copiar código');
  }
});
