/*
 * Runs the member list in a real browser page, where layout, scrolling and visibility can be
 * measured. Each test mounts the list through a script given to abrirBancada and exposes
 * window.desenhar, so later steps can redraw the same list with other statuses and watch what
 * moves. The first test covers grouping, row content and the reuse of rows; the second covers a
 * list of 500, where rows exist only near the visible part.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

test('a coluna de membros diz quem está e o que faz', async ({ page }) => {
  await abrirBancada(
    page,
    `import { el } from './shared/client/dom.ts';
     import { criarListaDeMembros } from './shared/client/membros/lista.ts';
     const pessoa = (id, usuario, extra = {}) => ({ id, usuario, papel: 'membro', cargos: [], cor_cargo: null, ...extra });
     const membros = [
       pessoa('a', 'Ana', { papel: 'dono', cor_cargo: 'rgb(240, 138, 166)' }),
       pessoa('b', '<b>Bia</b>', { parceiro: true }),
       pessoa('c', 'Caio'),
       pessoa('d', 'Duda', { cargos: ['x'] }),
     ];
     const lista = el('div');
     document.body.append(lista);
     const desenhar = criarListaDeMembros(lista, (_pessoa, classe) => el('span', { class: classe }));
     window.desenhar = (status, cargos = []) => desenhar({
       membros, cargos, statusDe: (id) => status[id] ?? 'offline',
       atividades: { b: 'Xadrez', d: 'Damas' },
       ouvindo: { b: { titulo: 'Aquarela', artista: 'Toquinho' }, c: { titulo: 'Aquarela', artista: 'Toquinho' } },
     });
     window.desenhar({ b: 'ocupado', c: 'ausente' });`,
  );
  const linhas = page.locator('.membro');
  // Nobody gave Ana a status, so she is offline, yet the owner keeps her own group. Busy and away
  // both count as online.
  await expect(page.getByRole('heading')).toHaveText(['Líder — 1', 'Online — 2', 'Offline — 1']);
  // Bia's markup must show up as plain text, and her game hides her song. Duda has a game too, but
  // being offline she shows only her name.
  await expect(linhas).toHaveText(['Ana👑', /^<b>Bia<\/b>.*🎮 Xadrez$/u, 'Caio🎵 Aquarela — Toquinho', 'Duda']);
  await expect(page.getByText('Ana', { exact: true })).toHaveCSS('--cor', 'rgb(240, 138, 166)');
  await expect(linhas.nth(1).getByTitle('Ocupado')).toBeAttached();
  await expect(linhas.nth(1).getByRole('img', { name: 'Feedback Parceiro' })).toBeAttached();
  // Two people have the same song, but Bia's row shows her game, which leaves Caio's as the single
  // match.
  await expect(page.getByTitle('Ouvindo no Spotify: Aquarela — Toquinho')).toHaveCount(1);

  // Quem não mudou continua sendo o mesmo elemento.
  await linhas.nth(3).evaluate((linha) => linha.setAttribute('data-mesma', ''));
  // Duda's status, game and data are the same as before, so her marked row must survive the
  // redraw.
  await page.evaluate("window.desenhar({ a: 'online', b: 'online' })");
  await expect(page.locator('[data-mesma]')).toHaveText('Duda');
  await expect(page.getByRole('heading')).toHaveText(['Líder — 1', 'Online — 1', 'Offline — 2']);

  // Um cargo pode ter o nome de um grupo que já existe.
  await page.evaluate("window.desenhar({ d: 'online' }, [{ id: 'x', nome: 'Líder', separar: 1, posicao: 1 }])");
  // The role titled Líder gets its own group because blocks are keyed by the role id, x, and not
  // by title.
  await expect(page.getByRole('heading')).toHaveText(['Líder — 1', 'Líder — 1', 'Offline — 2']);
  await expect(linhas).toHaveText([/^Ana/, /^Duda/, /Bia/, 'Caio']);
});

test('numa sala cheia só se desenha quem está à vista, e rolar não muda nada de lugar', async ({ page }) => {
  await abrirBancada(
    page,
    `import { el } from './shared/client/dom.ts';
     import { criarListaDeMembros } from './shared/client/membros/lista.ts';
     const membros = Array.from({ length: 500 }, (_, n) => ({
       id: 'p' + n, usuario: 'Pessoa ' + (100 + n), papel: 'membro', cargos: [], cor_cargo: null }));
     const [coluna, lista] = [el('div', { class: 'coluna' }), el('div')];
     coluna.append(lista);
     document.body.append(coluna);
     const desenhar = criarListaDeMembros(lista, (_pessoa, classe) => el('span', { class: classe }));
     window.desenhar = (status) => desenhar({
       membros, cargos: [], statusDe: (id) => status[id] ?? 'offline', atividades: {}, ouvindo: {} });
     window.desenhar({});`,
    { corpo: '<style>.coluna { height: 600px; overflow: auto; overflow-anchor: none }</style>' },
  );
  const [coluna, linhas] = [page.locator('.coluna'), page.locator('.membro')];
  const altura = () => coluna.evaluate(({ scrollHeight }) => scrollHeight);
  await expect(linhas.first()).toHaveText('Pessoa 100');
  const antes = await altura();
  // At the top, 600 px of column plus the 300 px margin cover about 20 rows of 44 px, so one or
  // two blocks of 20 are drawn.
  expect(await linhas.count()).toBeLessThan(60);
  // De quem está longe fica o nome, e quem o procura o acha.
  await expect(coluna).toContainText('Pessoa 599');

  // Row 250 starts near 250 × 44 = 11,000 px, and numbering from 100 makes it Pessoa 350.
  await coluna.evaluate((elemento) => elemento.scrollTo(0, 11_000));
  const nomeAVista = page.getByText('Pessoa 350', { exact: true });
  await expect(nomeAVista).toBeInViewport();
  // Blocks swap between names and full rows while scrolling, and the reserved height must match
  // the drawn one or the column would jump.
  expect(await altura()).toBe(antes);
  expect(await linhas.count()).toBeLessThan(60);
  await page.evaluate("window.desenhar({ p250: 'online' })");
  await expect(page.getByRole('heading')).toHaveText(['Online — 1', 'Offline — 499']);
  // Person p250 has moved to the Online group at the top while the scroll position stayed in the
  // middle.
  await expect(nomeAVista).not.toBeInViewport();
  await coluna.evaluate((elemento) => elemento.scrollTo(0, 0));
  await expect(linhas.first()).toHaveText('Pessoa 350');
});
