/*
 * Draws a fixed set of channels in a browser and checks where each one lands and which marks it
 * gets. The bench script keeps channels and categories on `window`, so a test can change them, or
 * the stored choice, and call `desenhar` again. A click on a category title redraws through that
 * same function.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/**
 * Each list must come right after its heading, because the heading to hide is found as the list's
 * previous sibling.
 */
const CORPO = `
  <h3>Canais de texto</h3><div id="texto"></div>
  <h3>Canais de voz</h3><div id="voz"></div>`;

/**
 * "Café" points to a category that is not in the list, so it falls back to the loose voice list.
 * The markup in the second name must show up as plain text.
 */
const codigo = `
  import { marcarCanal, prepararCategorias } from './shared/client/canais/categorias.ts';
  import { el, porId } from './shared/client/dom.ts';
  const [textoEl, vozEl] = [porId('texto'), porId('voz')];
  const canal = (id, tipo, categoria_id, extra = {}) => ({ id, tipo, categoria_id, topico_de: null, ...extra });
  window.canais = [
    canal('geral', 'texto', 'estudos'),
    canal('provas', 'texto', 'estudos'),
    canal('um-tópico', 'texto', null, { topico_de: 'geral' }),
    canal('Biblioteca', 'voz', 'estudos'),
    canal('Café', 'voz', 'apagada'),
  ];
  window.categorias = [{ id: 'estudos', nome: 'Estudos' }, { id: 'lazer', nome: '<i>Lazer</i>' }];
  window.desenhar = () => {
    for (const lista of [textoEl, vozEl]) lista.replaceChildren();
    const { canais, categorias } = window;
    const ativo = ({ id }) => id === 'provas';
    const lugarDe = prepararCategorias({ textoEl, vozEl, canais, categorias, ativo, aoRedesenhar: window.desenhar });
    for (const um of canais) if (!um.topico_de) lugarDe(um)?.append(el('p', {}, um.id));
  };
  window.marcar = (mudancas) => {
    const linha = el('button', {}, 'canal');
    marcarCanal(linha, { podeEscrever: true, ...mudancas });
    return [linha.title, ...[...linha.querySelectorAll('[role=img]')].map(({ title }) => title)];
  };
  window.desenhar();`;

test('uma categoria recolhida guarda a escolha e mostra só o canal em uso', async ({ page }) => {
  await abrirBancada(page, codigo, { corpo: CORPO });
  const canais = page.locator('p');
  const estudos = page.getByRole('button', { name: 'Estudos' });
  await expect(canais).toHaveText(['Café', 'geral', 'provas', 'Biblioteca']);
  await expect(page.getByRole('button')).toHaveText(['Estudos', '<i>Lazer</i>']);
  // Both text channels sit in a category and a topic does not count as loose, so the text heading
  // hides. "Café" keeps the voice one.
  await expect(page.getByRole('heading')).toHaveText(['Canais de voz']);

  await estudos.focus();
  await page.keyboard.press('Enter');
  // "provas" stays visible in the collapsed category because `ativo` is true for it.
  await expect(canais).toHaveText(['Café', 'provas']);
  await expect(estudos).toBeFocused();
  await expect(estudos).toHaveAttribute('aria-expanded', 'false');
  await page.reload();
  await expect(canais).toHaveText(['Café', 'provas']);
  await estudos.click();
  await expect(canais).toHaveCount(4);

  // Valid JSON but not an array, so it is read as nothing collapsed.
  await page.evaluate("localStorage.setItem('quorbel.categorias.fechadas', '7'); window.desenhar()");
  await expect(canais).toHaveCount(4);
  await page.evaluate('window.categorias = []; window.desenhar()');
  await expect(page.getByRole('heading')).toHaveText(['Canais de texto', 'Canais de voz']);
  await expect(page.getByRole('button')).toHaveCount(0);
});

test('as marcas de um canal dizem o que a pessoa pode nele', async ({ page }) => {
  await abrirBancada(page, codigo, { corpo: CORPO });
  // Expected values are the row's title, then the tip of each mark in order. Blocked wins over
  // private and also drops the megaphone; private wins over restricted.
  const casos: [Record<string, boolean>, string[]][] = [
    [{}, ['']],
    [
      { bloqueado: true, privado: true, somenteLeitura: true, podeEscrever: false },
      ['Você não tem acesso a este canal', 'Trancado: você não tem acesso'],
    ],
    [{ privado: true, restrito: true }, ['', 'Canal privado']],
    [
      { restrito: true, somenteLeitura: true },
      ['', 'Só alguns cargos entram', 'Só alguns cargos escrevem (você pode)'],
    ],
    [{ somenteLeitura: true, podeEscrever: false }, ['', 'Só alguns cargos escrevem aqui']],
  ];
  for (const [mudancas, esperado] of casos) {
    expect(await page.evaluate(`window.marcar(${JSON.stringify(mudancas)})`)).toEqual(esperado);
  }
});
