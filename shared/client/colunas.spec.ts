/*
 * Runs the column handles in a real browser page and checks both the widths on screen and what is
 * kept in localStorage. abrir fixes the window at 1200 px, seeds storage and mounts a three-column
 * grid; arrastar then moves a handle by its real mouse events. With nothing saved, the columns
 * start at 248, 720 and 232 px, and every expected triple below adds up to 1200.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../testes/bancada.ts';

/** Uma grade como a da página: canais, conversa e membros, numa janela de 1200 px. */
async function abrir(page: Page, guardadas: Record<string, string> = {}): Promise<void> {
  await page.setViewportSize({ width: 1200, height: 600 });
  await page.addInitScript((larguras) => {
    // Init scripts run again on each reload, while sessionStorage outlives it. The marker lets the
    // seeds in once, so a reload reads the widths saved since and not the starting ones.
    if (sessionStorage.length > 0) return;
    sessionStorage.setItem('semeado', '1');
    for (const [id, largura] of Object.entries(larguras)) localStorage.setItem(`quorbel.coluna.${id}`, largura);
  }, guardadas);
  await abrirBancada(
    page,
    `import { criarColunas } from './shared/client/colunas.ts';
     const [lateral, centro, membros] = grade.children;
     criarColunas({
       grade, centro,
       colunas: [
         { id: 'lateral', el: lateral, variavel: '--a', lado: 'direita', min: 200, max: 480 },
         { id: 'membros', el: membros, variavel: '--b', lado: 'esquerda', min: 180, max: 420 },
       ],
     });`,
    {
      corpo: `<div id="grade" style="position: relative; display: grid; height: 500px;
          grid-template-columns: minmax(200px, var(--a, 248px)) minmax(360px, 1fr) minmax(180px, var(--b, 232px))">
          <aside aria-label="Canais"></aside><main></main><aside aria-label="Membros"></aside></div>`,
    },
  );
}

const alca = (page: Page, qual: 'Canais' | 'Membros') => page.getByRole('separator', { name: qual });
/**
 * The handles sit in the grid between the columns and carry a role attribute, so leaving those out
 * keeps exactly three numbers.
 */
const larguras = (page: Page) =>
  page.locator('#grade > :not([role])').evaluateAll((colunas) => colunas.map(({ clientWidth }) => clientWidth));
const guardada = (page: Page, id: string) =>
  page.evaluate((qual) => localStorage.getItem(`quorbel.coluna.${qual}`), id);

async function arrastar(page: Page, qual: 'Canais' | 'Membros', dx: number, button?: 'right'): Promise<void> {
  // A handle begins 3 px before the edge it moves, so x + 3 presses right on that edge. The 40 px
  // of vertical travel must change nothing, as only clientX counts.
  const { x = 0, y = 0 } = (await alca(page, qual).boundingBox()) ?? {};
  await page.mouse.move(x + 3, y + 200);
  await page.mouse.down({ button });
  await page.mouse.move(x + 3 + dx, y + 240, { steps: 3 });
  await page.mouse.up({ button });
}

// 1000 is cut to 480 and 50 raised to 180, leaving 1200 - 480 - 180 = 540. 'larga' is no number,
// so that column keeps its stylesheet width of 232.
for (const { guardado, abre } of [
  { guardado: { lateral: '1000', membros: '50' }, abre: [480, 540, 180] },
  { guardado: { lateral: '50', membros: 'larga' }, abre: [200, 768, 232] },
]) {
  test(`larguras guardadas ${Object.values(guardado)} abrem dentro dos limites`, async ({ page }) => {
    await abrir(page, guardado);
    await expect.poll(() => larguras(page)).toEqual(abre);
  });
}

test('cada beira se arrasta para o seu lado até a conversa ficar com o mínimo, e volta com um duplo clique', async ({
  page,
}) => {
  await abrir(page);
  await arrastar(page, 'Canais', 52);
  await arrastar(page, 'Membros', -68);
  await arrastar(page, 'Membros', -40, 'right');
  expect(await larguras(page)).toEqual([300, 600, 300]);
  expect([await guardada(page, 'lateral'), await guardada(page, 'membros')]).toEqual(['300', '300']);

  // The centre can give 600 - 360 = 240, so the left column could reach 540, but its own max stops
  // it at 480. Next, the centre has only 60 left, and the right column stops at 300 + 60 = 360.
  await arrastar(page, 'Canais', 900);
  expect(await larguras(page)).toEqual([480, 420, 300]);
  await arrastar(page, 'Membros', -900);
  expect(await larguras(page)).toEqual([480, 360, 360]);
  await page.reload();
  await expect.poll(() => larguras(page)).toEqual([480, 360, 360]);

  // Both presses of a double click also end a drag that saves 480; dblclick fires after them, so
  // the removal wins.
  await alca(page, 'Canais').dblclick();
  await expect.poll(() => larguras(page)).toEqual([248, 592, 360]);
  expect(await guardada(page, 'lateral')).toBeNull();
});

test('a largura também muda pelo teclado, e a alça some com a coluna', async ({ page }) => {
  await abrir(page);
  const dosMembros = alca(page, 'Membros');
  // The right-hand column is dragged by its left edge, so ArrowLeft widens it: 232 + 16 = 248.
  await dosMembros.press('ArrowLeft');
  await expect(dosMembros).toHaveAttribute('aria-valuenow', '248');
  await alca(page, 'Canais').press('End');
  expect(await larguras(page)).toEqual([480, 472, 248]);
  await alca(page, 'Canais').press('Enter');
  expect([await larguras(page), await guardada(page, 'lateral')]).toEqual([[248, 704, 248], null]);
  await page.getByRole('complementary', { name: 'Membros' }).evaluate((coluna) => {
    coluna.style.display = 'none';
  });
  await expect(dosMembros).toBeHidden();
});
