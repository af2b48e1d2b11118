/*
 * Opens the ranking of a room with 100 people, served by a stubbed route, and checks the medals,
 * the places, the mark on one's own row and the arrival of rows in portions.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

test('o ranking diz o lugar de cada um, e numa sala cheia vem aos pedaços', async ({ page }) => {
  const pessoa = (id: string, xp: number) => ({
    id,
    usuario: id,
    cor: '#123456',
    avatar: null,
    xp,
    vozSegundos: xp * 6,
  });
  // Ana's 27600 XP become 165600 seconds, the 46 hours expected below. The others run from p2 to
  // p100, so each number is also the place.
  const ranking = [pessoa('Ana', 27600), ...Array.from({ length: 99 }, (_, n) => pessoa(`p${n + 2}`, 150))];
  await page.route('**/api/salas/s/ranking', (rota) => rota.fulfill({ json: { ranking } }));
  await abrirBancada(
    page,
    `import { criarNucleo } from './shared/client/nucleo/nucleo.ts';
     import { abrirRankingDaSala } from './shared/client/niveis/ranking.ts';
     import { ligacaoDeTeste } from './testes/ligacao.ts';
     const nucleo = criarNucleo({ servidor: '', token: () => null }, ligacaoDeTeste().ligacao);
     nucleo.pagina.mudar({ eu: { id: 'p4' }, salas: [{ id: 's', nome: 'Estudos' }] });
     abrirRankingDaSala(nucleo, 's');`,
  );
  await expect(page.getByRole('dialog', { name: '🏆 Ranking de Estudos' })).toBeVisible();
  const linhas = page.getByRole('listitem');
  await expect(linhas.first()).toHaveText(/^🥇A?Ana.*Platina · 46 h 00 min em call.*Nv 23.*27\.600 XP$/u);
  await expect(linhas.nth(3)).toHaveText(/^#4P?p4 \(você\)/);
  expect(await linhas.count()).toBeLessThan(100);
  // Each scroll may add rows and so change which one is last; the short timeout lets the whole
  // step repeat quickly until all 100 are there.
  await expect(async () => {
    await linhas.last().scrollIntoViewIfNeeded();
    await expect(linhas).toHaveCount(100, { timeout: 100 });
  }).toPass();
  await expect(linhas.last()).toHaveText(/^#100/);
});
