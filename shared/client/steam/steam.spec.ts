/*
 * Drives the two Steam dialogs in a real page, with the server's answers faked by routes. The
 * first test follows one account through refusal, linking, a refused tag change and unlinking,
 * watching the focus along the way. The second opens the same profile first private, then public,
 * and toggles a game's achievements.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/**
 * `fazer` is pasted into the page as code, while `eu` crosses as JSON and may override the default
 * id and name.
 */
const abrir = (page: Page, eu: object, fazer: string) =>
  abrirBancada(
    page,
    `import { criarNucleo } from './shared/client/nucleo/nucleo.ts';
     import { abrirConexaoComSteam } from './shared/client/steam/conectar.ts';
     import { abrirPerfilDaSteam } from './shared/client/steam/perfil.ts';
     import { ligacaoDeTeste } from './testes/ligacao.ts';
     const nucleo = criarNucleo({ servidor: '', token: () => null }, ligacaoDeTeste().ligacao);
     nucleo.pagina.mudar({ eu: ${JSON.stringify({ id: 'a', usuario: 'Ana', ...eu })} });
     ${fazer};`,
  );

test('a Steam se liga, mostra ou não a tag, e se desliga no mesmo diálogo', async ({ page }) => {
  const ligada = { id: 'a', usuario: 'Ana', steamConta: { id: '7656', nome: 'ana.play' }, steamTag: true };
  const pedidos: unknown[] = [];
  // This pattern doesn't cover the address ending in `/tag`, which has its own route below.
  await page.route('**/api/perfil/steam', (rota) => {
    const pedido = rota.request();
    if (pedido.method() === 'DELETE') return rota.fulfill({ json: { usuario: { ...ligada, steamConta: null } } });
    pedidos.push(pedido.postDataJSON());
    // The first link sent is refused and the following ones accepted, so one test sees both
    // outcomes.
    if (pedidos.length === 1) return rota.fulfill({ status: 400, json: { erro: 'Não achei esse perfil na Steam.' } });
    return rota.fulfill({ json: { usuario: ligada } });
  });
  await page.route('**/api/perfil/steam/tag', (rota) => rota.fulfill({ status: 403, json: { erro: 'Agora não.' } }));
  await abrir(page, { steamConta: null, steamTag: false }, 'abrirConexaoComSteam(nucleo)');
  const campo = page.getByLabel('Link do seu perfil da Steam');
  await expect(campo).toBeFocused();
  // Only spaces: nothing may be sent, or `pedidos` would hold a third entry at the end.
  await campo.fill('  ');
  await campo.press('Enter');
  await campo.fill(' ana ');
  await campo.press('Enter');
  await expect(page.getByRole('alert')).toHaveText('Não achei esse perfil na Steam.');
  // The refused text stays as typed, spaces included, though the request carried it trimmed.
  await expect(campo).toHaveValue(' ana ');
  await campo.press('Enter');
  await expect(page.getByText('Steam conectada: ana.play!')).toBeVisible();
  expect(pedidos).toEqual([{ perfil: 'ana' }, { perfil: 'ana' }]);
  // O campo em que se apertou Enter foi embora com o formulário.
  await expect(page.getByRole('button', { name: 'Ver meu perfil Steam' })).toBeFocused();

  const tag = page.getByRole('checkbox');
  await tag.click();
  await expect(page.getByText('Agora não.')).toBeVisible();
  // The click unticked the box; the 403 must tick it back.
  await expect(tag).toBeChecked();
  await expect(page.getByRole('button', { name: 'Trocar' })).toBeVisible();
  // The faked answer has no account, so the empty form returns and its field takes the focus.
  await page.getByRole('button', { name: 'Desconectar Steam' }).click();
  await expect(page.getByRole('button', { name: 'Conectar' })).toBeVisible();
  await expect(campo).toBeFocused();
});

test('o perfil mostra o que a Steam deixa ver, e as conquistas de um jogo quando se pedem', async ({ page }) => {
  const jogo = {
    appid: 5,
    nome: 'Xadrez',
    minutos: 90,
    minutos2Semanas: 30,
    ultimaVez: null,
    imagem: '',
    conquistas: false,
  };
  // The route reads this variable at each request, so assigning it later changes what the next
  // opening receives.
  let perfil: object = {
    nome: 'ana.play',
    nivel: null,
    pais: 'BR',
    criadoEm: null,
    jogandoAgora: null,
    publico: false,
  };
  await page.route('**/api/usuarios/a/steam', (rota) => rota.fulfill({ json: { perfil } }));
  await page.route('**/steam/conquistas/5', (rota) =>
    rota.fulfill({ status: 404, json: { erro: 'Esse jogo não tem conquistas.' } }),
  );
  const ver = () => abrir(page, {}, 'abrirPerfilDaSteam(nucleo, nucleo.pagina.estado.eu)');
  await ver();
  await expect(page.getByText('🔒 Esse perfil da Steam é privado.')).toBeVisible();
  // A private profile must have no tabs.
  await expect(page.getByRole('dialog').getByRole('navigation')).toHaveCount(0);

  perfil = { ...perfil, publico: true, jogos: null, insignias: { total: 0, xp: 0, lista: [] }, recentes: [jogo] };
  await ver();
  await expect(page.getByText('Os "Detalhes dos jogos" desse perfil são privados na Steam.')).toBeVisible();
  // Null games add no figures, while badges with zeros add two: the total and the XP.
  await expect(page.getByRole('definition')).toHaveText(['0', '0']);
  await page.getByRole('button', { name: 'Recentes' }).click();
  await expect(page.getByText('1,5 h no total · 30 min nas últimas 2 semanas')).toBeVisible();
  // The game says `conquistas: false`, yet the button is there because the recent list offers it
  // on every row.
  const conquistas = page.getByRole('button', { name: 'Conquistas' });
  await conquistas.click();
  await expect(page.getByText('Esse jogo não tem conquistas.')).toBeVisible();
  await conquistas.click();
  // The second click removes the panel, and the error text goes with it.
  await expect(page.getByText('Esse jogo não tem conquistas.')).toHaveCount(0);
});
