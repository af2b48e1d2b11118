/*
 * Checks in a real browser that aoSoltar holds back a list's redraw while the mouse button is down
 * on it.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../testes/bancada.ts';

test('uma lista que muda enquanto se aperta uma linha espera, e o clique vale', async ({ page }) => {
  await abrirBancada(
    page,
    `import { aoSoltar, el } from './shared/client/dom.ts';
     const lista = el('div');
     document.body.append(lista);
     const cliques = [];
     window.cliques = cliques;
     const linha = (texto, id) =>
       el('button', { type: 'button', 'data-id': id, onclick: () => cliques.push(texto) }, texto);
     window.desenhar = (...textos) => aoSoltar(lista, () => lista.replaceChildren(...textos.map(linha)));
     window.desenhar('um', 'dois');`,
  );
  const linhas = page.getByRole('button');
  const mudar = (...textos: string[]) => page.evaluate(`window.desenhar(...${JSON.stringify(textos)})`);
  await linhas.nth(1).hover();
  await page.mouse.down();
  await mudar('um', 'dois, online');
  // Replaces the change still waiting, so 'dois, online' is not drawn after the release.
  await mudar('um', 'dois, ausente');
  await expect(linhas).toHaveText(['um', 'dois']);
  await page.mouse.up();
  expect(await page.evaluate('window.cliques')).toEqual(['dois']);
  // The pending redraw runs from a timeout after the release, so this assertion has to retry until
  // it lands.
  await expect(linhas).toHaveText(['um', 'dois, ausente']);

  // Solto fora da lista não é clique, e ela muda do mesmo jeito.
  await page.mouse.down();
  await mudar('um');
  // The release is heard on window, which is why it ends the press even out here.
  await page.mouse.move(600, 400);
  await page.mouse.up();
  await expect(linhas).toHaveText(['um']);
  expect(await page.evaluate('window.cliques')).toEqual(['dois']);
  // With no press going on, the redraw is immediate.
  await mudar('três');
  await expect(linhas).toHaveText(['três']);
});
