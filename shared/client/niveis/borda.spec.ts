import { expect, type Locator, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/** Decodificar a arte e guardar o quadro parado são 0,3 s de processador, que numa máquina cheia demoram a vir. */
const ANALISADA = { timeout: 30_000 };

/** O que a arte disse a um avatar até agora. */
const encaixe = (avatar: Locator) =>
  avatar.evaluate(({ style }) =>
    ['--arte-buraco', '--arte-fora', '--dragao-arte-parada'].map((nome) => style.getPropertyValue(nome).slice(0, 10)),
  );

test('a foto se encaixa no buraco da arte, e na próxima visita já aparece encaixada', async ({ page }) => {
  let entregar = () => {};
  let entrega = Promise.resolve();
  await page.route('**/api/loja/arte/*', async (rota) => {
    await entrega;
    await rota.fulfill({ path: 'public/img/dragao.webp' });
  });
  /** A arte só chega quando `entregar` for chamada. */
  const abrir = async () => {
    entrega = new Promise((pronta) => {
      entregar = pronta;
    });
    await abrirBancada(
      page,
      `import { aplicarFundo } from './shared/client/niveis/borda.ts';
       import { registrarItensLoja } from './shared/regras/fundos.ts';
       registrarItensLoja([{ id: 'loja-1', nome: 'Um', arte: 'um.webp', cor: '#f00' }], { base: '/api' });
       window.vestir = (id, fundo) => { aplicarFundo(document.getElementById(id), fundo); };`,
      { corpo: '<div id="a"></div><div id="b"></div>' },
    );
    await page.evaluate(`vestir('a', 'loja-1'); vestir('b', 'loja-1')`);
  };
  const [a, b] = [page.locator('#a'), page.locator('#b')];
  await abrir();
  await expect(a).toHaveClass('com-fundo fundo-fam-dragao');
  expect(await encaixe(a)).toEqual(['', '', '']);
  entregar();
  await expect.poll(() => encaixe(a), ANALISADA).toEqual(['0.488', '0.863', 'url("blob:']);

  await abrir();
  expect(await encaixe(a)).toEqual(['0.488', '0.863', '']);
  // A arte que chega tarde não é mais a do fundo que o avatar tem.
  await page.evaluate(`vestir('a', 'ouro')`);
  entregar();
  await expect.poll(() => encaixe(b), ANALISADA).toEqual(['0.488', '0.863', 'url("blob:']);
  expect(await encaixe(a)).toEqual(['', '', '']);
  await expect(a).toHaveClass('com-fundo fundo-ouro');
});
