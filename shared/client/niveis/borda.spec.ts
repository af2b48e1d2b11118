import { setTimeout as esperar } from 'node:timers/promises';
import { expect, type Locator, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/** O que a arte disse a um avatar até agora. */
const encaixe = (avatar: Locator) =>
  avatar.evaluate(({ style }) =>
    ['--arte-buraco', '--arte-fora', '--dragao-arte-parada'].map((nome) => style.getPropertyValue(nome).slice(0, 10)),
  );

test('a foto se encaixa no buraco da arte, e na próxima visita já aparece encaixada', async ({ page }) => {
  await page.route('**/api/loja/arte/*', async (rota) => {
    await esperar(300);
    await rota.fulfill({ path: 'public/img/dragao.webp' });
  });
  const abrir = () =>
    abrirBancada(
      page,
      `import { aplicarFundo } from './shared/client/niveis/borda.ts';
       import { registrarItensLoja } from './shared/client/niveis/index.ts';
       registrarItensLoja([{ id: 'loja-1', nome: 'Um', arte: 'um.webp', cor: '#f00' }], { base: '/api' });
       window.vestir = (id, fundo) => aplicarFundo(document.getElementById(id), fundo);
       window.vestir('a', 'loja-1');
       window.vestir('b', 'loja-1');`,
      { corpo: '<div id="a"></div><div id="b"></div>' },
    );
  const [a, b] = [page.locator('#a'), page.locator('#b')];
  await abrir();
  await expect(a).toHaveClass('com-fundo fundo-fam-dragao');
  expect(await encaixe(a)).toEqual(['', '', '']);
  await expect.poll(() => encaixe(a)).toEqual(['0.488', '0.863', 'url("blob:']);

  await abrir();
  expect(await encaixe(a)).toEqual(['0.488', '0.863', '']);
  // A arte que chega tarde não é mais a do fundo que o avatar tem.
  await page.evaluate(`vestir('a', 'ouro')`);
  await expect.poll(() => encaixe(b)).toEqual(['0.488', '0.863', 'url("blob:']);
  expect(await encaixe(a)).toEqual(['', '', '']);
  await expect(a).toHaveClass('com-fundo fundo-ouro');
});
