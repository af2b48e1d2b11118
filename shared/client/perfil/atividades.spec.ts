/*
 * Mounts the activity column for two people in a real page with every endpoint mocked, then checks
 * its text and images. Person "a" is listening to a song and has one recent game; person "b" has
 * neither, and their request fails with 404.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

test('o cartão conta o que a pessoa faz e jogou, com a primeira imagem que vier', async ({ page }) => {
  const FOTO = readFileSync('public/favicon.png');
  await page.route('https://x.test/**', (rota) =>
    rota.request().url().endsWith('falta') ? rota.abort() : rota.fulfill({ contentType: 'image/png', body: FOTO }),
  );
  await page.route('**/api/atividades/capa?**', (rota) => {
    const pergunta = new URL(rota.request().url()).searchParams;
    // The cover lookup fails for the game, so its card ends up without an image, and the image
    // locator below matches a single element.
    if (pergunta.get('jogo') === 'Damas') return rota.fulfill({ status: 500, json: { erro: 'Erro interno.' } });
    const capa = 'https://x.test/falta';
    return rota.fulfill({ json: { capa, url: `https://x.test/${pergunta.get('titulo')}`, nome: null, logo: true } });
  });
  await page.route('**/api/usuarios/a/atividades', (rota) =>
    rota.fulfill({ json: { recentes: [{ jogo: 'Damas', ultimaVez: Date.now(), minutos: 95 }] } }),
  );
  await page.route('**/api/usuarios/b/atividades', (rota) => rota.fulfill({ status: 404, json: { erro: 'Não.' } }));
  await abrirBancada(
    page,
    `import { criarNucleo } from './shared/client/nucleo/nucleo.ts';
     import { colunaDeAtividades } from './shared/client/perfil/atividades.ts';
     import { ligacaoDeTeste } from './testes/ligacao.ts';
     const nucleo = criarNucleo({ servidor: '', token: () => null }, ligacaoDeTeste().ligacao);
     nucleo.pagina.mudar({ ouvindo: { a: { artista: 'Toquinho', titulo: 'Aquarela' } } });
     document.body.append(colunaDeAtividades(nucleo, 'a'), colunaDeAtividades(nucleo, 'b'));`,
  );
  await expect(page.locator('.atividade').first()).toHaveText(/^Ouvindo no SpotifyAquarelaToquinho$/);
  // The first candidate, ending in "falta", is aborted by the route, so the src must have moved on
  // to the second address, built from the song title.
  await expect(page.locator('.atividade img')).toHaveAttribute('src', 'https://x.test/Aquarela');
  // The mocked 95 minutes are shown as 1 h 35 min.
  await expect(page.locator('.atividade').nth(1)).toHaveText('Jogou agora há poucoDamas1 h 35 min nos últimos 14 dias');
  // Exactly one match: "b" shows the empty message despite the 404, and "a" does not.
  await expect(page.getByText('Nenhuma atividade recente.')).toHaveCount(1);
});
