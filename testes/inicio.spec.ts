/*
 * Opens a small module that imports a shared page helper and checks that the browser shows its
 * heading.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from './bancada.ts';

test('a bancada roda um módulo das páginas num navegador', async ({ page }) => {
  await abrirBancada(
    page,
    `import { el } from './shared/client/dom.ts'; document.body.append(el('h1', {}, 'Quorbel'));`,
  );
  await expect(page.getByRole('heading')).toHaveText('Quorbel');
});
